#include "geometry/mesh/repair/BoundarySeams.h"

#include <algorithm>
#include <cmath>

#include "geometry/mesh/connectivity/MeshAdjacency.h"
#include "geometry/mesh/connectivity/MeshComponents.h"
#include "geometry/mesh/elements/TriangleEdges.h"
#include "geometry/space/LineClaims.h"
#include "geometry/space/TouchingBoxes.h"
#include "geometry/space/TouchingSheets.h"
#include "krLinear/operations.h"

// Every two edges within the tolerance are compared. Of the stretches that they have in common the
// best ones take their parts of both edges first. So the cost depends on the edges that lie close
// together, not on their length.

namespace krGeom {
namespace {

using krLinear::Point;
using krLinear::Vector;

struct Edge {
  int boundary, k;
  int next;
  Point start, end;
  double length;
  double offset;  // of its start from the boundary's first vertex

  Point at(double t) const { return start + (end - start) * t; }
};

// Numbered boundary after boundary.
class BoundaryEdges {
 public:
  BoundaryEdges(const CompactMesh& mesh, const MeshBoundaries& boundaries,
                const Array<int>& selected)
      : m_lengths(boundaries.size()) {
    const auto at = [&](int v) { return mesh.getVertices()[v].asPoint(); };
    for (const int b : selected) {
      const int n = boundaries.getLength(b), first = int(m_edges.size());
      const int* loop = boundaries.getStart(b);
      for (int k = 0; k < n; ++k) {
        const Point start = at(loop[k]), end = at(loop[(k + 1) % n]);
        const double length = distance(start, end);
        m_edges.push_back({b, k, first + (k + 1) % n, start, end, length, m_lengths[b]});
        m_lengths[b] += length;
      }
    }
  }

  int size() const { return int(m_edges.size()); }
  const Edge& operator[](int e) const { return m_edges[e]; }
  double lengthOf(int boundary) const { return m_lengths[boundary]; }
  // How far it is forward from a place to another one of the same boundary; backward when that is
  // shorter, and then negative.
  double wayBetween(int e, double t, int f, double s) const {
    const Edge &a = m_edges[e], &b = m_edges[f];
    return std::remainder(b.offset + s * b.length - a.offset - t * a.length, m_lengths[a.boundary]);
  }

 private:
  std::vector<Edge> m_edges;
  std::vector<double> m_lengths;  // of the boundaries
};

// A part of an edge and the part of another one beside it.
struct Stretch {
  int edge, other;
  double from, to;
  double otherFrom, otherTo;  // beside these
  double gap;                 // the largest

  bool runsAlong() const { return otherFrom < otherTo; }
  Stretch seenFromOther() const {
    Stretch stretch{other, edge, otherFrom, otherTo, from, to, gap};
    if (runsAlong()) return stretch;
    std::swap(stretch.from, stretch.to);
    std::swap(stretch.otherFrom, stretch.otherTo);
    return stretch;
  }
};

// The line between the directions of two edges, which may run against each other.
Vector axisOf(const Edge& a, const Edge& b) {
  const Vector u = (a.end - a.start) / a.length, v = (b.end - b.start) / b.length;
  return (u * v > 0 ? u + v : u - v).normalized();
}

// Where the edges lie side by side, as seen along the line between their directions, and not
// farther apart than the tolerance. False where they don't.
bool findCommonStretch(const Edge& a, const Edge& b, double tolerance, Stretch& out) {
  constexpr double kLeastCosine = 0.5;  // edges that are steeper to each other only meet at corners
  // Edges that part faster until they are too far apart are the sides of a sharp tip, which would
  // be folded together.
  constexpr double kLargestSlope = 0.1;
  const double cosine = (a.end - a.start) * (b.end - b.start) / (a.length * b.length);
  if (!(std::abs(cosine) >= kLeastCosine)) return false;
  const Vector along = axisOf(a, b);
  const double endOfA = (a.end - a.start) * along;
  const double startOfB = (b.start - a.start) * along, endOfB = (b.end - a.start) * along;
  double low = std::max(0.0, std::min(startOfB, endOfB));
  double high = std::min(endOfA, std::max(startOfB, endOfB));
  // Edges that follow each other overlap by rounding only.
  const double least = 1e-6 * std::min(a.length, b.length);
  if (!(high - low > least)) return false;

  const auto onA = [&](double x) { return x / endOfA; };
  const auto onB = [&](double x) { return (x - startOfB) / (endOfB - startOfB); };
  const auto gapAt = [&](double x) { return b.at(onB(x)) - a.at(onA(x)); };
  // The gap is p + q x, so where its square is not above the tolerance's lies between two roots.
  const Vector p = gapAt(low), q = (gapAt(high) - p) / (high - low);
  const double q2 = q.length2(), pq = p * q, rest = p.length2() - tolerance * tolerance;
  if (q2 * (high - low) * (high - low) > 1e-12 * tolerance * tolerance) {
    const double root2 = pq * pq - q2 * rest;
    if (!(root2 >= 0)) return false;
    const double root = std::sqrt(root2), first = low + (-pq - root) / q2;
    const double last = low + (-pq + root) / q2;
    if ((first > low || last < high) && q2 > kLargestSlope * kLargestSlope) return false;
    low = std::max(low, first);
    high = std::min(high, last);
    if (!(high - low > least)) return false;
  } else if (!(rest <= 0)) {
    return false;
  }
  out.from = onA(low), out.to = onA(high);
  out.otherFrom = onB(low), out.otherTo = onB(high);
  out.gap = std::max(gapAt(low).length(), gapAt(high).length());
  return true;
}

// Tells gaps from strips of the surface.
class SurfaceWalk {
 public:
  SurfaceWalk(const CompactMesh& mesh, const MeshAdjTris& adjacency)
      : m_mesh(mesh), m_adjacency(adjacency) {}

