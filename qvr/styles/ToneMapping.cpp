/*
 * Hands the settings of a photographic tone mapper to its fragment and computes the way back from
 * display to scene. applyTo writes the inputs; reverse undoes the steps one by one: gamma,
 * shadows, highlights, then exposure. Both pass shutter, f-number and physical scale through
 * `positive`, so a 0 there gives a finite number.
 */
#include "qvr/styles/ToneMapping.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "qvr/Constants.h"
#include "qvr/Fragments.h"

namespace krQVR {
namespace {

// For settings by which the tone curve or its inverse divides.
float positive(float value) { return std::max(1e-6f, value); }

float candelaFactor(float physicalScale) {
  return float(positive(physicalScale) / std::numbers::pi);
}

// An approximate inverse of the step that darkens the shadows.
float uncrush(float v, float crushBlacks) {
  // At v = 1 the result is 2 - 1 = 1, so it meets the values from 1 up, which skip this step,
  // without a jump.
  const float a = (std::pow(v, 0.2f) - std::pow(v, 0.3f)) * (crushBlacks * 0.4f) + v * 2;
  const float b = std::pow(v, crushBlacks * 2 + 1);
  return a - (b * (1 - v) + std::sqrt(v) * v);
}

// The positive root of the quadratic that compresses the highlights.
float unburn(float v, float burnHighlights) {
  // v must not be 0, as 1 / v is taken. For v = 1 and burnHighlights = 0.01, t is 0 and the root
  // is 0.1.
  const float m = v * burnHighlights;
  const float t = (1 / v - 1) * 0.5f * m;
  return std::sqrt(t * t + m) - t;
}

}  // namespace

void PhotographicToneMappingParams::applyTo(AFragment* toneMapper) const {
  setInput(toneMapper, kActive, active);
  setInput(toneMapper, kCm2Factor, candelaFactor(physicalScale));
  setInput(toneMapper, kWhitePoint,
           vec4<float>{positive(whitePoint.x), positive(whitePoint.y), positive(whitePoint.z),
                       whitePoint.w});
  setInput(toneMapper, kFilmIso, filmIso);
  setInput(toneMapper, kCameraShutter, 1 / positive(shutter));
  setInput(toneMapper, kFNumber, positive(fNumber));
  setInput(toneMapper, kVignetting, vignetting);
  setInput(toneMapper, kCrushBlacks, crushBlacks);
  setInput(toneMapper, kBurnHighlights, burnHighlights);
  setInput(toneMapper, kSaturation, saturation);
  setInput(toneMapper, kPhototoneGamma, gamma * gammaFactor);
}

float PhotographicToneMappingParams::reverse(float displayed) const {
  if (!active) return displayed;
  // A negative base with a fractional exponent would give NaN.
  float v = std::pow(std::max(displayed, 0.0f), 1 / (gamma * gammaFactor));
  if (v < 1) v = uncrush(v, crushBlacks);
  if (v != 0) v = unburn(v, burnHighlights);

  float exposure = candelaFactor(physicalScale);
  if (filmIso > 0) {
    constexpr float kMiddleGrey = 0.16981132f;  // 18 / 106
    constexpr float kMeterConstant = 15.4f;     // of a reflected-light meter
    const float stop = positive(fNumber);
    // With the defaults: 477.46 * 256.69 * 0.1698 / 3942.4, about 5.28.
    exposure *= filmIso / (1 / positive(shutter)) * kMiddleGrey / (stop * kMeterConstant * stop);
  }
  return v / exposure;
}

}  // namespace krQVR
