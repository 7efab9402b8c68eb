#include "krNQ/nqCompactSpline.h"

#include <cstdio>

#include "nq/nq_vector.h"
#include "nqInternal/records/Allocation.h"
#include "nqInternal/records/Box.h"
#include "nqInternal/records/CompactKnots.h"
#include "nqInternal/splines/KnotBasis.h"

namespace krNQ {

namespace {

// The commonest call: point and tangent of a cubic in space without weights, within its domain. It
// does the sums of the general way, with all sizes known. False if there is no span.
bool evalPlainCubic(const nqCompactSpline& s, double t, int side, double* P, double* D1) {
  const int span = nqi::KnotBasis::findSpan(s.knots, s.n, t, side);
  if (span < 0) return false;
  const double* knots = s.knots + span;
  double N[8];
  nqi::basisLoops(3, knots - 2, std::clamp(t, knots[0], knots[1]), 1, N);
  const double* Q = s.cvs + size_t(span) * 3;
  const auto combine = [Q](const double* f, double* out) {
    double sum[3];
    for (int c = 0; c < 3; ++c)
      sum[c] = f[0] * Q[c] + f[1] * Q[3 + c] + f[2] * Q[6 + c] + f[3] * Q[9 + c];
    out[0] = sum[0], out[1] = sum[1], out[2] = sum[2];
  };
  if (P) combine(N, P);
  if (D1) combine(N + 4, D1);
  return true;
}

}  // namespace

nqCompactSpline::nqCompactSpline(int n, int deg, int form, int dim, bool rational) {
  initialize(n, deg, form, dim, rational);
}
nqCompactSpline::nqCompactSpline(const nq_spline* s) { fromNQ(s); }
nqCompactSpline::nqCompactSpline(const nqCompactSpline& other) : kr::ReferenceCount(other) {
  *this = other;
}

nqCompactSpline& nqCompactSpline::operator=(const nqCompactSpline& other) {
  if (this == &other) return *this;
  dim = other.dim, deg = other.deg, n = other.n, form = other.form;
  rational = other.rational;
  cvSize = other.cvSize;
  m_data = other.m_data;
  knots = n ? m_data.data() + deg : nullptr;
  cvs = n ? m_data.data() + getNumKnots() : nullptr;
  m_equalWeights = other.m_equalWeights.load();
  return *this;
}
nqCompactSpline& nqCompactSpline::operator=(const nq_spline* s) { return fromNQ(s), *this; }

void nqCompactSpline::initialize(int newN, int newDeg, int newForm, int newDim, bool newRational) {
  const bool empty = newN < 1 || newDeg < 1 || newDim < 1;
  dim = newDim, deg = newDeg, form = newForm;
  n = empty ? 0 : newN;
  rational = newRational;
  cvSize = dim + rational;
  m_data.assign(size_t(getNumKnots()) + size_t(getNumCVs()) * (empty ? 0 : cvSize), 0.0);
  knots = n ? m_data.data() + deg : nullptr;
  cvs = n ? m_data.data() + getNumKnots() : nullptr;
  for (int i = 0; rational && i < getNumCVs(); ++i) cvs[size_t(i) * cvSize + dim] = 1;
  modified();
}

void nqCompactSpline::fromNQ(const nq_spline* s) {
  if (!s || !s->first) return initialize(0, 0, 0, 0, false);
  const nqi::SplineArrays b = nqi::loadRaw(s);
  initialize(s->n, s->deg, s->form, s->dim, s->rat);
  nqi::toCompactKnots(b.t, n, deg, form, knots - deg);
  std::copy(b.P.begin(), b.P.end(), cvs);
}

nq_spline* nqCompactSpline::toNQ() const {
  nqi::SplineArrays b{cvSize, deg, n, 0, form, {}, {}};
  if (!n || !nqi::fromCompactKnots(knots, n, deg, b.t)) return nullptr;
  b.P.assign(cvs, cvs + size_t(getNumCVs()) * cvSize);
  nqi::dropSurplusKnots(b);
  nq_spline* s = nqi::make(b);
  s->dim = dim;
  s->rat = rational;
  return s;
}

void nqCompactSpline::getDomain(double& t0, double& t1) const {
  t0 = n ? knots[0] : 0;
  t1 = n ? knots[n] : 0;
}

void nqCompactSpline::getBoundingBox(double* min, double* max) const {
  nqi::Box box;
  for (int i = 0; i < getNumCVs(); ++i) box.add(cvs + size_t(i) * cvSize, dim);
  if (box.empty()) box.add(nullptr, 0);
  std::copy_n(box.b.min, 3, min);
  std::copy_n(box.b.max, 3, max);
}

int nqCompactSpline::eval(double t, double* P, double* D1, double* D2) const {
  return eval(nullptr, t, P, D1, D2);
}
int nqCompactSpline::eval(nqCompactSplineEval* context, double t, double* P, double* D1,
                          double* D2) const {
  return eval_n(context, t, true, D2 ? 2 : D1 ? 1 : 0, P, D1, D2);
}

int nqCompactSpline::eval_n(nqCompactSplineEval* context, double t, bool above, int k, double* P,
                            double* D1, double* D2, double* D3) const {
  if (!n) return -1;
  if (deg == 3 && dim == 3 && !rational && k <= 1 && t >= knots[0] && t <= knots[n] &&
      evalPlainCubic(*this, t, above ? 1 : -1, P, k == 1 ? D1 : nullptr))
    return 0;
  if (!context) {
    nqCompactSplineEval own;
    return eval_n(&own, t, above, k, P, D1, D2, D3);
  }
  k = std::clamp(k, 0, 3);
  const int status = context->t.set(knots, n, deg, form > 0, t, above ? 1 : -1, k);
  double* const out[] = {P, D1, D2, D3};
  if (status == -2) {  // a single point
    for (int r = 0; r <= k; ++r)
      if (out[r]) r ? nq_V_zero(out[r], dim) : nq_V_copy(cvs, out[r], dim);
    return -1;
  }
  const bool weighted = rational && !m_equalWeights.load(std::memory_order_relaxed);
  const int width = dim + weighted;
  const double* N = context->t.functions();
  const double* first = cvs + size_t(context->t.span()) * cvSize;
  nqi::Scratch<16> sums((k + 1) * width);
  for (int r = 0; r <= k; ++r, N += deg + 1) {
    double* sum = sums + r * width;
    nq_V_zero(sum, width);
    const double* Q = first;
    for (int i = 0; i <= deg; ++i, Q += cvSize) {
      const double f = weighted ? N[i] * Q[dim] : N[i];
      for (int c = 0; c < dim; ++c) sum[c] += f * Q[c];
      if (weighted) sum[dim] += f;
    }
  }
  nqi::Scratch<16> points((k + 1) * dim);
  if (weighted) nqi::dehomogenise(dim, k, sums, points);
  for (int r = 0; r <= k; ++r)
    if (out[r]) nq_V_copy((weighted ? points : sums) + r * dim, out[r], dim);
  return status;
}

void nqCompactSpline::setReallyRational(double tol) const {
  double lo = HUGE_VAL, hi = -HUGE_VAL;
  for (int i = 0; rational && i < getNumCVs(); ++i) {
    const double w = cvs[size_t(i) * cvSize + dim];
    lo = std::min(lo, w);
    hi = std::max(hi, w);
  }
  m_equalWeights = rational && hi - lo <= tol;
}

void nqCompactSpline::print(void (*line)(const char*)) const {
  char text[400];
  std::snprintf(text, sizeof text, "degree %d, %d spans, dimension %d, form %d%s", deg, n, dim,
                form, rational ? ", rational" : "");
  line(text);
  for (int i = -deg; n && i <= n + deg; ++i) {
    std::snprintf(text, sizeof text, "knot %d: %.17g", i, knots[i]);
    line(text);
  }
  for (int i = 0; i < getNumCVs(); ++i) {
    int at = std::snprintf(text, sizeof text, "point %d:", i);
    for (int c = 0; c < std::min(cvSize, 15); ++c)
      at += std::snprintf(text + at, sizeof text - at, " %.17g", cvs[size_t(i) * cvSize + c]);
    line(text);
  }
}

nqCompactSplineEval* getSplineEvalCtx(const nqCompactSpline& s) {
  return s.n ? new nqCompactSplineEval : nullptr;
}
void returnSplineEvalCtx(nqCompactSplineEval* context) { delete context; }

}  // namespace krNQ
