/*
 * Builds splines from scratch: empty ones, lines, exact conics as rational quadratics and
 * polynomial arcs, and at the end point lists and nested arrays. The builders fill a SplineArrays
 * with points and knots, and nqi::make turns it into a spline. Circles are first reduced to a
 * centre and two axes, from which conicArc makes the points. Unusable input gives null; functions
 * with a `status` also set it to 1 and do nothing when it is already positive on entry.
 */
#include <algorithm>
#include <cmath>
#include <numbers>

#include "nq/Ring.h"
#include "nq/nq_curve.h"
#include "nqInternal/records/Allocation.h"
#include "nqInternal/splines/ConicArc.h"

using nqi::SplineArrays;
using std::numbers::pi;

// ---- Empty splines

namespace {

// Coordinates are 0 and weights 1, since a weight of 0 would leave nothing to divide by. Degree 3
// with n = 4 has 9 knots: 0 0 0 1 2 3 4 4 4 when clamped, and -2 ... 6 for form 2, where the knots
// go on evenly beyond the domain.
SplineArrays blank(int dim, int deg, int n, int rat, int form) {
  SplineArrays b{dim, deg, n, rat ? 1 : 0, form, std::vector<double>(n + 2 * deg - 1), {}};
  b.P.resize(size_t(b.points()) * b.stride());
  if (rat)
    for (int i = 0; i < b.points(); ++i) b.point(i)[dim] = 1;
  for (int i = 1 - deg; i < n + deg; ++i) b.knot(i) = form == 2 ? i : std::clamp(i, 0, n);
  return b;
}

}  // namespace

// The domain is 0 ... n with simple inner knots. The new spline is linked between `next` and
// `prev`; the last argument is ignored.
nq_spline* nq_bld_bs_kn(int dim, nq_spline* next, nq_spline* prev, int tag, int deg, int n, int rat,
                        int form, int) {
  if (dim < 1 || deg < 1 || n < 1) return nullptr;
  nq_spline* s = nqi::make(blank(dim, deg, n, rat, form));
  nqi::link(s, next, prev);
  s->tag = tag;
  return s;
}

nq_spline* nq_bld_bs(int dim, nq_spline* next, nq_spline* prev, int tag, int deg, int n, int rat) {
  return nq_bld_bs_kn(dim, next, prev, tag, deg, n, rat, 0, 0);
}

// Takes degree, knots and form from `like`, but has zero points of dimension `dim` and no weights.
// The last argument is ignored.
nq_spline* nq_bld_bskn(const nq_spline* like, int dim, double) {
  if (!like || !like->first || dim < 1) return nullptr;
  SplineArrays b = nqi::load(like);
  b.dim = dim;
  b.rat = 0;
  b.P.assign(size_t(b.points()) * dim, 0);
  return nqi::make(b);
}

// `knots` must hold n + 2 * deg - 1 ascending values, which are copied; for a cubic with n = 1
// these are 6. The control points start at 0.
nq_spline* nq_bs_array(int deg, int n, const double* knots, int dim) {
  if (dim < 1 || deg < 1 || n < 1 || !knots) return nullptr;
  SplineArrays b = blank(dim, deg, n, 0, -2);
  std::copy_n(knots, b.t.size(), b.t.begin());
  return nqi::make(b);
}

nq_spline* nq_Bez_get(int deg, int rat, int form, int dim) {
  return nq_bld_bs_kn(dim, nullptr, nullptr, 0, deg, 1, rat, form, 0);
}
void nq_Bez_ret(nq_spline* s) { nq_delete(&s); }

