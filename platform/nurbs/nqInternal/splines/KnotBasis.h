#pragma once

#include <algorithm>
#include <cmath>
#include <memory>

#include "nq/nq_records.h"
#include "nqInternal/splines/BasisFunctions.h"

namespace nqi {

// Span and basis functions at a parameter of a knot array. Kept between calls they are computed
// anew only when the parameter or the knots around it have changed.
class KnotBasis {
 public:
  KnotBasis() = default;
  KnotBasis(const KnotBasis&) = delete;
  KnotBasis& operator=(const KnotBasis&) = delete;

  // `knots` reaches from -deg to n + deg. At a knot side 1 takes the span above it, -1 the one
  // below. 0, -1 outside the domain (the end counts then), -2 when there is no span.
  int set(const double* knots, int n, int deg, bool wraps, double t, int side, int order) {
    if (t == m_t && deg == m_deg && side == m_side && order <= m_order && m_span < n &&
        std::equal(m_room, m_room + 2 * deg, knots + m_span - deg + 1))
      return 0;
    m_deg = -1;
    const double t0 = knots[0], t1 = knots[n], given = t;
    int status = 0;
    if (!(t >= t0 - NQ_tol_knot && t <= t1 + NQ_tol_knot)) {
      const double period = t1 - t0;
      if (wraps && std::isfinite(t) && period > NQ_tol_knot)
        t -= std::floor((t - t0) / period) * period;
      else
        status = -1;
    }
    t = t > t0 ? std::min(t, t1) : t0;

    const int k = findSpan(knots, n, t, side);
    if (k < 0) return -2;
    t = std::clamp(t, knots[k], knots[k + 1]);

    const size_t needed = 2 * size_t(deg) + size_t(order + 1) * (deg + 1);
    if (needed > m_size) {
      m_large.reset(new double[needed]);
      m_room = m_large.get();
      m_size = needed;
    }
    std::copy_n(knots + k - deg + 1, 2 * deg, m_room);
    basis(deg, m_room, t, order, m_room + 2 * deg);
    m_functions = m_room + 2 * deg;
    m_span = k;
    if (status == 0) m_deg = deg, m_side = side, m_order = order, m_t = given;
    return status;
  }

  // The last span that begins at or before t (side 1) or before it, but for empty ones; -1 when all
  // are.
  static int findSpan(const double* knots, int n, double t, int side) {
    int k = 0;
    if (side > 0 && n <= 32) {  // counting has no branch to mispredict
      const double reach = t + NQ_tol_knot;
      for (int i = 1; i < n; ++i) k += knots[i] <= reach;
    } else {
      const double* end = knots + n + 1;
      k = int((side > 0 ? std::upper_bound(knots, end, t + NQ_tol_knot)
                        : std::lower_bound(knots, end, t - NQ_tol_knot)) -
              knots) -
          1;
      k = std::clamp(k, 0, n - 1);
    }
    if (knots[k] < knots[k + 1]) return k;
    for (int i = k - 1; i >= 0; --i)
      if (knots[i] < knots[i + 1]) return i;
    for (int i = k + 1; i < n; ++i)
      if (knots[i] < knots[i + 1]) return i;
    return -1;
  }

  // The length of the span, with the sign that leads from t to its farther end.
  static double inward(const double* knots, int n, double t, int side) {
    const int k = std::max(findSpan(knots, n, t, side), 0);
    return std::copysign(knots[k + 1] - knots[k], knots[k] + knots[k + 1] - 2 * t);
  }

  int span() const { return m_span; }
  const double* functions() const { return m_functions; }  // as basis() lays them out

 private:
  static constexpr int kRoom = 96;
  double m_t = 0;
  int m_deg = -1, m_side = 0, m_order = 0, m_span = 0;
  size_t m_size = kRoom;
  double* m_room = m_fixed;  // knots, then functions
  const double* m_functions = nullptr;
  std::unique_ptr<double[]> m_large;
  double m_fixed[kRoom];
};

}  // namespace nqi

namespace krNQ {

struct nqCompactSplineEval {
  nqi::KnotBasis t;
};
struct nqCompactSurfaceEval {
  nqi::KnotBasis u, v;
};

}  // namespace krNQ
