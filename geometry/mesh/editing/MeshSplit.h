#pragma once

#include "kr/list.h"
#include "kr/vector.h"
#include "krGeom/CompactMesh.h"
#include "krGeom/adjacency.h"

// Meshes as sets of pieces.
namespace krGeom {

// Copies of the pieces into which MeshPartition cuts the mesh, for the caller to delete. None when
// it stays whole.
void meshSplit(const CompactMesh& mesh, int maxVertices, kr::vector<CompactMesh*>& pieces);

// The place in the list of the last subset that has the triangle, -1 for none; and of all that have
// the vertex.
void meshTriSubsetMembership(const CompactMesh& mesh,
                             const kr::list<kr::Reference<MeshSubset>>& subsets, Remap& membership);
void meshVertSubsetMembership(const CompactMesh& mesh,
                              const kr::list<kr::Reference<MeshSubset>>& subsets,
                              ArrayOfSets& membership);

// Exchanges the contents and tells the listeners of both.
void meshSwap(CompactMesh& a, CompactMesh& b);

}  // namespace krGeom
