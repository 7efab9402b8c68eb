#pragma once

#include "kr/vector.h"
#include "krGeom/CompactMesh.h"
#include "krGeom/adjacency.h"

namespace krGeom {

// Closes the gaps where boundaries of a mesh run beside each other within matchTolerance, also what
// a former call has left of them. What fits best is joined first, and both sides meet in the
// middle. Vertices that come to one place become one if they agree in all channels, and else stay
// two, as on any seam of a picture. Pieces that are wound differently are turned before, those with
// less area; a gap stays where they cannot be wound alike. Solids that touch stay apart. The seam
// tolerance is the part of an edge's length by which vertices may miss each other without a new
// one. False when there was nothing to stitch.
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
