#pragma once

#include "platform/graphics/device/EnvironmentMap.h"

namespace QVR::Devices {

// An environment texture as a latitude-longitude picture of at most 256 x 128 pixels.
LightPicture reducedLight(ASimpleTexture& environment);

// What a white, rough surface sends back, by its normal.
LightPicture diffuseLight(const LightPicture& environment, int width, int height);

// What comes from the directions about one, weighed by the cosine to that power.
LightPicture glossyLight(const LightPicture& environment, float power, int width, int height);

}  // namespace QVR::Devices
