#pragma once

#include <algorithm>

#include "nq/nq_vector.h"
#include "nqi/memory.h"

// Partials of surfaces from basis functions and control points.

namespace nqi {

// Sums control points with the basis functions: out[p][q] receives the partial of order p in u and
// q in v for p <= ku, q <= kv and p + q <= total. W is the number of values per point, K the order
// in both directions; 0 and -1 leave them to the arguments. `points` stands on the first point; its
// nextRow() goes on in u, its next() in v.
template <int W, int K, class Points>
void contract(Points points, int mu, int mv, const double* Nu, const double* Nv, int ku, int kv,
              int total, int dim, bool rational, double* out) {
  const int width = W ? W : dim + rational, coordinates = W ? W - (W == 4) : dim;
  if (W) rational = W == 4;
  if (K >= 0) ku = kv = total = K;
  std::fill_n(out, (ku + 1) * (kv + 1) * width, 0.0);
  Scratch<W ? W*(K + 2) : 64> row((kv + 1) * width);
  double* const sum = row;
  for (int i = 0; i <= mu; ++i, points.nextRow()) {
    std::fill_n(sum, (kv + 1) * width, 0.0);
    for (int j = 0; j <= mv; ++j, points.next()) {
      const double* P = points.point();
      const double w = rational ? P[coordinates] : 1;
      for (int q = 0; q <= kv; ++q) {
        const double f = rational ? Nv[q * (mv + 1) + j] * w : Nv[q * (mv + 1) + j];
        for (int c = 0; c < coordinates; ++c) sum[q * width + c] += f * P[c];
        if (rational) sum[q * width + coordinates] += f;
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

// All partials up to the order `total`, which fills both directions.
template <class Points>
void contractAll(const Points& points, int mu, int mv, const double* Nu, const double* Nv,
                 int total, int dim, bool rational, double* out) {
  auto* sum = contract<0, -1, Points>;
  if (dim == 3 && total <= 2) {
    using Sum = decltype(sum);
    static constexpr Sum kSums[2][3] = {
        {contract<3, 0, Points>, contract<3, 1, Points>, contract<3, 2, Points>},
        {contract<4, 0, Points>, contract<4, 1, Points>, contract<4, 2, Points>}};
    sum = kSums[rational][total];
  }
  sum(points, mu, mv, Nu, Nv, total, total, total, dim, rational, out);
  if (rational) dehomogenise(dim, total, total, total, out);
}

// The unit normal from the partials at uv, or its limit where an edge collapses to a point; then
// `mixed` is called for the second partial by u and v. False when there is none; N is then the
// plain product. lo and hi are the ends of the domain.
template <class Mixed>
bool unitNormal(const double* lo, const double* hi, const double* uv, const double* Su,
                const double* Sv, Mixed mixed, double* N) {
  nq_V_AxB(Su, Sv, N);
  // Parameters may be degrees or radians: compare what the partials amount to over the domain.
  const double lu = nq_v_len(Su, 3), lv = nq_v_len(Sv, 3), tol = NQ_tol_mach10;
  const double wu = lu * (hi[0] - lo[0]), wv = lv * (hi[1] - lo[1]);
  const double size = tol * std::max(wu, wv);
  if (wu > size && wv > size) {
    const double length = nq_v_len(N, 3);
    if (!(length > tol * lu * lv)) return false;
    nq_V_aA(1 / length, N, N, 3);
    return true;
  }
  if (wu <= size && wv <= size) return false;

  // Next to the point the partial that vanishes grows along the mixed one, towards the inside.
  double Suv[3], limit[3];
  mixed(Suv);
  const int dir = wv <= size ? 0 : 1;
  const bool atMaximum = 2 * uv[dir] > lo[dir] + hi[dir];
  if (dir == 0)
    nq_V_AxB(Su, Suv, limit);
  else
    nq_V_AxB(Suv, Sv, limit);
  const double length = nq_v_len(limit, 3);
  if (!(length > tol * std::max(lu, lv) * nq_v_len(Suv, 3))) return false;
  nq_V_aA((atMaximum ? -1 : 1) / length, limit, N, 3);
  return true;
}

}  // namespace nqi
