#pragma once

#include "modeldefn/curvenet/surfacing/CNetFace.h"
#include "modeldefn/curvenet/surfacing/SplineTools.h"

// The normals that a face should have along a side, from those at the ends of its segments.

namespace krModeling::surfacing {

inline constexpr double kOneDegree = 0.01745;  // in radians, or as a sine

// A unit normal and its derivative by the side's parameter.
struct EndNormal {
  Vec normal, change;
};

// The normal of the face's quintic patch at an end of a segment; only the two ends of the whole
// side have one.
std::optional<EndNormal> EdgeSegmentEndNorm(const CNetFace& face, int side, int segment,
                                            CNetEnd end);
// The normal there of the neighbour's quintic patch or the contact surface.
std::optional<EndNormal> EdgeSegmentEndTwinNorm(const CNetFace& face, int side, int segment,
                                                CNetEnd end);

// Normals over the side's parameter. Both are null when some segment's end has no normal.
struct NormalCurves {
  nqv::OwnedCurve normal;  // not of unit length; for where no neighbour has a surface yet
  // What turns a neighbour's normals into the face's own at the corners. It fades within about a
  // tenth of a segment, and is null when they agree.
  nqv::OwnedCurve correction;
};
NormalCurves EdgeNormalCurve(const CNetFace& face, int side);

}  // namespace krModeling::surfacing
