// The method of Hestenes and Stiefel. A step costs one product with the matrix, which is kept row
// after row in three flat arrays for it. Without a good preconditioner the steps grow with about
// the root of a mesh's size.

#include "geometry/solve/ConjugateGradient.h"

#include <algorithm>
#include <cmath>

namespace krGeom {

// Reads the diagonal once: its elements must not be 0, and later changes to the matrix do not
// reach the preconditioner.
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
        // Row k has no element in this column. Dropping the fill here is what keeps the matrix's
        // own pattern and makes the factor incomplete.
        if (!place[e.column]) continue;
        double& value = row[place[e.column] - 1].value;
        if (value != 0) value -= e.value * factor.value;
      }
    }
    double pivot = 0;
    // For the rows (2, -1) and (-1, 2) the first pivot is 1.414 and the element beside it becomes
    // -0.707; the second diagonal element is then 2 - 0.5 = 1.5 before its root is taken.
    if (place[k]) pivot = row[place[k] - 1].value = std::sqrt(row[place[k] - 1].value);
    for (SparseElement& e : row) {
      // Clears just the places this row has set, so that the next row starts from zeros. The
      // diagonal joins m_lower.row(k) only in this loop, after the one above has read that row.
      place[e.column] = 0;
      if (e.column != k) e.value /= pivot;
      m_lower.row(e.column).append({k, e.value});
    }
  }
}

// Solves one row for z[i]. The results for the row's other columns must already stand in z.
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
  // z holds the forward solution here and is overwritten from the end: row i reads places after i,
  // which are final by then.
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
  // With b = 0 the tolerance becomes an absolute one, and getConvergenceValue does not divide by
  // 0.
  if (m_bNorm2 == 0) m_bNorm2 = 1;
  m_iteration = 0;

  // Row i starts where row i - 1 ends and stops before m_rowEnds[i]. Elements added to A after
  // this do not reach multiply.
  m_rowEnds.resize(m_a.size());
  m_columns.resize(m_a.nnz());
  m_values.resize(m_a.nnz());
  int end = 0;
  for (int i = 0; i < m_a.size(); ++i) {
    for (const SparseElement& e : m_a.row(i)) {
      m_columns[end] = e.column;
      m_values[end++] = e.value;
    }
    m_rowEnds[i] = end;
  }
}

double ConjugateGradient::multiply() {
  const double *p = m_p.data(), *values = m_values.data();
  const int* columns = m_columns.data();
  double product = 0;
  for (int i = 0, k = 0; i < m_rowEnds.size(); ++i) {
    double sum = 0;
    for (const int end = m_rowEnds[i]; k < end; ++k) sum += values[k] * p[columns[k]];
    m_q[i] = sum;
    product += sum * p[i];
  }
  return product;
}

// All in one pass, with several sums, since each addition waits for the one before.
void ConjugateGradient::advance(double alpha) {
  constexpr int kSums = 8;
  double* x = m_x.data();
  double* r = m_r.data();
  const double *p = m_p.data(), *q = m_q.data();
  double sums[kSums] = {};
  int i = 0;
  // Of 20 unknowns two rounds take 16, and the loop at the end takes the other 4.
  for (; i + kSums <= m_x.size(); i += kSums) {
    for (int k = i; k < i + kSums; ++k) {
      x[k] += p[k] * alpha;
      r[k] -= q[k] * alpha;
      sums[k - i] += r[k] * r[k];
    }
  }
  m_rNorm2 = 0;
  for (const double sum : sums) m_rNorm2 += sum;
  for (; i < m_x.size(); ++i) {
    x[i] += p[i] * alpha;
    r[i] -= q[i] * alpha;
    m_rNorm2 += r[i] * r[i];
  }
}

ConjugateGradient::Status ConjugateGradient::iterate(double tolerance, double breakdownTolerance) {
  breakdownTolerance *= std::min(1.0, m_bNorm2);  // both products shrink with the right side
  // Counted before convergence is looked at, so a single unknown that the first step has solved
  // still ends with kMaxIterations on the second call.
  if (++m_iteration > m_x.size()) return kMaxIterations;
  if (tolerance * tolerance * m_bNorm2 >= m_rNorm2) return kConverged;
  const double pq = multiply();
  // Catches the NaN of a broken factor before x is touched; the comparisons below would all be
  // false for it.
  if (!std::isfinite(pq)) return kMaxIterations;
  // The first step still moves x along the direction of negative curvature before reporting it;
  // later ones leave x where it was.
  if (pq < 0 && m_iteration >= 2) return kNotPositiveDefinite;
  if (std::abs(pq) < breakdownTolerance) return kCurvatureBreakdown;

  const double alpha = m_rho / pq;
  advance(alpha);
  if (pq < 0) return kNotPositiveDefinite;
  if (m_iteration % 50 == 0) {  // the short way drifts
    m_a.getVectorMinusMatrixTimesVector(m_b, m_x, m_r);
    m_rNorm2 = m_r.dot(m_r);
  }
  // m_rho is the divisor below. By now x has taken this step.
  if (std::abs(m_rho) < breakdownTolerance) return kRhoBreakdown;

  const NVector& z = m_preconditioner ? m_z : m_r;
  if (m_preconditioner) m_preconditioner->applyInverse(m_r, m_z);
  const double rho = m_preconditioner ? m_r.dot(m_z) : m_rNorm2;
  // The ratio of the new rho to the old one makes the next direction conjugate to the last, so
  // m_rho may be replaced only afterwards.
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
