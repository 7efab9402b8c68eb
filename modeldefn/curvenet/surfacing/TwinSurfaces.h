#pragma once

#include "modeldefn/curvenet/surfacing/CNetFace.h"
#include "modeldefn/curvenet/surfacing/SplineTools.h"

// What lies across a segment of a face: the neighbour's patch or final surface, or a contact
// surface. Nothing is returned where there is none.

namespace krModeling::surfacing {

// The parameters of a point's foot on a surface of any domain.
using SurfaceParameters = std::array<double, 2>;
// A start close by makes it fast.
SurfaceParameters footOn(const nq_surface* surface, const Vec& point,
                         const std::optional<SurfaceParameters>& start = {});

// The neighbour's quintic patch at the corner where the segment ends; nothing at a T-junction.
std::optional<SurfacePoint> EvalTwinQuinticBezier(const CNetNetworkSegment& segment, CNetEnd end);
// The neighbour's quintic patch next to any point of the segment.
std::optional<SurfacePoint> EvalTwinQuinticBezier(const CNetNetworkSegment& segment, double t);

// The neighbour's final surface, on its side, next to a point of the segment. `foot` carries the
// place from one call to the next along a segment.
std::optional<SurfacePoint> EvalTwinFinalSurface(const CNetNetworkSegment& segment, double t,
                                                 std::optional<SurfaceParameters>& foot);
// The contact surface next to a point of the segment, with u and v exchanged if its normal is
// against the face's.
std::optional<SurfacePoint> EvalTwinContactSurface(const CNetNetworkSegment& segment, double t,
                                                   std::optional<SurfaceParameters>& foot);

// The bilinearly blended Coons patch of a face's sides; the normal is zero where there is none.
struct CoonsPoint {
  Vec point, u, v, normal;
};
CoonsPoint EvalCoonsPatchSurface(const CNetFace& face, double u, double v);

}  // namespace krModeling::surfacing
