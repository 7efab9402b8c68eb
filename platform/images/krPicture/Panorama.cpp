#include "krPicture/Panorama.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace krPicture {
namespace {

constexpr float kPi = std::numbers::pi_v<float>;

PanoramaPlace onLatLong(int width, int height, float dx, float dy, float dz) {
  const float around = std::atan2(-dx, -dy), up = std::asin(std::clamp(dz, -1.f, 1.f));
  return {width * (0.5f + around / (2 * kPi)), height * (0.5f - up / kPi), 0, 0, width, height};
}

// The centre looks along -y, the rim along +y.
PanoramaPlace onBall(int size, float dx, float dy, float dz) {
  const float side = std::hypot(dx, dz);
  const float scale = side > 0 ? std::acos(std::clamp(-dy, -1.f, 1.f)) / (2 * kPi * side) : 0;
  return {size * (0.5f + scale * dx), size * (0.5f - scale * dz), 0, 0, size, size};
}

// Of the standing cross the faces are, from the bottom: +y, which stands on its head, -z, then +x,
// -y and -x side by side, +z on top. The lying cross swaps columns and rows.
PanoramaPlace onCross(int width, int height, float dx, float dy, float dz) {
  const float x = std::abs(dx), y = std::abs(dy), z = std::abs(dz);
  int column = 1, row;  // counted from the bottom
  float s, t, size;
  if (x >= y && x >= z) {
    column = dx > 0 ? 0 : 2, row = 2;
    s = dx > 0 ? -dy : dy, t = dz, size = x;
  } else if (y >= z) {
    row = dy > 0 ? 0 : 2;
    s = -dx, t = dy > 0 ? -dz : dz, size = y;
  } else {
    row = dz > 0 ? 3 : 1;
    s = -dx, t = dz > 0 ? dy : -dy, size = z;
  }
  const bool lies = width > height;
  if (lies) std::swap(column, row);
  const int face = std::max(width, height) / 4, left = column * face;
  const int top = ((lies ? 2 : 3) - row) * face;
  const float scale = size > 0 ? 0.5f / size : 0;
  return {left + face * (0.5f + scale * s),
          top + face * (0.5f - scale * t),
          left,
          top,
          left + face,
          top + face};
}

}  // namespace

bool isBall(int width, int height) { return width == height; }
bool isCross(int width, int height) { return 4 * width == 3 * height || 3 * width == 4 * height; }

PanoramaPlace placeOfDirection(int width, int height, float dx, float dy, float dz) {
  if (isBall(width, height)) return onBall(width, dx, dy, dz);
  return isCross(width, height) ? onCross(width, height, dx, dy, dz)
                                : onLatLong(width, height, dx, dy, dz);
}

}  // namespace krPicture