  // Whether one comes to a boundary near q when one goes over the surface from p, which lies on the
  // boundary edge from a to b. The way is where the plane across `axis` cuts; it may be bent.
  bool leadsTo(const Point& q, const Point& p, int a, int b, const Vector& axis) const {
    // Both times the distance from p to q. A way that leads farther is bent by more than 270
    // degrees or so: it goes around a tube with a slit.
    constexpr double kFarthest = 1.5;
    // At one, pieces that lie over each other count as strips near the tips of teeth; at a half,
    // the far sides of two narrow strips that lie side by side count as a gap.
    constexpr double kNearest = 0.8;
    const double gap = distance(p, q);
    const auto [end, isBoundary] = walk(p, a, b, axis, kFarthest * gap);
    return isBoundary && distance(end, q) < kNearest * gap;
  }

  // Into the surface from p, which lies on the boundary edge from a to b, and over the slivers that
  // may be there: within the reach it is by chance where they point.
  Vector wayInward(const Point& p, int a, int b, double reach) const {
    return walk(p, a, b, at(b) - at(a), reach).first - p;
  }

  int triangleBeside(int a, int b) const { return findTriangle(a, b, -1); }

 private:
  Point at(int v) const { return m_mesh.getVertices()[v].asPoint(); }

  // Goes over the surface to where it first leaves a triangle beyond the reach, or to a boundary.
  // Returns that place, and whether it is a boundary.
  std::pair<Point, bool> walk(const Point& p, int a, int b, const Vector& axis,
                              double reach) const {
    constexpr int kMostSteps = 10'000;  // it may go round and round
    Point exit = p;
    int triangle = findTriangle(a, b, -1), c = oppositeCorner(triangle, a, b);
    for (int step = 0; c >= 0; ++step) {
      const double ha = (at(a) - p) * axis, hc = (at(c) - p) * axis;
      ((ha > 0) == (hc > 0) ? a : b) = c;
      const double start = (at(a) - p) * axis, end = (at(b) - p) * axis;
      exit = at(a) + (at(b) - at(a)) * (start != end ? start / (start - end) : 0.5);
      if (!(distance(exit, p) < reach) || step == kMostSteps) return {exit, false};
      triangle = findTriangle(a, b, triangle);
      c = oppositeCorner(triangle, a, b);
    }
    return {exit, true};
  }

  int findTriangle(int a, int b, int other) const {
    for (int i = 0; i < m_adjacency.numTris(a); ++i) {
      const int t = m_adjacency.triIndices(a)[i];
      if (t != other && findEdge(m_mesh.getTriangles()[t], a, b) >= 0) return t;
    }
    return -1;
  }
  int oppositeCorner(int triangle, int a, int b) const {
    if (triangle < 0) return -1;
    const MeshTriangle& corners = m_mesh.getTriangles()[triangle];
    return corners[previousCorner(findEdge(corners, a, b))];
  }

  const CompactMesh& m_mesh;
  const MeshAdjTris& m_adjacency;
};

class SeamFinder {
 public:
  SeamFinder(const CompactMesh& mesh, const MeshAdjTris& adjacency,
             const MeshBoundaries& boundaries, const Array<int>& selected, const BitVector& onSeams,
             double tolerance);

  BitVector findTrianglesToTurn() const;
  std::vector<std::pair<BoundaryPlace, BoundaryPlace>> findPartners(double seamTolerance);

 private:
  int vertexAt(int e) const { return m_boundaries.getStart(m_edges[e].boundary)[m_edges[e].k]; }
  double lengthOf(const Stretch& s) const { return (s.to - s.from) * m_edges[s.edge].length; }

