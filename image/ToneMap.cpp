/*
 * Applies exposure and gamma to each channel, then moves the channels towards or away from their
 * common luminance by the saturation, with factors that calculate() has to set beforehand.
 */
#include "image/ToneMap.h"

#include <cmath>

#include "krLinear/tolerances.h"

namespace krImage {
namespace {

template <class P>
void map(P& pixel, const ToneMap& tone) {
  constexpr int n = sizeof(P) / sizeof(float);
  float* channels = &pixel.r;
  for (int i = 0; i < n; ++i)
    channels[i] = std::pow(std::max(channels[i] * tone.scale, 0.0f), tone.inverseGamma);
  const float luminance = 0.2125f * pixel.r + 0.7154f * pixel.g + 0.0721f * pixel.b;
  // Spares black pixels a division by zero; the negated comparison also stops at a luminance of
  // NaN.
  if (!(luminance > krLinear::epsilonTolFlt)) return;
  for (int i = 0; i < n; ++i)
    channels[i] = luminance * std::pow(channels[i] * (1 / luminance), tone.saturation);
}

}  // namespace

void ToneMap::calculate(const ToneControls& controls) {
  inverseGamma = 1 / controls.gamma;
  scale = std::exp2(controls.exposure);
  saturation = controls.saturation;
}

void ToneMap::apply(FloatPixel3<float>& pixel) const { map(pixel, *this); }
void ToneMap::apply(FloatPixel4<float>& pixel) const { map(pixel, *this); }

}  // namespace krImage
