#include "nqInternal/splines/Creases.h"

#include "nq/nq_curve.h"
#include "nq/nq_surface.h"
#include "nqInternal/records/NetWalking.h"

// Only a joint can be a crease. Along it the normals of both sides are compared at 17 places, an
// odd number that keeps clear of even knots.

namespace nqi {

bool kinked(const nq_surface* s, int dir, double below, double above) {
  double d[4];
  nq_domain(s, d);
  for (int k = 0; k <= 16; ++k) {
    double uv[2], N[2][3];
    uv[1 - dir] = d[1 - dir] + (k + 0.5) / 17 * (d[3 - dir] - d[1 - dir]);
    uv[dir] = above;
    if (nq_eval2_normal(uv[0], uv[1], s, 1, N[0]) != 0) continue;
    uv[dir] = below;
    if (nq_eval2_normal(uv[0], uv[1], s, dir ? 4 : 2, N[1]) != 0) continue;
    if (nq_v_dot(N[0], N[1], 3) < 1 - 1e-12) return true;  // 1.4e-6 radians: well above rounding
  }
  return false;
}

std::vector<double> joints(const nq_surface* s, int dir) {
  const int deg = dir ? s->degv : s->degu, n = dir ? s->nsv : s->nsu;
  const Direction& D = kDirections[dir];
  const nq_snd* node = s->first;
  const double low = *(node->*D.kn), high = *(s->end->*D.kn);
  std::vector<double> found;
  double last = low;
  for (int i = 0; i < n; ++i, node = node->*D.next) {
    const double t = *(node->*D.kn);
    if (t <= last || t >= high || nq_mlt_kn_srf(node, dir) < deg) continue;
    found.push_back(last = t);
  }
  return found;
}

std::vector<double> creases(const nq_surface* s, int dir) {
  std::vector<double> found = joints(s, dir);
  std::erase_if(found, [&](double t) { return !kinked(s, dir, t, t); });
  return found;
}

}  // namespace nqi
