#pragma once

#include "kr/vector.h"
#include "krGeom/TopoMesh.h"
#include "krNQ/nqCompactSpline.h"

// Tubes of quads that follow a path, in rings about as far apart as the face's longest edge is
// long. `vertices` is replaced by all rings, each in the order of the face, whose own corners are
// the first. The mesh gets its twins linked and one notice. Nothing changes when a face or the path
// has no size. The tolerance is that of lengths along the path, at most a hundredth of a ring's
// step.

namespace krModeling::TopoMesh {

// The mean of the cross products at the corners; not of unit length.
krLinear::Vector approxFaceNormal(krGeom::TopoMeshFace face);

// Turns the arm from the first (end 0) or the last control point to its neighbour to the face's
// normal. A face without one changes nothing.
void alignCurveToFaceNormal(krGeom::TopoMeshFace face, krNQ::nqCompactSpline& curve, int end);

// Replaces the face by a tube that grows about the path to `endScale` times its size, and returns
// the cap at its end, or null. It grows by equal steps, of which the first ring takes two.
krGeom::TopoMeshFace polyExtrude(krGeom::TopoMesh& mesh, krGeom::TopoMeshFace face,
                                 const krNQ::nqCompactSpline& path, double tolerance,
                                 double endScale, kr::vector<krGeom::TopoMeshVertex>& vertices);

// Replaces two different faces with the same number of corners by a tube from one to the other.
void createBridge(krGeom::TopoMesh& mesh, krGeom::TopoMeshFace first, krGeom::TopoMeshFace second,
                  const krNQ::nqCompactSpline& path, double tolerance,
                  kr::vector<krGeom::TopoMeshVertex>& vertices);

}  // namespace krModeling::TopoMesh
