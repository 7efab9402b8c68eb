#pragma once

#include <string>

#include "viewing/orbitor/common/ids.h"

namespace krViewing {

constexpr unsigned kTextureCount = 188;

// The file of a widget's picture, below a folder of the resource search path; with a width above 0
// that of a smaller level. Empty for an id without a picture, and for a picture without levels.
std::u16string textureFileName(Orbitor::TextureID texture, int levelWidth = 0);

}  // namespace krViewing
