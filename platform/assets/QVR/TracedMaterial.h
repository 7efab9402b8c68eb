#pragma once

#include "QVR/AssetValues.h"
#include "QVR/BrixtelShaderInterface.h"
#include "QVR/Devices.h"

namespace QVR::QMX {

// The caller's: a new material of the surface's kind with all its uniforms, not yet updated. Null
// when the interface factory has none under that name. The device draws the maps into pictures.
BrixtelShaderInterface::AMaterial* tracedMaterial(Devices::AVirtualDevice& device,
                                                  const Surface& surface);

}  // namespace QVR::QMX
