#pragma once

#include <vector>

#include "krGeom/CompactMesh.h"
#include "krGeom/adjacency.h"

namespace krGeom {

// On the edge that runs from vertex k of a boundary to the next one: 0 at its start, 1 at its end.
struct BoundaryPlace {
  int boundary, k;
  double t;

  bool operator==(const BoundaryPlace&) const = default;
};

// A stretch of a boundary and the one that runs against it on the other side of a gap, which can
// belong to the same boundary.
struct BoundarySeam {
  BoundaryPlace from, to;
  BoundaryPlace otherFrom, otherTo;  // beside these
  bool isRing;                       // whole boundaries: only the first places count
  // One of them is a whole boundary. So the other becomes one, too, when all other seams are
  // joined, as at the end of a tube that is cut open along its side.
  bool isAround;
};

struct BoundarySeams {
  // The triangles of pieces that are wound against their neighbours. Where a piece cannot suit all
  // of them, the longest common boundaries count.
  BitVector trianglesToTurn;
  // Between edges that run against each other. What fits best comes first, and no place is part of
  // two seams.
  std::vector<BoundarySeam> seams;
};

// Finds where the listed boundaries of a mesh run beside each other within the tolerance. The sides
// of a strip of the surface are no gap, however narrow it is.
BoundarySeams findBoundarySeams(const CompactMesh& mesh, const MeshAdjTris& adjacency,
                                const MeshBoundaries& boundaries, const Array<int>& selected,
                                double tolerance);

}  // namespace krGeom
