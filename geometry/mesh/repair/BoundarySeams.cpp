#include "geometry/mesh/repair/BoundarySeams.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <numeric>
#include <set>

#include "geometry/mesh/connectivity/MeshComponents.h"
#include "geometry/mesh/elements/TriangleEdges.h"
#include "geometry/space/TouchingBoxes.h"
#include "krLinear/operations.h"

// Every two edges within the tolerance are compared, and the stretch that they have in common is
// linked to those before and behind. So the cost depends on the edges that lie close together, not
// on their length.

namespace krGeom {
namespace {

using krLinear::Point;
using krLinear::Vector;

struct Edge {
  int boundary, k;
  int next, previous;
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
      : m_firsts(boundaries.size()), m_lengths(boundaries.size()) {
    const auto at = [&](int v) { return mesh.getVertices()[v].asPoint(); };
    for (const int b : selected) {
      const int n = boundaries.getLength(b), first = int(m_edges.size());
      const int* loop = boundaries.getStart(b);
      m_firsts[b] = first;
      for (int k = 0; k < n; ++k) {
        const Point start = at(loop[k]), end = at(loop[(k + 1) % n]);
        const double length = distance(start, end);
        m_edges.push_back(
            {b, k, first + (k + 1) % n, first + (k + n - 1) % n, start, end, length, m_lengths[b]});
        m_lengths[b] += length;
      }
    }
  }

  int size() const { return int(m_edges.size()); }
  const Edge& operator[](int e) const { return m_edges[e]; }
  const Edge& operator[](const BoundaryPlace& place) const {
    return m_edges[m_firsts[place.boundary] + place.k];
  }
  double lengthOf(int boundary) const { return m_lengths[boundary]; }
  double offsetOf(const BoundaryPlace& place) const {
    return (*this)[place].offset + place.t * (*this)[place].length;
  }
  double wayFrom(const BoundaryPlace& start, const BoundaryPlace& end) const {  // forward
    const double way = offsetOf(end) - offsetOf(start);
    return way < 0 ? way + m_lengths[start.boundary] : way;
  }
  // Whether the boundary has a corner at the start of an edge. The angle lies between a right one
  // and the steps of a rough circle.
  bool hasCorner(const Edge& edge) const {
    constexpr double kLeastCosine = 0.7;
    const Edge& last = m_edges[edge.previous];
    return !((edge.end - edge.start) * (last.end - last.start) >
             kLeastCosine * edge.length * last.length);
  }
  // How far it is forward from a place to another one of the same boundary; backward when that is
  // shorter, and then negative.
  double wayBetween(int e, double t, int f, double s) const {
    const Edge &a = m_edges[e], &b = m_edges[f];
    return std::remainder(b.offset + s * b.length - a.offset - t * a.length, m_lengths[a.boundary]);
  }

 private:
  std::vector<Edge> m_edges;
  std::vector<int> m_firsts;      // of each boundary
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
    const double root = std::sqrt(root2), begin = low;
    low = std::max(low, begin + (-pq - root) / q2);
    high = std::min(high, begin + (-pq + root) / q2);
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
    constexpr int kMostSteps = 10'000;  // it may go round and round
    const double distance2 = (q - p).length2();
    Point exit = p;
    int triangle = findTriangle(a, b, -1), c = oppositeCorner(triangle, a, b);
    for (int step = 0; c >= 0; ++step) {
      const double ha = (at(a) - p) * axis, hc = (at(c) - p) * axis;
      ((ha > 0) == (hc > 0) ? a : b) = c;
      const double start = (at(a) - p) * axis, end = (at(b) - p) * axis;
      exit = at(a) + (at(b) - at(a)) * (start != end ? start / (start - end) : 0.5);
      const bool isNear = (exit - p).length2() < kFarthest * kFarthest * distance2;
      if (!isNear || step == kMostSteps) return false;
      triangle = findTriangle(a, b, triangle);
      c = oppositeCorner(triangle, a, b);
    }
    return (exit - q).length2() < kNearest * kNearest * distance2;
  }

 private:
  Point at(int v) const { return m_mesh.getVertices()[v].asPoint(); }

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

// Turns as few pieces as it can so that neighbours are wound alike.
class PieceTurner {
 public:
  explicit PieceTurner(int numPieces)
      : m_parents(numPieces), m_isTurned(numPieces), m_sizes(numPieces, 1) {
    std::iota(m_parents.begin(), m_parents.end(), 0);
  }

