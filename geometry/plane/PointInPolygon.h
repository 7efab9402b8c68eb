#pragma once

#include "kr/vector.h"
#include "krGeom/Polyline.h"
#include "krLinear/Point.h"

namespace krGeom {

enum pointPolygonRelation { kInsidePolygon, kOnPolygonBoundary, kOutsidePolygon };

// A polygon of n edges; its n + 1 points end with the first one. Points on its lower and right
// edges count as inside, those on the left as outside.
bool pointPolygonIntersect2D(const float p[2], const float polygon[][2], int n);

bool isPointOnEdge(const krLinear::Point2& a, const krLinear::Point2& b, const krLinear::Point2& p,
                   double tol);

// The polygon's last point must repeat the first.
void isPointInPolygon(const krLinear::Point2& p, const kr::vector<krLinear::Point2>& polygon,
                      pointPolygonRelation& relation, double tol);
// An open polyline is closed first.
void intersectPointWithPolygon(const krLinear::Point2& p, const Polyline2d& polygon,
                               pointPolygonRelation& relation, double tol);

}  // namespace krGeom
