#pragma once

#include <cmath>

namespace krPicture {

// The light that a display value stands for, by the sRGB curve.
inline float displayToLight(float value) {
  return value <= 0.04045f ? value / 12.92f : std::pow((value + 0.055f) / 1.055f, 2.4f);
}

}  // namespace krPicture