// Spaces the breaks evenly over t0 ... t1 and keeps multiplicities. Nodes of a multiple knot share
// one stored value, so a new break is recognised by a different address. Comparing addresses also
// means that values already overwritten do not disturb the count.
int nq_set_bs_unif_kn(nq_spline* s, double t0, double t1) {
  if (!s || !s->first || !(t0 < t1)) return -1;
  int spans = 0;
  for (const nq_cnd* node = s->first; node != s->end; node = node->next)
    spans += node->kn != node->next->kn;
  if (!spans) return -1;
  // Example: 4 spans over 0 ... 2 give a step of 0.5. The break with number `spans` is set to t1
  // itself, so rounding cannot move the end of the domain.
  const double step = (t1 - t0) / spans;
  int i = 0;
  for (nq_cnd* node = s->first; node; node = node->next) {
    if (node->prev && node != s->first && node->kn != node->prev->kn) ++i;
    *node->kn = i == spans ? t1 : t0 + i * step;
  }
  // The nodes before the first are numbered downwards from 0, so separate knots there continue
  // evenly below t0, and those sharing the first knot remain at t0.
  i = 0;
  for (nq_cnd* node = s->first; node->prev; node = node->prev) {
    if (node->kn != node->prev->kn) --i;
    *node->prev->kn = t0 + i * step;
  }
  return 0;
}

// ---- Lines

nq_spline* nq_bs_line_t2pt(double t0, double t1, const double* P0, const double* P1, int dim) {
  if (dim < 1 || !(t0 < t1) || !P0 || !P1) return nullptr;
  // One span of degree 1 has n + 2 * deg - 1 = 2 knots, which are the two ends.
  SplineArrays b{dim, 1, 1, 0, 0, {t0, t1}, {}};
  b.P.assign(P0, P0 + dim);
  b.P.insert(b.P.end(), P1, P1 + dim);
  return nqi::make(b);
}

// The parameter is the length along the line: from (0, 0) to (3, 4) it runs over 0 ... 5. Points
// that coincide get the domain 0 ... 1, because an empty one would be refused.
nq_spline* nq_bs_line_2pt(const double* P0, const double* P1, int dim) {
  if (dim < 1 || !P0 || !P1) return nullptr;
  const double length = nq_v_dist(P0, P1, dim);
  return nq_bs_line_t2pt(0, length > NQ_tol_knot ? length : 1, P0, P1, dim);
}

nq_curve* nq_crv_line_t2pt(double t0, double t1, const double* P0, const double* P1, int dim) {
  return nq_crv_bs(nq_bs_line_t2pt(t0, t1, P0, P1, dim));
}
nq_curve* nq_crv_line_2pt(const double* P0, const double* P1, int dim) {
  return nq_crv_bs(nq_bs_line_2pt(P0, P1, dim));
}

// ---- Exact conics

namespace nqi {

// Makes the arc C + X cos a + Y sin a for a from a0 to a1 in spans of at most `most`, while the
// parameter runs from t0 to t1. a1 may be less than a0. X and Y contain the radii and need not be
// perpendicular, so ellipses work too. `most` must stay below pi, where w would become 0.
SplineArrays conicArc(const double* C, const double* X, const double* Y, int dim, double a0,
                      double a1, double t0, double t1, double most) {
  // The small deduction keeps rounding from adding a span: exactly a quarter turn stays one. Three
  // quarters with `most` = pi / 2 give 3 spans, 7 points, n = 5 and 4 double knots.
  const int spans = std::max(1, int(std::ceil(std::abs(a1 - a0) / most - 1e-9)));
  const bool full = std::abs(std::abs(a1 - a0) - 2 * pi) < 1e-12;
  const double half = 0.5 * (a1 - a0) / spans, w = std::cos(half);
  SplineArrays b{dim, 2, 2 * spans - 1, 1, full ? 1 : 0, {}, {}};
  for (int i = 0; i <= 2 * spans; ++i) {
    const double a = i == 2 * spans ? a1 : a0 + i * half;
    // Homogeneous: the crossing of the tangents lies at 1 / w times the radius and has weight w.
    const double weight = i % 2 ? w : 1;
    // In homogeneous form the factor 1 / w of the radius and the weight w cancel out in the X and
    // Y parts, so C alone is multiplied by the weight.
    for (int c = 0; c < dim; ++c)
      b.P.push_back(weight * C[c] + std::cos(a) * X[c] + std::sin(a) * Y[c]);
    b.P.push_back(weight);
    if (i % 2 == 0) {
      // For even i, i / 2 is the number of the break. The breaks are evenly spaced in t as in the
      // angle, and the last one is t1 without rounding.
      const double t = i == 2 * spans ? t1 : t0 + (t1 - t0) * (i / 2) / spans;
      b.t.insert(b.t.end(), 2, t);
    }
  }
  // cos and sin of the end angle differ from those of the start by rounding; the copy closes the
  // full turn exactly.
  if (full) std::copy_n(b.point(0), b.stride(), b.point(b.points() - 1));
  return b;
}

}  // namespace nqi

