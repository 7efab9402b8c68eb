/*
 * Tests whether a segment can cut a polygon, and fans a polygon of indices into triangles. The
 * first is geometric: no side may be crossed or overlapped, and then the midpoint decides for the
 * whole segment.
 */
#include "tessellation/plane/Diagonals.h"

#include <algorithm>
#include <cmath>

#include "geometry/plane/PointInPolygon.h"
#include "tessellation/plane/Predicates.h"

namespace krTess {

bool isDiagonal(const krLinear::Point2& a, const krLinear::Point2& b,
                kr::vector<krLinear::Point2> polygon) {
  constexpr double kTolerance = 1e-6;
  if (polygon.isEmpty()) return false;
  polygon.append(polygon.front());
  for (int i = 1; i < polygon.size(); ++i) {
    krLinear::Point2 hits[2];
    double t[2], s[2];
    segmentIntersectionType kind;
    lineSegmentIntersection(a, b, polygon[i - 1], polygon[i], hits[0], hits[1], t, s, kind,
                            kTolerance);
    if (kind == kSegmentsOverlap) return false;
    // A diagonal meets sides at its own ends, so only hits away from both ends count.
    if (kind == kSegmentsCross &&
        std::min(std::abs(t[0]), std::abs(t[0] - 1)) > krLinear::epsilonTol)
      return false;
  }
  krGeom::pointPolygonRelation relation;
  krGeom::isPointInPolygon(a + (b - a) * 0.5, polygon, relation, kTolerance);
  return relation != krGeom::kOutsidePolygon;
}

// The indices {7, 8, 9, 4} give 7, 8, 9 and 7, 9, 4. No positions are looked at, so the fan suits
// polygons whose first corner sees all others. Below three corners, `triangles` stays as it was.
bool splitPolygonToTriangles(const kr::vector<int>& polygon, kr::vector<int>& triangles) {
  if (polygon.size() < 3) return false;
  triangles.clear();
  for (int k = 2; k < polygon.size(); ++k)
    for (const int corner : {0, k - 1, k}) triangles.append(polygon[corner]);
  return true;
}

}  // namespace krTess
