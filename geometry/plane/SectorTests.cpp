// The sector is clipped like a polygon with two endless sides: both outlines are cut where they
// meet, and the pieces that lie in the other join to the outline of what both cover.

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

// Whether a corner lies in the sector or one of its sides meets the polygon.
bool touches(const Point2& apex, const Vector2& d1, const Vector2& d2, const Polyline2d& polygon) {
  for (int k = 0; k + 1 < polygon.getNumVertices(); ++k) {
    const Point2 &a = polygon.getVertex(k).point, &b = polygon.getVertex(k + 1).point;
    if (equivalent(a, apex, kTolerance) || classify(a - apex, d1, d2) != kPointSectorOutside) {
      return true;
    }
    for (const Vector2& d : {d1, d2}) {
      double t, s;
      bool single;
      if (doesRayIntersectLineSegment(apex, d, a, b, t, s, single, krLinear::epsilonTol)) {
        return true;
      }
    }
  }
  return false;
}

// Cuts both outlines where they meet. The outline of what both cover consists of the polygon's
// pieces in the sector and the pieces of the sector's sides in the polygon.
class SectorClip {
 public:
  SectorClip(const Point2& apex, const Vector2& d1, const Vector2& d2, const Polyline2d& polygon)
      : m_apex(apex), m_sides{d1 / d1.length(), d2 / d2.length()}, m_polygon(polygon) {
    double area = 0, reach = 0;
    for (int k = 0; k < polygon.getNumVertices(); ++k) {
      const Vector2 v = corner(k) - apex;
      if (k > 0) area += cross(corner(k - 1) - apex, v);
      reach = std::max(reach, v.length());
    }
    m_isClockwise = area < 0;
    m_tolerance = 1e-9 * reach;
  }

  // The points of each part, which run with the polygon.
  kr::vector<kr::vector<Point2>> parts() {
    if (isSmall(cross(m_sides[0], m_sides[1])) && m_sides[0] * m_sides[1] > 0) return {};
    for (kr::vector<Place>& places : m_places) places.append({0, placeOf(m_apex)});
    for (int k = 0; k + 1 < m_polygon.getNumVertices(); ++k) cutSegment(corner(k), corner(k + 1));
    for (const int side : {0, 1}) cutSide(side);
    return joinPieces();
  }

 private:
  struct Place {
    double t;
    int point;
  };
  struct Piece {
    int from, to;
  };

  const Point2& corner(int k) const { return m_polygon.getVertex(k).point; }
  int placeOf(const Point2& p) {
    for (int i = 0; i < m_points.size(); ++i) {
      if (equivalent(m_points[i], p, m_tolerance)) return i;
    }
    m_points.append(p);
    return m_points.size() - 1;
  }
  // Whether the outline of both runs away from the apex on this side of the sector.
  bool runsOutwards(int side) const { return (side == 0) != m_isClockwise; }

  // Calls visit with the ends of each piece between places in a line.
  template <class Visit>
  static void forEachPiece(kr::vector<Place>& places, const Visit& visit) {
    std::sort(places.begin(), places.end(),
              [](const Place& a, const Place& b) { return a.t < b.t; });
    for (int i = 1; i < places.size(); ++i) {
      if (places[i - 1].point != places[i].point) visit(places[i - 1].point, places[i].point);
    }
  }

  void cutSegment(const Point2& a, const Point2& b) {
    kr::vector<Place> places{{0, placeOf(a)}, {1, placeOf(b)}};
    const Vector2 u = b - a, v = a - m_apex;
    for (const int side : {0, 1}) {
      const double sine = cross(m_sides[side], u), slack = m_tolerance / u.length();
      if (std::abs(sine) <= krLinear::epsilonTol * u.length()) continue;  // its neighbours cross
      const double t = cross(v, u) / sine, s = cross(v, m_sides[side]) / sine;
      if (t < -m_tolerance || s < -slack || s > 1 + slack) continue;
      const int point = placeOf(a + u * s);
      places.append({s, point});
      m_places[side].append({t, point});
    }
    forEachPiece(places, [&](int from, int to) {
      if (isInSector(from, to)) m_pieces.append({from, to});
    });
  }

  // Where both outlines run together, they must do so in the same direction.
  bool isInSector(int from, int to) const {
    const Vector2 v = m_points[from] + (m_points[to] - m_points[from]) / 2 - m_apex;
    for (const int side : {0, 1}) {
      const Vector2& d = m_sides[side];
      if (std::abs(cross(d, v)) > m_tolerance || d * v < 0) continue;
      return ((m_points[to] - m_points[from]) * d > 0) == runsOutwards(side);
    }
    return classify(v, m_sides[0], m_sides[1]) == kPointSectorInside;
  }

  void cutSide(int side) {
    forEachPiece(m_places[side], [&](int from, int to) {
      const Point2 middle = m_points[from] + (m_points[to] - m_points[from]) / 2;
      pointPolygonRelation relation;
      intersectPointWithPolygon(middle, m_polygon, relation, m_tolerance);
      if (relation != kInsidePolygon) return;
      m_pieces.append(runsOutwards(side) ? Piece{from, to} : Piece{to, from});
    });
  }

  kr::vector<kr::vector<Point2>> joinPieces() {
    kr::vector<kr::vector<Point2>> parts;
    while (!m_pieces.isEmpty()) {
      kr::vector<Point2> part;
      const int first = m_pieces[0].from;
      int point = first;
      do {
        const auto next = std::find_if(m_pieces.begin(), m_pieces.end(),
                                       [&](const Piece& p) { return p.from == point; });
        if (next == m_pieces.end()) break;
        part.append(m_points[point]);
        point = next->to;
        m_pieces.erase(next);
      } while (point != first);
      if (part.size() > 2) parts.append(std::move(part));
    }
    return parts;
  }

  const Point2 m_apex;
  const Vector2 m_sides[2];
  const Polyline2d& m_polygon;
  bool m_isClockwise;
  double m_tolerance;  // also of rounding, so that both outlines agree where they meet
  kr::vector<Point2> m_points;
  kr::vector<Place> m_places[2];  // along the sector's sides, by their distance from the apex
  kr::vector<Piece> m_pieces;
};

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

void isSectorPolygonIntersect(const Point2& apex, const Vector2& d1, const Vector2& d2,
                              const Polyline2d& polygon, ESectorPolygonIntersection& relation,
                              Polyline2d& outline, double /*tol*/) {
  const int n = polygon.getNumVertices();
  relation = kSectorPolygonBadSector;
  if (isSmall(d1.length()) || isSmall(d2.length())) return;
  relation = kSectorPolygonBadPolygon;
  if (n < 3 || !(polygon.getBoundingBox().area() > 0)) return;

  const kr::vector<kr::vector<Point2>> parts = SectorClip(apex, d1, d2, polygon).parts();
  if (parts.isEmpty()) {
    relation = touches(apex, d1, d2, polygon) ? kSectorPolygonTouch : kSectorPolygonNone;
    return;
  }
  relation = parts.size() > 1 ? kSectorPolygonSeveral : kSectorPolygonOverlap;
  if (parts.size() > 1) return;
  kr::vector<Polyline2d::vertex> vertices;
  for (const Point2& p : parts[0]) vertices.append({p, vertices.size() + 1.0});
  vertices.append({parts[0][0], vertices.size() + 1.0});
  outline.initialize(vertices.size(), vertices.data());
}

}  // namespace krGeom
