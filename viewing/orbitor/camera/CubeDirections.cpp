/*
 * Turns a table of cube directions into a world frame and finds the side whose view is nearest to
 * a given one.
 */
#include "viewing/orbitor/camera/CubeDirections.h"

namespace Orbitor {

CubeDirections::CubeDirections(const WorldFrame& frame) {
  for (std::size_t i = 0; i < m_sides.size(); ++i) {
    const Vector3& local = kCubeDirections[i];
    m_sides[i] = frame.front * local.x + frame.up * local.y + frame.side * local.z;
    // Looking at a side means looking against it. Unit length makes the dot products comparable.
    m_views[i] = -m_sides[i].Normalized();
  }
}

const Vector3& CubeDirections::NearestSide(const Vector3& view, bool facesOnly) const {
  const std::size_t count = facesOnly ? 6 : m_views.size();
  std::size_t best = 0;
  for (std::size_t i = 1; i < count; ++i)
    if (m_views[i].Dot(view) > m_views[best].Dot(view)) best = i;
  return m_sides[best];
}

}  // namespace Orbitor
