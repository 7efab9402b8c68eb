// The convolution is summed directly, since a few spherical harmonics ring around a bright sun.
// Eight normals at a time, one in each lane of a vector register, go through the list of lights.

#include "support/environment/DiffuseLight.h"

#include "support/environment/ColumnStrips.h"

namespace krSupport {
namespace {

using Pixel = krImage::FloatPixel3<float>;

constexpr int kLanes = 8;
using Lanes [[gnu::vector_size(kLanes * sizeof(float))]] = float;

bool directionOf(const krImage::EnvironmentMap& map, const HdrImage& image, int x, int y,
                 krLinear::VectorFlt& direction, float& solidAngle) {
  const float u = float(x) / float(image.xSize()), v = float(y) / float(image.ySize());
  return map.coordToDir(u, v, direction, solidAngle, true);
}

}  // namespace

struct DiffuseLight::Batch {
  Lanes x{}, y{}, z{};
  Pixel* pixels[kLanes] = {};
  int count = 0;
};

DiffuseLight::DiffuseLight(const HdrImage& image, const krImage::EnvironmentMap& map) {
  for (int y = 0; y < image.ySize(); ++y) {
    for (int x = 0; x < image.xSize(); ++x) {
      krLinear::VectorFlt d;
      float angle;
      if (!directionOf(map, image, x, y, d, angle)) continue;
      const Pixel& p = image.pixel(x, y);
      m_lights.push_back({d.x, d.y, d.z, p.r * angle, p.g * angle, p.b * angle, angle});
    }
  }
}

void DiffuseLight::fill(HdrImage& target, const krImage::EnvironmentMap& map,
                        krUtil::Progress& progress) const {
  forEachColumnStrip(target.xSize(), 1, progress, [&](int x, int) {
    Batch batch;
    for (int y = 0; y < target.ySize(); ++y) {
      target.pixel(x, y) = Pixel(0.0f);
      krLinear::VectorFlt normal;
      float unused;
      if (!directionOf(map, target, x, y, normal, unused)) continue;
      const int lane = batch.count++;
      batch.x[lane] = normal.x;
      batch.y[lane] = normal.y;
      batch.z[lane] = normal.z;
      batch.pixels[lane] = &target.pixel(x, y);
      if (batch.count == kLanes) shine(batch);
    }
    if (batch.count > 0) shine(batch);
  });
}

// Sets the batch's pixels and empties it.
void DiffuseLight::shine(Batch& batch) const {
  constexpr std::size_t kLightsPerSum = 1024;  // a float that took in all would lose the last ones
  const Lanes zero{};
  Lanes red{}, green{}, blue{}, angle{};
  for (std::span<const Light> rest = m_lights; !rest.empty();) {
    const std::span<const Light> some = rest.first(std::min(rest.size(), kLightsPerSum));
    rest = rest.subspan(some.size());
    Lanes r{}, g{}, b{}, a{};
    for (const Light& light : some) {
      const Lanes cosine = batch.x * light.x + batch.y * light.y + batch.z * light.z;
      const Lanes facing = cosine > zero ? cosine : zero;
      r += facing * light.red;
      g += facing * light.green;
      b += facing * light.blue;
      a += cosine > zero ? light.solidAngle : 0.0f;
    }
    red += r;
    green += g;
    blue += b;
    angle += a;
  }
  for (int i = 0; i < batch.count; ++i)
    if (angle[i] > 0)
      *batch.pixels[i] = {red[i] / angle[i], green[i] / angle[i], blue[i] / angle[i]};
  batch.count = 0;
}

}  // namespace krSupport
