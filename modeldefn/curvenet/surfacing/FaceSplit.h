#pragma once

#include "modeldefn/curvenet/surfacing/CNetInterface.h"
#include "modeldefn/curvenet/surfacing/SplineTools.h"

// The steps that the splits of three- and five-sided faces share. A split first makes all its
// curves, and changes the interface only when it has them.

namespace krModeling::surfacing {

// Every side as one spline on [0, 1], running with the loop. Empty when the sides do not follow
// each other or one has no length.
std::vector<OwnedSpline> sideCurvesOf(const CNetFaceInfo& face);

// Where a new curve is to meet a side.
struct SplitPoint {
  CNetFaceInfo::SidePoint place;
  double t;  // of the side's curve
  // If the side is to be tangent: of its contact surface, or else of the vertex there, if that has
  // a tangent plane. The vertex also counts, turned by the crease, where the side is an edge of
  // less than 10 degrees between two faces: a caller may still ask for tangency there.
  std::optional<Vec> normal;
};
std::optional<SplitPoint> findSplitPoint(const CNetInterface& infos,
                                         const CNetSegmentInfoList& side, const nq_spline* curve,
                                         double fraction);

// An end of a new curve.
struct SplitCurveEnd {
  Vec point;
  std::optional<Vec> normal;  // of a plane that the tangent must lie in
};
// The curve as a quintic with single knots, within `tolerance` but exact at its ends. It stays as
// it is, but for the ends, when the refit fails.
OwnedSpline finishSplitCurve(OwnedSpline curve, double tolerance, const SplitCurveEnd& start,
                             const SplitCurveEnd& end);

// The vertex at a split point: one that is there, or a new one that cuts the side in all faces.
CNetVertexInfo* splitVertexAt(CNetInterface& infos, const SplitPoint& split);

// Hands a new curve to the interface and its vertices; the segment asks for tangency.
CNetSegmentInfo addSplitCurve(CNetInterface& infos, OwnedSpline curve, CNetVertexInfo* from,
                              CNetVertexInfo* to);

// Adds the part of a face that follows its loop from one vertex to another and comes back along
// new segments.
void addPart(CNetInterface& infos, const CNetFaceInfo& face, const CNetVertexInfo* from,
             const CNetVertexInfo* to, std::initializer_list<CNetSegmentInfo*> wayBack);

}  // namespace krModeling::surfacing