  // Unless others have settled it.
  void settle(int a, int b, bool areWoundAlike) {
    const auto [rootA, isATurned] = find(a);
    const auto [rootB, isBTurned] = find(b);
    if (rootA == rootB) return;
    const bool isAGone = m_sizes[rootA] < m_sizes[rootB];
    const int gone = isAGone ? rootA : rootB, kept = isAGone ? rootB : rootA;
    m_parents[gone] = kept;
    m_isTurned[gone] = (isATurned != isBTurned) == areWoundAlike;
    m_sizes[kept] += m_sizes[gone];
  }
  bool isTurned(int piece) const { return find(piece).second; }

 private:
  // The piece that stands for all that were settled together, and whether this one is turned
  // against it. The way is short, as the smaller set always joins the larger.
  std::pair<int, bool> find(int piece) const {
    bool isTurned = false;
    for (; m_parents[piece] != piece; piece = m_parents[piece]) isTurned ^= m_isTurned[piece];
    return {piece, isTurned};
  }

  std::vector<int> m_parents;
  std::vector<char> m_isTurned;  // against the parent
  std::vector<int> m_sizes;
};

// Stretches that follow each other along both boundaries.
using Run = std::vector<Stretch>;

void turn(Run& run) {
  std::ranges::reverse(run);
  for (Stretch& stretch : run) stretch = stretch.seenFromOther();
}

// Parts of an edge that are taken, each from where to where.
using Claims = std::set<std::pair<double, double>>;

// How far two boundaries run beside each other, and how far apart.
struct Contact {
  double length = 0, gap = 0;

  void add(double stretchLength, double stretchGap) {
    length += stretchLength;
    gap = std::max(gap, stretchGap);
  }
  // With a larger factor short sides stay open; with a smaller one corners count.
  bool isSeam() const { return length > 2 * gap; }
  double misfit() const { return gap * gap / length; }
};

// Stretches and seams belong together when they are little farther apart than the gap is wide: by
// less, corners that miss each other leave slits; by more, narrow pieces lose their ends. The gap
// can be nothing, and so a part of the length comes to that.
constexpr double kReach = 3, kRounding = 1e-3;

// Seams that follow each other along a boundary must end at one place, or the slit between them
// would stay open for good. So ends with little between them are joined: at a corner of the
// boundary if there is one, else at a vertex, beside which another would only make slivers, else
// where one of them is.
class EndJoiner {
 public:
  EndJoiner(const BoundaryEdges& edges, double reach) : m_edges(edges), m_reach(reach) {}

  void join(std::vector<BoundarySeam>& seams) {
    std::vector<BoundarySeam*> longSeams;  // they go around if their ends meet
    for (BoundarySeam& seam : seams) {
      if (seam.isRing) continue;
      if (seam.isAround ||
          m_edges.wayFrom(seam.from, seam.to) > m_edges.lengthOf(seam.from.boundary) / 2) {
        longSeams.push_back(&seam);
      }
      // Where a gap grows wider than the tolerance just behind a vertex, an edge without length
      // would be left.
      for (auto* place : {&seam.from, &seam.to, &seam.otherFrom, &seam.otherTo}) {
        goToVertex(*place, m_reach / 10);
      }
      // What two pieces have in common that only meet at their corners, not the end of a strip.
      const bool isShort = !seam.isAround && m_edges.wayFrom(seam.from, seam.to) <= m_reach &&
                           !isWholeSide(seam.from, seam.to) &&
                           !isWholeSide(seam.otherTo, seam.otherFrom);
      const End from{&seam.from, &seam.otherFrom}, to{&seam.to, &seam.otherTo};
      m_parts.push_back(partOf(from, to, isShort));
      m_parts.push_back(partOf(to.seenFromOther(), from.seenFromOther(), isShort));
    }
    findGaps();
    for (const Gap& gap : m_gaps) moveEnds(*gap.from.place, *gap.to.place, gap.length);
    // To and fro, as a corner can be at either end of several gaps.
    const auto close = [&](const Gap& gap) { this->close(gap); };
    std::ranges::for_each(m_gaps, close);
    std::for_each(m_gaps.rbegin(), m_gaps.rend(), close);
    for (BoundarySeam* seam : longSeams) {
      seam->isRing = seam->from == seam->to && seam->otherFrom == seam->otherTo;
    }
    // What has shrunk to a point on one side must not be taken for a whole boundary.
    std::erase_if(seams, [](const BoundarySeam& seam) {
      const bool isPoint = seam.from == seam.to || seam.otherFrom == seam.otherTo;
      return isPoint && !seam.isRing && !seam.isAround;
    });
  }

