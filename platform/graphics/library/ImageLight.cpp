#include "platform/graphics/library/ImageLight.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstring>
#include <numbers>

namespace QVR::Devices {
namespace {

constexpr float kPi = std::numbers::pi_v<float>;
constexpr int kWidth = 256, kHeight = 128;  // of the light that is filtered

vec4<float> pixelOf(const LightPicture& picture, int x, int y) {
  const float* p = &picture.pixels[4 * (std::size_t(y) * picture.width + x)];
  return {p[0], p[1], p[2], p[3]};
}

LightPicture halved(const LightPicture& picture) {
  LightPicture half{std::max(picture.width / 2, 1), std::max(picture.height / 2, 1), {}};
  for (int y = 0; y < half.height; ++y)
    for (int x = 0; x < half.width; ++x) {
      const int right = std::min(2 * x + 1, picture.width - 1);
      const int below = std::min(2 * y + 1, picture.height - 1);
      const vec4<float> sum = pixelOf(picture, 2 * x, 2 * y) + pixelOf(picture, right, 2 * y) +
                              pixelOf(picture, 2 * x, below) + pixelOf(picture, right, below);
      half.pixels.insert(half.pixels.end(), {sum.x / 4, sum.y / 4, sum.z / 4, sum.w / 4});
    }
  return half;
}

vec3<float> directionAt(float column, float row, int width, int height) {
  const float up = (0.5f - row / height) * kPi, round = (2 * column / width - 1) * kPi;
  return {-std::sin(round) * std::cos(up), -std::cos(round) * std::cos(up), std::sin(up)};
}

// Fills a picture by a function of the direction.
template <class Light>
LightPicture latLong(int width, int height, Light light) {
  LightPicture picture{width, height, {}};
  picture.pixels.reserve(std::size_t(width) * height * 4);
  for (int y = 0; y < height; ++y)
    for (int x = 0; x < width; ++x) {
      const vec3<float> value = light(directionAt(x + 0.5f, y + 0.5f, width, height));
      picture.pixels.insert(picture.pixels.end(), {value.x, value.y, value.z, 1});
    }
  return picture;
}

LightPicture levelOf(ASimpleTexture& texture, int slice) {
  const int width = texture.Width(), height = texture.Height();
  LightPicture picture{width, height, {}};
  const std::size_t count = std::size_t(width) * height * 4;
  const auto* pixels = reinterpret_cast<const float*>(texture.Pixels(0)) + slice * count;
  picture.pixels.assign(pixels, pixels + count);
  return picture;
}

}  // namespace

LightPicture reducedLight(ASimpleTexture& environment) {
  if (environment.TheShape().kind != ASimpleTexture::kCube) {
    LightPicture picture = levelOf(environment, 0);
    while (picture.width > kWidth) picture = halved(picture);
    // Sums over the sphere take each pixel for a point, which is far off for a few large ones.
    if (picture.height >= kHeight / 2) return picture;
    return latLong(kWidth, kHeight, [&](const vec3<float>& d) {
      const vec4<float> value = lightFrom(picture, d);
      return vec3<float>{value.x, value.y, value.z};
    });
  }
  LightPicture faces[6];
  for (int i = 0; i < 6; ++i) {
    faces[i] = levelOf(environment, i);
    while (faces[i].width > kWidth / 4) faces[i] = halved(faces[i]);
  }
  return latLong(kWidth, kHeight, [&](const vec3<float>& d) {
    const vec3<float> r{d.x, d.z, -d.y};
    const float x = std::abs(r.x), y = std::abs(r.y), z = std::abs(r.z), most = std::max({x, y, z});
    const int face = x == most ? (r.x < 0) : y == most ? 2 + (r.y < 0) : 4 + (r.z < 0);
    const float s = face == 0 ? -r.z : face == 1 ? r.z : face == 5 ? -r.x : r.x;
    const float t = face == 2 ? r.z : face == 3 ? -r.z : -r.y;
    const int side = faces[face].width;
    const auto place = [&](float c) {
      return std::clamp(int((c / most + 1) / 2 * side), 0, side - 1);
    };
    const vec4<float> value = pixelOf(faces[face], place(s), place(t));
    return vec3<float>{value.x, value.y, value.z};
  });
}

// Sums the light by the first nine spherical harmonics: what a matt surface sends back has no finer
// detail.
LightPicture diffuseLight(const LightPicture& environment, int width, int height) {
  const auto basis = [](const vec3<float>& d) {
    return std::array<float, 9>{0.282095f,
                                0.488603f * d.y,
                                0.488603f * d.z,
                                0.488603f * d.x,
                                1.092548f * d.x * d.y,
                                1.092548f * d.y * d.z,
                                0.315392f * (3 * d.z * d.z - 1),
                                1.092548f * d.x * d.z,
                                0.546274f * (d.x * d.x - d.y * d.y)};
  };
  vec3<double> sums[9];
  for (int y = 0; y < environment.height; ++y) {
    const double area = std::cos((0.5 - (y + 0.5) / environment.height) * kPi) * 2 * kPi * kPi /
                        environment.width / environment.height;
    for (int x = 0; x < environment.width; ++x) {
      const vec4<float> light = pixelOf(environment, x, y);
      const auto values =
          basis(directionAt(x + 0.5f, y + 0.5f, environment.width, environment.height));
      for (int i = 0; i < 9; ++i)
        sums[i] = sums[i] + vec3<double>{light.x, light.y, light.z} * (values[i] * area);
    }
  }
  return latLong(width, height, [&](const vec3<float>& d) {
    static constexpr double parts[9] = {1,       2 / 3.0, 2 / 3.0, 2 / 3.0, 1 / 4.0,
                                        1 / 4.0, 1 / 4.0, 1 / 4.0, 1 / 4.0};
    const auto values = basis(d);
    vec3<double> sum;
    for (int i = 0; i < 9; ++i) sum = sum + sums[i] * (values[i] * parts[i]);
    const auto channel = [](double value) { return float(std::max(value, 0.0)); };
    return vec3<float>{channel(sum.x), channel(sum.y), channel(sum.z)};
  });
}

LightPicture glossyLight(const LightPicture& environment, float power, int width, int height) {
  constexpr int kSamples = 128;
  // Where few samples fall, each stands for more of the picture: it reads a smaller copy.
  std::vector<LightPicture> levels{environment};
  while (levels.back().height > 2) levels.push_back(halved(levels.back()));
  struct Sample {
    float x, y, z;
    const LightPicture* level;
  } samples[kSamples];
  for (int i = 0; i < kSamples; ++i) {
    float turn = 0;  // the number's bits from behind, as a fraction
    for (int bit = 0; bit < 7; ++bit) turn += float(i >> bit & 1) / float(2 << bit);
    const float z = std::pow(1 - (i + 0.5f) / kSamples, 1 / (power + 1));
    const float side = std::sqrt(std::max(1 - z * z, 0.0f));
    const float density = (power + 1) / (2 * kPi) * std::pow(z, power);
    const float pixelArea = 4 * kPi / float(environment.width * environment.height);
    const float level = 0.5f * std::log2(1 / (kSamples * density * pixelArea)) + 0.5f;
    samples[i] = {side * std::cos(2 * kPi * turn), side * std::sin(2 * kPi * turn), z,
                  &levels[std::clamp(int(level), 0, int(levels.size()) - 1)]};
  }
  return latLong(width, height, [&](const vec3<float>& d) {
    const vec3<float> u =
        normalize(std::abs(d.z) < 0.9f ? vec3<float>{-d.y, d.x, 0} : vec3<float>{0, -d.z, d.y});
    const vec3<float> v = cross(d, u);
    vec4<float> sum;
    for (const Sample& s : samples) sum = sum + lightFrom(*s.level, u * s.x + v * s.y + d * s.z);
    return vec3<float>{sum.x, sum.y, sum.z} * (1.0f / kSamples);
  });
}

}  // namespace QVR::Devices
