#pragma once

#include "krGeom/Polyline.h"

// A sector holds the directions met on the way from d1 counterclockwise to d2, seen from its apex.
namespace krGeom {

enum EPointSectorIntersection {
  kPointSectorDegenerate,  // a direction has no length
  kPointSectorOutside,
  kPointSectorInside,
  kPointSectorBoundary,
};

// Points within tol of the apex lie on the boundary.
void isPointInsideSector(const krLinear::Point2& p, const krLinear::Point2& apex,
                         const krLinear::Vector2& d1, const krLinear::Vector2& d2,
                         EPointSectorIntersection& relation, double tol);

enum ESectorPolygonIntersection {
  kSectorPolygonBadSector = 1,  // a direction has no length
  kSectorPolygonBadPolygon,     // too few vertices, or no area
  kSectorPolygonNone,
  kSectorPolygonOverlap,
  kSectorPolygonTouch,    // without a common area
  kSectorPolygonSeveral,  // what both cover has several parts
};

// The polygon's last vertex repeats the first. The outline of what both cover is written only when
// that is one part; its parameters count from 1. The tolerance has no effect.
void isSectorPolygonIntersect(const krLinear::Point2& apex, const krLinear::Vector2& d1,
                              const krLinear::Vector2& d2, const Polyline2d& polygon,
                              ESectorPolygonIntersection& relation, Polyline2d& outline,
                              double tol);

}  // namespace krGeom