 private:
  struct End {  // of a seam
    BoundaryPlace *place, *other;

    End seenFromOther() const { return {other, place}; }
  };
  struct Part {  // of a boundary, on one side of a seam
    End start, end;
    double offset, length;
    bool isShort;
  };
  struct Gap {
    End from, to;
    double length;
  };

  static BoundaryPlace startOf(const Edge& edge) { return {edge.boundary, edge.k, 0}; }
  Part partOf(const End& start, const End& end, bool isShort) const {
    return {start, end, m_edges.offsetOf(*start.place), m_edges.wayFrom(*start.place, *end.place),
            isShort};
  }
  bool isCorner(const BoundaryPlace& place) const {
    return place.t == 0 && m_edges.hasCorner(m_edges[place]);
  }
  static constexpr int kCorner = 2;
  int rankOf(const BoundaryPlace& place) const { return isCorner(place) ? kCorner : place.t == 0; }
  // Of a boundary, from corner to corner.
  bool isWholeSide(BoundaryPlace a, BoundaryPlace b) const {
    goToCorner(a, false, m_reach);
    goToCorner(b, true, m_reach);
    return isCorner(a) && isCorner(b) && a.k != b.k;
  }

  void findGaps() {
    std::ranges::sort(m_parts, {}, [](const Part& part) {
      return std::tuple(part.start.place->boundary, part.offset, part.length);
    });
    for (std::size_t i = 0, first = 0; i < m_parts.size(); ++i) {
      const Part& part = m_parts[i];
      const int boundary = part.start.place->boundary;
      const bool isLast =
          i + 1 == m_parts.size() || m_parts[i + 1].start.place->boundary != boundary;
      const Part& next = m_parts[isLast ? first : i + 1];
      const double end = part.offset + part.length - (isLast ? m_edges.lengthOf(boundary) : 0);
      if (part.isShort) m_gaps.push_back({part.start, part.end, 0});
      m_gaps.push_back({part.end, next.start, next.offset - end});
      if (isLast) first = i + 1;
    }
  }

  // Of the same edge, if it is so near.
  void goToVertex(BoundaryPlace& place, double reach) const {
    const Edge& edge = m_edges[place];
    const double part = std::min(reach / edge.length, 0.5);
    if (place.t >= 1 - part) place = startOf(m_edges[edge.next]);
    if (place.t <= part) place.t = 0;
  }

  // To the next one, if it is so near.
  void goToCorner(BoundaryPlace& place, bool isForward, double reach) const {
    const Edge* edge = &m_edges[place];
    double way = place.t * edge->length;
    if (isForward && place.t > 0) {
      way = edge->length - way;
      edge = &m_edges[edge->next];
    }
    while (way <= reach && !m_edges.hasCorner(*edge)) {
      const Edge& next = m_edges[isForward ? edge->next : edge->previous];
      way += isForward ? edge->length : next.length;
      edge = &next;
    }
    if (way <= reach) place = startOf(*edge);
  }

  // From a gap's ends to the corners or vertices near them.
  void moveEnds(BoundaryPlace& from, BoundaryPlace& to, double length) const {
    const double reach = std::min(m_reach, length + kRounding * m_reach);
    goToCorner(from, true, reach);
    goToCorner(to, false, reach);
    if (length > m_reach) {
      // A seam that ends just behind a corner would leave a sliver there.
      goToCorner(from, false, m_reach);
      goToCorner(to, true, m_reach);
    } else if (isCorner(from) || isCorner(to)) {
      return;
    }
    goToVertex(from, m_reach);
    goToVertex(to, m_reach);
  }

  void close(const Gap& gap) const {
    // What the other side has nothing beside would stay open for good.
    const bool isClosedBeside = *gap.from.other == *gap.to.other;
    if (gap.length > (isClosedBeside ? 2 * m_reach : m_reach)) return;
    const int from = rankOf(*gap.from.place), to = rankOf(*gap.to.place);
    if (from < to)
      *gap.from.place = *gap.to.place;
    else if (to < kCorner)
      *gap.to.place = *gap.from.place;
  }

