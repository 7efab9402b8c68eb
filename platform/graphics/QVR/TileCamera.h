#pragma once

#include "QVR/Devices.h"

namespace QVR::Devices {

// A new camera whose whole view is one tile of what `camera` shows. All is in pixels of the
// picture, from its top left; the tile may reach beyond it.
ARenderCamera* NewTileCamera(const IRenderCamera& camera, const vec2<int>& pictureSize,
                             const vec2<int>& tileOrigin, const vec2<int>& tileSize);

}  // namespace QVR::Devices
