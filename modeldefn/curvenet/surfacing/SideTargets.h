#pragma once

#include "modeldefn/curvenet/surfacing/CNetFace.h"
#include "modeldefn/curvenet/surfacing/SplineTools.h"

namespace krModeling::surfacing {

// What a final surface should do at one parameter of a side.
struct SideTarget {
  Vec point;
  Vec crossDerivative;  // by the rising parameter across the side
  Vec normal;           // unit; zero where no tangent plane is asked for
  bool fromEdge;        // the point is the curve's, inside a segment, and not a neighbour's
};

struct SideTargets {
  std::vector<SideTarget> samples;
  double maxCorrection = 0;  // the largest sine by which a normal was turned towards a corner's
};

// Samples a side of a face that has its quintic patch, at rising parameters. Points and normals are
// those of the neighbour's final surface, else of the contact surface, else the curve's points with
// normals blended from its ends.
SideTargets P_dP_N(const CNetFace& face, int side, std::span<const double> parameters);

}  // namespace krModeling::surfacing