namespace {

// A point or vector with its missing coordinates 0.
struct Space {
  double x[3] = {};
  Space() = default;
  // Copies at most three values, so P needs no more than `dim` of them.
  Space(const double* P, int dim) { std::copy_n(P, std::min(dim, 3), x); }
  operator const double*() const { return x; }
  operator double*() { return x; }
};

// The axes of a circle: X towards S with length r, Y a quarter turn on, right-handed about N (about
// z when null).
bool circleAxes(const double* C, const double* N, double r, const double* S, int dim, Space& X,
                Space& Y) {
  // S gives only the direction of X: its part along the axis is removed and the length set to r.
  // Fails when N has no direction or S lies on the axis, as X is undefined then.
  Space axis;
  axis[2] = 1;
  if (N && dim > 2 && !nq_V_unit(N, axis, 3)) return false;
  // In the plane only the sign of N[2] matters, and a negative one reverses the sense of rotation.
  // N must therefore have three entries even when `dim` is 2.
  if (N && dim == 2 && N[2] < 0) axis[2] = -1;
  nq_V_AmB(Space(S, dim), Space(C, dim), X, 3);
  nq_V_peq(-nq_v_dot(X, axis, 3), axis, X, 3);
  if (!nq_V_unit(X, X, 3)) return false;
  // Has to come before the scaling: axis and X are perpendicular unit vectors here, so Y is one
  // too. With the axis z and X = (1, 0, 0), Y becomes (0, 1, 0).
  nq_V_AxB(axis, X, Y);
  nq_V_aA(r, X, X, 3);
  nq_V_aA(r, Y, Y, 3);
  return true;
}

void setStatus(int* status, int value) {
  if (status) *status = value;
}
// Values below 0 do not count as a failure, and a null `status` is allowed.
bool failedBefore(const int* status) { return status && *status > 0; }

struct Circle {
  Space C, X, Y;     // X points to the first point, the second is passed before the third
  double angle = 0;  // of the third point
};
bool circleThrough(const double* P0, const double* P1, const double* P2, int dim, Circle& circle) {
  // Starts at 1, so that the points count as collinear unless the test says otherwise.
  int colin = 1;
  if (dim < 2 || dim > 3 || !P0 || !P1 || !P2) return false;
  nq_q_3pt_colin(P0, P1, P2, dim, &colin);
  if (colin) return false;
  const Space A(P0, dim), B(P1, dim), D(P2, dim);
  Space b, d, N, Nxb, dxN;
  nq_V_AmB(B, A, b, 3);
  nq_V_AmB(D, A, d, 3);
  // This normal makes the turn from P0 over P1 to P2 positive, so P1 has a smaller angle than P2.
  nq_V_AxB(b, d, N);
  // Centre of the circle about the triangle, seen from A.
  nq_V_AxB(N, b, Nxb);
  nq_V_AxB(d, N, dxN);
  const double bb = nq_v_dot(b, b, 3), dd = nq_v_dot(d, d, 3), f = 0.5 / nq_v_dot(N, N, 3);
  // Example: b = (1, 0) and d = (0, 1) give N = (0, 0, 1), N x b = (0, 1), d x N = (1, 0) and f =
  // 0.5, hence the centre (0.5, 0.5) as seen from A.
  for (int i = 0; i < 3; ++i) circle.C[i] = A[i] + f * (dd * Nxb[i] + bb * dxN[i]);
  if (!circleAxes(circle.C, N, nq_v_dist(A, circle.C, 3), A, 3, circle.X, circle.Y)) return false;
  circle.angle =
      std::atan2(nq_v_difdot(D, circle.C, circle.Y, 3), nq_v_difdot(D, circle.C, circle.X, 3));
  // atan2 gives -pi ... pi, but the arc runs forward from the first point: -pi / 2 becomes 3 pi /
  // 2.
  if (circle.angle <= 0) circle.angle += 2 * pi;
  return true;
}

// The circle starts at P0, and its parameter is the angle 0 ... 2 pi. `most` decides the number of
// spans, 4 for pi / 2 and 24 for pi / 12.
nq_spline* fullCircle(const double* P0, const double* P1, const double* P2, int dim, double most,
                      int* status) {
  if (failedBefore(status)) return nullptr;
  Circle c;
  if (!circleThrough(P0, P1, P2, dim, c)) {
    setStatus(status, 1);
    return nullptr;
  }
  return nqi::make(nqi::conicArc(c.C, c.X, c.Y, dim, 0, 2 * pi, 0, 2 * pi, most));
}

}  // namespace

