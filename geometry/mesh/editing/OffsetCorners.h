#pragma once

#include "geometry/mesh/editing/OffsetSurface.h"
#include "kr/vector.h"

namespace krGeom {

// A corner whose copy can't keep the distance from all sides, as some of them face away from each
// other: where a beam lies across another, the top of one ends at the bottom of the other. So it
// has two copies, each for some of the triangles around it, with an edge between them. On either
// side of that edge lies one triangle more, which continues one of those that were parted there.
struct OffsetCorner {
  int vertex;
  kr::vector<int> second;     // the triangles that get the second copy, counter-clockwise
  int next;                   // the one after them
  int continued[2];           // by the new triangles before and after them
  kr::vector<int> around[2];  // those from which each copy keeps the distance
};

// Only where the surface goes round a vertex once.
kr::vector<OffsetCorner> findOffsetCorners(const OffsetSurface& surface);

}  // namespace krGeom
