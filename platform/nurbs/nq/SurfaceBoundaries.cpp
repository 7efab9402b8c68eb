/*
 * Builds a surface from three or four boundary curves by adding the two surfaces ruled between
 * opposite sides and taking off the bilinear surface through the corners. Curves become
 * homogeneous arrays, coons closes their corners, and a Side for each direction brings both curves
 * and the blending functions over one knot vector, so that the net is a plain sum of products of
 * coefficients. NQI_createBoundarySurface takes the sides in their places, while nq_srf_4bs first
 * searches for places and directions. The new surface belongs to the caller.
 */
#include <algorithm>
#include <array>
#include <cmath>
#include <limits>

#include "nq/nq_curve.h"
#include "nq/nq_surface.h"
#include "nqInternal/splines/SurfaceArrays.h"

// Surfaces through their boundary curves (bilinearly blended Coons surfaces).

using nqi::SplineArrays;

namespace {

// Curves with four coordinates (w x, w y, w z, w), treated as polynomial.
SplineArrays homogeneous(const nq_spline* c) {
  SplineArrays b = nqi::load(c);
  nqi::clamp(b);
  nqi::makeRational(b);
  // The stride stays four: the weight is merely counted as a fourth coordinate, so that later sums
  // and products treat it like the rest.
  b.dim += 1;
  b.rat = 0;
  b.form = -2;
  return b;
}

// A side that is one point, over the interval of the curve opposite.
SplineArrays pointCurve(const double* P, const SplineArrays& opposite) {
  return {4,
          1,
          1,
          0,
          0,
          {opposite.start(), opposite.end()},
          {P[0], P[1], P[2], 1, P[0], P[1], P[2], 1}};
}

SplineArrays coordinate(const SplineArrays& b, int c) {
  SplineArrays r{1, b.deg, b.n, 0, 0, b.t, {}};
  for (int i = 0; i < b.points(); ++i) r.P.push_back(b.point(i)[c]);
  return r;
}

SplineArrays multiply(const SplineArrays& scalar, const SplineArrays& b) {
  // A one-dimensional factor scales all components of b, its weight included: wh times a curve (wl
  // x, wl) gives (wh wl x, wh wl).
  nq_spline *x = nqi::make(scalar), *y = nqi::make(b), *xy = nq_bs_mult_bs(x, y, 1);
  SplineArrays r = nqi::load(xy);
  nq_delete(&x);
  nq_delete(&y);
  nq_delete(&xy);
  return r;
}

double* endPoint(SplineArrays& b, bool atEnd) { return b.point(atEnd ? b.points() - 1 : 0); }

// Moves the ends of two curves to the middle between them.
void closeCorner(SplineArrays& a, bool aEnd, SplineArrays& b, bool bEnd) {
  // The middle is taken between true points and then multiplied by each curve's own weight, which
  // stays as it is. With P = 2 at weight 2 (x = 1) and Q = 3 at weight 1, the middle is 2, so P
  // becomes 4 and Q stays 2 / 1.
  double *P = endPoint(a, aEnd), *Q = endPoint(b, bEnd);
  for (int c = 0; c < 3; ++c) {
    const double middle = 0.5 * (P[c] / P[3] + Q[c] / Q[3]);
    P[c] = middle * P[3];
    Q[c] = middle * Q[3];
  }
}

// Everything that a direction contributes, over one knot vector: both boundary curves, which share
// the weight function w, and the blending functions (1 - s) w and s w.
struct Side {
  SplineArrays low, high, blend0, blend1, w;

