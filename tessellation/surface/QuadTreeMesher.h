#pragma once

#include <optional>

#include "krGeom/CompactMesh.h"
#include "tessellation/boundary/EdgeFaceSide.h"
#include "tessellation/surface/SurfaceQuadAllocator.h"

namespace krTess {

// Triangulates the tree of an untrimmed surface into an empty mesh, without cracks between leaves
// or along seams and without triangles that collapse on a pole. Inner edges are halved until they
// keep the deviation, if one is given. It links and numbers the samples. False, with the mesh
// untouched, when no triangle results.
bool meshQuadTree(SurfaceQuad* root, SurfaceQuadAllocator& allocator, const FaceSurface& face,
                  std::optional<double> deviation, krGeom::CompactMesh& mesh);

// Lists the mesh's triangles once more as short strips. False for null.
bool buildTriangleStrips(krGeom::CompactMesh* mesh);

}  // namespace krTess
