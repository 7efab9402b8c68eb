#pragma once

#include "kr/vector.h"
#include "krGeom/CompactMesh.h"
#include "krGeom/adjacency.h"

namespace krGeom {

// Closes the gaps where boundaries of a mesh run beside each other within matchTolerance. Pieces
// that are wound differently are turned first. The seam tolerance is the part of an edge's length
// by which vertices may miss each other without a new one. False when there was nothing to stitch,
// or when it cannot be done because the pieces cannot be wound alike; some may be turned then.
//
// The adjacency and the boundaries are those of the mesh; `selected` lists the boundaries to look
// at, else all are.
bool meshStitch(CompactMesh& mesh, kr::Reference<MeshAdjTris> adjacency,
                kr::Reference<MeshBoundaries> boundaries, const kr::vector<int>& selected,
                double matchTolerance, double seamTolerance);
bool meshStitch(CompactMesh& mesh, kr::Reference<MeshAdjTris> adjacency,
                kr::Reference<MeshBoundaries> boundaries, double matchTolerance,
                double seamTolerance);

}  // namespace krGeom
