#pragma once

#include "krUtil/Progress.h"
#include "occlusion/Octree.h"
#include "occlusion/Options.h"

namespace krOcclusion {

// For values that computeAttributes has written, of all patches of a part at once. What is drawn
// between the corners of a large triangle may see much more or less than these do: a door whose
// corners are behind its frame would be black. So the corners of triangles with an edge longer than
// `longEdge` get the values that fit best what places inside them see. Patches that meet smoothly
// have one value there.
//
// Triangles must refer to vertices that their mesh has. Meshes without normals or values are passed
// over. After a cancellation the values are as they were.
void fitLongTriangles(const Options& options, const Octree& octree,
                      const kr::vector<kr::Reference<krGeom::CompactMesh>>& meshes,
                      const kr::vector<krGeom::MeshAttributes*>& values, float longEdge,
                      krUtil::Progress& progress);

}  // namespace krOcclusion
