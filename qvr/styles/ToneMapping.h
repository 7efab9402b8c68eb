#pragma once

#include "qvr/Types.h"

namespace krQVR {

// The camera whose exposure turns the light of a scene into display values.
struct PhotographicToneMappingParams {
  bool active = true;
  float shutter = 2.56685185f;
  float fNumber = 16;
  float filmIso = 100;  // 0 or less: shutter and f-number have no part in the exposure
  float burnHighlights = 0.01f;
  float gammaFactor = 0.5f;
  float crushBlacks = 0.5f;
  float saturation = 1;
  vec4<float> whitePoint{1, 1, 1, 1};
  float vignetting = 0;
  float gamma = 2.2f;
  float physicalScale = 1500;

  // Writes those inputs that the tone mapper has. Null has none.
  void applyTo(AFragment* toneMapper) const;
  // The intensity in the scene for one on the display; negative ones count as 0. What comes back
  // is smaller than the true inverse of the tone curve by the factor `burnHighlights`.
  float reverse(float displayed) const;
};

}  // namespace krQVR
