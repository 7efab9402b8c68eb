#pragma once

#include <algorithm>

#include "QVR/Math.h"

namespace QVR {

// For products of view and projection: in single precision they lose the far plane, and most of the
// depth, once the eye is far from the origin.
inline mat4<double> widen(const mat4<float>& matrix) {
  mat4<double> wide;
  std::copy_n(matrix.m, 16, wide.m);
  return wide;
}

}  // namespace QVR
