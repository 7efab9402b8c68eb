#pragma once

#include <immintrin.h>

#include <algorithm>
#include <cmath>

#include "nq/nq_vector.h"
#include "nqInternal/records/Allocation.h"
#include "nqInternal/splines/Rows.h"

// Partials of surfaces from basis functions and control points.

namespace nqi {

// Sums control points with the basis functions: out[p][q] receives the partial of order p in u and
// q in v for p <= ku, q <= kv and p + q <= total. `points` stands on the first point; its nextRow()
// goes on in u, its next() in v.
template <class Points>
void contract(Points points, int mu, int mv, const double* Nu, const double* Nv, int ku, int kv,
              int total, int dim, bool rational, double* out) {
  const int width = dim + rational;
  std::fill_n(out, (ku + 1) * (kv + 1) * width, 0.0);
  Scratch<64> row((kv + 1) * width);
  double* const sum = row;
  for (int i = 0; i <= mu; ++i, points.nextRow()) {
    std::fill_n(sum, (kv + 1) * width, 0.0);
    for (int j = 0; j <= mv; ++j, points.next()) {
      const double* P = points.point();
      const double w = rational ? P[dim] : 1;
      for (int q = 0; q <= kv; ++q) {
        const double f = rational ? Nv[q * (mv + 1) + j] * w : Nv[q * (mv + 1) + j];
        for (int c = 0; c < dim; ++c) sum[q * width + c] += f * P[c];
        if (rational) sum[q * width + dim] += f;
      }
    }
    for (int p = 0; p <= ku; ++p) {
      const double f = Nu[p * (mu + 1) + i];
      for (int q = 0; q <= kv && p + q <= total; ++q)
        for (int c = 0; c < width; ++c)
          out[(p * (kv + 1) + q) * width + c] += f * sum[q * width + c];
    }
  }
}

// Quotient rule: from partials of (w x, w y, ..., w) to those of the point, in place with the
// weights left behind.
inline void dehomogenise(int dim, int ku, int kv, int total, double* out) {
  const int width = dim + 1;
  const auto at = [&](int p, int q) { return out + (p * (kv + 1) + q) * width; };
  const double w = at(0, 0)[dim];
  for (int p = 0; p <= ku; ++p)
    for (int q = 0; q <= kv && p + q <= total; ++q) {
      double* value = at(p, q);
      double bp = 1;
      for (int i = 0; i <= p; bp = bp * (p - i) / (i + 1), ++i) {
        double bq = 1;
        for (int j = 0; j <= q; bq = bq * (q - j) / (j + 1), ++j) {
          if (i + j == 0) continue;
          const double f = bp * bq * at(i, j)[dim];
          for (int c = 0; c < dim; ++c) value[c] -= f * at(p - i, q - j)[c];
        }
      }
      for (int c = 0; c < dim; ++c) value[c] /= w;
    }
}

// ---- Points in space, up to second partials

inline Four addProduct(Four sum, double f, Four x) {
  const Four all = {f, f, f, f};
#ifdef __FMA__
  return _mm256_fmadd_pd(all, x, sum);
#else
  return sum + all * x;
#endif
}

// Writes sums to the given pointers, which may be null, in the order P, Su, Sv, Suu, Suv, Svv; by
// the quotient rule when the sums are weighted.
template <int K, bool kRational>
void writePartials(const Four (*sum)[K + 1], double* const* R) {
  Four S[6];
  if constexpr (kRational) {
    const double w = sum[0][0][3], f = 1 / w;
    S[0] = sum[0][0] * f;
    if constexpr (K > 0) {
      const double wu = sum[1][0][3], wv = sum[0][1][3];
      S[1] = (sum[1][0] - wu * S[0]) * f;
      S[2] = (sum[0][1] - wv * S[0]) * f;
      if constexpr (K > 1) {
        S[3] = (sum[2][0] - 2 * wu * S[1] - sum[2][0][3] * S[0]) * f;
        S[4] = (sum[1][1] - wu * S[2] - wv * S[1] - sum[1][1][3] * S[0]) * f;
        S[5] = (sum[0][2] - 2 * wv * S[2] - sum[0][2][3] * S[0]) * f;
      }
    }
  } else {
    S[0] = sum[0][0];
    if constexpr (K > 0) S[1] = sum[1][0], S[2] = sum[0][1];
    if constexpr (K > 1) S[3] = sum[2][0], S[4] = sum[1][1], S[5] = sum[0][2];
  }
#pragma GCC unroll 6
  for (int i = 0; i < (K + 1) * (K + 2) / 2; ++i)
    if (R[i]) R[i][0] = S[i][0], R[i][1] = S[i][1], R[i][2] = S[i][2];
}

// All partials up to the order K <= 2 of a surface in space. Four values are read at each point.
template <int K, bool kRational, class Points>
[[gnu::always_inline]] inline void sumInSpace(Points points, int mu, int mv, const double* Nu,
                                              const double* Nv, double* const* R) {
  Four sum[K + 1][K + 1] = {};
  for (int i = 0; i <= mu; ++i, points.nextRow()) {
    Four row[K + 1] = {};
    for (int j = 0; j <= mv; ++j, points.next()) {
      Four Q = loadFour(points.point());
      if constexpr (kRational) Q *= Four{Q[3], Q[3], Q[3], 1};
#pragma GCC unroll 3
      for (int q = 0; q <= K; ++q) row[q] = addProduct(row[q], Nv[q * (mv + 1) + j], Q);
    }
#pragma GCC unroll 3
    for (int p = 0; p <= K; ++p)
#pragma GCC unroll 3
      for (int q = 0; q <= K - p; ++q)
        sum[p][q] = addProduct(sum[p][q], Nu[p * (mu + 1) + i], row[q]);
  }
  writePartials<K, kRational>(sum, R);
}
template <int K, class Points>
void sumInSpace(const Points& points, int mu, int mv, const double* Nu, const double* Nv,
                bool rational, double* const* R) {
  if (mu == 3 && mv == 3)  // with known counts the loops are unrolled
    return rational ? sumInSpace<K, true>(points, 3, 3, Nu, Nv, R)
                    : sumInSpace<K, false>(points, 3, 3, Nu, Nv, R);
  return rational ? sumInSpace<K, true>(points, mu, mv, Nu, Nv, R)
                  : sumInSpace<K, false>(points, mu, mv, Nu, Nv, R);
}

// ---- Bicubic surfaces, the most frequent ones

using Pair = double __attribute__((vector_size(16)));  // for u and v

// Cubic basis functions over the span [k[2], k[3]] and K rows of derivatives, in both directions at
// once.
template <int K>
void cubicBasis(const Pair* k, Pair t, Pair (*N)[4]) {
  const Pair r3 = k[3] - t, r4 = k[4] - t, r5 = k[5] - t;
  const Pair v0 = k[3] - k[1], v1 = k[4] - k[2];
  const Pair w0 = k[3] - k[0], w1 = k[4] - k[1], w2 = k[5] - k[2];
  const Pair a = r3 / (k[3] - k[2]), b = 1 - a;  // linear functions
  const Pair c0 = r3 / v0 * a, last = r4 / v1 * b;
  const Pair c1 = a - c0 + last, c2 = b - last;  // quadratic ones
  const Pair n0 = r3 / w0 * c0, n1 = r4 / w1 * c1, n2 = r5 / w2 * c2;
  N[0][0] = n0, N[0][1] = c0 - n0 + n1, N[0][2] = c1 - n1 + n2, N[0][3] = c2 - n2;
  const auto raise = [&](Pair d0, Pair d1, Pair d2, Pair* row) {
    d0 = 3 * d0 / w0, d1 = 3 * d1 / w1, d2 = 3 * d2 / w2;
    row[0] = -d0, row[1] = d0 - d1, row[2] = d1 - d2, row[3] = d2;
  };
  raise(c0, c1, c2, N[1]);
  if constexpr (K == 2) {
    const Pair e0 = 2 * a / v0, e1 = 2 * b / v1;
    raise(-e0, e0 - e1, e1, N[2]);
  }
}

// Sums up as sumInSpace does, from cubic basis functions.
template <int K, bool kRational, class Points>
void sumBicubic(Points points, const Pair (*N)[4], double* const* R) {
  Four sum[K + 1][K + 1] = {};
#pragma GCC unroll 4
  for (int i = 0; i < 4; ++i, points.nextRow()) {
    Four row[K + 1] = {};
#pragma GCC unroll 4
    for (int j = 0; j < 4; ++j, points.next()) {
      Four Q = loadFour(points.point());
      if constexpr (kRational) Q *= Four{Q[3], Q[3], Q[3], 1};
#pragma GCC unroll 3
      for (int q = 0; q <= K; ++q) row[q] = addProduct(row[q], N[q][j][1], Q);
    }
#pragma GCC unroll 3
    for (int p = 0; p <= K; ++p)
#pragma GCC unroll 3
      for (int q = 0; q <= K - p; ++q) sum[p][q] = addProduct(sum[p][q], N[p][i][0], row[q]);
  }
  writePartials<K, kRational>(sum, R);
}

// ---- Where partials vanish

// A profile may stand still, as a cubic does at an end whose handle lies in it. Its partial
// vanishes there though the surface goes on. At a pole, where the parameter moves nothing, the
// second one vanishes, too. `range` is the length of the span. That of the domain needs no search,
// and tells where none is worthwhile: it finds all such places, and some others.
inline bool standsStill(double range, const double* second, const double* first) {
  constexpr double kNear = 1e-6;
  const double near = kNear * range;
  return nq_v_dot(first, first, 3) < near * near * nq_v_dot(second, second, 3);
}

// Gives such a partial the value that it has a little way inside, as the second one tells it, but
// `most` of that one at most. `inward` is the length of the span, with the sign that leads into it.
// True for a change.
inline bool leaveStandstill(double inward, const double* second, double* first,
                            double most = HUGE_VAL) {
  constexpr double kInside = 5e-3;
  if (!standsStill(inward, second, first)) return false;
  const double way = std::min(kInside * std::abs(inward), most);
  nq_V_peq(std::copysign(way, inward), second, first, 3);
  return true;
}

// ---- Normals

// The normal on or next to an edge that is one point, from what `surface` tells (see unitNormal).
// `dir` is the direction that leads to the edge. False when the edge is no such point.
//
// The control points of such an edge agree within NQ_tol_dist only, so the partial along it is
// noise there and not 0. What counts is how that partial grows with the way from the edge.
template <class Surface>
[[gnu::noinline]] bool normalAtPole(const Surface& surface, const double* lo, const double* hi,
                                    const double* uv, int dir, const double* const* S, double* N) {
  // Farther inside, noise turns the normal of a surface of size 1 by less than a degree.
  constexpr double kNear = 1e-3;
  // Nearer than this the growth is lost in rounding, and the mixed partial gives it well enough.
  constexpr double kOn = 1e-8;
  const double range = hi[dir] - lo[dir];
  const bool atMaximum = 2 * uv[dir] > lo[dir] + hi[dir];
  double on[2] = {uv[0], uv[1]}, edge[6][3], growth[3];
  on[dir] = atMaximum ? hi[dir] : lo[dir];
  const double way = atMaximum ? hi[dir] - uv[dir] : uv[dir] - lo[dir];
  if (way > kNear * range) return false;
  surface.evaluate(on, edge);
  const double *noise = edge[2 - dir], *across = edge[1 + dir], *mixed = edge[4];
  if (way > kOn * range)
    nq_V_AmB(S[1 - dir], noise, growth, 3);
  else
    nq_V_aA(atMaximum ? -1 : 1, mixed, growth, 3);
  // A thin strip has a short edge too, but does not widen from there. Nor does the partial of a
  // profile that stands still, but for rounding.
  const double size = nq_v_len(across, 3) * range / (hi[1 - dir] - lo[1 - dir]);
  if (!(nq_v_len(mixed, 3) * range > 10 * nq_v_len(noise, 3) + 1e-9 * size)) return false;
  const bool exact = nq_v_len(noise, 3) <= NQ_tol_mach10 * size;
  if (!exact && !surface.isPole(dir, atMaximum)) return false;
  double limit[3];
  dir == 0 ? nq_V_AxB(S[0], growth, limit) : nq_V_AxB(growth, S[1], limit);
  const double length = nq_v_len(limit, 3);
  if (!(length > NQ_tol_mach10 * nq_v_len(S[dir], 3) * nq_v_len(growth, 3))) return false;
  nq_V_aA(1 / length, limit, N, 3);
  return true;
}

// The limit of the normal where the partials don't span a plane. False when there is none, as where
// a turned profile stands still on its axis.
template <class Surface>
[[gnu::noinline]] bool limitOfNormal(const Surface& surface, const double* uv, double* N) {
  double S[6][3], way[2], growth[2][3] = {}, limit[3], more[3];
  double least = 1e-9;  // a strip may be that thin
  surface.evaluate(uv, S);
  for (int i : {0, 1}) {
    way[i] = surface.inward(i, uv[i]);
    if (!standsStill(way[i], S[3 + 2 * i], S[1 + i])) continue;
    leaveStandstill(way[i], S[3 + 2 * i], S[1 + i]);
    least = 1e-7;  // on an axis far from the origin, less is rounding
  }
  const double longer =
      std::max(nq_v_len(S[1], 3) * std::abs(way[0]), nq_v_len(S[2], 3) * std::abs(way[1]));
  const auto isPlane = [&] {
    return nq_v_len(limit, 3) * std::abs(way[0] * way[1]) > least * longer * longer;
  };
  nq_V_AxB(S[1], S[2], limit);
  if (!isPlane()) {  // both run alike, as in the corners of a disc: what Su x Sv grows by
    for (int i : {0, 1})
      for (int j : {0, 1}) nq_V_peq(way[j], S[3 + i + j], growth[i], 3);
    nq_V_AxB(growth[0], S[2], limit);
    nq_V_AxB(S[1], growth[1], more);
    nq_V_ApB(limit, more, limit, 3);
    if (!isPlane()) return false;
  }
  nq_V_aA(1 / nq_v_len(limit, 3), limit, N, 3);
  return true;
}

// The unit normal from the partials at uv, or its limit where they don't span a plane. False when
// there is none; N is then the plain product. lo and hi are the ends of the domain. `surface` is
// asked only next to such places: evaluate(uv, S) gives P, Su, Sv, Suu, Suv, Svv; isPole(dir,
// atMaximum); inward(dir, x) as leaveStandstill takes it.
template <class Surface>
bool unitNormal(const Surface& surface, const double* lo, const double* hi, const double* uv,
                const double* Su, const double* Sv, double* N) {
  // Parameters may be degrees or radians: compare what the partials amount to over the domain.
  const double lu = nq_v_len(Su, 3), lv = nq_v_len(Sv, 3);
  const double wu = lu * (hi[0] - lo[0]), wv = lv * (hi[1] - lo[1]);
  const int dir = wv <= wu ? 0 : 1;
  const double shorter = std::min(wu, wv), longer = std::max(wu, wv);
  const double* const S[] = {Su, Sv};
  // A full turn about a pole is 2 pi times as long as the way from it: this holds within kNear.
  if (shorter < 1e-2 * longer && normalAtPole(surface, lo, hi, uv, dir, S, N)) return true;

  nq_V_AxB(Su, Sv, N);
  // Far from the origin, rounding turns a partial that is much shorter than the other one.
  constexpr double kShort = 1e-5, kParallel = 1e-9;  // sine
  const double length = nq_v_len(N, 3);
  if (!(shorter > kShort * longer && length > kParallel * lu * lv))
    return limitOfNormal(surface, uv, N);
  nq_V_aA(1 / length, N, N, 3);
  return true;
}

}  // namespace nqi
