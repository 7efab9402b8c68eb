#pragma once

#include "image/ImageConvert.h"
#include "support/environment/Resampling.h"

namespace krSupport {

// For tests: surroundings whose red, green and blue are 1 plus the x, y and z of each direction.
// Off the map they are black.
inline void paintSky(HdrImage& image, int layout) {
  const kr::Reference<krImage::EnvironmentMap> map(newLayoutMap(layout, image));
  for (int y = 0; y < image.ySize(); ++y) {
    for (int x = 0; x < image.xSize(); ++x) {
      float u, v;
      image.pixelToCoord(x, y, u, v);
      krLinear::VectorFlt d;
      if (!map->coordToDir(u, v, d)) d = {-1, -1, -1};
      image.pixel(x, y) = {1 + d.x, 1 + d.y, 1 + d.z};
    }
  }
}

inline bool saveSky(const krString::IString& path, int width, int height, int layout) {
  HdrImage image(width, height);
  paintSky(image, layout);
  krImage::imageFlipVertical(image);
  HdrFile file;
  file.bindFrom(image);
  return file.save(path, true);
}

// The mean difference from such a sky that is turned into `base` + `contrast` times the direction.
inline double differenceFromSky(const HdrImage& image, int layout, float base = 1,
                                float contrast = 1) {
  HdrImage sky(image.xSize(), image.ySize());
  paintSky(sky, layout);
  double sum = 0;
  for (std::int64_t i = 0; i < sky.area(); ++i) {
    const auto &is = image.pixels()[i], &was = sky.pixels()[i];
    const bool onMap = was.r + was.g + was.b > 0;
    for (const auto& [value, full] : {std::pair{is.r, was.r}, {is.g, was.g}, {is.b, was.b}})
      sum += std::abs(value - (onMap ? base + contrast * (full - 1) : 0));
  }
  return sum / double(3 * sky.area());
}

}  // namespace krSupport
