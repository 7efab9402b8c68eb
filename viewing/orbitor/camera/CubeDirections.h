#pragma once

#include <array>

#include "viewing/orbitor/camera/frames.h"

namespace Orbitor {

// From the centre of a cube to its 6 faces, 12 edges and 8 corners, as front, up and side.
// clang-format off
inline constexpr std::array<Vector3, 26> kCubeDirections{{
    {-1, 0, 0}, {1, 0, 0}, {0, -1, 0}, {0, 1, 0}, {0, 0, -1}, {0, 0, 1},
    {-1, -1, 0}, {-1, 1, 0}, {1, -1, 0}, {1, 1, 0},
    {0, -1, -1}, {0, -1, 1}, {0, 1, -1}, {0, 1, 1},
    {-1, 0, -1}, {1, 0, -1}, {-1, 0, 1}, {1, 0, 1},
    {-1, -1, -1}, {-1, -1, 1}, {-1, 1, -1}, {-1, 1, 1},
    {1, -1, -1}, {1, -1, 1}, {1, 1, -1}, {1, 1, 1}}};
// clang-format on

// The views of a world from those directions.
class CubeDirections {
 public:
  CubeDirections() = default;
  explicit CubeDirections(const WorldFrame& frame);

  // The direction, of length 1, root 2 or root 3, from which one looks most nearly along `view`.
  // The first of equally near ones.
  const Vector3& NearestSide(const Vector3& view, bool facesOnly) const;
  // The unit direction in which one looks from there.
  Vector3 NearestView(const Vector3& view, bool facesOnly) const {
    return -NearestSide(view, facesOnly).Normalized();
  }

 private:
  std::array<Vector3, 26> m_sides, m_views;
};

}  // namespace Orbitor
