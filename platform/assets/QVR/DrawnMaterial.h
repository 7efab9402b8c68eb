#pragma once

#include "QVR/AssetValues.h"
#include "QVR/Devices.h"

namespace QVR::QMX {

struct Look {
  bool maps = true, lit = true, reflects = true;
};

// A new instance of a new effect that shows the surface in real time. Its colour is multiplied by
// its alpha already.
Devices::EffectInstance* drawnMaterial(Devices::AVirtualDevice& device, const Surface& surface,
                                       const Look& look);
// The same for the light that passes through the surface.
Devices::EffectInstance* passingLight(Devices::AVirtualDevice& device, const Surface& surface,
                                      const Look& look);
bool passesAllColorsAlike(const Surface& surface, const Look& look);

}  // namespace QVR::QMX