// The angles count from the direction of S. The parameter rises even when the arc runs backwards:
// a0 = 1 and a1 = 0 give the domain 1 ... 2, on which the angle falls from 1 to 0.
nq_spline* nq_bs_carc_ang(const double* C, const double* N, double r, const double* S, double a0,
                          double a1, int dim) {
  Space X, Y;
  if (dim < 2 || dim > 3 || !(r > 0) || !(std::abs(a1 - a0) > NQ_tol_knot) || !C || !S ||
      !circleAxes(C, N, r, S, dim, X, Y))
    return nullptr;
  return nqi::make(nqi::conicArc(C, X, Y, dim, a0, a1, a0, a0 + std::abs(a1 - a0), pi / 2));
}

nq_curve* nq_crv_carc_ang(const double* C, const double* N, double r, const double* S, double a0,
                          double a1, int dim) {
  return nq_crv_bs(nq_bs_carc_ang(C, N, r, S, a0, a1, dim));
}

nq_spline* nq_bs_carc_radius(const double* P0, const double* P1, const double* C, const double* N,
                             double r, int dim, int* status) {
  if (failedBefore(status)) return nullptr;
  Space X, Y;
  if (dim < 2 || dim > 3 || !(r > 0) || !P0 || !P1 || !C || !circleAxes(C, N, r, P0, dim, X, Y)) {
    setStatus(status, 1);
    return nullptr;
  }
  // With Y reversed, the angles below count the other way round about N.
  nq_V_neg(Y, Y, 3);  // left-handed
  const Space to(P1, dim), centre(C, dim);
  double angle = std::atan2(nq_v_difdot(to, centre, Y, 3), nq_v_difdot(to, centre, X, 3));
  // An end point at the start, within the tolerance, means a full circle and not an empty arc.
  if (angle <= NQ_tol_knot) angle += 2 * pi;
  nq_spline* s = nqi::make(nqi::conicArc(C, X, Y, dim, 0, angle, 0, angle, pi / 2));
  // The given points are the ends, as far as they lie on the circle.
  if (nq_q_dist2(s->first->crd, P0, NQ_tol_dist2, dim)) nq_V_copy(P0, s->first->crd, dim);
  // The ends have weight 1, so the given coordinates can be written into the homogeneous points as
  // they are. Points away from the circle leave the calculated ends in place.
  nq_cnd* last = nq_cnd_bs_right(s);
  if (nq_q_dist2(last->crd, P1, NQ_tol_dist2, dim)) nq_V_copy(P1, last->crd, dim);
  return s;
}

nq_spline* nq_bs_cir_3pt(const double* P0, const double* P1, const double* P2, int dim,
                         int* status) {
  return fullCircle(P0, P1, P2, dim, pi / 2, status);
}
// Within a rational span the speed varies a little, and less so the shorter the span. With 24
// spans the parameter is therefore closer to being proportional to the arc length than with 4.
nq_spline* nq_bs_arclen_cir_3pt(const double* P0, const double* P1, const double* P2, int dim,
                                int* status) {
  return fullCircle(P0, P1, P2, dim, pi / 12, status);
}

// The arc runs from P0 through P1 to P2, with the angle as its parameter.
nq_curve* nq_crv_carc_3pt(const double* P0, const double* P1, const double* P2, int dim) {
  Circle c;
  if (!circleThrough(P0, P1, P2, dim, c)) return nullptr;
  return nq_crv_bs(nqi::make(nqi::conicArc(c.C, c.X, c.Y, dim, 0, c.angle, 0, c.angle, pi / 2)));
}

