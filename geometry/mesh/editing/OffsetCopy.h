#pragma once

#include "geometry/mesh/editing/OffsetPlaces.h"

namespace krGeom {

// A copy of a surface of n vertices, turned over, with walls along the boundaries. In its triangles
// the vertices below n are those of the surface, and n + i is copy i.
struct OffsetCopy {
  Array<MeshTriangle> triangles;
  Array<int> sources;  // the triangle that each of them comes from
  // Of all copies, also of those that no triangle has any more. First comes one of each vertex, and
  // then the second ones.
  Array<krLinear::Point> points;
  Array<int> vertices;
};

// Copies that had to leave their places, or are in walls, go into others where that changes next to
// nothing. Closed bodies whose copies all are in walls are solid and get none.
OffsetCopy makeOffsetCopy(const OffsetSurface& surface, const MeshBoundaries& boundaries,
                          const kr::vector<OffsetCorner>& corners,
                          const Array<OffsetPlace>& places);

}  // namespace krGeom
