/*
 * Evaluates a function given by samples, in the way the hint selects: straight pieces, the
 * interpolating polynomial or a cubic spline. setInput copies the samples and empties the stored
 * coefficients; evaluate fills those it needs on first use and reads them afterwards, with
 * emptiness as the sign that they are out of date. The static methods do the arithmetic on plain
 * arrays. Both spline builders set up a tridiagonal system for c, solve it in place and derive b
 * and d from the result, after which spline_eval can be used.
 */
#include "geometry/curves/InterpolateAlg.h"

namespace krGeom {
namespace {

// The end of the piece that holds t; one that begins at t holds it.
int findPiece(int n, const double* x, double t) {
  // The result stays within 1 to n - 1, so a t outside the samples gets the first or last piece,
  // which is thereby extended. With x = 0, 1, 2 both t = 1 and t = 5 give 2.
  int i = 1;
  while (i < n - 1 && x[i] <= t) ++i;
  return i;
}

// b and d from the values and c.
void finishSpline(int n, const double* h, const double* a, double* b, const double* c, double* d) {
  // There are n - 1 pieces, so b[n - 1] and d[n - 1] are left unset, while c[n - 1] must be known
  // for the last piece.
  for (int i = 0; i < n - 1; ++i) {
    d[i] = (c[i + 1] - c[i]) / (3 * h[i]);
    b[i] = (a[i + 1] - a[i]) / h[i] - (2 * c[i] + c[i + 1]) * h[i] / 3;
  }
}

kr::vector<double> steps(int n, const double* x) {
  kr::vector<double> h(n - 1);
  for (int i = 0; i < n - 1; ++i) h[i] = x[i + 1] - x[i];
  return h;
}

}  // namespace

void InterpolateAlg::setInput(const kr::vector<krLinear::Point2Flt>& samples) {
  // Emptying m_newton and m_b makes evaluate compute new coefficients; otherwise it would combine
  // the old ones with the new samples.
  for (kr::vector<double>* array : {&m_x, &m_y, &m_newton, &m_b, &m_c, &m_d}) array->clear();
  for (const krLinear::Point2Flt& sample : samples) {
    m_x.append(sample.x);
    m_y.append(sample.y);
  }
}

double InterpolateAlg::evaluate(double t) {
  const int n = m_x.size();
  const double *x = m_x.data(), *y = m_y.data();
  if (n < 2) return n ? y[0] : 0;
  if (m_hint == kLinear) return simpleLinear(n, x, y, t);
  if (m_hint == kNewton) {
    if (m_newton.isEmpty()) {
      m_newton.setSize(n);
      divdiff(n, x, y, m_newton.data());
    }
    return nf_eval(n, x, m_newton.data(), t);
  }
  // A cubic hint with 2 or 3 samples ends here too, since cubic_nak checks for at least 4.
  if (m_hint == kNeville || n < 4) return neville(n, x, y, t);
  if (m_b.isEmpty()) {
    for (kr::vector<double>* array : {&m_b, &m_c, &m_d}) array->setSize(n);
    cubic_nak(n, x, y, m_b.data(), m_c.data(), m_d.data());
  }
  return spline_eval(n, x, y, m_b.data(), m_c.data(), m_d.data(), t);
}

double InterpolateAlg::simpleLinear(int n, const double* x, const double* y, double t) {
  const int i = findPiece(n, x, t);
  return simpleLinear(x[i - 1], y[i - 1], x[i], y[i], t);
}

double InterpolateAlg::neville(int n, const double* x, const double* y, double t) {
  kr::vector<double> q;
  q.insert(q.end(), y, y + n);
  // The inner loop runs downwards because q[i - 1] must still hold the value of the previous
  // round. For samples (0, 0), (1, 1), (2, 4) and t = 3, q[2] goes from 4 to 7 and then to (3 * 7
  // - 1 * 3) / 2 = 9. Equal x would divide by zero.
  for (int j = 1; j < n; ++j) {
    for (int i = n - 1; i >= j; --i) {
      q[i] = ((t - x[i - j]) * q[i] - (t - x[i]) * q[i - 1]) / (x[i] - x[i - j]);
    }
  }
  return q.back();
}

void InterpolateAlg::divdiff(int n, const double* x, const double* y, double* a) {
  std::copy_n(y, n, a);
  // Works in place, downwards for the same reason as in neville. The values 0, 1, 4 at x = 0, 1, 2
  // become 0, 1, 1, which nf_eval turns into (1 * 2 + 1) * 3 + 0 = 9 at t = 3.
  for (int j = 1; j < n; ++j) {
    for (int i = n - 1; i >= j; --i) a[i] = (a[i] - a[i - 1]) / (x[i] - x[i - j]);
  }
}

double InterpolateAlg::nf_eval(int n, const double* x, const double* a, double t) {
  double value = a[n - 1];
  for (int i = n - 2; i >= 0; --i) value = value * (t - x[i]) + a[i];
  return value;
}

void InterpolateAlg::tridiagonal(int n, const double* sub, double* diag, double* super,
                                 double* rhs) {
  // Elimination without exchange of rows, so no diag[i] may become zero. sub[i] belongs to row i +
  // 1 and super[i] to row i. diag and super are overwritten, and rhs ends up holding the solution.
  for (int i = 0; i < n - 1; ++i) {
    super[i] /= diag[i];
    diag[i + 1] -= super[i] * sub[i];
  }
  rhs[0] /= diag[0];
  for (int i = 1; i < n; ++i) rhs[i] = (rhs[i] - sub[i - 1] * rhs[i - 1]) / diag[i];
  for (int i = n - 2; i >= 0; --i) rhs[i] -= super[i] * rhs[i + 1];
}

void InterpolateAlg::cubic_nak(int n, const double* x, const double* a, double* b, double* c,
                               double* d) {
  KR_CHECK(n >= 4);
  const kr::vector<double> h = steps(n, x);
  kr::vector<double> sub(n), diag(n), super(n);
  for (int i = 0; i < n - 2; ++i) {  // for c[i + 1]
    diag[i] = 2 * (h[i] + h[i + 1]);
    c[i + 1] = 3 * (a[i + 2] - a[i + 1]) / h[i + 1] - 3 * (a[i + 1] - a[i]) / h[i];
    if (i < n - 3) sub[i] = super[i] = h[i + 1];
  }
  // Equal third derivatives in the first two pieces mean c[0] = (first + 1) * c[1] - first * c[2],
  // and likewise at the other end. Put into the outer rows, this removes c[0] and c[n - 1] from
  // the system. With equal steps h, diag[0] becomes 6 h and super[0] becomes 0.
  const double first = h[0] / h[1], last = h[n - 2] / h[n - 3];
  diag[0] += h[0] + h[0] * first;
  super[0] -= h[0] * first;
  diag[n - 3] += h[n - 2] + h[n - 2] * last;
  sub[n - 4] -= h[n - 2] * last;
  // Only the n - 2 inner values are unknowns, hence c + 1; the outer two follow from them below.
  tridiagonal(n - 2, sub.data(), diag.data(), super.data(), c + 1);
  c[0] = (first + 1) * c[1] - first * c[2];
  c[n - 1] = (last + 1) * c[n - 2] - last * c[n - 3];
  finishSpline(n, h.data(), a, b, c, d);
}

void InterpolateAlg::cubic_clamped(int n, const double* x, const double* a, double* b, double* c,
                                   double* d, double slope0, double slope1) {
  KR_CHECK(n >= 2);
  const kr::vector<double> h = steps(n, x);
  // super is a copy because the solver overwrites it, while h is still needed as the lower
  // diagonal and by finishSpline.
  kr::vector<double> diag(n), super = h;
  double slope = slope0, before = 0;  // of the piece before
  // Each row compares the slopes on both sides of a sample, with the given slopes standing in
  // beyond the ends. For x = 0, 1, 3, values 0, 1, 27 and end slopes 0 and 27, the right sides are
  // 3, 36, 42 and the solution is c = 0, 3, 9.
  for (int i = 0; i < n; ++i) {
    const double after = i < n - 1 ? h[i] : 0;
    const double nextSlope = i < n - 1 ? (a[i + 1] - a[i]) / h[i] : slope1;
    diag[i] = 2 * (before + after);
    c[i] = 3 * (nextSlope - slope);
    slope = nextSlope;
    before = after;
  }
  tridiagonal(n, h.data(), diag.data(), super.data(), c);
  finishSpline(n, h.data(), a, b, c, d);
}

double InterpolateAlg::spline_eval(int n, const double* x, const double* a, const double* b,
                                   const double* c, const double* d, double t) {
  const int i = findPiece(n, x, t) - 1;
  const double s = t - x[i];
  return ((d[i] * s + c[i]) * s + b[i]) * s + a[i];
}

}  // namespace krGeom
