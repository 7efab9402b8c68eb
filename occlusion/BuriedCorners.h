#pragma once

#include "occlusion/Octree.h"
#include "occlusion/Options.h"

namespace krOcclusion {

// For values that computeAttributes has written. A corner inside another part sees nothing, and
// would blacken its triangles however much of them is outside. Those of triangles with an edge
// longer than `edge` get what the outer parts of these see; smaller ones do no harm. Triangles must
// refer to vertices that the mesh has.
void lightenBuriedCorners(const Options& options, const Octree& octree,
                          const krGeom::CompactMesh& mesh, krGeom::MeshAttributes& values,
                          float edge);

}  // namespace krOcclusion
