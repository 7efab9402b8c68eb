#include "geometry/plane/PolygonRelations.h"

#include <cstdio>

#include "geometry/plane/PointInPolygon.h"
#include "krLinear/operations.h"

namespace krGeom {
namespace {

using krLinear::Point2;
using krLinear::Range2d;

const Point2& corner(const Polyline2d& polygon, int i) { return polygon.getVertex(i).point; }

// Also small beside polygons of a few millimetres in metres.
double walkTolerance(const Polyline2d& a, const Polyline2d& b) {
  const Point2 sizeA = a.getBoundingBox().size(), sizeB = b.getBoundingBox().size();
  return 1e-6 * std::min(1.0, std::max({sizeA.x, sizeA.y, sizeB.x, sizeB.y}));
}

pointPolygonRelation relationTo(const Polyline2d& polygon, const Point2& p, double tol) {
  pointPolygonRelation relation;
  intersectPointWithPolygon(p, polygon, relation, tol);
  return relation;
}

ELineSegmentPolygonIntersection classify(int numCrossings, pointPolygonRelation r0,
                                         pointPolygonRelation r1) {
  const bool anyOutside = r0 == kOutsidePolygon || r1 == kOutsidePolygon;
  const bool anyInside = r0 == kInsidePolygon || r1 == kInsidePolygon;
  switch (numCrossings) {
    case 0:
      if (r0 != r1 || r0 == kOnPolygonBoundary) return kSegmentUndecided;
      return anyInside ? kSegmentInside : kSegmentOutside;
    case 1:
      if (anyInside) return kSegmentCrosses;
      return anyOutside ? kSegmentTouches : kSegmentUndecided;
    case 2:
      return kSegmentCrosses;
    default:
      return kSegmentUndecided;
  }
}

// Whether a segment goes outside somewhere on its way. Between two
// places where it meets the boundary it stays on one side.
bool goesOutside(const Point2& from, const Point2& to, const Polyline2d& polygon, double tol) {
  kr::vector<double> meetings{0.0, 1.0};
  for (int i = 0; i + 1 < polygon.getNumVertices(); ++i) {
    double t;
    Point2 p;
    bool single;
    if (doLineSegmentsIntersect(from, to, corner(polygon, i), corner(polygon, i + 1), t, p, single,
                                tol)) {
      meetings.append(std::clamp(t, 0.0, 1.0));
    }
  }
  std::sort(meetings.begin(), meetings.end());
  for (int i = 0; i + 1 < meetings.size(); ++i) {
    const Point2 between = interpolate(from, to, (meetings[i] + meetings[i + 1]) / 2);
    if (relationTo(polygon, between, tol) == kOutsidePolygon) return true;
  }
  return false;
}

// Follows the boundary of one polygon inside the other and changes over where it leaves.
class IntersectionWalk {
 public:
  IntersectionWalk(const Polyline2d& a, const Polyline2d& b, double tol)
      : m_current(&a), m_other(&b), m_tolerance(tol), m_walkTolerance(walkTolerance(a, b)) {
    start(0);
    if (m_fromRelation != kOutsidePolygon) m_outline.appendVertex(m_from);
  }

  // False when an edge crosses the other polygon so often that there is no telling how it goes on.
  bool run() {
    const int steps = m_current->getNumVertices() + m_other->getNumVertices() - 2;
    for (int i = 0; i < steps && !m_outline.getClosed(); ++i) {
      if (!step()) return false;
    }
    return true;
  }
  Polyline2d& outline() { return m_outline; }

 private:
  void start(int vertex) {
    if (vertex == m_current->getNumVertices() - 1) vertex = 0;
    m_next = vertex + 1;
    m_from = corner(*m_current, vertex);
    m_fromRelation = relationTo(*m_other, m_from, m_tolerance);
  }
  void changeTo(int vertex) {
    std::swap(m_current, m_other);
    start(vertex);
  }
  void advance(pointPolygonRelation toRelation) {
    m_from = corner(*m_current, m_next);
    m_fromRelation = toRelation;
    m_next = m_next == m_current->getNumVertices() - 1 ? 1 : m_next + 1;
  }
  void appendOther(int vertex) { m_outline.appendVertex(corner(*m_other, vertex)); }

