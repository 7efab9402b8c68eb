#define STB_IMAGE_IMPLEMENTATION
#define STBI_ONLY_HDR
#include <stb/stb_image.h>

#include <opencv2/imgproc.hpp>
#include <random>

#include "krOS/TestFolder.h"
#include "support/environment/DiffuseLight.h"
#include "support/environment/TestSky.h"
#include "tools/Compare.h"

using namespace krSupport;
using Pixel = krImage::FloatPixel3<float>;

namespace {

void compareLoading(HdrImage& picture) {
  const krOS::TestFolder folder;
  const krString::IString path = folder.path(u"sky.hdr");
  HdrFile file;
  file.bindFrom(picture);
  file.save(path, true);
  int width, height, channels;
  bench::compare(
      "HdrFile::load, 4096 x 2048", 0.6, [&] { bench::keep(HdrFile().load(path)); },
      [&] { stbi_image_free(stbi_loadf(path.asUTF8(), &width, &height, &channels, 3)); });
}

void compareRescaling(HdrImage& picture, HdrImage& small) {
  cv::setNumThreads(1);
  const cv::Mat from(picture.ySize(), picture.xSize(), CV_32FC3, picture.data());
  cv::Mat to;
  bench::compare(
      "rescaleImage to 256 x 128", 1.0, [&] { rescaleImage(picture, small); },
      [&] {
        cv::resize(from, to, {small.xSize(), small.ySize()}, 0, 0, cv::INTER_AREA);
      });
}

void plainDiffuseLight(const HdrImage& source, const krImage::EnvironmentMap& sourceMap,
                       HdrImage& target, const krImage::EnvironmentMap& targetMap) {
  const auto lookUp = [](const auto& map, const HdrImage& image, int i, auto&... results) {
    const int x = i % image.xSize(), y = i / image.xSize();
    return map.coordToDir(float(x) / image.xSize(), float(y) / image.ySize(), results..., true);
  };
  std::vector<krLinear::VectorFlt> directions(source.area());
  std::vector<float> weights(source.area());
  for (int s = 0; s < source.area(); ++s) lookUp(sourceMap, source, s, directions[s], weights[s]);

  krImage::fillBlack(target);
  for (int t = 0; t < target.area(); ++t) {
    krLinear::VectorFlt n;
    float unused, total = 0;
    if (!lookUp(targetMap, target, t, n, unused)) continue;
    Pixel sum(0.0f);
    for (std::size_t s = 0; s < weights.size(); ++s) {
      const float k = n.x * directions[s].x + n.y * directions[s].y + n.z * directions[s].z;
      if (k <= 0) continue;
      const Pixel& p = source.pixels()[s];
      sum = sum + Pixel(p.r * k * weights[s], p.g * k * weights[s], p.b * k * weights[s]);
      total += weights[s];
    }
    target.pixels()[t] = {sum.r / total, sum.g / total, sum.b / total};
  }
}

void compareDiffuseLight(const HdrImage& small) {
  HdrImage ours(192, 256), plain(192, 256);
  const krImage::LatLongMap from(small.xSize(), small.ySize());
  const krImage::CrossMap to(ours.xSize(), ours.ySize(), false);
  krUtil::Progress progress;
  bench::compare(
      "diffuse light, both on one thread", 0.2,
      [&] { DiffuseLight(small, from).fill(ours, to, progress); },
      [&] { plainDiffuseLight(small, from, plain, to); }, 3);
  float largest = 0;
  for (int i = 0; i < ours.area(); ++i)
    largest = std::max(largest, std::abs(ours.pixels()[i].g - plain.pixels()[i].g));
  std::printf("largest difference between the two: %g\n", largest);
}

}  // namespace

int main() {
  HdrImage picture(4096, 2048), small(256, 128);
  paintSky(picture, kLatLongLayout);
  std::mt19937 random(1);
  std::uniform_real_distribution grain(0.98f, 1.02f);  // as in a photograph
  for (Pixel& p : std::span(picture.pixels(), picture.area()))
    p = {p.r * grain(random), p.g * grain(random), p.b * grain(random)};
  compareLoading(picture);
  compareRescaling(picture, small);
  compareDiffuseLight(small);
}
