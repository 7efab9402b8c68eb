/*
 * Finds where a spline turns back along a direction, meets a plane, or meets a line of constant
 * first coordinate. Two of the three work span by span on Bernstein coefficients, whose sign
 * changes locate the parameters, while the plane crossing starts with Newton and uses a search for
 * all crossings as its fallback. Rational splines stay homogeneous as long as possible, so weights
 * are multiplied in rather than divided out. The turning points come back as a linked list that
 * the caller releases with nq_db_bs_pt.
 */
#include <algorithm>
#include <cmath>
#include <vector>

#include "nq/nq_curve.h"
#include "nqInternal/records/Allocation.h"
#include "nqInternal/splines/Bernstein.h"

// Extremes in a direction, crossings with planes and lines.

using nqi::Bernstein;
using nqi::SplineArrays;

namespace {

// Sum of D[c] times the coordinates over one span, homogeneous, and its weights.
struct Component {
  Bernstein x, w;
  // Weights start at 1, so callers can use the same formulas for splines with and without weights.
  Component(const SplineArrays& b, int k, const double* D) : x(b.deg + 1), w(b.deg + 1, 1.0) {
    nqi::Scratch<64> points((b.deg + 1) * b.stride());
    nqi::bezierSpan(b, k, points);
    for (int i = 0; i <= b.deg; ++i) {
      const double* Q = points + i * b.stride();
      x[i] = nq_v_dot(D, Q, std::min(b.dim, 3));
      if (b.rat) w[i] = Q[b.dim];
    }
  }
};

double largest(const Bernstein& c) {
  double size = 0;
  for (double x : c) size = std::max(size, std::abs(x));
  return size;
}

}  // namespace

int nq_ext_dir_bs(const double* D, const nq_spline* s, nq_bs_pt** list, int* err) {
  *list = nullptr;
  // The list and the error are reset before any check, so both are defined on each return path.
  if (err) *err = 0;
  if (!D || !s || !s->first) {
    if (err) *err = 1;
    return -1;
  }
  const SplineArrays b = nqi::load(s);
  std::vector<std::pair<int, Bernstein>> slopes;
  double size = 0;
  for (int k = 0; k < b.n; ++k) {
    if (!(b.knot(k) < b.knot(k + 1))) continue;
    const Component c(b, k, D);
    Bernstein slope = nqi::differentiate(c.x);
    if (b.rat) {  // x' w - x w'
      // Only the numerator of the derivative of x / w is kept. The denominator w * w is positive
      // and cannot change the sign, which is all that is needed here.
      slope = nqi::multiply(slope, c.w);
      nqi::add(slope, -1, nqi::multiply(c.x, nqi::differentiate(c.w)));
    }
    size = std::max(size, largest(c.x) * largest(c.w));
    slopes.emplace_back(k, std::move(slope));
  }

  std::vector<double> found;
  // Coefficients below this are rounding noise and have no sign. The limit follows the largest
  // products over all spans, so scaling the curve does not alter the result.
  const double zero = 1e-13 * size;
  int last = 0;  // the sign with which the spans so far end
  for (const auto& [k, slope] : slopes) {
    // end starts from last, so a flat span passes the earlier sign on. If the slope rises, stays
    // flat and then falls, the turn is reported at the knot where the falling span begins.
    int first = 0, end = last;
    for (double x : slope)
      if (std::abs(x) > zero) {
        end = x > 0 ? 1 : -1;
        if (!first) first = end;
      }
    if (first && last && first != last) found.push_back(b.knot(k));
    // Roots are fractions of the span: 0.25 between the knots 2 and 4 gives 2.5.
    for (double x : nqi::signChanges(slope, zero))
      found.push_back(b.knot(k) + x * (b.knot(k + 1) - b.knot(k)));
    last = end;
  }

  nq_bs_pt* tail = nullptr;
  nqi::Scratch<16> P(s->dim);
  for (double t : found) {
    // The ends of the domain are not reported, and a parameter that does not increase is dropped,
    // so a turn found twice appears once.
    if (!(t > b.start() && t < b.end()) || (tail && t <= tail->t)) continue;
    auto* point = nqi::allocate<nq_bs_pt>();
    point->t = t;
    nq_eval1_0(t, s, P);
    nq_V_copy(P, point->P, std::min(s->dim, 3));
    point->prev = tail;
    (tail ? tail->next : *list) = point;
    tail = point;
  }
  return 0;
}

