#pragma once

#include <vector>

#include "krGeom/CompactMesh.h"
#include "krGeom/adjacency.h"
#include "krLinear/Point.h"

namespace krGeom {

// The length that the mesh's floats are measured by: its largest coordinate.
double meshReach(const CompactMesh& mesh);

// Where the vertices come to lie when the faces of each piece move outwards, by the given share of
// a few steps of a float. So faces that touch pass through each other, also if they lie apart by
// rounding. Borders draw back by the whole of that: sheets stay as they are, so those that only
// meet there, or end on a body, need no cut. Where all shares differ, no two faces lie in one
// plane, no corner on an edge, and no four vertices in one plane.
std::vector<krLinear::Point> growPieces(const CompactMesh& surface,
                                        const MeshTriAdjTris& neighbours, const Array<int>& pieceOf,
                                        const std::vector<double>& shares);

}  // namespace krGeom
