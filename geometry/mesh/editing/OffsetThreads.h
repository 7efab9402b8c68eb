#pragma once

#include "geometry/mesh/editing/OffsetPlaces.h"

namespace krGeom {

// The triangles of a surface whose copies are to be made. The copies in a bore or a rod that is too
// thin for them lie along its axis, in a thread that would hold both ends together. So where a ring
// of them lies in one place it is cut: each side of it gets one of its vertices. Triangles that are
// gone have corners of -1.
Array<MeshTriangle> cutOffsetThreads(const OffsetSurface& surface,
                                     const Array<OffsetPlace>& places);

}  // namespace krGeom