void nq_db_bs_pt(nq_bs_pt* list) {
  while (list) {
    nq_bs_pt* next = list->next;
    nqi::release(list);
    list = next;
  }
}

int nq_x_ebs_pln_it(const nq_spline* s, double t0, const double* P, const double* N, double tol,
                    double* t) {
  double unit[3];
  // The normal is scaled to length 1 so that height is a real distance and can be compared with
  // tol.
  if (!s || !s->first || s->dim > 3 || !P || !N || !nq_V_unit(N, unit, s->dim) || std::isnan(t0))
    return -1;
  if (!(tol > 0)) tol = NQ_tol_dist;
  const SplineArrays b = nqi::load(s);
  const int dim = b.dim, width = b.stride();
  if (nqi::span(b, b.start()) < 0) return -1;
  const auto height = [&](double at, double& slope) {
    // Room for a point and one derivative: 2 * 4 numbers with weights and 2 * 3 without. This
    // relies on the dimension having been limited to 3 above.
    double homogeneous[8], D[6];
    nqi::eval(b, at, 1, 1, homogeneous);
    if (b.rat)
      nqi::dehomogenise(dim, 1, homogeneous, D);
    else
      std::copy_n(homogeneous, 2 * width, D);
    slope = nq_v_dot(D + dim, unit, dim);
    return nq_v_difdot(D, P, unit, dim);
  };

  double slope, at = t0, here = height(at, slope);
  // Newton aims for a hundredth of tol, although anything within tol is accepted below. It also
  // stops where the slope vanishes, since the step would divide by it.
  for (int i = 0; i < 50 && std::abs(here) > 0.01 * tol && slope != 0; ++i) {
    double step = -here / slope, next = at, there = here, nextSlope = slope;
    // The step is halved until the height shrinks. If 30 trials do not achieve that, the iteration
    // gives up at the last good parameter.
    for (int half = 0; half < 30; ++half, step *= 0.5) {
      there = height(next = at + step, nextSlope);
      if (std::abs(there) < std::abs(here)) break;
    }
    if (!(std::abs(there) < std::abs(here))) break;
    at = next;
    here = there;
    slope = nextSlope;
  }
  if (std::abs(here) <= tol) {
    *t = at;
    return 0;
  }

  // Stuck at an extreme: take the crossing inside the domain that is nearest to t0.
  double best = HUGE_VAL, offset = 0;
  // The plane becomes the set of points whose product with unit equals offset, the form in which
  // crossings takes it.
  for (int c = 0; c < dim; ++c) offset += unit[c] * P[c];
  for (double found : nqi::crossings(b, unit, offset))
    if (std::abs(found - t0) < std::abs(best - t0)) best = found;
  if (best == HUGE_VAL) return -1;
  *t = best;
  return 0;
}

// Spans are scanned in parameter order and the first hit is returned, not the one with the
// smallest second coordinate. The result is 1 for a hit and 0 for none.
int nq_x_bs_rayu_v(double u, const nq_spline* uv, double* v, double* t) {
  if (!uv || !uv->first || uv->dim < 2 || std::isnan(u)) return 0;
  const SplineArrays b = nqi::load(uv);
  // Either output may be null when the caller does not need it.
  const auto hit = [&](double at) {
    nqi::Scratch<8> P(b.dim);
    nq_eval1_0(at, uv, P);
    if (v) *v = P[1];
    if (t) *t = at;
    return 1;
  };
  const double U[3] = {1, 0, 0};
  for (int k = 0; k < b.n; ++k) {
    if (!(b.knot(k) < b.knot(k + 1))) continue;
    Component c(b, k, U);
    // Where x / w = u, x - u * w is zero, so no division is needed. A line from 1 to 3 with u = 2
    // gives the coefficients -1 and 1, and so a root halfway through the span.
    nqi::add(c.x, -u, c.w);
    // An end on the line counts, also when the curve only touches it there.
    if (std::abs(c.x.front()) <= NQ_tol_knot * c.w.front()) return hit(b.knot(k));
    const std::vector<double> roots = nqi::signChanges(c.x);
    if (!roots.empty()) return hit(b.knot(k) + roots[0] * (b.knot(k + 1) - b.knot(k)));
    // The far end is tested after the roots because a crossing inside the span comes earlier.
    // Multiplying the tolerance by the weight makes it apply to the actual coordinate.
    if (std::abs(c.x.back()) <= NQ_tol_knot * c.w.back()) return hit(b.knot(k + 1));
  }
  return 0;
}
