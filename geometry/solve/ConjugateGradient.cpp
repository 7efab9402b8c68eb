#include "geometry/solve/ConjugateGradient.h"

#include <cmath>

#include "krLinear/tolerances.h"

namespace krGeom {

DiagonalPreconditioner::DiagonalPreconditioner(const SparseMatrix& a) : m_inverse(a.size()) {
  for (int i = 0; i < a.size(); ++i) m_inverse[i] = 1 / a.getElement(i, i);
}

void DiagonalPreconditioner::applyInverse(const NVector& r, NVector& z) const {
  for (int i = 0; i < r.size(); ++i) z[i] = r[i] * m_inverse[i];
}

// Row k loses its products with the earlier rows that reach column k, which row k of the lower
// factor lists by then.
IncompleteCholeskyPreconditioner::IncompleteCholeskyPreconditioner(const SparseMatrix& a)
    : m_lower(a.size()), m_upper(a.size()) {
  a.getUpperTriangular(m_upper);
  Array<int> place(a.size());  // of a column's element in row k, counted from 1
  for (int k = 0; k < a.size(); ++k) {
    kr::vector<SparseElement>& row = m_upper.row(k);
    for (int i = 0; i < row.size(); ++i) place[row[i].column] = i + 1;
    for (const SparseElement& factor : m_lower.row(k)) {
      for (const SparseElement& e : m_upper.row(factor.column)) {
        if (!place[e.column]) continue;
        double& value = row[place[e.column] - 1].value;
        if (value != 0) value -= e.value * factor.value;
      }
    }
    double pivot = 0;
    if (place[k]) pivot = row[place[k] - 1].value = std::sqrt(row[place[k] - 1].value);
    for (SparseElement& e : row) {
      place[e.column] = 0;
      if (e.column != k) e.value /= pivot;
      m_lower.row(e.column).append({k, e.value});
    }
  }
}

static void solveRow(const kr::vector<SparseElement>& row, int i, double right, NVector& z) {
  double diagonal = 0;
  for (const SparseElement& e : row) {
    if (e.column == i)
      diagonal = e.value;
    else
      right -= z[e.column] * e.value;
  }
  z[i] = right / diagonal;
}

void IncompleteCholeskyPreconditioner::applyInverse(const NVector& r, NVector& z) const {
  for (int i = 0; i < r.size(); ++i) solveRow(m_lower.row(i), i, r[i], z);
  for (int i = r.size() - 1; i >= 0; --i) solveRow(m_upper.row(i), i, z[i], z);
}

ConjugateGradient::ConjugateGradient(int n)
    : m_a(n), m_b(n), m_x(n), m_p(n), m_r(n), m_q(n), m_z(n) {}

void ConjugateGradient::initDiagonalPreconditioner() {
  m_preconditioner = std::make_unique<DiagonalPreconditioner>(m_a);
}

void ConjugateGradient::initIncompleteCholeskyPreconditioner() {
  m_preconditioner = std::make_unique<IncompleteCholeskyPreconditioner>(m_a);
}

void ConjugateGradient::initialize(const NVector& b, const NVector& x0) {
  m_b = b;
  m_x = x0;
  m_a.getVectorMinusMatrixTimesVector(m_b, m_x, m_r);
  if (m_preconditioner)
    m_preconditioner->applyInverse(m_r, m_p);
  else
    m_p = m_r;
  m_rho = m_r.dot(m_p);
  m_rNorm2 = m_r.dot(m_r);
  m_bNorm2 = m_b.dot(m_b);
  if (m_bNorm2 < krLinear::epsilonTol) m_bNorm2 = 1;
  m_iteration = 0;
}

ConjugateGradient::Status ConjugateGradient::iterate(double tolerance, double breakdownTolerance) {
  if (++m_iteration > m_x.size()) return kMaxIterations;
  if (tolerance * tolerance * m_bNorm2 >= m_rNorm2) return kConverged;
  m_a.getMatrixTimesVector(m_p, m_q);
  const double pq = m_p.dot(m_q);
  if (!std::isfinite(pq)) return kMaxIterations;
  if (pq < 0 && m_iteration >= 2) return kNotPositiveDefinite;
  if (std::abs(pq) < breakdownTolerance) return kCurvatureBreakdown;

  const double alpha = m_rho / pq;
  m_x.setToVectorPlusScalarTimesVector(m_x, alpha, m_p);
  if (pq < 0) return kNotPositiveDefinite;
  if (m_iteration % 50 == 0)  // the short way drifts
    m_a.getVectorMinusMatrixTimesVector(m_b, m_x, m_r);
  else
    m_r.setToVectorPlusScalarTimesVector(m_r, -alpha, m_q);
  m_rNorm2 = m_r.dot(m_r);
  if (std::abs(m_rho) < breakdownTolerance) return kRhoBreakdown;

  const NVector& z = m_preconditioner ? m_z : m_r;
  if (m_preconditioner) m_preconditioner->applyInverse(m_r, m_z);
  const double rho = m_preconditioner ? m_r.dot(m_z) : m_rNorm2;
  m_p.setToVectorPlusScalarTimesVector(z, rho / m_rho, m_p);
  m_rho = rho;
  return kRunning;
}

double ConjugateGradient::getConvergenceValue() const {
  return std::sqrt(m_rNorm2) / std::sqrt(m_bNorm2);
}

double ConjugateGradient::getResidualInfinityNorm() const {
  NVector residual(m_b.size());
  m_a.getVectorMinusMatrixTimesVector(m_b, m_x, residual);
  return residual.infinityNorm();
}

}  // namespace krGeom
