/*
 * Prints vectors and cameras readably when an expectation fails, and compares vectors by distance
 * instead of exact equality.
 */
#pragma once

#include <gmock/gmock.h>

#include <ostream>

#include "viewing/orbitor/values/CameraParameters.h"

namespace Orbitor {

inline void PrintTo(const Vector3& v, std::ostream* out) {
  *out << "(" << v.x << ", " << v.y << ", " << v.z << ")";
}

inline void PrintTo(const CameraParameters& camera, std::ostream* out) {
  using testing::PrintToString;
  *out << "eye " << PrintToString(camera.position) << ", target " << PrintToString(camera.target)
       << ", up " << PrintToString(camera.up) << ", pivot " << PrintToString(camera.pivot)
       << ", window " << camera.orthoWidth << " x " << camera.orthoHeight << ", projection "
       << camera.projection << ", blend " << camera.projectionBlend;
}

// Measures the length of the difference, not each coordinate: at a tolerance of 0.1, being off by
// 0.08 in both x and y is about 0.113 and fails.
MATCHER_P2(IsWithin, tolerance, expected, "") { return (arg - expected).Length() <= tolerance; }
inline auto IsNear(const Vector3& expected, double tolerance = 1e-9) {
  return IsWithin(tolerance, expected);
}

}  // namespace Orbitor
