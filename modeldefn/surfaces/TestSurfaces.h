#pragma once

#include "modeldefn/curves/TestCurves.h"
#include "modeldefn/surfaces/create_b_spline_surface.h"
#include "modeldefn/surfaces/plane.h"

// Surfaces for tests.
namespace krModelDefn {

inline kr::Reference<axis2_placement_3d> uprightAt(double x, double y, double z) {
  return create_axis2_placement_3d(x, y, z, 0, 0, 1, 1, 0, 0);
}

inline kr::Reference<axis1_placement> zAxisPlacement() {
  return new axis1_placement(new cartesian_point(0, 0, 0));
}

// A net of 5 by 4 points over hills.
inline control_points hillyNet() {
  std::vector<krLinear::Point> positions;
  for (int i = 0; i < 5; ++i)
    for (int j = 0; j < 4; ++j) positions.emplace_back(5 * i, 6 * j, 2 * std::sin(1.7 * i + j));
  return controlPointsOf(positions);
}

// Bicubic on [0, 2] x [0, 1].
inline kr::Reference<b_spline_surface> hillyPatch() {
  return create_quasi_uniform_b_spline_surface(hillyNet(), 3, 3, 5, 4, false, false, false);
}

// A net of 8 by 3 points whose last three rows repeat the first.
inline control_points tubeNet() {
  std::vector<krLinear::Point> positions;
  for (int i = 0; i < 8; ++i)
    for (int j = 0; j < 3; ++j) {
      const double angle = 2 * std::numbers::pi * (i % 5) / 5, radius = 10 + j % 2;
      positions.emplace_back(radius * std::cos(angle), radius * std::sin(angle), 4 * j);
    }
  return controlPointsOf(positions);
}

// On [3, 8] x [2, 3], periodic in u.
inline kr::Reference<b_spline_surface> tubePatch() {
  return create_uniform_b_spline_surface(tubeNet(), 3, 2, 8, 3, true, false, false);
}

}  // namespace krModelDefn
