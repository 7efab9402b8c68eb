#pragma once

#include <memory>

#include "QVR/Brixtel.h"

namespace QVR::Brixtel {

// The ray tracer's lights for a graphic scheme (null: none), brought up to date once in each update
// of the device. As long as the scheme's light instances stay the same, so does the list. The
// reference is good until the next update.
const std::shared_ptr<const zbq::LightGroups>& lightsOf(Devices::GraphicScheme* scheme);
void startLightUpdate();

}  // namespace QVR::Brixtel
