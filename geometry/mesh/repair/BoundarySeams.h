#pragma once

#include <utility>
#include <vector>

#include "krGeom/CompactMesh.h"
#include "krGeom/adjacency.h"

namespace krGeom {

// On the edge that runs from vertex k of a boundary to the next one: 0 at its start, below 1.
struct BoundaryPlace {
  int boundary, k;
  double t;
};

struct BoundarySeams {
  // The triangles of pieces that are wound against their neighbours. Where a piece cannot suit all
  // of them, the longest common boundaries count.
  BitVector trianglesToTurn;
  // Places that lie beside each other on both sides of a gap: the ends of every stretch that two
  // edges have in common. They can belong to the same boundary.
  std::vector<std::pair<BoundaryPlace, BoundaryPlace>> partners;
};

// Finds where the listed boundaries of a mesh run beside each other within the tolerance. The sides
// of a strip of the surface are no gap, however narrow it is. The seam tolerance is the part of an
// edge's length by which a place may miss its end and still count as that vertex. Vertices on seams
// are those where a former round has joined something: small holes there are what it has left.
BoundarySeams findBoundarySeams(const CompactMesh& mesh, const MeshAdjTris& adjacency,
                                const MeshBoundaries& boundaries, const Array<int>& selected,
                                const BitVector& onSeams, double tolerance, double seamTolerance);

}  // namespace krGeom