// A and B are the half axes with their lengths. Unlike the circular arc, this one requires a1 to
// be greater than a0.
nq_spline* nq_bs_ell(const double* C, const double* A, const double* B, double a0, double a1,
                     int dim, int* status) {
  if (failedBefore(status)) return nullptr;
  if (dim < 1 || !C || !A || !B || !(a1 - a0 > NQ_tol_knot)) {
    setStatus(status, 1);
    return nullptr;
  }
  return nqi::make(nqi::conicArc(C, A, B, dim, a0, a1, a0, a1, pi / 2));
}

nq_spline* nq_bs_hyper(const double* C, const double* Y, double b, const double* X, double a,
                       const double* P0, const double* P1, int dim) {
  if (dim < 2 || !C || !X || !Y || !P0 || !P1 || !(b != 0)) return nullptr;
  // The branch is C + a X cosh(u) + b Y sinh(u), so u follows from the Y coordinate alone. This
  // presumes that X and Y are perpendicular unit vectors and that both points lie on the branch.
  const double x0 = std::asinh(nq_v_difdot(P0, C, Y, dim) / b);
  const double x1 = std::asinh(nq_v_difdot(P1, C, Y, dim) / b);
  const double middle = 0.5 * (x0 + x1), w = std::cosh(0.5 * (x1 - x0));
  SplineArrays s{dim, 2, 1, 1, 0, {0, 0, 1, 1}, {}};
  s.P.resize(3 * (dim + 1));
  for (int i = 0; i < dim; ++i) {
    s.point(0)[i] = P0[i];
    // Crossing of the end tangents, times its weight w. For u from -1 to 1, w is cosh 1, about
    // 1.543, and the point lies at C + a X / 1.543, between the centre and the vertex.
    s.point(1)[i] = w * C[i] + a * X[i] * std::cosh(middle) + b * Y[i] * std::sinh(middle);
    s.point(2)[i] = P1[i];
  }
  s.point(0)[dim] = s.point(2)[dim] = 1;
  s.point(1)[dim] = w;
  return nqi::make(s);
}

nq_spline* nq_bs_parab(const double* C, const double* Y, const double* X, double f,
                       const double* P0, const double* P1, int dim) {
  if (dim < 2 || !C || !X || !Y || !P0 || !P1 || !(f != 0)) return nullptr;
  // In the axes X and Y, taken as perpendicular unit vectors, the parabola is x = y * y / (4 f).
  // The end tangents cross at x = y0 * y1 / (4 f) and the mean of y0 and y1. For f = 1 and y = -2
  // and 2 this is x = -1, and the curve passes through the vertex halfway.
  const double y0 = nq_v_difdot(P0, C, Y, dim), y1 = nq_v_difdot(P1, C, Y, dim);
  SplineArrays s{dim, 2, 1, 0, 0, {0, 0, 1, 1}, {}};
  s.P.resize(3 * dim);
  for (int i = 0; i < dim; ++i) {
    s.point(0)[i] = P0[i];
    s.point(1)[i] = C[i] + X[i] * y0 * y1 / (4 * f) + Y[i] * 0.5 * (y0 + y1);
    s.point(2)[i] = P1[i];
  }
  return nqi::make(s);
}

// ---- Polynomial arcs

void NQI_setArcPlacement(nq_arc_place* place, const double* C, const double* X, const double* Y,
                         int dim) {
  *place = {};
  place->dim = dim;
  // `place` was cleared before, so in the plane the third coordinates are 0.
  std::copy_n(C, std::min(dim, 3), place->C);
  std::copy_n(X, std::min(dim, 3), place->X);
  std::copy_n(Y, std::min(dim, 3), place->Y);
}
// One of the two entries is always 0 here: NQI_createArc takes n when it is positive and otherwise
// derives the spans from the tolerance.
void NQI_setArcPrecisionByTolerance(nq_arc_prec* precision, double tol) { *precision = {tol, 0}; }
void NQI_setArcPrecisionByNumSpans(nq_arc_prec* precision, int n) { *precision = {0, n}; }

