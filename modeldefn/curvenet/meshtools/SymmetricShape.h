#pragma once

#include "kr/vector.h"
#include "krGeom/TopoMesh.h"
#include "krLinear/Line.h"
#include "krNQ/nqCompactSpline.h"
#include "modeldefn/curvenet/editing/Tolerances.h"

namespace krModeling::TopoMesh {

// How a curve's control points become the spine, whose uniform cubic B-spline follows the curve.
enum SpineMode : int {
  kSpineExtended = 0,     // all of them, and one more beyond each end
  kSpineUnclamped = 1,    // those of the same curve without multiple end knots
  kSpineEndsReplaced = 2  // two at each end are moved so that ends and end tangents stay
};

// Adds a closed cage of quads around the outline that a curve on one side of a plane makes with its
// mirror image. Curves of fewer than four spans are rebuilt first. The cage has a middle ring along
// the spine, and rings above and below it at `thickness` (1 to 4) times half the spine's steps,
// which `taper` (0 to 0.45) draws that share of the way to their mirror images.
//
// For each point of the spine `vertices` gains upper, middle and lower, then their mirror images
// from lower to upper. False, and no change, for fewer than four spine points or an unknown mode.
bool createSymmetricShape(const Tolerances& tolerances, krGeom::TopoMesh& mesh,
                          const krNQ::nqCompactSpline& curve, const krLinear::Plane& plane,
                          kr::vector<krGeom::TopoMeshVertex>& vertices, double taper,
                          double thickness, int spineMode);

}  // namespace krModeling::TopoMesh
