#pragma once

#include <atomic>

#include "image/ImagePacking.h"
#include "krLinear/Range.h"
#include "krString/IString.h"

// What baking and collapsing share: how occlusion is named, packed and stored.
namespace krScene {

// One pixel of border around each tile of an atlas, for bilinear lookups.
inline constexpr int kAtlasFilterSize = 3;

// A path in the working directory, such as "AO-0007.tiff", whose name is in use neither there nor
// in the companion directory. An empty file keeps it. The counter ends behind its number.
krString::IString unusedOcclusionFile(const char* prefix, std::atomic<int>& counter,
                                      const char* suffix);

// As a TIFF file; false unless the image is of grey bytes.
bool writeTextureToFile(const krImage::Image& image, const krString::IString& name);

// From the (u, v) of a patch to its tile in the atlas.
krUtil::Transform2d patchTransform(const krLinear::Range2d& domain, const krImage::Packing& packing,
                                   int tile);

// The draw property that names the file of vertex values for one level.
krString::IString occlusionAttributesKey(int level);

}  // namespace krScene
