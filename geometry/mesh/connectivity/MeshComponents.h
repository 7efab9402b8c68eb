#pragma once

#include "krGeom/CompactMesh.h"
#include "krGeom/TopoMesh.h"
#include "krGeom/adjacency.h"

namespace krGeom {

// The number of pieces that hang together by vertices. `labels`, which may be null, get the number
// of each vertex's piece, counted by lowest triangles, and -1 where there is none.
int meshComponents(const CompactMesh& mesh, const MeshAdjTris& adjacency, Array<int>* labels);
// The number of pieces that hang together by edges. Here the labels are those of triangles.
int meshComponents(const CompactMesh& mesh, const MeshTriAdjTris& adjacency, Array<int>* labels);
int meshComponents(TopoMesh& mesh);

}  // namespace krGeom
