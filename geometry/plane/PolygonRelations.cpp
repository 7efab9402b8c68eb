// Both outlines are cut at their common points, of which near ones become one. A piece then lies
// inside the other polygon, outside or on its boundary as a whole, and those inside join to the
// outline of what both cover. Each edge meets each, so the time is the product of the numbers of
// corners.

#include "geometry/plane/PolygonRelations.h"

#include <cstdio>
#include <map>
#include <vector>

#include "geometry/plane/PointInPolygon.h"
#include "krLinear/operations.h"

namespace krGeom {
namespace {

using krLinear::Point2;
using krLinear::Range2d;

const Point2& corner(const Polyline2d& polygon, int i) { return polygon.getVertex(i).point; }

// Also small beside polygons of a few millimetres in metres.
double leastTolerance(const Polyline2d& a, const Polyline2d& b) {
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

// The parts of both boundaries that go around what the polygons have in common. Both are cut
// wherever they meet. Points within the tolerance become one node before that, so that the two
// agree on where they touch.
class CommonArea {
 public:
  CommonArea(const Polyline2d& a, const Polyline2d& b, double tol);

  // The largest part's, from where one comes to it along the first polygon, with that corner again
  // at the end. Empty for polygons that touch at most. False when an edge of one polygon runs
  // through several parts, and for corners so close that there is no telling.
  bool findOutline(Polyline2d& outline) const;

 private:
  struct Edge {
    Point2 start, end;
    int first, last;                // nodes
    std::map<int, double> between;  // other nodes and how far along the edge they lie

    void add(int node, const Point2& p) {
      if (node != first && node != last) between.emplace(node, (p - start) * (end - start));
    }
  };
  struct Piece {
    int edge;
    int from, to;                                     // nodes
    pointPolygonRelation relation = kOutsidePolygon;  // to the other polygon
  };
  using Edges = std::vector<Edge>;
  using Boundary = std::vector<Piece>;

  int nodeAt(const Point2& p);
  Edges edgesOf(const Polyline2d& polygon);
  void meet(Edge& a, Edge& b);
  static Boundary cut(const Edges& edges);
  void compare(Boundary& boundary, const Boundary& other) const;
  bool isInterrupted() const;

  double m_tolerance;
  std::vector<Point2> m_nodes;
  Boundary m_boundaries[2];
};

CommonArea::CommonArea(const Polyline2d& a, const Polyline2d& b, double tol) : m_tolerance(tol) {
  Edges edgesOfA = edgesOf(a), edgesOfB = edgesOf(b);
  for (Edge& i : edgesOfA) {
    for (Edge& k : edgesOfB) meet(i, k);
  }
  m_boundaries[0] = cut(edgesOfA);
  m_boundaries[1] = cut(edgesOfB);
  compare(m_boundaries[0], m_boundaries[1]);
  compare(m_boundaries[1], m_boundaries[0]);
}

int CommonArea::nodeAt(const Point2& p) {
  int nearest = -1;
  double best = m_tolerance * m_tolerance;
  for (int i = 0; i < int(m_nodes.size()); ++i) {
    const double d = distance2(p, m_nodes[i]);
    if (d <= best) best = d, nearest = i;
  }
  if (nearest >= 0) return nearest;
  m_nodes.push_back(p);
  return int(m_nodes.size()) - 1;
}

CommonArea::Edges CommonArea::edgesOf(const Polyline2d& polygon) {
  Edges edges;
  int node = nodeAt(corner(polygon, 0));
  const int first = node;
  for (int i = 1; i < polygon.getNumVertices(); ++i) {
    const int next = i + 1 < polygon.getNumVertices() ? nodeAt(corner(polygon, i)) : first;
    if (next == node) continue;
    edges.push_back({m_nodes[node], m_nodes[next], node, next, {}});
    node = next;
  }
  return edges;
}

void CommonArea::meet(Edge& a, Edge& b) {
  if (isPointOnEdge(a.start, a.end, b.start, m_tolerance)) a.add(b.first, b.start);
  if (isPointOnEdge(b.start, b.end, a.start, m_tolerance)) b.add(a.first, a.start);
  double t;
  Point2 p;
  bool single;
  if (!doLineSegmentsIntersect(a.start, a.end, b.start, b.end, t, p, single, 0) || !single) return;
  const int node = nodeAt(p);
  a.add(node, p);
  b.add(node, p);
}

// Without spikes, to which a corner shrinks that is hardly longer than the tolerance.
CommonArea::Boundary CommonArea::cut(const Edges& edges) {
  Boundary boundary;
  const auto runsBack = [](const Piece& a, const Piece& b) {
    return a.from == b.to && a.to == b.from;
  };
  for (int i = 0; i < int(edges.size()); ++i) {
    std::vector<std::pair<double, int>> nodes;
    for (const auto& [node, place] : edges[i].between) nodes.emplace_back(place, node);
    std::sort(nodes.begin(), nodes.end());
    nodes.emplace_back(0, edges[i].last);
    int from = edges[i].first;
    for (const auto& [place, node] : nodes) {
      const Piece piece = {i, from, node};
      if (!boundary.empty() && runsBack(boundary.back(), piece))
        boundary.pop_back();
      else
        boundary.push_back(piece);
      from = node;
    }
  }
  while (boundary.size() > 1 && runsBack(boundary.back(), boundary.front())) {
    boundary.pop_back();
    boundary.erase(boundary.begin());
  }
  return boundary;
}

// Polygons that lie side by side run against each other where they touch. Nothing is common there.
void CommonArea::compare(Boundary& boundary, const Boundary& other) const {
  kr::vector<Point2> polygon;
  for (const Piece& piece : other) polygon.append(m_nodes[piece.from]);
  if (!other.empty()) polygon.append(m_nodes[other.back().to]);
  for (Piece& piece : boundary) {
    const auto twin = std::find_if(other.begin(), other.end(), [&](const Piece& p) {
      return std::minmax(p.from, p.to) == std::minmax(piece.from, piece.to);
    });
    if (twin == other.end()) {
      const Point2 middle = interpolate(m_nodes[piece.from], m_nodes[piece.to], 0.5);
      isPointInPolygon(middle, polygon, piece.relation, 0);
    } else if (twin->from == piece.from) {
      piece.relation = kOnPolygonBoundary;
    }
  }
}

// Whether an edge of one lies inside the other in several stretches.
bool CommonArea::isInterrupted() const {
  for (const Boundary& boundary : m_boundaries) {
    int lastInside = -1;  // edge
    bool wentOutside = false;
    for (const Piece& piece : boundary) {
      if (piece.relation == kOutsidePolygon) {
        wentOutside = true;
      } else {
        if (wentOutside && piece.edge == lastInside) return true;
        lastInside = piece.edge;
        wentOutside = false;
      }
    }
  }
  return false;
}

bool CommonArea::findOutline(Polyline2d& largest) const {
  std::multimap<int, int> ways;  // from node to node
  for (const Boundary& boundary : m_boundaries) {
    for (const Piece& piece : boundary) {
      const bool isShared = piece.relation == kOnPolygonBoundary;
      if (piece.relation == kInsidePolygon || (isShared && &boundary == m_boundaries)) {
        ways.emplace(piece.from, piece.to);
      }
    }
  }
  largest = Polyline2d();
  if (ways.empty()) return true;
  double largestArea = 0;
  int numParts = 0;
  for (const Piece& piece : m_boundaries[0]) {
    const int start = piece.from;
    int node = start;
    Polyline2d outline;
    double area = 0;
    for (auto way = ways.find(node); way != ways.end(); way = ways.find(node)) {
      outline.appendVertex(m_nodes[node]);
      area += cross(m_nodes[node] - m_nodes[start], m_nodes[way->second] - m_nodes[start]) / 2;
      node = way->second;
      ways.erase(way);
      if (node == start) break;
    }
    if (node != start || outline.getNumVertices() == 0) continue;
    ++numParts;
    if (!(std::abs(area) > largestArea)) continue;
    outline.appendVertex(m_nodes[start]);
    largest = outline;
    largestArea = std::abs(area);
  }
  return largestArea > 0 && !(numParts > 1 && isInterrupted());
}

bool isValid(const Polyline2d& polygon) {
  return polygon.getNumVertices() >= 4 && polygon.getClosed() &&
         polygon.getBoundingBox().area() > 0;
}

bool isInside(const Polyline2d& a, const Polyline2d& b) {
  const double tol = leastTolerance(a, b);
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
  Polyline2d outline;
  if (!CommonArea(a, b, std::max(tol, leastTolerance(a, b))).findOutline(outline)) return;
  relation = outline.getNumVertices() > 0 ? kPolygonsOverlap : kPolygonsDisjoint;
  out = outline;
}

}  // namespace krGeom
