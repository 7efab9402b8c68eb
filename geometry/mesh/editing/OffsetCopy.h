#pragma once

#include "geometry/mesh/editing/OffsetPlaces.h"

namespace krGeom {

// A copy of a surface of n vertices, turned over, with walls along the boundaries. In its triangles
// the vertices below n are those of the surface, and n + v is the copy of v.
struct OffsetCopy {
  Array<MeshTriangle> triangles;
  Array<int> sources;             // the triangle that each of them comes from
  Array<krLinear::Point> points;  // of all copies, also of those that no triangle has any more
};

// Copies that had to leave their places, or are in walls, go into others where that changes next to
// nothing. Closed bodies whose copies all are in walls are solid and get none.
OffsetCopy makeOffsetCopy(const OffsetSurface& surface, const MeshBoundaries& boundaries,
                          const Array<OffsetPlace>& places);

}  // namespace krGeom
