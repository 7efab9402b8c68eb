#include "geometry/plane/SectorTests.h"

#include <algorithm>
#include <cmath>

#include "geometry/plane/PointInPolygon.h"
#include "kr/vector.h"
#include "krLinear/operations.h"

namespace krGeom {
namespace {

using krLinear::Point2;
using krLinear::Vector2;

constexpr double kTolerance = 1e-6;

bool isSmall(double value) { return std::abs(value) < krLinear::epsilonTol; }

EPointSectorIntersection classify(const Vector2& v, const Vector2& d1, const Vector2& d2) {
  const double c1 = cross(d1, v), c2 = cross(v, d2), c12 = cross(d1, d2);
  const bool onFirst = isSmall(c1) && d1 * v > 0, onSecond = isSmall(c2) && d2 * v > 0;
  if (isSmall(c12)) {
    if (d1 * d2 > 0) return onFirst ? kPointSectorBoundary : kPointSectorOutside;
    if (isSmall(c1) || isSmall(c2)) return kPointSectorBoundary;
    return c1 > 0 && c2 > 0 ? kPointSectorInside : kPointSectorOutside;
  }
  if (onFirst || onSecond) return kPointSectorBoundary;
  const bool isInside = c12 > 0 ? c1 > 0 && c2 > 0 : !(c1 < 0 && c2 < 0);
  return isInside ? kPointSectorInside : kPointSectorOutside;
}

}  // namespace

void isPointInsideSector(const Point2& p, const Point2& apex, const Vector2& d1, const Vector2& d2,
                         EPointSectorIntersection& relation, double tol) {
  if (isSmall(d1.length()) || isSmall(d2.length()))
    relation = kPointSectorDegenerate;
  else if (equivalent(p, apex, tol))
    relation = kPointSectorBoundary;
  else
    relation = classify(p - apex, d1, d2);
}

// Goes around the polygon and collects the corners in the sector and the points where the sector's
// sides cross. The apex comes in where the way leaves the sector.
void isSectorPolygonIntersect(const Point2& apex, const Vector2& d1, const Vector2& d2,
                              const Polyline2d& polygon, ESectorPolygonIntersection& relation,
                              Polyline2d& outline, double /*tol*/) {
  const int n = polygon.getNumVertices();
  relation = kSectorPolygonBadSector;
  if (isSmall(d1.length()) || isSmall(d2.length())) return;
  relation = kSectorPolygonBadPolygon;
  if (n < 3 || !(polygon.getBoundingBox().area() > 0)) return;

  kr::vector<Polyline2d::vertex> found;
  const auto add = [&](const Point2& p) {
    const auto isSame = [&](const Polyline2d::vertex& v) {
      return equivalent(v.point, p, krLinear::epsilonTol);
    };
    if (std::none_of(found.begin(), found.end(), isSame)) found.append({p, found.size() + 1.0});
  };
  const auto relationOf = [&](const Point2& p) {
    EPointSectorIntersection result;
    isPointInsideSector(p, apex, d1, d2, result, kTolerance);
    return result;
  };
  pointPolygonRelation apexRelation;
  intersectPointWithPolygon(apex, polygon, apexRelation, kTolerance);
  bool addsApex = apexRelation != kOutsidePolygon;
  for (int k = 0; k + 1 < n; ++k) {
    const Point2 &a = polygon.getVertex(k).point, &b = polygon.getVertex(k + 1).point;
    const EPointSectorIntersection endRelation = relationOf(b);
    if (relationOf(a) >= kPointSectorInside) add(a);
    double crossings[2];
    int numCrossings = 0;
    bool hit = false;
    for (const Vector2& d : {d1, d2}) {
      double t, s;
      bool single;
      if (!doesRayIntersectLineSegment(apex, d, a, b, t, s, single, krLinear::epsilonTol)) continue;
      hit = true;
      if (single) crossings[numCrossings++] = s;
    }
    if (numCrossings == 2 && crossings[1] < crossings[0]) std::swap(crossings[0], crossings[1]);
    for (int i = 0; i < numCrossings; ++i) add(polygon.eval(k + crossings[i]));
    if (endRelation >= kPointSectorInside) add(b);
    if (addsApex && hit && endRelation != kPointSectorInside) {
      add(apex);
      addsApex = false;
    }
  }

  relation = found.isEmpty() ? kSectorPolygonNone : kSectorPolygonTouch;
  if (found.size() < 3) return;
  found.append({found[0].point, found.size() + 1.0});
  outline.initialize(found.size(), found.data());
  relation = kSectorPolygonOverlap;
}

}  // namespace krGeom