  const BoundaryEdges& m_edges;
  const double m_reach;
  std::vector<Part> m_parts;
  std::vector<Gap> m_gaps;  // between them, and parts without a seam of their own
};

// A run passes over short edges that don't fit in. They can lie beside others by themselves, but a
// seam within another one would take its ends.
void removeInnerSeams(const BoundaryEdges& edges, std::vector<BoundarySeam>& seams) {
  struct Part {  // of a boundary
    int boundary;
    double start, end;
    std::size_t seam;
  };
  std::vector<Part> parts;
  const auto add = [&](const BoundaryPlace& from, const BoundaryPlace& to, std::size_t seam) {
    const double start = edges.offsetOf(from), end = start + edges.wayFrom(from, to);
    for (const double round : {0.0, edges.lengthOf(from.boundary)}) {
      parts.push_back({from.boundary, start + round, end + round, seam});
    }
  };
  for (std::size_t i = 0; i < seams.size(); ++i) {
    if (seams[i].isRing) continue;
    add(seams[i].from, seams[i].to, i);
    add(seams[i].otherTo, seams[i].otherFrom, i);
  }
  std::ranges::sort(
      parts, {}, [](const Part& part) { return std::tuple(part.boundary, part.start, -part.end); });
  std::vector<char> isInner(seams.size());
  const Part* longest = nullptr;  // the one that reaches farthest
  for (const Part& part : parts) {
    if (longest && longest->boundary == part.boundary && part.end <= longest->end)
      isInner[part.seam] = true;
    else
      longest = &part;
  }
  std::size_t i = 0;
  std::erase_if(seams, [&](const BoundarySeam&) { return isInner[i++]; });
}

class SeamFinder {
 public:
  SeamFinder(const CompactMesh& mesh, const MeshAdjTris& adjacency,
             const MeshBoundaries& boundaries, const Array<int>& selected, double tolerance);

  BitVector findTrianglesToTurn();
  std::vector<BoundarySeam> findSeams();

 private:
  int vertexAt(int e) const { return m_boundaries.getStart(m_edges[e].boundary)[m_edges[e].k]; }
  int pieceOf(int e) const { return m_pieceOfVertex[vertexAt(e)]; }
  double lengthOf(const Stretch& s) const { return (s.to - s.from) * m_edges[s.edge].length; }
  double lengthOfOther(const Stretch& s) const {
    return (s.otherFrom - s.otherTo) * m_edges[s.other].length;
  }
  std::tuple<int, double, int> placeOf(int i) const {
    return {m_stretches[i].edge, m_stretches[i].from, i};
  }
  double distanceBetween(const Stretch& last, const Stretch& next) const;
  Contact contactOf(const Run& run) const;

  void compare(int e, int f);
  bool isGap(const Stretch& stretch) const;

  void linkStretches();
  int findNext(int i) const;
  std::vector<Run> findRuns() const;

  bool clip(Stretch& stretch) const;
  void claim(const Stretch& stretch);
  void cutMouths(Run& run) const;
  void addSeams(const Run& run, std::vector<BoundarySeam>& seams);
  void addSeam(const Run& run, const Contact& contact, std::vector<BoundarySeam>& seams);
  BoundaryPlace place(int e, double t) const { return {m_edges[e].boundary, m_edges[e].k, t}; }

