/*
 * Keeps an oriented box's corners in step with its centre, half lengths and axes. Both
 * constructors and both setters end in SetCorners, which brings the axes to unit length and
 * rebuilds all eight corners. The inside test works from the axes and extent alone, so a corner
 * placed by hand doesn't affect it.
 */
#include "viewing/orbitor/values/Box3.h"

namespace Orbitor {

Box3::Box3(const Vector3& center, const Vector3& extent) : m_center(center), m_extent(extent) {
  SetCorners();
}

// If x and y are parallel their cross product is zero, so the second and third axes vanish and the
// box goes flat.
Box3::Box3(const Vector3& center, const Vector3& extent, const Vector3& x, const Vector3& y,
           const Vector3& /*z*/)
    : m_center(center), m_extent(extent), m_axes{x, x.Cross(y).Cross(x), x.Cross(y)} {
  SetCorners();
}

void Box3::SetCenter(const Vector3& center) {
  m_center = center;
  SetCorners();
}

void Box3::SetExtent(const Vector3& extent) {
  m_extent = extent;
  SetCorners();
}

const Vector3& Box3::GetCornerByFaceID(int face, int corner) const {
  static constexpr int kFaces[6][4] = {{1, 5, 7, 3}, {5, 4, 6, 7}, {4, 0, 2, 6},
                                       {0, 1, 3, 2}, {3, 7, 6, 2}, {0, 4, 5, 1}};
  return m_corners[kFaces[face][corner]];
}

bool Box3::IsPointInside(const Vector3& point) const {
  // Negating the comparison makes a NaN coordinate count as outside.
  for (int axis = 0; axis < 3; ++axis)
    if (!(std::abs((point - m_center).Dot(m_axes[axis])) < m_extent[axis])) return false;
  return true;
}

void Box3::SetCorners() {
  for (Vector3& axis : m_axes) axis.Normalize();
  for (int i = 0; i < 8; ++i) {
    m_corners[i] = m_center;
    for (int axis = 0; axis < 3; ++axis)
      m_corners[i] += m_axes[axis] * (i & (4 >> axis) ? m_extent[axis] : -m_extent[axis]);
  }
}

}  // namespace Orbitor
