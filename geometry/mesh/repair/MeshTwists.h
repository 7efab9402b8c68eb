#pragma once

#include "krGeom/CompactMesh.h"

namespace krGeom {

class MeshPieces;

// At most twists just slivers are wound wrongly, so that nothing lies between the banks of the cut.
// These are closed with triangles, and all neighbours are wound alike then. Each piece must have
// vertices of its own.
void meshCloseTwists(CompactMesh& mesh, const MeshPieces& pieces);

}  // namespace krGeom
