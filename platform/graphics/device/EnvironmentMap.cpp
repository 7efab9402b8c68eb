#include "platform/graphics/device/EnvironmentMap.h"

#include <cstring>
#include <numbers>

#include "krPicture/Panorama.h"

namespace QVR::Devices {
namespace {

constexpr float kPi = std::numbers::pi_v<float>;

int cubeSide(int width, int height) {
  const int side = krPicture::isCross(width, height) ? std::max(width, height) / 4 : height / 2;
  return std::clamp(side, 1, 2048);
}

vec2<int> latLongSize(int width, int height) {
  const int rows = krPicture::isCross(width, height) ? std::max(width, height) / 2 : height;
  return {2 * std::clamp(rows, 1, 4096), std::clamp(rows, 1, 4096)};
}

}  // namespace

vec4<float> lightFrom(const LightPicture& picture, const vec3<float>& direction) {
  const int width = picture.width, height = picture.height;
  const bool wraps = krPicture::isLatLong(width, height);
  const krPicture::PanoramaPlace place =
      krPicture::placeOfDirection(width, height, direction.x, direction.y, direction.z);
  const float x = place.x - 0.5f, y = place.y - 0.5f;
  const float x0 = std::floor(x), y0 = std::floor(y);
  const auto pixel = [&](int column, int row) {
    column = wraps ? (column + width) % width : std::clamp(column, place.left, place.right - 1);
    row = std::clamp(row, place.top, place.bottom - 1);
    const float* p = &picture.pixels[4 * (std::size_t(row) * width + column)];
    return vec4<float>{p[0], p[1], p[2], p[3]};
  };
  const int column = int(x0), row = int(y0);
  const vec4<float> top = pixel(column, row) * (1 - (x - x0)) + pixel(column + 1, row) * (x - x0);
  const vec4<float> bottom =
      pixel(column, row + 1) * (1 - (x - x0)) + pixel(column + 1, row + 1) * (x - x0);
  return top * (1 - (y - y0)) + bottom * (y - y0);
}

ASimpleTexture* toLatLong(const LightPicture& picture) {
  const auto [width, height] = latLongSize(picture.width, picture.height);
  auto* texture = new ASimpleTexture(
      {.width = width, .height = height, .format = kFormatRGBA32F, .makeLevels = true});
  auto* out = reinterpret_cast<vec4<float>*>(texture->Pixels(0));
  if (width == picture.width && height == picture.height) {
    std::memcpy(&out->x, picture.pixels.data(), picture.pixels.size() * sizeof(float));
    return texture;
  }
  for (int row = 0; row < height; ++row) {
    const float up = (0.5f - (row + 0.5f) / height) * kPi;
    for (int column = 0; column < width; ++column) {
      const float round = (2 * (column + 0.5f) / width - 1) * kPi;
      *out++ = lightFrom(picture, {-std::sin(round) * std::cos(up), -std::cos(round) * std::cos(up),
                                   std::sin(up)});
    }
  }
  return texture;
}

ASimpleTexture* toCube(const LightPicture& picture) {
  const int side = cubeSide(picture.width, picture.height);
  auto* texture = new ASimpleTexture({.width = side,
                                      .height = side,
                                      .depth = 6,
                                      .format = kFormatRGBA32F,
                                      .makeLevels = true,
                                      .kind = ASimpleTexture::kCube});
  // For each face what s, t and the face itself add to the lookup's direction.
  static const vec3<float> axes[6][3] = {
      {{0, 0, -1}, {0, -1, 0}, {1, 0, 0}}, {{0, 0, 1}, {0, -1, 0}, {-1, 0, 0}},
      {{1, 0, 0}, {0, 0, 1}, {0, 1, 0}},   {{1, 0, 0}, {0, 0, -1}, {0, -1, 0}},
      {{1, 0, 0}, {0, -1, 0}, {0, 0, 1}},  {{-1, 0, 0}, {0, -1, 0}, {0, 0, -1}}};
  auto* out = reinterpret_cast<vec4<float>*>(texture->Pixels(0));
  for (const auto& face : axes)
    for (int row = 0; row < side; ++row)
      for (int column = 0; column < side; ++column) {
        const float s = 2 * (column + 0.5f) / side - 1, t = 2 * (row + 0.5f) / side - 1;
        const vec3<float> r = normalize(face[0] * s + face[1] * t + face[2]);
        *out++ = lightFrom(picture, {r.x, -r.z, r.y});
      }
  return texture;
}

std::size_t environmentSize(int width, int height, bool asCube) {
  const vec2<int> flat = latLongSize(width, height);
  const std::size_t side = cubeSide(width, height);
  const std::size_t pixels = asCube ? 6 * side * side : std::size_t(flat.x) * flat.y;
  return pixels * 16 * 4 / 3;
}

}  // namespace QVR::Devices
