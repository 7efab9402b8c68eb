#pragma once

#include "krGeom/CompactMesh.h"
#include "tessellation/surface/SurfaceQuadAllocator.h"

namespace krTess {

// Triangulates the tree of an untrimmed surface into an empty mesh, without cracks between leaves
// or along seams and without triangles that collapse on a pole. It links and numbers the samples.
// False, with the mesh untouched, when no triangle results.
bool meshQuadTree(SurfaceQuad* root, SurfaceQuadAllocator& allocator, krGeom::CompactMesh& mesh);

// Lists the mesh's triangles once more as short strips. False for null.
bool buildTriangleStrips(krGeom::CompactMesh* mesh);

}  // namespace krTess
