#pragma once

#include "krUtil/Progress.h"
#include "occlusion/Options.h"
#include "occlusion/TextureSet.h"

namespace krOcclusion {

// Bakes texture i of a set, whose resolutions have been computed, for surface i. A mesh without
// uvs, normals or area keeps a white texture, and nothing happens without an octree. The progress
// may be null; after a cancellation some textures are white. It works on the installed task queue,
// whose number of threads changes no texel.
void computeTextures(const Options& options, const Octree* octree,
                     const kr::vector<Surface>& surfaces, TextureSet& textures,
                     krUtil::Progress* progress);

}  // namespace krOcclusion
