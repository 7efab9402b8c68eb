#pragma once

#include "krGeom/CompactMesh.h"
#include "krGeom/adjacency.h"

namespace krUtil {
class Progress;
}

// One pass over the selected vertices; call them again for more. All move at once. Vertices that
// only a seam or a cut of the surface parts move together, unless one of them isn't selected.
// Normals around them are computed anew. The rest of the mesh is only passed over. Cancelled, they
// leave the mesh as it was.
namespace krGeom {

// To the middle of the neighbours.
void meshSmoothLaplacian(CompactMesh& mesh, const MeshAdjVertices& neighbours,
                         krUtil::Progress& progress);

// Along the normal towards what lies around within the distance sigma. Takes out noise and leaves
// edges and even curvature. Without normals nothing moves.
void meshSmoothBilateral(CompactMesh& mesh, const MeshAdjVertices& neighbours, double sigma,
                         krUtil::Progress& progress);

}  // namespace krGeom