  Side(SplineArrays a, SplineArrays b) : low(std::move(a)), high(std::move(b)) {
    // From here on point i of one curve belongs to the same basis function as point i of the
    // other, so weights can be compared by index.
    nqi::makeCompatible(low, high);
    bool same = true, constant = true;
    // Weights that differ by a common factor describe the same function: 1, 0.7, 1 against 2, 1.4,
    // 2 gives f = 2, and dividing high by it leaves both curves with one w without raising the
    // degree.
    const double f = high.point(0)[3] / low.point(0)[3];
    for (int i = 0; i < low.points(); ++i) {
      const double wl = low.point(i)[3], wh = high.point(i)[3];
      same = same && std::abs(wh - f * wl) <= 1e-12 * std::abs(wh);
      constant = constant && std::abs(wl - low.point(0)[3]) <= 1e-12 * std::abs(wl);
    }
    if (same) {
      for (double& x : high.P) x /= f;
    } else {  // over the product of both weights
      // Both weight functions must be taken out before low is overwritten, as high still needs the
      // old wl. Afterwards both curves have the weight wl wh.
      const SplineArrays wl = coordinate(low, 3), wh = coordinate(high, 3);
      low = multiply(wh, low);
      high = multiply(wl, high);
      constant = false;
    }
    if (constant) {
      const double scale = low.point(0)[3];
      for (SplineArrays* b : {&low, &high})
        for (double& x : b->P) x /= scale;
      // Once scaled to weight one the curves are polynomial, and a linear w and plain blends
      // suffice, which keeps the degree down.
      w = SplineArrays{1, 1, 1, 0, 0, {low.start(), low.end()}, {1, 1}};
    } else {
      w = coordinate(low, 3);
    }
    const std::vector<double> domain{low.start(), low.end()};
    blend0 = SplineArrays{1, 1, 1, 0, 0, domain, {1, 0}};
    blend1 = SplineArrays{1, 1, 1, 0, 0, domain, {0, 1}};
    // The products can have a higher degree than low. The rounds below gather everything in low
    // first and then hand it on to high, which met low before the blends did.
    if (!constant) {
      blend0 = multiply(blend0, w);
      blend1 = multiply(blend1, w);
    }
    // Twice, so that all get every knot.
    for (int round = 0; round < 2; ++round)
      for (SplineArrays* b : {&high, &blend0, &blend1, &w}) nqi::makeCompatible(low, *b);
  }
};

// v = vmin, u = umax, v = vmax, u = umin, all with rising parameter.
nq_surface* coons(std::array<SplineArrays, 4> c) {
  // A side at u = umin or umax starts on c[0] and ends on c[2]. Without a common point at each
  // corner the corner term would not cancel, and the surface would miss its sides there.
  closeCorner(c[0], false, c[3], false);
  closeCorner(c[0], true, c[1], false);
  closeCorner(c[2], false, c[3], true);
  closeCorner(c[2], true, c[1], true);
  double corner[2][2][3];
  for (int i : {0, 1})
    for (int j : {0, 1}) {
      // Read after the corners are closed and before the curves are moved into the Sides. The
      // first index is the end in u, the second the end in v.
      const double* P = endPoint(c[j ? 2 : 0], i);
      for (int x = 0; x < 3; ++x) corner[i][j][x] = P[x] / P[3];
    }
  // The v direction keeps the interval of c[1], although c[3] is the low curve of its Side.
  nqi::mapTo(c[3], c[1].start(), c[1].end());
  const Side u(std::move(c[0]), std::move(c[2])), v(std::move(c[3]), std::move(c[1]));

  nqi::SurfaceArrays s;
  s.dim = 3;
  s.rat = 1;
  s.deg[0] = u.low.deg, s.deg[1] = v.low.deg;
  s.n[0] = u.low.n, s.n[1] = v.low.n;
  s.t[0] = u.low.t, s.t[1] = v.low.t;
  s.P.resize(size_t(s.points(0)) * s.points(1) * 4);
  bool rational = false;
  for (int i = 0; i < s.points(0); ++i)
    for (int j = 0; j < s.points(1); ++j) {
      // The blends carry the weight of their direction, and so do the curves, hence each term
      // below has the factor wu wv that P[3] divides out again. At the first corner with weights
      // of one, bu = bv = {1, 0} and the sum is C + C - C = C.
      const double bu[2] = {u.blend0.P[i], u.blend1.P[i]}, bv[2] = {v.blend0.P[j], v.blend1.P[j]};
      double* P = s.point(i, j);
      for (int x = 0; x < 3; ++x) {
        P[x] = u.low.point(i)[x] * bv[0] + u.high.point(i)[x] * bv[1] + v.low.point(j)[x] * bu[0] +
               v.high.point(j)[x] * bu[1];
        for (int k : {0, 1})
          for (int l : {0, 1}) P[x] -= corner[k][l][x] * bu[k] * bv[l];
      }
      P[3] = u.w.P[i] * v.w.P[j];
      rational = rational || std::abs(P[3] - 1) > 1e-12;
    }
  nq_surface* surface = nqi::make(s);
  if (!rational) {  // the weights stay behind the points unseen
    surface->ratu = surface->ratv = 0;
    nq_surface* plain = nq_copy(surface);
    nq_delete(&surface);
    surface = plain;
  }
  nq_set_formuv(surface);
  nq_set_poleuv(surface);
  return surface;
}

bool usable(const nq_spline* c) {
  double d[2];
  return c && c->dim == 3 && nq_domain(c, d) == 0 && d[0] < d[1];
}

}  // namespace

