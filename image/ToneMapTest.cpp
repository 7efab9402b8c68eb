/*
 * Checks tone mapping on pixels with alpha, with a fresh map for each case.
 */
#include <gtest/gtest.h>

#include "image/ToneMap.h"

namespace krImage {
namespace {

FloatPixel4<float> mapped(const ToneControls& controls, FloatPixel4<float> pixel) {
  ToneMap map;
  map.calculate(controls);
  map.apply(pixel);
  return pixel;
}

TEST(ToneMap, ExposureGammaAndSaturation) {
  const float grey = 0.2125f * 0.2f + 0.7154f * 0.4f + 0.0721f * 0.6f;
  // Exposure 1 means a scale of 2, so -1, 0.5, 2 and alpha 1 become 0, 1, 4 and 2. Saturation 0
  // turns alpha grey too, except for the black pixel, where that step is skipped.
  const struct {
    ToneControls controls;
    FloatPixel4<float> from, to;
  } cases[] = {
      {{1, 0, 1}, {0.2f, 0.4f, 0.6f, 1}, {0.2f, 0.4f, 0.6f, 1}},
      {{1, 1, 1}, {-1, 0.5f, 2, 1}, {0, 1, 4, 2}},
      {{2, 0, 1}, {0.25f, 0.25f, 1, 1}, {0.5f, 0.5f, 1, 1}},
      {{1, 0, 0}, {0.2f, 0.4f, 0.6f, 1}, {grey, grey, grey, grey}},
      {{1, 0, 0}, {0, 0, 0, 1}, {0, 0, 0, 1}},
  };
  for (const auto& c : cases) {
    const FloatPixel4<float> pixel = mapped(c.controls, c.from);
    EXPECT_NEAR(pixel.r, c.to.r, 1e-5);
    EXPECT_NEAR(pixel.g, c.to.g, 1e-5);
    EXPECT_NEAR(pixel.b, c.to.b, 1e-5);
    EXPECT_NEAR(pixel.a, c.to.a, 1e-5);
  }
}

}  // namespace
}  // namespace krImage
