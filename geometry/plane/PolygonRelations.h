#pragma once

#include "kr/vector.h"
#include "krGeom/Polyline.h"

// How a segment lies to a polygon, and two polygons to each other. Polygons are closed, so their
// last vertex repeats the first.
namespace krGeom {

enum ELineSegmentPolygonIntersection {
  kSegmentUndecided,  // it crosses the boundary three times or more
  kSegmentOutside,
  kSegmentInside,
  kSegmentCrosses,      // and lies inside for a part
  kSegmentTouches,      // from outside
  kSegmentOverlapsEdge  // with one parameter, where the overlap begins, and no points
};

// Also gives the points where it crosses the boundary, and their places there: k + t lies at t of
// the edge from vertex k.
void intersectLineSegmentWithPolygon(const krLinear::Point2& s0, const krLinear::Point2& s1,
                                     const Polyline2d& polygon,
                                     ELineSegmentPolygonIntersection& relation,
                                     kr::vector<krLinear::Point2>& points,
                                     kr::vector<double>& params, double tol);

enum EPolygonsIntersection {
  kPolygonsInvalid,  // one is open, has no area or fewer than three corners, or an edge of one runs
                     // through several parts that they have in common
  kPolygonsDisjoint,
  kPolygonsBInsideA,
  kPolygonsAInsideB,
  kPolygonsCoincide,
  kPolygonsOverlap
};

// `out` becomes what both cover, one outline of it when they overlap. It keeps its value when the
// polygons are not valid. Both must run the same way round.
void intersectPolygons(const Polyline2d& a, const Polyline2d& b, EPolygonsIntersection& relation,
                       Polyline2d& out, double tol);

}  // namespace krGeom
