#pragma once

#include <array>

#include "viewing/orbitor/values/Vector3.h"

namespace Orbitor {

// An oriented box: a centre, three unit axes and the half length along each.
class Box3 {
 public:
  // From -1 to 1 on every axis.
  Box3() : Box3(Vector3::Zero, Vector3(1)) {}
  Box3(const Vector3& center, const Vector3& extent);
  // The axes are made square to each other: x stays, y stays in its plane with x, z follows.
  Box3(const Vector3& center, const Vector3& extent, const Vector3& x, const Vector3& y,
       const Vector3& z);
  static Box3 Empty() { return {Vector3::Zero, Vector3::Zero}; }

  const Vector3& GetCenter() const { return m_center; }
  const Vector3& GetExtent() const { return m_extent; }
  void SetCenter(const Vector3& center);
  void SetExtent(const Vector3& extent);

  // Bits 2, 1 and 0 of the index choose the positive side of the first, second and third axis.
  const Vector3& GetCorner(int index) const { return m_corners[index]; }
  // Changes nothing else, and holds until the centre or the extent is set.
  void SetCorner(int index, const Vector3& corner) { m_corners[index] = corner; }
  // The faces 0 to 5 are +z, +x, -z, -x, +y, -y; their corners 0 to 3 run counter-clockwise.
  const Vector3& GetCornerByFaceID(int face, int corner) const;

  // A point on a face is outside.
  bool IsPointInside(const Vector3& point) const;
  bool IsEmpty() const { return m_extent.Length() < kEpsilon; }

 private:
  void SetCorners();

  Vector3 m_center, m_extent;
  std::array<Vector3, 3> m_axes{{{1, 0, 0}, {0, 1, 0}, {0, 0, 1}}};
  std::array<Vector3, 8> m_corners;
};

}  // namespace Orbitor
