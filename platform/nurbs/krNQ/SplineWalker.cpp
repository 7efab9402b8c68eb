/*
 * Evaluates a spline through a polynomial that is kept for the current span. evaluate brings t
 * into the domain, calls enter when t has left the span, and sums the polynomial with its
 * derivatives by Horner's scheme. Each call may change the kept span, so threads need walkers of
 * their own.
 */
#include "krNQ/SplineWalker.h"

#include <algorithm>
#include <cstring>

#include "nqInternal/splines/Rows.h"

// The polynomial of a span is its Taylor series at the span's start. Finding it takes about as long
// as two plain evaluations.

namespace krNQ {

using nqi::Four;
using nqi::loadFour;

SplineWalker::SplineWalker(const nq_spline* spline)
    : m_basis(spline),
      m_values((m_basis.degree() + 1) * (m_basis.degree() + 1)),
      m_polynomial(4 * (m_basis.degree() + 1)) {
  m_points.reserve(4 * m_basis.count());
  for (const nq_cnd* node = spline->first; node; node = node->next)
    m_points.insert(m_points.end(), {node->crd[0], node->crd[1], node->crd[2], 0});
}

void SplineWalker::enter(double t) {
  const int degree = m_basis.degree(), span = m_basis.spanAt(t);
  m_start = m_basis.knot(span), m_end = m_basis.knot(span + 1);
  m_basis.evaluate(m_start, degree, m_values.data());
  const double* points = &m_points[4 * span];
  std::copy_n(points, 4, m_origin);
  double factor = 1;  // h^k / k!
  // For degree 2 and a span 0.5 wide the factors are 1, 0.5 and 0.125.
  for (int k = 0; k <= degree; factor *= (m_end - m_start) / ++k) {
    // The basis values sum to 1 and their derivatives to 0, so point 0 drops out once it is the
    // origin.
    Four sum = {};
    for (int i = 1; i <= degree; ++i)
      sum += m_values[k * (degree + 1) + i] * (loadFour(points + 4 * i) - loadFour(m_origin));
    sum *= factor;
    std::memcpy(&m_polynomial[4 * k], &sum, sizeof sum);
  }
}

void SplineWalker::evaluate(double t, double* P, double* D1, double* D2) {
  t = t > m_basis.start() ? std::min(t, m_basis.end()) : m_basis.start();
  // The last span includes its end; otherwise t at the domain's end would enter it anew each time.
  if (!(t >= m_start && (t < m_end || m_end == m_basis.end()))) enter(t);
  const double perSpan = 1 / (m_end - m_start), share = (t - m_start) * perSpan;
  Four point = {}, slope = {}, bend = {};  // the last is half the second derivative
  for (const double* c = &m_polynomial[4 * m_basis.degree()]; c >= m_polynomial.data(); c -= 4) {
    // Each line needs the old value of the next, so the order matters.
    bend = bend * share + slope;
    slope = slope * share + point;
    point = point * share + loadFour(c);
  }
  point += loadFour(m_origin);
  slope *= perSpan;
  bend *= 2 * perSpan * perSpan;
  std::memcpy(P, &point, 3 * sizeof *P);
  std::memcpy(D1, &slope, 3 * sizeof *D1);
  std::memcpy(D2, &bend, 3 * sizeof *D2);
}

}  // namespace krNQ
