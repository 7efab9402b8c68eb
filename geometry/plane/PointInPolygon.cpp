/*
 * Finds whether a point lies in a polygon by the parity of the edges that a ray to its right
 * crosses. The float version reads a raw array and has no tolerance. The double version also
 * reports points near the boundary, and a polyline reaches it as a closed list of points after a
 * check of its bounding box.
 */
#include "geometry/plane/PointInPolygon.h"

#include <algorithm>
#include <cmath>

#include "krLinear/operations.h"

namespace krGeom {

using krLinear::Point2;
using krLinear::Vector2;

// Counts the edges that cross the ray to the right of p.
bool pointPolygonIntersect2D(const float p[2], const float polygon[][2], int n) {
  if (n < 3) return false;
  bool inside = false;
  for (int i = 0; i < n; ++i) {
    const float *a = polygon[i], *b = polygon[i + 1];
    if (a[1] == b[1] && a[1] == p[1]) {
      if (std::min(a[0], b[0]) <= p[0] && p[0] <= std::max(a[0], b[0])) return true;
    } else if ((a[1] > p[1]) != (b[1] > p[1])) {
      const float t = (p[1] - a[1]) / (b[1] - a[1]);
      // An edge exactly at p counts as crossed. Between sides at x = 0 and x = 1, a point at x = 1
      // crosses one and is inside, while one at x = 0 crosses both and is outside.
      inside ^= (b[0] - a[0]) * t >= p[0] - a[0];
    }
  }
  return inside;
}

bool isPointOnEdge(const Point2& a, const Point2& b, const Point2& p, double tol) {
  const Vector2 edge = b - a, toP = p - a;
  const double length = edge.length();
  if (length == 0) return equivalent(a, p, tol);
  const Vector2 along = edge / length;
  return std::abs(cross(along, toP)) < tol &&
         krLinear::Range1d(0, length).contains(toP * along, tol);
}

void isPointInPolygon(const Point2& p, const kr::vector<Point2>& polygon,
                      pointPolygonRelation& relation, double tol) {
  // Both loops return as soon as p is on the boundary and rely on this value.
  relation = kOnPolygonBoundary;
  bool inside = false;
  for (int i = 1; i < polygon.size(); ++i) {
    const Point2 &a = polygon[i - 1], &b = polygon[i];
    if ((a.y > p.y) == (b.y > p.y)) continue;
    const double x = (b.x - a.x) * (p.y - a.y) / (b.y - a.y) + a.x;
    if (std::abs(x - p.x) < tol) return;
    inside ^= x > p.x;
  }
  // The first loop skips level edges and misses points just beyond a corner, so this one measures
  // the distance to each edge nearby.
  for (int i = 1; i < polygon.size(); ++i) {
    const Point2 &a = polygon[i - 1], &b = polygon[i];
    const bool apart = std::max(a.x, b.x) < p.x - tol || std::max(a.y, b.y) < p.y - tol ||
                       std::min(a.x, b.x) > p.x + tol || std::min(a.y, b.y) > p.y + tol;
    if (!apart && isPointOnEdge(a, b, p, tol)) return;
  }
  relation = inside ? kInsidePolygon : kOutsidePolygon;
}

void intersectPointWithPolygon(const Point2& p, const Polyline2d& polygon,
                               pointPolygonRelation& relation, double tol) {
  relation = kOutsidePolygon;
  const int n = polygon.getNumVertices();
  if (n == 0 || !polygon.getBoundingBox().contains(p, tol)) return;
  kr::vector<Point2> points(n);
  for (int i = 0; i < n; ++i) points[i] = polygon.getVertex(i).point;
  if (!polygon.getClosed()) points.append(points[0]);
  isPointInPolygon(p, points, relation, tol);
}

}  // namespace krGeom
