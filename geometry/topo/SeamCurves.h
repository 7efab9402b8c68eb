#pragma once

#include "geometry/topo/MeshCurveTopology.h"

namespace krGeom {

// Curves drawn on a surface without its seams, brought over to the mesh that has them: at a seam a
// curve ends on one side and goes on from the same place on the other.
struct SeamCurves {
  MeshCurveTopology::Curves curves;  // share their points where they meet, as those drawn must
  // Where they touch seams, one point for each side. A vertex on one asks for one on the others.
  kr::list<MeshCurveTopology::Point> seamPoints;
};

// Both meshes must have the same triangles in the same order.
SeamCurves bringOverSeams(const MeshCurveTopology::Curves& drawn, const TopoMesh& mesh);

}  // namespace krGeom
