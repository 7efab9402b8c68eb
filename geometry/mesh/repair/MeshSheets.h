#pragma once

#include "krGeom/CompactMesh.h"
#include "krGeom/adjacency.h"

namespace krGeom {

// Whether the surface has no border. It goes on over seams.
bool meshIsClosed(const CompactMesh& mesh);

// Takes sheets of triangles back to back off the closed bodies on which they hang by common
// vertices, so that these stay closed: of a sheet between vertices of a body one side gets vertices
// of its own, the other one goes. Of scraps, as tessellations and cuts leave them along an edge or
// on a side, both go. Leaves and walls between bodies stay. Returns whether the mesh has changed.
bool meshTakeOffSheets(CompactMesh& mesh, const MeshAdjTris& adjacency);

}  // namespace krGeom
