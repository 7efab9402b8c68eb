// Incremental Delaunay insertion and recovery of constraints by flips, both with exact signs, are
// PlaneTriangulation's. What is inside follows from winding numbers, which spread from the
// enclosing triangle and change at the edges of closed loops. O(n log n) expected.
#include "tessellation/plane/Tess2dConstrainedTriangulate.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "geometry/plane/predicates.h"
#include "krLinear/operations.h"
#include "krOS/AppOutput.h"
#include "tessellation/PhaseTimer.h"
#include "tessellation/plane/Predicates.h"

namespace krTess {

using krGeom::PlaneTriangulation;
using krLinear::Point;
using krLinear::Point2;

namespace {

constexpr int kFirstVertex = 3;  // those before are the corners of the enclosing triangle
// A loop of two indices is a bridge: wanted as an edge, but not worth failing for.
constexpr int kBridgeSize = 2;

// Ties are decided as if the interior points came first, then every fifth boundary point, then
// the others.
int ageOf(int point, int numPoints, int numBoundaryPoints) {
  // The three ranges do not overlap. With 100 points, 20 of them on the boundary, point 30 gets
  // 10, point 5 gets 105 and point 7 gets 207.
  constexpr int kStride = 5;
  if (point >= numBoundaryPoints) return point - numBoundaryPoints;
  return (point % kStride == 0 ? 1 : 2) * numPoints + point;
}

bool areLoopsSound(const kr::vector<int>& indices, const kr::vector<int>& loopSizes,
                   int numPoints) {
  // Summed in 64 bits so that many large sizes cannot overflow. Negative ones would move the loop
  // pointer backwards. Surplus indices are allowed, but must be in range as well.
  std::int64_t total = 0;
  for (int size : loopSizes) {
    if (size < 0) return false;
    total += size;
  }
  return total <= indices.size() &&
         std::ranges::all_of(indices, [=](int i) { return i >= 0 && i < numPoints; });
}

}  // namespace

// Runs the phases in a fixed order: the mesh, its vertices, the constraints, the winding numbers
// and then the output. Each reads members that the one before has filled. On every false return
// the triangles are empty, because they are cleared first and convertMesh fails only when it has
// none.
bool Tess2dConstrainedTriangulate::triangulate(const kr::vector<Point2>& points,
                                               int numBoundaryPoints,
                                               const kr::vector<int>& indices,
                                               const kr::vector<int>& loopSizes,
                                               bool counterClockwise, kr::vector<int>& triangles) {
  m_counterClockwise = counterClockwise;
  triangles.clear();
  if (points.size() < 3 || !areLoopsSound(indices, loopSizes, points.size())) return false;
  // Three points are returned in input order, before coordinates or direction play a part.
  if (points.size() == 3) {
    triangles = {0, 1, 2};
    return true;
  }

  const krOS::AppOutputStatusTab tab(0);
  PhaseTimer timer(3);
  if (!initPoints(points)) return false;
  timer.report("CDT initialization: %s\n");
  const bool inserted = insertPoints(points, numBoundaryPoints);
  // The time is reported before the result is looked at, so a failed phase shows up too.
  timer.report("CDT inserted points [%d]: %s\n", points.size());
  if (!inserted) return false;
  const bool constrained = insertConstrainedEdges(indices, loopSizes);
  timer.report("CDT insert constrained edges[%d] : %s\n", indices.size());
  if (!constrained) return false;
  invalidateOutsideFaces();
  timer.report("CDT invalidate outside faces : %s\n");
  const bool converted = convertMesh(triangles);
  timer.report("CDT convert topomesh to triangle indices: %s\n");
  return converted;
}

bool Tess2dConstrainedTriangulate::circumCircleTest(const Point2& a, const Point2& b,
                                                    const Point2& c, const Point2& d) {
  // A point exactly on the circle gives false.
  return krGeom::inCircle(a, b, c, d) > 0;
}

bool Tess2dConstrainedTriangulate::initPoints(const kr::vector<Point2>& points) {
  constexpr double kLargest = 1e60;  // fourth powers, as in the circle test, must stay finite
  m_bounds.set(points[0]);
  for (const Point2& p : points) {
    // Written as a negated "less than" so that NaN is refused too. At the limit a fourth power is
    // 1e240, within the range of a double.
    if (!(std::abs(p.x) < kLargest && std::abs(p.y) < kLargest)) return false;
    m_bounds.include(p);
  }
  m_mesh.emplace(m_bounds, 0, points.size());
  m_vertexOfPoint.setSize(points.size());
  m_pointOfVertex.clear();
  // The number of points stands for "none yet": it exceeds every index, so the minimum taken in
  // insertPoints replaces it.
  m_pointOfVertex.setSize(points.size() + kFirstVertex, points.size());
  return true;
}

bool Tess2dConstrainedTriangulate::insertPoints(const kr::vector<Point2>& points,
                                                int numBoundaryPoints) {
  const krGeom::InsertionPlan plan(points, m_bounds);
  for (int i : plan.order) {
    // The search starts at a vertex close by, or at the first corner of the enclosing triangle
    // when the plan names no neighbour. A neighbour must come earlier in plan.order, or its vertex
    // is not yet known here.
    const int near = plan.neighbours[i] < 0 ? 0 : m_vertexOfPoint[plan.neighbours[i]];
    const int vertex = m_mesh->insert(points[i], near, kFirstVertex + plan.places[i],
                                      ageOf(plan.ages[i], points.size(), numBoundaryPoints));
    if (vertex < 0) return false;
    m_vertexOfPoint[i] = vertex;
    // If several points end up at one vertex, the smallest index stands for it, whatever the order
    // of insertion.
    m_pointOfVertex[vertex] = std::min(m_pointOfVertex[vertex], i);
  }
  return true;
}

// Bridges come last, wherever they stand: they must not be in the way of a loop.
bool Tess2dConstrainedTriangulate::insertConstrainedEdges(const kr::vector<int>& indices,
                                                          const kr::vector<int>& loopSizes) {
  // Clears what an earlier call left, so the object can be used again.
  m_loopEdges.clear();
  m_borderEdges.clear();
  m_flatTriangles.clear();
  m_hasOuterLoop = false;
  const int* loop = indices.data();
  for (int size : loopSizes) {
    if (size > kBridgeSize && !insertLoop(loop, size)) return false;
    loop += size;
  }
  // isLoopEdge searches this list by bisection, so it must be sorted before the first bridge goes
  // in.
  std::ranges::sort(m_loopEdges);
  loop = indices.data();
  for (int size : loopSizes) {
    if (size == kBridgeSize) insertBridge(m_vertexOfPoint[loop[0]], m_vertexOfPoint[loop[1]]);
    loop += size;
  }
  return true;
}

// An edge that runs through other vertices goes in piece by piece.
bool Tess2dConstrainedTriangulate::insertLoop(const int* indices, int size) {
  // Closed means that the first index is repeated at the end, as in 0 1 2 0. Other chains are
  // constrained too, but do not separate inside from outside.
  const bool closed = size >= 4 && indices[0] == indices[size - 1];
  const int first = m_vertexOfPoint[indices[0]];
  double area = 0;
  for (int i = 1, from = first; i < size; ++i) {
    // Matters when the start shares its vertex with a point of smaller index: the triangle ties
    // the two indices together.
    if (closed) addFlatTriangle(indices[i - 1], indices[i], m_pointOfVertex[from]);
    // An edge between points that share a vertex has no pieces and is skipped.
    for (const int target = m_vertexOfPoint[indices[i]]; from != target;) {
      int blocking;
      // Returns the vertex reached, which may lie before the target; the next round goes on from
      // there.
      const int to = m_mesh->connect(from, target, blocking);
      if (to < 0) return false;
      m_mesh->constrain(from, to);
      m_loopEdges.append({std::min(from, to), std::max(from, to)});
      // Reversed for clockwise input, so that the interior is to the left of a border edge either
      // way.
      if (closed) m_borderEdges.append(m_counterClockwise ? Edge{from, to} : Edge{to, from});
      // If edge 0-4 runs through point 7, this adds 0, 4, 7, which fills the gap between the whole
      // edge and its pieces. The last piece repeats an index and adds nothing.
      if (closed) addFlatTriangle(m_pointOfVertex[from], indices[i], m_pointOfVertex[to]);
      area += area2d(m_mesh->point(first), m_mesh->point(from), m_mesh->point(to));
      from = to;
    }
  }
  // A loop that turns the given way is an outer one, and holes turn the other way. Area zero
  // counts as outer.
  m_hasOuterLoop |= closed && (m_counterClockwise ? area >= 0 : area <= 0);
  return true;
}

void Tess2dConstrainedTriangulate::addFlatTriangle(int a, int b, int c) {
  // Without a fold width no flat triangles are wanted, and two equal indices would not make a
  // triangle.
  if (m_foldWidth && a != b && b != c && c != a) m_flatTriangles.append({a, b, c});
}

// An earlier bridge that is in the way is given up.
void Tess2dConstrainedTriangulate::insertBridge(int from, int target) {
  const Point2 start = m_mesh->point(from), end = m_mesh->point(target);
  while (from != target) {
    int blocking;
    if (const int to = m_mesh->connect(from, target, blocking); to >= 0) {
      m_mesh->constrain(from, to);
      from = to;
    } else if (blocking >= 0 && !isLoopEdge(blocking)) {
      // Lifting the constraint lets the next round try the same connection again.
      m_mesh->constrain(m_mesh->start(blocking), m_mesh->end(blocking), false);
    } else {
      // The bridge is left incomplete and the triangulation goes on; pieces already in place stay
      // constrained.
      const krOS::AppOutput& output = krOS::AppOutput::getInstance();
      output.error(1,
                   " Warning: Failed inserting interior Quad(Bridge) edge as a constrained edge in "
                   "Triangulation \n");
      output.error(2, "   edge: (%f %f) (%f %f)\n", start.x, start.y, end.x, end.y);
      return;
    }
  }
}

bool Tess2dConstrainedTriangulate::isLoopEdge(int halfEdge) const {
  const int a = m_mesh->start(halfEdge), b = m_mesh->end(halfEdge);
  // Edges are stored with the smaller vertex first, so both half-edges find the same entry.
  return std::ranges::binary_search(m_loopEdges, Edge{std::min(a, b), std::max(a, b)});
}

void Tess2dConstrainedTriangulate::invalidateOutsideFaces() {
  const PlaneTriangulation& mesh = *m_mesh;
  kr::vector<int> gain(3 * mesh.numTriangles());  // of leaving a triangle over a half-edge
  for (const Edge& edge : m_borderEdges) {
    const int inner = mesh.findEdge(edge.from, edge.to);
    // An edge that loops run along in both directions cancels out, and one run along twice in the
    // same direction counts double.
    --gain[inner], ++gain[mesh.twin(inner)];
  }

  constexpr int kUnknown = std::numeric_limits<int>::min();
  m_winding.clear();
  m_winding.setSize(mesh.numTriangles(), kUnknown);
  kr::vector<int> open{mesh.edgeFrom(0) / 3};
  // The walk starts in a triangle at a corner of the enclosing one, outside the loops. With holes
  // alone, all that surrounds them is inside, so it starts at 1 and crossing into a hole gives 0.
  m_winding[open[0]] = m_hasOuterLoop ? 0 : 1;
  while (!open.isEmpty()) {
    const int triangle = open.back();
    open.eraseBack();
    for (int e = 3 * triangle; e < 3 * triangle + 3; ++e) {
      const int twin = mesh.twin(e);
      // The first visit settles a triangle. Closed loops give the same number along any path, so
      // the order of the walk does not matter.
      if (twin < 0 || m_winding[twin / 3] != kUnknown) continue;
      m_winding[twin / 3] = m_winding[triangle] + gain[e];
      open.append(twin / 3);
    }
  }
}

// How often it is listed; negative when it is turned over.
int Tess2dConstrainedTriangulate::numLayers(int triangle) const {
  const int winding = m_winding[triangle], plain = std::clamp(winding, 0, 1);
  if (winding == plain || !m_foldWidth) return plain;
  const Point2 &a = m_mesh->point(m_mesh->start(3 * triangle)),
               &b = m_mesh->point(m_mesh->start(3 * triangle + 1)),
               &c = m_mesh->point(m_mesh->start(3 * triangle + 2));
  const double longestSide = std::max({distance(a, b), distance(b, c), distance(c, a)});
  // Twice the area over the longest side is the height, so only triangles no higher than the fold
  // width keep their full winding. With winding 2 a thin one is listed twice and a wide one once;
  // with -1 a thin one is listed turned over and a wide one not at all.
  return 2 * area2d(a, b, c) <= *m_foldWidth * longestSide ? winding : plain;
}

bool Tess2dConstrainedTriangulate::convertMesh(kr::vector<int>& triangles) const {
  triangles.reserve(3 * m_mesh->numTriangles());
  for (int t = 0; t < m_mesh->numTriangles(); ++t) {
    int corners[] = {m_mesh->start(3 * t), m_mesh->start(3 * t + 1), m_mesh->start(3 * t + 2)};
    if (std::ranges::min(corners) < kFirstVertex) continue;  // also for numbers that are not in use
    const int layers = numLayers(t);
    // Mesh triangles are taken as counter-clockwise. Clockwise output and a negative count each
    // ask for a swap, and together they cancel.
    if (m_counterClockwise != (layers > 0)) std::swap(corners[1], corners[2]);
    for (int layer = 0; layer < std::abs(layers); ++layer)
      for (int vertex : corners) triangles.append(m_pointOfVertex[vertex]);
  }
  triangles.append(m_flatTriangles);
  return !triangles.isEmpty();
}

// Projects points in space onto the plane of the first loop and triangulates them there. The
// indices carry over, since the projected points keep their order.
bool triangulate(const kr::vector<Point>& points, const kr::vector<int>& indices,
                 const kr::vector<int>& loopSizes, kr::vector<int>& triangles) {
  triangles.clear();
  if (loopSizes.isEmpty() || !areLoopsSound(indices, loopSizes, points.size())) return false;
  krLinear::Vector area;
  // Adds up cross products as a fan about the first point, so concave corners subtract and the sum
  // points along the normal of the loop.
  for (int i = 2; i < loopSizes[0]; ++i) {
    const Point& first = points[indices[0]];
    area += cross(points[indices[i - 1]] - first, points[indices[i]] - first);
  }
  const krLinear::Normal normal(area);
  if (!normal.isValid()) return false;

  const krLinear::Normal u(normal.orthogonalVector());
  // With v = normal x u the first loop runs counter-clockwise in the projection, so true can be
  // passed below.
  const krLinear::Vector v = cross(normal, u);
  kr::vector<Point2> projected;
  for (const Point& p : points) projected.append({p.asVector() * u, p.asVector() * v});
  // With 0 boundary points, ties are decided by index alone.
  return Tess2dConstrainedTriangulate().triangulate(projected, 0, indices, loopSizes, true,
                                                    triangles);
}

}  // namespace krTess