// The curves must already run with rising parameter in the order that coons expects; nothing is
// turned or rearranged here. Without d, a and b are opposite sides that both end at the common
// point, and c joins their starts. On unusable input the result is -1 and *s is null.
int NQI_createBoundarySurface(const nq_spline* a, const nq_spline* b, const nq_spline* c,
                              const nq_spline* d, int, int, nq_surface** s) {
  *s = nullptr;
  if (!usable(a) || !usable(b) || !usable(c) || (d && !usable(d))) return -1;
  if (d) {
    *s = coons({homogeneous(a), homogeneous(b), homogeneous(c), homogeneous(d)});
    return 0;
  }
  double A[3], B[3];
  nq_set_pt_soe_bs(a, 1, A);
  nq_set_pt_soe_bs(b, 1, B);
  // The point lies midway between the two ends, in case they do not quite meet.
  nq_V_mid(A, B, A, 3);
  const SplineArrays left = homogeneous(c);
  *s = coons({homogeneous(a), pointCurve(A, left), homogeneous(b), left});
  return 0;
}

// The first curve stays at v = vmin as given and sets the direction of u; the others may come in
// any order and direction.
nq_surface* nq_srf_4bs(const nq_spline* a, const nq_spline* b, const nq_spline* c,
                       const nq_spline* d) {
  if (!usable(a) || !usable(b) || !usable(c) || (d && !usable(d))) return nullptr;
  const nq_spline* curves[4] = {a, b, c, d};
  double ends[4][2][3];
  for (int i = 0; i < 4; ++i)
    for (int end : {0, 1})
      if (curves[i]) nq_set_pt_soe_bs(curves[i], end, ends[i][end]);

  // Where the others go (1 umax, 2 vmax, 3 umin) and which run backwards: the least sum of gaps at
  // the corners, the order of the arguments when equal.
  struct Placing {
    int place[4];
    int reversed;
    double gaps = HUGE_VAL;
  } best{};
  // Only the first `used` entries are permuted. With three curves place 2 is left to the point,
  // and the trailing 0 is just filler.
  std::array<int, 3> order = d ? std::array{1, 2, 3} : std::array{1, 3, 0};
  const size_t used = d ? 3 : 2;
  // next_permutation visits all orders only when it starts from the sorted one: 6 orders times 8
  // directions, or 2 times 4 without d.
  std::sort(order.begin(), order.begin() + used);
  const double slack = 1e-9;
  do {
    for (int reversed = 0; reversed < (d ? 8 : 4); ++reversed) {
      const double* corners[4][2] = {{ends[0][0], ends[0][1]}};  // by place, then end
      for (size_t i = 0; i < used; ++i) {
        // Bit i stands for argument i + 1. With order {2, 1, 3} and reversed = 1, b lies at vmax
        // and runs backwards.
        const int back = reversed >> i & 1;
        corners[order[i]][0] = ends[i + 1][back];
        corners[order[i]][1] = ends[i + 1][1 - back];
      }
      double gaps =
          nq_v_dist(corners[0][0], corners[3][0], 3) + nq_v_dist(corners[0][1], corners[1][0], 3);
      gaps += d ? nq_v_dist(corners[2][0], corners[3][1], 3) +
                      nq_v_dist(corners[2][1], corners[1][1], 3)
                : nq_v_dist(corners[1][1], corners[3][1], 3);
      // Gaps must shrink by more than the slack, so rounding cannot replace an earlier arrangement
      // that is equally good. Written this way the test also skips gaps that are not a number.
      if (!(gaps < best.gaps - slack)) continue;
      best.gaps = gaps;
      best.reversed = reversed;
      for (size_t i = 0; i < used; ++i) best.place[order[i]] = int(i) + 1;
    }
  } while (std::next_permutation(order.begin(), order.begin() + used));
  // Nothing was placed if no sum of gaps was finite, and best.place must not be used then.
  if (!(best.gaps < HUGE_VAL)) return nullptr;

  const auto placed = [&](int place) {
    // Valid only for places that the search filled: 1 and 3, and 2 only with d.
    const int i = best.place[place];
    SplineArrays b = homogeneous(curves[i]);
    if (best.reversed >> (i - 1) & 1) nqi::reverse(b);
    return b;
  };
  SplineArrays right = placed(1), left = placed(3);
  SplineArrays top;
  if (d) {
    top = placed(2);
  } else {  // the sides meet in a point
    double P[3];
    const double *A = endPoint(right, true), *B = endPoint(left, true);
    for (int x = 0; x < 3; ++x) P[x] = 0.5 * (A[x] / A[3] + B[x] / B[3]);
    top = pointCurve(P, homogeneous(a));
  }
  return coons({homogeneous(a), std::move(right), std::move(top), std::move(left)});
}
