#pragma once

#include <memory>

#include "kr/list.h"
#include "krGeom/CompactMesh.h"
#include "krGeom/adjacency.h"

namespace krGeom {

using MeshSubsets = kr::list<kr::Reference<MeshSubset>>;

// Hands out the triangles of a mesh piece by piece. A piece grows from neighbour to neighbour; when
// these run out, from the first triangle left. The mesh and its adjacency are referred to, and
// copies go on with the same sequence.
class MeshPartition {
 public:
  // No piece gets as many vertices as this. With 3 or less there are no pieces.
  MeshPartition(const CompactMesh& mesh, const MeshAdjTris& adjacency, int maxVertices);

  kr::Reference<MeshSubset> nextSubMesh();  // null at the end
  MeshSubsets partition();                  // all that are left

 private:
  struct Grower;

  std::shared_ptr<Grower> m_grower;
};

// Moves triangles between the pieces until no polygon is spread over several, and then cuts the
// pieces into connected ones. The same pieces when there is nothing to do. They should hold every
// triangle once.
MeshSubsets polygonalPartition(const CompactMesh& mesh, const Remap& triangleToPolygon,
                               const MeshTriAdjTris& adjacency, const MeshSubsets& pieces);

}  // namespace krGeom
