#pragma once

#include "image/Image.h"

namespace krImage {

struct ToneControls {
  float gamma = 1;
  float exposure = 0;  // stops
  float saturation = 1;
};

// Maps colours of high dynamic range. A new one maps all to black until `calculate` is called.
struct ToneMap {
  float inverseGamma = 1;
  float scale = 0;
  float saturation = 1;

  void calculate(const ToneControls& controls);
  void apply(FloatPixel3<float>& pixel) const;
  void apply(FloatPixel4<float>& pixel) const;  // alpha is treated like a colour
  void apply(Image&) const {}                   // images stay as they are
};

}  // namespace krImage
