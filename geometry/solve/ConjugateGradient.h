#pragma once

#include <memory>

#include "geometry/solve/SparseMatrix.h"

namespace krGeom {

class Preconditioner {
 public:
  virtual ~Preconditioner() = default;
  virtual void applyInverse(const NVector& r, NVector& z) const = 0;  // z has the size of r
};

class DiagonalPreconditioner : public Preconditioner {
 public:
  explicit DiagonalPreconditioner(const SparseMatrix& a);
  void applyInverse(const NVector& r, NVector& z) const override;

 private:
  NVector m_inverse;
};

// A Cholesky factor with the matrix's own pattern. Pivots are not tested: a matrix that is not
// positive definite makes it break down, which the solver then reports.
class IncompleteCholeskyPreconditioner : public Preconditioner {
 public:
  explicit IncompleteCholeskyPreconditioner(const SparseMatrix& a);
  void applyInverse(const NVector& r, NVector& z) const override;

 private:
  SparseMatrix m_lower, m_upper;  // one the other's transpose
};

// Solves A x = b for a symmetric positive definite matrix, one step a call:
//
//   ConjugateGradient solver(n);
//   solver.A().addToElement(...);
//   solver.initDiagonalPreconditioner();  // or the other one, or none
//   solver.initialize(b, start);
//   while (!solver.iterate(1e-8, krLinear::epsilonTol).isDone()) {}
//   use(solver.x());
class ConjugateGradient {
 public:
  enum StatusCode {
    kNotPositiveDefinite = -1,
    kRunning = 0,
    kConverged = 1,
    kMaxIterations = 2,  // more than n, or the numbers are no longer finite
    kCurvatureBreakdown = 3,
    kRhoBreakdown = 4,
  };
  class Status {
   public:
    Status(StatusCode code) : m_code(code) {}
    StatusCode code() const { return m_code; }
    bool isDone() const { return m_code != kRunning; }

   private:
    StatusCode m_code;
  };

  explicit ConjugateGradient(int n);

  SparseMatrix& A() { return m_a; }
  const SparseMatrix& A() const { return m_a; }
  const NVector& x() const { return m_x; }

  // These and initialize take A as it is then.
  void initDiagonalPreconditioner();
  void initIncompleteCholeskyPreconditioner();

  void initialize(const NVector& b, const NVector& x0);
  // Converged when the residual is at most the tolerance times b. That is seen one call later, and
  // only after looking at the number of steps.
  Status iterate(double tolerance, double breakdownTolerance);

  int getIteration() const { return m_iteration; }
  double getResidualNormSquared() const { return m_rNorm2; }
  double getConvergenceValue() const;      // residual by b
  double getResidualInfinityNorm() const;  // computed afresh

 private:
  double multiply();           // q = A p, and their product
  void advance(double alpha);  // along p; x, r and its length

  int m_iteration = 0;
  SparseMatrix m_a;
  Array<int> m_rowEnds;  // A row after row, as the steps read it
  Array<int> m_columns;
  Array<double> m_values;
  NVector m_b, m_x, m_p, m_r, m_q, m_z;
  double m_rho = 0, m_bNorm2 = 1, m_rNorm2 = 0;
  std::unique_ptr<Preconditioner> m_preconditioner;
};

}  // namespace krGeom
