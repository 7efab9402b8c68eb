#pragma once

#include "nq/nq_surface.h"
#include "nq/nq_vector.h"

namespace nqi {

// A surface as the search sees it.
struct Searched {
  double lo[2], hi[2];
  bool wraps[2];
  // Point and partials up to the second ones in the order P, Su, Sv, Suu, Suv, Svv.
  void (*evaluate)(const void* surface, const double* uv, double (*S)[3]);
  // The length of the span at x in a direction, with the sign that leads into it.
  double (*inward)(const void* surface, int dir, double x);
  const void* surface;
};

// Newton on the squared distance of P, from uv in at most `steps` steps. Steps are shortened until
// they get nearer, stop at the domain's bounds and wrap in closed directions. True when the search
// ends in a minimum, which may lie on the boundary; uv and *d2 receive the best point either way.
bool searchNear(const Searched& s, const double* P, int steps, double* uv, double* d2);
bool searchNear(const nq_surface* s, const double* P, int steps, double* uv, double* d2);

// d with d[0] Su + d[1] Sv = W's part in the tangent plane. Where the partials do not span a plane,
// as at a pole, only the longer one counts. False when both vanish.
inline bool tangentStep(const double* W, const double* Su, const double* Sv, double* d) {
  const double uu = nq_v_dot(Su, Su, 3), uv = nq_v_dot(Su, Sv, 3), vv = nq_v_dot(Sv, Sv, 3);
  const double wu = nq_v_dot(W, Su, 3), wv = nq_v_dot(W, Sv, 3), det = uu * vv - uv * uv;
  d[0] = d[1] = 0;
  if (det > 1e-14 * uu * vv) {  // the square of their sine, a hundred times its rounding
    d[0] = (wu * vv - wv * uv) / det;
    d[1] = (wv * uu - wu * uv) / det;
    return true;
  }
  if (uu >= vv ? !(uu > 0) : !(vv > 0)) return false;
  (uu >= vv ? d[0] : d[1]) = uu >= vv ? wu / uu : wv / vv;
  return true;
}

}  // namespace nqi
