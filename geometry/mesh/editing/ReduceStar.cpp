#include "geometry/mesh/editing/ReduceStar.h"

#include <algorithm>
#include <cfloat>
#include <cmath>

#include "geometry/mesh/connectivity/MeshAdjacency.h"
#include "geometry/mesh/elements/TriangleEdges.h"
#include "geometry/topo/MeshEdgeSwapper.h"
#include "krLinear/operations.h"

namespace krGeom {

using krLinear::Point;
using krLinear::Vector;

void ReduceStar::begin(const kr::Reference<MeshAdjTris>& adjacency) {
  const int numVertices = m_seams.mesh().getNumVertices();
  m_adjacency = adjacency;
  m_cornerPlaces.resize(numVertices);
  m_marks = VisitMarks(numVertices);
  m_newEdges.clear();
  m_firstNewEdges = Array<int>(numVertices);
}

// The vertex becomes the first of the star.
void ReduceStar::extract(int vertex) {
  TopoMesh& star = m_star.emplace();
  m_corners.clear();
  const auto at = [&](int v) {
    int& place = m_cornerPlaces[v];
    if (place >= m_corners.size() || m_corners[place] != v) {
      place = m_corners.size();
      m_corners.append(v);
      star.allocVertex(m_seams.mesh().getVertices()[v].asPoint());
    }
    return TopoMeshVertex(&star, place);
  };
  const int numTriangles = m_adjacency->numTris(vertex);
  star.reserve(numTriangles + 1, numTriangles);
  const TopoMeshVertex centre = at(vertex);
  for (int i = 0; i < numTriangles; ++i) {
    const int t = m_adjacency->triIndices(vertex)[i];
    const auto [a, b, c] = m_seams.surface().getTriangles()[t].vertices;
    const TopoMeshVertex corners[] = {at(a), at(b), at(c)};
    star.allocTriangle(corners[0], corners[1], corners[2]);
  }
  for (TopoMeshEdgeVertexIterator it(centre); it.valid();) {
    const TopoMeshEdge spoke = it.next();
    star.setTwins(spoke, TopoMesh::findEdge(spoke.secondVertex(), centre));
  }
}

std::span<const int> ReduceStar::triangles() const {
  return {m_adjacency->triIndices(vertex()), std::size_t(m_adjacency->numTris(vertex()))};
}

// ---- Seams

// A vertex can go if it lies beside all seams, or if one runs through it: then it has a vertex on
// either side, and two neighbours have, too. False where seams end or meet. Only a pole may have
// several vertices on one side.
bool ReduceStar::findSides() {
  m_isBesidePole = false;
  m_sides[0] = m_sides[1] = m_corners;
  std::ranges::fill(m_sides[1], -1);
  if (!m_seams.areThere()) return true;
  std::ranges::fill(m_sides[0], -1);
  for (const int t : triangles()) {
    const MeshTriangle& places = m_seams.surface().getTriangles()[t];
    const MeshTriangle& corners = m_seams.mesh().getTriangles()[t];
    const int own = corners[cornerOf(places, vertex())];
    kr::vector<int>& side = m_sides[m_sides[0][0] >= 0 && m_sides[0][0] != own];
    if (side[0] >= 0 && side[0] != own) return false;
    for (int k = 0; k < 3; ++k) {
      int& there = side[m_cornerPlaces[places[k]]];
      if (there >= 0 && there != corners[k]) {
        if (!m_seams.isHeld(places[k])) return false;
        m_isBesidePole = true;
      }
      there = corners[k];
    }
  }
  int numEnds = 0;
  for (int i = 1; i < m_corners.size(); ++i) numEnds += isSeamEnd(i);
  return numEnds == (isOnSeam() ? 2 : 0);
}

// How far a seam moves when its vertex goes: from the line between its neighbours there.
double ReduceStar::bendOfSeam() const {
  if (!isOnSeam()) return 0;
  const auto at = [&](int corner) {
    return m_seams.mesh().getVertices()[m_corners[corner]].asPoint();
  };
  int first = 1, second = m_corners.size() - 1;
  while (!isSeamEnd(first)) ++first;
  while (!isSeamEnd(second)) --second;
  const Vector chord = at(second) - at(first);
  return cross(at(0) - at(first), chord).length() / chord.length();
}

MeshTriangle ReduceStar::verticesOf(TopoMeshFace face) const {
  const TopoMeshEdge e = face.edge();
  const int a = int(e.firstVertex().hash()), b = int(e.secondVertex().hash());
  const int c = int(e.prev().firstVertex().hash());
  const bool isBeyond = std::min({m_sides[0][a], m_sides[0][b], m_sides[0][c]}) < 0;
  if (m_isBesidePole) {
    const Point middle = face.centroid();
    return {{vertexNear(middle, a, isBeyond), vertexNear(middle, b, isBeyond),
             vertexNear(middle, c, isBeyond)}};
  }
  return {{m_sides[isBeyond][a], m_sides[isBeyond][b], m_sides[isBeyond][c]}};
}

// A pole has a vertex for each triangle. The one that the nearest of the old triangles has there.
int ReduceStar::vertexNear(const Point& middle, int corner, bool isBeyond) const {
  int nearest = -1;
  double least = HUGE_VAL;
  for (const int t : triangles()) {
    const MeshTriangle& places = m_seams.surface().getTriangles()[t];
    const MeshTriangle& corners = m_seams.mesh().getTriangles()[t];
    const int k = cornerOf(places, m_corners[corner]);
    if (k < 0 || corners[cornerOf(places, vertex())] != vertexOn(isBeyond)) continue;
    const auto at = [&](int i) { return m_seams.mesh().getVertices()[places[i]].asPoint(); };
    const double distance = distance2(at(0) + (at(1) - at(0) + (at(2) - at(0))) / 3, middle);
    if (nearest >= 0 && !(distance < least)) continue;
    least = distance;
    nearest = corners[k];
  }
  return nearest;
}

// ---- What the shape loses

// How far the surface moves when the vertex goes this way into a neighbour: the neighbour's
// distance from the planes of the vertex's triangles. So it is nothing along a straight edge,
// however sharp, but not at a corner. With a tolerance the largest counts, else the root of the
// mean square over the area.
double ReduceStar::lossOf(const Vector& way) const {
  double squares = 0, area = 0, largest = 0;
  for (const auto& [normal, size] : m_normals) {
    const double distance = size > 0 ? std::abs(way * normal) / size : 0;
    squares += distance * distance * size;
    area += size;
    largest = std::max(largest, distance);
  }
  return m_tolerance < HUGE_VAL ? largest : area > 0 ? std::sqrt(squares / area) : 0;
}

// The loss if the vertex goes into the neighbour that suits best. Only beside seams the star itself
// is needed to tell.
double ReduceStar::findLoss(int vertex) {
  const MeshVertex* const points = m_seams.mesh().getVertices();
  const int numTriangles = m_adjacency->numTris(vertex);
  if (numTriangles < 3) return DBL_MAX;
  m_marks.clear();
  m_marks.mark(vertex);
  m_neighbours.clear();
  m_normals.clear();
  for (int i = 0; i < numTriangles; ++i) {
    const int t = m_adjacency->triIndices(vertex)[i];
    const MeshTriangle& corners = m_seams.surface().getTriangles()[t];
    for (const int corner : corners.vertices) {
      if (m_marks.mark(corner)) m_neighbours.append(corner);
    }
    const Point a = points[corners[0]].asPoint();
    m_normals.append(
        SizedNormal(cross(points[corners[1]].asPoint() - a, points[corners[2]].asPoint() - a)));
  }
  if (m_neighbours.size() != numTriangles) return DBL_MAX;
  const auto isShared = [&](int place) { return m_seams.isShared(place); };
  const bool isBesideSeam = isShared(vertex) || std::ranges::any_of(m_neighbours, isShared);
  if (isBesideSeam) {
    extract(vertex);
    if (!findSides()) return DBL_MAX;
  }
  const Point centre = points[vertex].asPoint();
  double least = DBL_MAX;
  for (const int neighbour : m_neighbours) {
    if (isBesideSeam && isOnSeam() && !isSeamEnd(m_cornerPlaces[neighbour])) continue;
    least = std::min(least, lossOf(points[neighbour].asPoint() - centre));
  }
  return isBesideSeam ? std::max(least, bendOfSeam()) : least;
}

// ---- Edges

// Whether an edge joins two vertices: one that the mesh had, or one that has filled a gap in this
// iteration. All edges that are gone ended at a vertex that is gone, too.
bool ReduceStar::areJoined(int a, int b) const {
  for (int i = m_firstNewEdges[std::min(a, b)]; i > 0; i = m_newEdges[i - 1].next) {
    if (m_newEdges[i - 1].end == std::max(a, b)) return true;
  }
  const int from = quietEnd(*m_adjacency, a, b), to = from == a ? b : a;
  const int *begin = m_adjacency->triIndices(from), *end = begin + m_adjacency->numTris(from);
  return std::any_of(begin, end,
                     [&](int t) { return cornerOf(m_seams.surface().getTriangles()[t], to) >= 0; });
}

void ReduceStar::keepEdges() {
  const auto indexOf = [&](TopoMeshVertex v) { return m_corners[int(v.hash())]; };
  for (const TopoMeshEdge e : m_freed) {
    const auto [from, to] = std::minmax({indexOf(e.firstVertex()), indexOf(e.secondVertex())});
    m_newEdges.append({to, m_firstNewEdges[from]});
    m_firstNewEdges[from] = m_newEdges.size();
  }
}

// Swaps an edge, but not where one outside the star joins the two vertices already.
bool ReduceStar::swapEdge(TopoMeshEdge edge) {
  const TopoMeshVertex a = edge.prev().firstVertex(), b = edge.twin().prev().firstVertex();
  return !areJoined(m_corners[int(a.hash())], m_corners[int(b.hash())]) && m_star->swapEdge(edge);
}

void ReduceStar::swapBack() {
  for (int i = m_freed.size() - 1; i >= 0; --i) m_star->swapEdge(m_freed[i]);
  m_freed.clear();
}

void ReduceStar::collectSpokes(TopoMeshVertex vertex) {
  m_spokes.clear();
  for (TopoMeshEdgeVertexIterator it(vertex, false); it.valid();) m_spokes.append(it.next());
}

// ---- Keeping triangles upright

void ReduceStar::computeNormals(const Point& vertex) {
  m_normals.clear();
  Vector area;
  for (const TopoMeshEdge e : m_spokes) {
    m_normals.append(SizedNormal(cross(e.vector(), e.prev().firstVertex().point() - vertex)));
    area += m_normals.back().vector;
  }
  m_side = area / area.length();
  constexpr double kLeastCosine = 0.5;  // at 0.3 edges of a box that has noise count as smooth
  m_isSmooth = std::all_of(m_normals.begin(), m_normals.end(), [&](const SizedNormal& normal) {
    return normal.vector * m_side >= kLeastCosine * normal.size;
  });
}

double ReduceStar::area() const {
  double sum = 0;
  for (const SizedNormal& normal : m_normals) sum += normal.size;
  return sum;
}

// Whether a new triangle faces roughly as the star did. On a rough surface triangles that are
// turned far aside now would be turned over later. At a sharp edge the star has no common side.
bool ReduceStar::isUpright(const SizedNormal& normal) const {
  constexpr double kLeastCosine = 0.4;  // at 0.2, scans get four times as many that face down
  return !m_isSmooth || normal.vector * m_side > kLeastCosine * normal.size;
}

// Whether both triangles beside an edge are upright once it is swapped.
bool ReduceStar::isUprightSwapped(TopoMeshEdge edge) const {
  const Point a = edge.firstVertex().point(), b = edge.secondVertex().point();
  const Point c = edge.prev().firstVertex().point();
  const Vector across = edge.twin().prev().firstVertex().point() - c;
  return isUpright(SizedNormal(cross(across, b - c))) &&
         isUpright(SizedNormal(cross(a - c, across)));
}

// Whether the triangles around a vertex that has gone along this spoke face as they did.
bool ReduceStar::staysUpright(int spoke) const {
  const TopoMeshVertex target = m_spokes[spoke].secondVertex();
  for (int i = 0; i < m_spokes.size(); ++i) {
    const TopoMeshVertex a = m_spokes[i].secondVertex(), b = m_spokes[i].prev().firstVertex();
    if (a == target || b == target) continue;
    const SizedNormal normal(cross(a.point() - target.point(), b.point() - target.point()));
    if (!(normal.vector * m_normals[i].vector > 0) || !isUpright(normal)) return false;
  }
  return true;
}

// ---- Removing the vertex

bool ReduceStar::removeVertex(int index) {
  extract(index);
  if (!findSides()) return false;
  const TopoMeshVertex vertex = m_star->firstVertex();
  const Point place = vertex.point();
  m_freed.clear();
  if (!isolateVertex(vertex) || !m_star->deleteVertex(vertex)) return false;
  constexpr int kMostPasses = 10;  // three nearly always do
  bool isSwapped = true;
  for (int pass = 0; pass < kMostPasses && isSwapped; ++pass) {
    isSwapped = false;
    for (const TopoMeshEdge e : m_freed) {
      if (isSeamEnd(e.firstVertex()) && isSeamEnd(e.secondVertex())) continue;
      isSwapped |= MeshEdgeSwapper::isBetterSwapped(e, place) && isUprightSwapped(e) && swapEdge(e);
    }
  }
  return true;
}

// Swaps edges away from the vertex until three are left.
bool ReduceStar::isolateVertex(TopoMeshVertex vertex) {
  if (vertex.onBoundary()) return false;
  collectSpokes(vertex);
  computeNormals(vertex.point());
  return giveToNeighbour() || (!isOnSeam() && cutAround(vertex));
}

// Lets the edges run to one of the vertex's neighbours instead: to the one that suits best of those
// where no triangle turns over.
bool ReduceStar::giveToNeighbour() {
  const int n = m_spokes.size();
  m_targets.clear();
  for (int i = 0; i < n; ++i) {
    if (isOnSeam() && !isSeamEnd(m_spokes[i].secondVertex())) continue;
    const double loss = lossOf(m_spokes[i].vector());
    if (loss <= m_tolerance && staysUpright(i)) m_targets.append({false, loss, i});
  }
  std::sort(m_targets.begin(), m_targets.end());
  for (const auto& [covers, loss, target] : m_targets) {
    for (int i = 1; i < n - 2 && swapEdge(m_spokes[(target + i) % n]); ++i) {
      m_freed.append(m_spokes[(target + i) % n]);
    }
    if (n - m_freed.size() == 3) return true;
    swapBack();
  }
  return false;
}

// Where no neighbour can take all edges, as on a regular grid, each swap cuts off the triangle
// of three neighbours that lies closest to the vertex, if possible beside it: then the others still
// lie around the vertex, and on flat places there is always a next one.
bool ReduceStar::cutAround(TopoMeshVertex vertex) {
  collectSpokes(vertex);
  const auto cutBest = [&] {
    m_targets.clear();
    for (int i = 0; i < m_spokes.size(); ++i) {
      const Target target = cutOff(vertex.point(), i);
      if (target.loss <= m_tolerance) m_targets.append(target);
    }
    std::sort(m_targets.begin(), m_targets.end());
    for (const auto& [covers, distance, i] : m_targets) {
      if (!swapEdge(m_spokes[i])) continue;
      m_freed.append(m_spokes[i]);
      m_spokes.erase(m_spokes.begin() + i);
      return true;
    }
    return false;
  };
  while (m_spokes.size() > 3 && cutBest()) {
  }
  if (m_spokes.size() == 3 && cutOff(vertex.point(), 0).loss <= m_tolerance) return true;
  swapBack();
  return false;
}

// The triangle between a spoke's end and its neighbours, with its distance from the vertex. That is
// no number when the triangle would face against those it replaces.
ReduceStar::Target ReduceStar::cutOff(const Point& vertex, int spoke) const {
  const int n = m_spokes.size();
  const Vector a = m_spokes[(spoke + 1) % n].secondVertex().point() - vertex;
  const Vector b = m_spokes[spoke].secondVertex().point() - vertex;
  const Vector c = m_spokes[(spoke + n - 1) % n].secondVertex().point() - vertex;
  const SizedNormal normal(cross(b - a, c - b));
  const bool isGood = normal.vector * (cross(a, b) + cross(b, c)) > 0 && isUpright(normal);
  return {normal.vector * cross(a, c) < 0, isGood ? std::abs(normal.vector * a) / normal.size : NAN,
          spoke};
}

}  // namespace krGeom