int NQI_numSpansNeededForArc(double tol, int deg, double r, double angle) {
  angle = std::abs(angle);
  // At least one span per quarter turn. Without a positive tolerance and radius this is also the
  // result.
  const int least = std::max(1, int(std::ceil(angle / (pi / 2) - 1e-9)));
  if (!(tol > 0) || !(r > 0)) return least;
  // Quadratics stray by r (c + 1 / c) / 2 - r, c the cosine of half the span's angle; cubics with
  // the right end tangents by a sixth power.
  const double e = 1 + tol / r;
  // For quadratics (c + 1 / c) / 2 = e is solved for c. For the other degrees the error of a
  // quarter turn is 2.7253e-4 r, and a 64th of that halves the permitted angle.
  const double most = deg == 2 ? 2 * std::acos(e - std::sqrt(e * e - 1))
                               : pi / 2 * std::pow(tol / (2.7253e-4 * r), 1.0 / 6);
  // The limit is applied before the conversion, because a tiny tolerance can make the quotient
  // infinite or too large for an int.
  return std::max(least, int(std::min(std::ceil(angle / most), 10000.0)));
}

// Approximates the arc by a polynomial spline over the angle. Degree 2 is built directly, higher
// degrees as cubic spans that are then raised to `deg`. X and Y of the placement must be unit
// vectors, since r is applied here. Modes 1 and 2 make the ends meet and presume a full turn.
nq_spline* NQI_createArc(const nq_arc_place* place, const nq_arc_prec* precision, double r,
                         double a0, double a1, int deg, int mode) {
  if (!place || !precision || place->dim < 2 || place->dim > 3 || deg < 2 || !(r > 0) ||
      !(a1 - a0 > NQ_tol_knot))
    return nullptr;
  const int dim = place->dim;
  const int spans = std::max(
      precision->n > 0 ? precision->n : NQI_numSpansNeededForArc(precision->tol, deg, r, a1 - a0),
      mode == 2 ? 3 : 1);
  const double step = (a1 - a0) / spans;
  // Appends the point at `radius` in the direction a, moved by `tangent` along the direction of
  // travel there.
  const auto add = [&](SplineArrays& b, double a, double radius, double tangent) {
    const double c = std::cos(a), s = std::sin(a);
    for (int i = 0; i < dim; ++i)
      b.P.push_back(place->C[i] + place->X[i] * (radius * c - tangent * s) +
                    place->Y[i] * (radius * s + tangent * c));
  };
  const auto at = [&](int i) { return i == spans ? a1 : a0 + i * step; };

  SplineArrays b;
  if (deg == 2) {
    // Inner control points are the crossings of neighbouring end tangents.
    const double outer = r / std::cos(0.5 * step);
    b = blank(dim, 2, spans, 0, mode);
    // The points are appended by `add`, so the zeros from `blank` must go first. Either way spans
    // + 2 points follow: both ends and the crossings between them, or for mode 2 crossings alone,
    // beginning one span early.
    b.P.clear();
    if (mode != 2) add(b, a0, r, 0);
    for (int i = mode == 2 ? -1 : 0; i < (mode == 2 ? spans + 1 : spans); ++i)
      add(b, a0 + (i + 0.5) * step, outer, 0);
    if (mode != 2) add(b, a1, r, 0);
    // Replaces the integer knots by angles. For mode 2 they continue one step beyond either end.
    for (int i = -1; i <= spans + 1; ++i) b.knot(i) = at(mode == 2 ? i : std::clamp(i, 0, spans));
  } else {
    // Distance of the inner points from the ends of a cubic span, with which its middle lies on
    // the circle. For a quarter turn it is about 0.5523 r.
    const double arm = 4.0 / 3 * std::tan(0.25 * step) * r;
    b = SplineArrays{dim, 3, 3 * (spans - 1) + 1, 0, mode ? 1 : 0, {}, {}};
    std::vector<nqi::KnotRun> runs;
    for (int i = 0; i <= spans; ++i) {
      if (i) add(b, at(i), r, -arm);
      add(b, at(i), r, 0);
      if (i < spans) add(b, at(i), r, arm);
      b.t.insert(b.t.end(), 3, at(i));
      // The arms on both sides of a break have the same length, so a double knot is enough for the
      // cubic.
      runs.push_back({at(i), 2});
    }
    b = nqi::reknot(b, runs);  // the spans meet with continuous tangents
    nqi::elevate(b, deg);
    if (mode == 2) nqi::wrap(b, deg - 1);
  }
  if (mode == 1) std::copy_n(b.point(0), dim, b.point(b.points() - 1));
  // A periodic spline repeats its first `deg` points at the end. Copying them removes differences
  // due to rounding.
  if (mode == 2) std::copy_n(b.point(0), size_t(b.deg) * dim, b.point(b.n));
  return nqi::make(b);
}

