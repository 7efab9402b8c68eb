/*
 * Finds the closest points of one surface for a run of query points. The first project() builds a
 * kernel copy of the surface and a tree over it, and later calls reuse both. A query near the last
 * one first descends from the old (u, v); the squared distance it reaches then goes into the
 * search through the tree.
 */
#include "krNQ/nqCompactSurfacePointProjector.h"

#include <cmath>

#include "krLinear/operations.h"
#include "krNQ/NQShared.h"
#include "nq/nq_curve.h"
#include "nqInternal/search/NearestPoint.h"
#include "nqInternal/search/PatchTree.h"

namespace krNQ {

struct nqCompactSurfacePointProjector::Data {
  explicit Data(const nqCompactSurface& s) : surface(s.toNQ()), tree(surface.get()) {}

  // Must stay ahead of tree, whose constructor takes the pointer from here.
  NQSharedHandle<nq_surface> surface;
  nqi::PatchTree tree;
  krLinear::Point lastPoint;
  double last[2] = {};  // its (u, v)
  bool used = false;

  // Whether the way from the last point is short for the surface.
  bool isNearLast(const krLinear::Point& point) const {
    // With a box diagonal of 50, a step under 5 is short.
    constexpr double kShort = 0.1;
    const nq_mmbox& box = tree[0].box;
    return used && distance(point, lastPoint) <
                       kShort * distance(krLinear::Point(box.min), krLinear::Point(box.max));
  }
};

nqCompactSurfacePointProjector::nqCompactSurfacePointProjector(const nqCompactSurface& s)
    : m_surface(s) {}
nqCompactSurfacePointProjector::~nqCompactSurfacePointProjector() = default;

bool nqCompactSurfacePointProjector::project(const krLinear::Point& point, double& u, double& v) {
  if (!m_data) m_data = std::make_unique<Data>(m_surface);
  Data& data = *m_data;
  const nq_surface* s = data.surface.get();
  const double P[3] = {point.x, point.y, point.z};
  if (data.tree.empty() || std::isnan(P[0] + P[1] + P[2])) return false;

  // What a descent from a result nearby finds leaves little for the search to look at.
  double uv[2] = {data.last[0], data.last[1]}, d2 = HUGE_VAL;
  if (data.isNearLast(point) && !nqi::searchNear(s, P, 20, uv, &d2)) d2 = HUGE_VAL;
  if (!nqi::closestPoint(data.tree, s, P, uv, &d2)) return false;
  // Kept, like u and v, even when the distance limit then makes the result false.
  data.used = true;
  data.lastPoint = point;
  std::copy_n(uv, 2, data.last);
  u = uv[0], v = uv[1];
  return m_maxDistance < 0 || d2 <= m_maxDistance * m_maxDistance;
}

}  // namespace krNQ