  const CompactMesh& m_mesh;
  const MeshBoundaries& m_boundaries;
  const BoundaryEdges m_edges;
  const SurfaceWalk m_walk;
  const double m_tolerance;
  Array<int> m_pieceOfVertex;
  const int m_numPieces;
  std::vector<Stretch> m_sameWay;  // where edges run in the same direction, each once
  // Where edges run against each other. Each comes twice, seen from either: 2 i and 2 i + 1.
  std::vector<Stretch> m_stretches;
  std::vector<int> m_order;      // by edge and place
  std::vector<int> m_next;       // the stretch that goes on where this one ends, or -1
  std::vector<Claims> m_claims;  // on each edge
  double m_largestGap = 0;       // of all seams
};

SeamFinder::SeamFinder(const CompactMesh& mesh, const MeshAdjTris& adjacency,
                       const MeshBoundaries& boundaries, const Array<int>& selected,
                       double tolerance)
    : m_mesh(mesh),
      m_boundaries(boundaries),
      m_edges(mesh, boundaries, selected),
      m_walk(mesh, adjacency),
      m_tolerance(tolerance),
      m_numPieces(meshComponents(mesh, adjacency, &m_pieceOfVertex)) {
  std::vector<krLinear::Range3d> boxes;
  for (int e = 0; e < m_edges.size(); ++e) {
    krLinear::Range3d box(m_edges[e].start);
    box.include(m_edges[e].end);
    boxes.push_back(grown(box, tolerance / 2));
  }
  forEachTouchingPair(boxes, [&](int e, int f) { compare(e, f); });
}

// From the end of one to the start of the other, on both boundaries. Not along them: the tip of a
// sharp tooth can stick out much farther than the gap beside it is wide.
double SeamFinder::distanceBetween(const Stretch& last, const Stretch& next) const {
  return distance(m_edges[last.edge].at(last.to), m_edges[next.edge].at(next.from)) +
         distance(m_edges[last.other].at(last.otherTo), m_edges[next.other].at(next.otherFrom));
}

Contact SeamFinder::contactOf(const Run& run) const {
  Contact contact;
  for (const Stretch& stretch : run) contact.add(lengthOf(stretch), stretch.gap);
  return contact;
}

// ---- Comparing edges

void SeamFinder::compare(int e, int f) {
  Stretch stretch{e, f, 0, 0, 0, 0, 0};
  if (!findCommonStretch(m_edges[e], m_edges[f], m_tolerance, stretch) || !isGap(stretch)) return;
  if (stretch.runsAlong()) {
    m_sameWay.push_back(stretch);
  } else {
    m_stretches.push_back(stretch);
    m_stretches.push_back(stretch.seenFromOther());
  }
}

// And not the width of a strip of the surface.
bool SeamFinder::isGap(const Stretch& stretch) const {
  const Edge &edge = m_edges[stretch.edge], &other = m_edges[stretch.other];
  const Point p = edge.at((stretch.from + stretch.to) / 2);
  const Point q = other.at((stretch.otherFrom + stretch.otherTo) / 2);
  const Vector axis = axisOf(edge, other);
  return !m_walk.leadsTo(q, p, vertexAt(stretch.edge), vertexAt(edge.next), axis) &&
         !m_walk.leadsTo(p, q, vertexAt(stretch.other), vertexAt(other.next), axis);
}

// ---- Winding

BitVector SeamFinder::findTrianglesToTurn() {
  // At each place only what lies nearest counts: behind it are the far sides of strips and walls.
  std::vector<Stretch> stretches = m_sameWay;
  for (std::size_t i = 0; i < m_stretches.size(); i += 2) stretches.push_back(m_stretches[i]);
  std::ranges::stable_sort(stretches, {}, &Stretch::gap);
  std::map<std::tuple<int, int, bool>, Contact> contacts;  // of pieces; do they run alike?
  m_claims.assign(m_edges.size(), {});
  for (Stretch& s : stretches) {
    const auto [a, b] = std::minmax({pieceOf(s.edge), pieceOf(s.other)});
    if (!clip(s)) continue;
    claim(s);
    if (a != b) contacts[{a, b, s.runsAlong()}].add(lengthOf(s), s.gap);
  }

  struct Wish {
    double length;
    int a, b;
    bool runAlike;
  };
  std::vector<Wish> wishes;
  for (const auto& [key, contact] : contacts) {
    const auto& [a, b, runAlike] = key;
    if (contact.isSeam()) wishes.push_back({contact.length, a, b, runAlike});
  }
  std::ranges::stable_sort(wishes, std::greater<>(), &Wish::length);
  PieceTurner turner(m_numPieces);
  for (const Wish& wish : wishes) turner.settle(wish.a, wish.b, !wish.runAlike);
  BitVector triangles(m_mesh.getNumTriangles());
  for (int t = 0; t < triangles.size(); ++t) {
    if (turner.isTurned(m_pieceOfVertex[m_mesh.getTriangles()[t][0]])) triangles.setBit(t);
  }
  return triangles;
}

// ---- Runs

void SeamFinder::linkStretches() {
  const int n = int(m_stretches.size());
  m_order.resize(n);
  std::iota(m_order.begin(), m_order.end(), 0);
  std::ranges::sort(m_order, {}, [&](int i) { return placeOf(i); });
  for (int i = 0; i < n; ++i) m_next.push_back(findNext(i));
}

// The nearest stretch that goes on along both boundaries where this one ends, or -1. They need not
// touch: where a boundary turns, some of it lies beside nothing, but less than either of them, or
// than half the gap where the edges are shorter still.
int SeamFinder::findNext(int i) const {
  const Stretch& last = m_stretches[i];
  const double size = lengthOf(last), sizeOfOther = lengthOfOther(last);
  const auto reachOf = [&](const Stretch& s) { return std::max(lengthOf(s), s.gap / 2); };
  double nearest = std::min(m_tolerance, reachOf(last));
  int next = -1, e = last.edge;
  double toEdge = -last.to * m_edges[e].length;  // from the end of this one
  do {
    const double length = m_edges[e].length;
    const std::tuple first(e, -(nearest + toEdge) / length, -1);
    auto place = std::ranges::lower_bound(m_order, first, {}, [&](int j) { return placeOf(j); });
    for (; place != m_order.end() && m_stretches[*place].edge == e; ++place) {
      const int j = *place;
      const Stretch& s = m_stretches[j];
      const double way = toEdge + s.from * length;
      if (way > nearest) break;
      if (j == i || j == (i ^ 1) || m_edges[s.other].boundary != m_edges[last.other].boundary)
        continue;
      const double wayOfOther = m_edges.wayBetween(s.other, s.otherFrom, last.other, last.otherTo);
      if (way + (size + lengthOf(s)) / 2 <= 0) continue;  // it lies behind
      if (wayOfOther + (sizeOfOther + lengthOfOther(s)) / 2 <= 0) continue;
      const double ways = std::abs(way) + std::abs(wayOfOther);
      const double reach =
          kReach * std::max(last.gap, s.gap) + kRounding * std::min(size, lengthOf(s));
      if (!(ways < std::min(nearest, reachOf(s)) && distanceBetween(last, s) <= reach)) continue;
      nearest = ways;
      next = j;
    }
    toEdge += length;
    e = m_edges[e].next;
  } while (toEdge < nearest && e != last.edge);
  return next;
}

std::vector<Run> SeamFinder::findRuns() const {
  std::vector<Run> runs;
  std::vector<char> isDone(m_stretches.size());
  const auto follow = [&](Run& run, int i) {
    for (; i >= 0 && !isDone[i]; i = m_next[i]) {
      run.push_back(m_stretches[i]);
      isDone[i] = isDone[i ^ 1] = true;
    }
  };
  // From where none is before them, as links can lead to a stretch from several others. What is
  // left, such as rings, is followed both ways.
  for (const bool isStart : {true, false}) {
    for (int i = 0; i < int(m_stretches.size()); ++i) {
      if (isDone[i] || (isStart && m_next[i ^ 1] >= 0)) continue;
      Run& run = runs.emplace_back();
      follow(run, i ^ 1);
      turn(run);
      follow(run, m_next[i]);
    }
  }
  return runs;
}

// ---- Seams

// Where the sides of a sharp tip meet, the edges behind it lie beside each other as well, until
// they are too far apart or one of them turns away. A seam that went on there would fold the tip,
// and its sides, however well they fit, would come after others.
void SeamFinder::cutMouths(Run& run) const {
  constexpr double kLeastSlope = 0.1;  // sides that part more slowly count as a seam
  const auto gapAt = [&](const Stretch& s, double t, double otherT) {
    return distance(m_edges[s.edge].at(t), m_edges[s.other].at(otherT));
  };
  const auto opens = [&](const Stretch& s) {
    return gapAt(s, s.to, s.otherTo) - gapAt(s, s.from, s.otherFrom) > kLeastSlope * lengthOf(s);
  };
  const auto isTip = [&](const Stretch& before, const Stretch& s) {
    return before.edge != s.edge && before.other != s.other && m_edges.hasCorner(m_edges[s.edge]) &&
           m_edges.hasCorner(m_edges[m_edges[s.other].next]);
  };
  for (int end = 0; end < 2; ++end) {
    for (std::size_t i = run.size() - 1; i > 0 && opens(run[i]); --i) {
      if (isTip(run[i - 1], run[i])) run.resize(i);
    }
    turn(run);
  }
}

std::vector<BoundarySeam> SeamFinder::findSeams() {
  linkStretches();
  struct Place {
    double misfit, length;
    const Run* run;
  };
  std::vector<Run> runs = findRuns();
  std::vector<Place> order;
  for (Run& run : runs) {
    cutMouths(run);
    const Contact contact = contactOf(run);
    if (contact.isSeam()) order.push_back({contact.misfit(), contact.length, &run});
  }
  std::ranges::stable_sort(order, [](const Place& a, const Place& b) {
    return a.misfit != b.misfit ? a.misfit < b.misfit : a.length > b.length;
  });
  m_claims.assign(m_edges.size(), {});
  std::vector<BoundarySeam> seams;
  for (const Place& place : order) addSeams(*place.run, seams);
  removeInnerSeams(m_edges, seams);
  // Pieces that fit well can be narrower than the tolerance and still have ends of their own.
  const double reach = kReach * m_largestGap + kRounding * m_tolerance;
  EndJoiner(m_edges, std::min(m_tolerance, reach)).join(seams);
  return seams;
}

// The largest part between two places of an edge that no claim takes. Claims hardly overlap.
std::pair<double, double> findFree(const Claims& claims, double from, double to) {
  std::pair<double, double> free{from, from};
  const auto offer = [&](double begin, double end) {
    if (end - begin > free.second - free.first) free = {begin, end};
  };
  auto claim = claims.upper_bound({from, HUGE_VAL});
  if (claim != claims.begin()) --claim;
  for (; claim != claims.end() && claim->first < to; ++claim) {
    offer(from, claim->first);
    from = std::max(from, claim->second);
  }
  offer(from, to);
  return free;
}

// Leaves the part that is free on both edges. False when there is none.
bool SeamFinder::clip(Stretch& s) const {
  for (int side = 0; side < 2; ++side) {
    const auto [from, to] = findFree(m_claims[s.edge], s.from, s.to);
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
  m_claims[s.edge].insert(std::minmax(s.from, s.to));
  m_claims[s.other].insert(std::minmax(s.otherFrom, s.otherTo));
}

// What other seams have taken from the run is left out.
void SeamFinder::addSeams(const Run& run, std::vector<BoundarySeam>& seams) {
  Run parts;
  const auto finish = [&] {
    const Contact contact = contactOf(parts);
    if (!parts.empty() && contact.isSeam()) addSeam(parts, contact, seams);
    parts.clear();
  };
  for (const Stretch& stretch : run) {
    Stretch part = stretch;
    const bool isFree = clip(part);
    if (!isFree || part.from > stretch.from) finish();
    if (isFree) parts.push_back(part);
    if (part.to < stretch.to) finish();
  }
  finish();
}

void SeamFinder::addSeam(const Run& run, const Contact& contact, std::vector<BoundarySeam>& seams) {
  for (const Stretch& s : run) claim(s);
  const Stretch &first = run.front(), &last = run.back();
  // Where a ring closes, the last corner need not fit.
  const double reach = kReach * contact.gap + kRounding * contact.length;
  const auto isClosed = [&](int e, double t, int f, double s) {
    return contact.length > m_edges.lengthOf(m_edges[e].boundary) / 2 &&
           std::abs(m_edges.wayBetween(e, t, f, s)) <= reach;
  };
  const bool isWhole = isClosed(last.edge, last.to, first.edge, first.from);
  const bool isOtherWhole = isClosed(first.other, first.otherFrom, last.other, last.otherTo);
  m_largestGap = std::max(m_largestGap, contact.gap);
  seams.push_back({place(first.edge, first.from), place(last.edge, last.to),
                   place(first.other, first.otherFrom), place(last.other, last.otherTo),
                   isWhole && isOtherWhole, isWhole != isOtherWhole});
}

}  // namespace

BoundarySeams findBoundarySeams(const CompactMesh& mesh, const MeshAdjTris& adjacency,
                                const MeshBoundaries& boundaries, const Array<int>& selected,
                                double tolerance) {
  SeamFinder finder(mesh, adjacency, boundaries, selected, tolerance);
  return {finder.findTrianglesToTurn(), finder.findSeams()};
}

}  // namespace krGeom
