#pragma once

#include "krUtil/Progress.h"
#include "occlusion/Octree.h"
#include "occlusion/Options.h"

namespace krOcclusion {

// Writes the occlusion at the vertices of each mesh into the channel of the same index, which has
// one float for each. Meshes without normals or without such a channel are passed over, and nothing
// happens without an octree. The progress may be null; after a cancellation some values are as they
// were. It works on the installed task queue, whose number of threads changes no value.
void computeAttributes(const Options& options, const Octree* octree,
                       const kr::vector<kr::Reference<krGeom::CompactMesh>>& meshes,
                       const kr::vector<krGeom::MeshAttributes*>& values,
                       krUtil::Progress* progress);

}  // namespace krOcclusion