// ---- Point lists and arrays

nq_cpl* nq_bld_cpl(nq_cpt* first, nq_cpt* last, int n, int dim) {
  // Stores the chain as it is given; n and `dim` must fit the points, as nothing is counted here.
  auto* list = nqi::create<nq_cpl>(NQ_K_CPL);
  list->first = first;
  list->last = last;
  list->n = n;
  list->dim = dim;
  return list;
}
nq_cpll* nq_bld_cpl_l() { return nqi::create<nq_cpll>(NQ_K_CPLL); }

namespace {

// A point with its coordinates behind it.
struct PointBlock : nq_cpt {
  // Size of the whole block, kept because the release needs it and the point itself does not know
  // its dimension.
  size_t bytes;
};

}  // namespace

// Point and coordinates form one block, so one release frees both. With `prev` alone the point
// goes behind it, before any successor that is already there; with `next` alone it goes directly
// before that.
nq_cpt* nq_bld_cpt(nq_cpt* next, nq_cpt* prev, const double* P, int dim) {
  if (dim < 1) return nullptr;
  const size_t bytes = sizeof(PointBlock) + sizeof(double) * dim;
  auto* point = reinterpret_cast<PointBlock*>(nqi::allocate<char>(bytes));
  point->bytes = bytes;
  point->crd = reinterpret_cast<double*>(point + 1);
  if (P) std::copy_n(P, dim, point->crd);
  // Point lists end in null: a new point goes between the two or takes the missing neighbour over.
  if (prev && !next) next = prev->next;
  if (next && !prev) prev = next->prev;
  point->next = next;
  point->prev = prev;
  if (next) next->prev = point;
  if (prev) prev->next = point;
  return point;
}

// In an empty list `last` is null, so the new point stands alone and becomes the first as well. A
// list with a dimension below 1 gives -1 and stays unchanged.
int nq_cpl_app_pt(nq_cpl* list, const double* P) {
  if (!list) return -1;
  nq_cpt* point = nq_bld_cpt(nullptr, list->last, P, list->dim);
  if (!point) return -1;
  if (!list->first) list->first = point;
  list->last = point;
  ++list->n;
  return 0;
}

// Closes the gap between the neighbours and frees the point. An nq_cpl that holds it is not
// updated, so the caller must adjust `first`, `last` and n. The point must come from nq_bld_cpt,
// since the size is read from its block.
void nq_db_cpt(nq_cpt* point) {
  if (!point) return;
  if (point->next) point->next->prev = point->prev;
  if (point->prev) point->prev->next = point->next;
  nqi::release(reinterpret_cast<char*>(point), static_cast<PointBlock*>(point)->bytes);
}

// Gives entries[i][j][c] with n entries of `nvec` vectors of three coordinates, all in one block:
// first the entry pointers, then the vector pointers, then the numbers. For nvec = 2 and n = 3
// these are 3 and 6 pointers and 18 numbers, and entries[2][1] points to number 15.
double*** nq_bld_sp_ary(int nvec, int n) {
  if (nvec < 1 || n < 1) return nullptr;
  const size_t vectors = size_t(n) * nvec;
  const size_t bytes =
      sizeof(double**) * n + sizeof(double*) * vectors + sizeof(double) * 3 * vectors;
  auto*** entries = reinterpret_cast<double***>(nqi::allocate<char>(bytes));
  auto** vector = reinterpret_cast<double**>(entries + n);
  auto* values = reinterpret_cast<double*>(vector + vectors);
  for (size_t i = 0; i < vectors; ++i) vector[i] = values + 3 * i;
  for (int i = 0; i < n; ++i) entries[i] = vector + size_t(i) * nvec;
  return entries;
}