  bool step() {
    const Point2& to = corner(*m_current, m_next);
    const pointPolygonRelation toRelation = relationTo(*m_other, to, m_tolerance);
    const bool leaves = toRelation == kOutsidePolygon, enters = m_fromRelation == kOutsidePolygon;
    if (!leaves && !enters) {
      if (goesOutside(m_from, to, *m_other, m_walkTolerance)) return false;
      m_outline.appendVertex(to);
      return advance(toRelation), true;
    }

    ELineSegmentPolygonIntersection relation;
    kr::vector<Point2> points;
    kr::vector<double> params;
    intersectLineSegmentWithPolygon(m_from, to, *m_other, relation, points, params,
                                    m_walkTolerance);
    if (relation == kSegmentUndecided) return false;
    if (points.size() == 2 && !(distance2(m_from, points[0]) < distance2(m_from, points[1]))) {
      std::swap(points[0], points[1]);
      std::swap(params[0], params[1]);
    }
    for (const Point2& p : points) m_outline.appendVertex(p);  // the nearer one first

    const bool overlaps = relation == kSegmentOverlapsEdge;
    if (!leaves) {
      if (overlaps) appendOther(int(params[0]));
      m_outline.appendVertex(to);
      return advance(toRelation), true;
    }
    if (relation == kSegmentOutside) {
      if (!enters) return false;  // it must cross the boundary
      return advance(toRelation), true;
    }
    if (relation == kSegmentInside) return false;
    if (!overlaps) return changeTo(int(params.back())), true;
    const int start = int(params[0]), end = std::min(start + 1, m_other->getNumVertices() - 1);
    if (enters) appendOther(start);
    appendOther(end);
    return changeTo(end), true;
  }

  const Polyline2d* m_current;
  const Polyline2d* m_other;
  double m_tolerance, m_walkTolerance;
  int m_next;  // vertex that ends the edge from m_from
  Point2 m_from;
  pointPolygonRelation m_fromRelation;
  Polyline2d m_outline;
};

bool isValid(const Polyline2d& polygon) {
  return polygon.getNumVertices() >= 4 && polygon.getClosed() &&
         polygon.getBoundingBox().area() > 0;
}

bool isInside(const Polyline2d& a, const Polyline2d& b) {
  const double tol = walkTolerance(a, b);
  for (int i = 0; i < a.getNumVertices() - 1; ++i) {
    if (relationTo(b, corner(a, i), tol) == kOutsidePolygon) return false;
    if (goesOutside(corner(a, i), corner(a, i + 1), b, tol)) return false;
  }
  return true;
}

}  // namespace

void intersectLineSegmentWithPolygon(const Point2& s0, const Point2& s1, const Polyline2d& polygon,
                                     ELineSegmentPolygonIntersection& relation,
                                     kr::vector<Point2>& points, kr::vector<double>& params,
                                     double tol) {
  points.clear();
  params.clear();
  for (int i = 0; i + 1 < polygon.getNumVertices(); ++i) {
    double t;
    Point2 p;
    bool single;
    if (!doLineSegmentsIntersect(corner(polygon, i), corner(polygon, i + 1), s0, s1, t, p, single,
                                 tol)) {
      continue;
    }
    t = t > 0 ? std::min(t, 1.0) : 0;  // it may lie beyond the ends by the tolerance
    if (!single) {
      points.clear();
      params.clear();
      params.append(i + t);
      relation = kSegmentOverlapsEdge;
      return;
    }
    const auto isSame = [&](const Point2& other) { return equivalent(p, other, tol); };
    if (std::any_of(points.begin(), points.end(), isSame)) continue;
    points.append(p);
    params.append(i + t);
  }
  if (points.size() > 2) {
    std::printf("Too many intersection points!\npolygon:\n");
    for (int i = 0; i < points.size(); ++i) {
      std::printf("intersectionPoint[%d]: (%f, %f)\n", i, points[i].x, points[i].y);
    }
  }
  relation = classify(points.size(), relationTo(polygon, s0, tol), relationTo(polygon, s1, tol));
}

void intersectPolygons(const Polyline2d& a, const Polyline2d& b, EPolygonsIntersection& relation,
                       Polyline2d& out, double tol) {
  relation = kPolygonsInvalid;
  if (!isValid(a) || !isValid(b)) return;
  const bool aInB = isInside(a, b), bInA = isInside(b, a);
  if (aInB || bInA) {
    relation = !bInA ? kPolygonsAInsideB : !aInB ? kPolygonsBInsideA : kPolygonsCoincide;
    out = aInB ? a : b;
    return;
  }
  IntersectionWalk walk(a, b, tol);
  if (!walk.run()) return;
  Polyline2d& outline = walk.outline();
  if (outline.getNumVertices() < 3) {
    relation = kPolygonsDisjoint;
    out = Polyline2d();
    return;
  }
  if (!outline.getClosed()) outline.appendVertex(corner(outline, 0));
  relation = kPolygonsOverlap;
  out = outline;
}

}  // namespace krGeom