  void compare(int e, int f);
  bool isLeftBySeams(int boundary) const;
  bool isGap(const Stretch& stretch) const;
  SheetFit fitPieces() const;
  bool clip(Stretch& stretch) const;
  void claim(const Stretch& stretch);
  BoundaryPlace placeOn(int e, double t, double reach, double seamTolerance) const;

  const CompactMesh& m_mesh;
  const MeshBoundaries& m_boundaries;
  const BitVector& m_onSeams;
  const BoundaryEdges m_edges;
  const SurfaceWalk m_walk;
  const double m_tolerance;
  Array<int> m_pieceOf;  // each triangle
  int m_numPieces;
  std::vector<Stretch> m_stretches;
  SheetFit m_fit;                    // of the pieces along all stretches
  std::vector<LineClaims> m_claims;  // on each edge
};

SeamFinder::SeamFinder(const CompactMesh& mesh, const MeshAdjTris& adjacency,
                       const MeshBoundaries& boundaries, const Array<int>& selected,
                       const BitVector& onSeams, double tolerance)
    : m_mesh(mesh),
      m_boundaries(boundaries),
      m_onSeams(onSeams),
      m_edges(mesh, boundaries, selected),
      m_walk(mesh, adjacency),
      m_tolerance(tolerance) {
  MeshTriAdjTris neighbours;  // what hangs together by a corner alone can be turned by itself
  meshTriAdjTris(mesh, neighbours);
  m_numPieces = meshComponents(mesh, neighbours, &m_pieceOf);
  std::vector<krLinear::Range3d> boxes;
  for (int e = 0; e < m_edges.size(); ++e) {
    krLinear::Range3d box(m_edges[e].start);
    box.include(m_edges[e].end);
    boxes.push_back(grown(box, tolerance / 2));
  }
  forEachTouchingPair(boxes, [&](int e, int f) { compare(e, f); });
  m_fit = fitPieces();
}

void SeamFinder::compare(int e, int f) {
  Stretch stretch{e, f, 0, 0, 0, 0, 0};
  if (findCommonStretch(m_edges[e], m_edges[f], m_tolerance, stretch) && isGap(stretch)) {
    m_stretches.push_back(stretch);
  }
}

bool SeamFinder::isLeftBySeams(int boundary) const {
  constexpr double kLongest = 6;  // around a hole, in tolerances
  const int* start = m_boundaries.getStart(boundary);
  const int* end = m_boundaries.getEnd(boundary);
  return m_edges.lengthOf(boundary) < kLongest * m_tolerance &&
         std::any_of(start, end, [&](int v) { return m_onSeams.isBitSet(v); });
}

// Whether it lies between two boundaries, and isn't a strip of the surface or the end of one.
bool SeamFinder::isGap(const Stretch& stretch) const {
  // Along one boundary, in gaps. With less, nearly round beads lose their ends; but where a seam
  // has left out a square of edges as long as the gap, the way is two gaps.
  constexpr double kLeastWay = 2.5, kLeastWayInHoles = 1.5;
  const Edge &edge = m_edges[stretch.edge], &other = m_edges[stretch.other];
  const double t = (stretch.from + stretch.to) / 2, s = (stretch.otherFrom + stretch.otherTo) / 2;
  const Point p = edge.at(t), q = other.at(s);
  if (edge.boundary == other.boundary &&
      std::abs(m_edges.wayBetween(stretch.edge, t, stretch.other, s)) <
          (isLeftBySeams(edge.boundary) ? kLeastWayInHoles : kLeastWay) * distance(p, q))
    return false;
  const Vector axis = axisOf(edge, other);
  return !(m_walk.leadsTo(q, p, vertexAt(stretch.edge), vertexAt(edge.next), axis) &&
           m_walk.leadsTo(p, q, vertexAt(stretch.other), vertexAt(other.next), axis));
}

// Leaves the part that is free on both edges. False when there is none.
bool SeamFinder::clip(Stretch& s) const {
  for (int side = 0; side < 2; ++side) {
    const auto [from, to] = m_claims[s.edge].findFree(s.from, s.to);
    if (!(to > from)) return false;
    const double factor = (s.otherTo - s.otherFrom) / (s.to - s.from), start = s.otherFrom;
    if (to < s.to) s.otherTo = start + (to - s.from) * factor;
    if (from > s.from) s.otherFrom = start + (from - s.from) * factor;
    s.from = from;
    s.to = to;
    s = s.seenFromOther();
  }
  return true;
}

void SeamFinder::claim(const Stretch& s) {
  m_claims[s.edge].take(s.from, s.to);
  m_claims[s.other].take(s.otherFrom, s.otherTo);
}

// Takes each piece for a sheet.
SheetFit SeamFinder::fitPieces() const {
  std::vector<SheetEdge> edges;
  for (int e = 0; e < m_edges.size(); ++e) {
    const Edge& edge = m_edges[e];
    const int triangle = m_walk.triangleBeside(vertexAt(e), vertexAt(edge.next));
    edges.push_back({m_pieceOf[triangle], edge.boundary, edge.offset, edge.length});
  }
  std::vector<SheetContact> contacts;
  for (const Stretch& s : m_stretches) {
    const double length = m_edges[s.edge].length, other = m_edges[s.other].length;
    contacts.push_back({s.edge, s.other, s.from * length, s.to * length, s.otherFrom * other,
                        s.otherTo * other, s.gap, !s.runsAlong()});
  }
  std::vector<double> areas(m_numPieces);
  for (int t = 0; t < m_mesh.getNumTriangles(); ++t) {
    const MeshTriangle& corners = m_mesh.getTriangles()[t];
    const auto at = [&](int i) { return m_mesh.getVertices()[corners[i]].asPoint(); };
    areas[m_pieceOf[t]] += cross(at(1) - at(0), at(2) - at(0)).length() / 2;
  }
  return fitSheets(edges, contacts, areas, m_tolerance, [&](int e, double at) {
    const Edge& edge = m_edges[e];
    const Point p = edge.at(at / edge.length);
    return SheetPlace{p, edge.end - edge.start,
                      m_walk.wayInward(p, vertexAt(e), vertexAt(edge.next), m_tolerance)};
  });
}

BitVector SeamFinder::findTrianglesToTurn() const {
  BitVector triangles(m_mesh.getNumTriangles());
  for (int t = 0; t < triangles.size(); ++t) {
    if (m_fit.isTurned[m_pieceOf[t]]) triangles.setBit(t);
  }
  return triangles;
}

std::vector<std::pair<BoundaryPlace, BoundaryPlace>> SeamFinder::findPartners(
    double seamTolerance) {
  constexpr double kLeastPart = 0.1;  // of the shorter edge; else corners that only touch count
  constexpr double kReach = 3;        // times the largest gap; with less, slivers stay at corners
  struct Offer {
    Stretch stretch;
    double cost, length;
  };
  std::vector<Offer> order;
  for (std::size_t i = 0; i < m_stretches.size(); ++i) {
    const Stretch& s = m_stretches[i];
    const double gap = m_fit.gaps[i], length = lengthOf(s);
    if (!s.runsAlong()) order.push_back({s, gap * gap / length, length});
  }
  std::ranges::stable_sort(order, {}, [](const Offer& o) { return std::pair(o.cost, -o.length); });
  m_claims.assign(m_edges.size(), {});
  std::vector<Stretch> taken;
  double largestGap = 0;
  for (auto& [s, cost, length] : order) {
    if (!clip(s)) continue;
    const double shorter = std::min(m_edges[s.edge].length, m_edges[s.other].length);
    if (lengthOf(s) < std::min(s.gap, kLeastPart * shorter)) continue;
    claim(s);
    taken.push_back(s);
    largestGap = std::max(largestGap, s.gap);
  }

  const double reach = std::min(kReach * largestGap, m_tolerance);
  std::vector<std::pair<BoundaryPlace, BoundaryPlace>> partners;
  for (const Stretch& s : taken) {
    const auto place = [&](int e, double t) { return placeOn(e, t, reach, seamTolerance); };
    partners.emplace_back(place(s.edge, s.from), place(s.other, s.otherFrom));
    partners.emplace_back(place(s.edge, s.to), place(s.other, s.otherTo));
  }
  return partners;
}

// The nearer end of the edge, if it is so near.
BoundaryPlace SeamFinder::placeOn(int e, double t, double reach, double seamTolerance) const {
  const Edge& edge = m_edges[e];
  const double slip = std::min(t, 1 - t) * edge.length;
  if (slip > std::max(reach, std::min(seamTolerance * edge.length, m_tolerance)))
    return {edge.boundary, edge.k, t};
  return {edge.boundary, t < 0.5 ? edge.k : m_edges[edge.next].k, 0};
}

}  // namespace

BoundarySeams findBoundarySeams(const CompactMesh& mesh, const MeshAdjTris& adjacency,
                                const MeshBoundaries& boundaries, const Array<int>& selected,
                                const BitVector& onSeams, double tolerance, double seamTolerance) {
  SeamFinder finder(mesh, adjacency, boundaries, selected, onSeams, tolerance);
  return {finder.findTrianglesToTurn(), finder.findPartners(seamTolerance)};
}

}  // namespace krGeom
