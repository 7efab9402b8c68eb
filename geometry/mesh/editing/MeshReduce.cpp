// Decimation by independent sets. Each iteration sorts the vertices by what the shape loses without
// them, and takes out a share of them, so there are few iterations, of n log n each. What stays
// keeps its order, as large meshes take twice the time when neighbours lie apart in memory. With a
// tolerance, the places that went are kept at the triangle closest to them; when that triangle goes
// too, each costs a new search in the octree. Where a picture has a seam, its two sides go
// together.

#include "geometry/mesh/editing/MeshReduce.h"

#include <array>
#include <cfloat>
#include <cmath>
#include <memory>
#include <optional>

#include "geometry/mesh/connectivity/MeshAdjacency.h"
#include "geometry/mesh/connectivity/MeshPlaces.h"
#include "geometry/mesh/editing/MeshDelete.h"
#include "geometry/mesh/elements/JoinedSets.h"
#include "geometry/mesh/elements/MeshCache.h"
#include "geometry/mesh/elements/MeshChannels.h"
#include "geometry/mesh/elements/MeshTriangles.h"
#include "geometry/mesh/elements/TriangleEdges.h"
#include "geometry/mesh/elements/VisitMarks.h"
#include "geometry/mesh/queries/MeshClosestPoint.h"
#include "geometry/topo/MeshEdgeSwapper.h"
#include "krGeom/TopoMesh.h"
#include "krLinear/operations.h"
#include "krOS/StopWatch.h"
#include "krUtil/Ordering.h"
#include "krUtil/Progress.h"

namespace krGeom {
namespace {

using krLinear::Point;
using krLinear::Vector;

// Each iteration takes out vertices that are no neighbours of each other. So each can be replaced
// within its star, the triangles around it, which is edited as a half-edge mesh: edges are swapped
// away from the vertex until three are left, then it is deleted, and the edges in the gap are
// swapped until the triangles are good.
class MeshReduceBase {
 public:
  // With a tolerance no triangle may move farther from its plane.
  explicit MeshReduceBase(CompactMesh& mesh, double tolerance = HUGE_VAL)
      : m_mesh(mesh), m_tolerance(tolerance), m_places(MeshSeams(mesh).join()) {
    joinSeams();
    m_initialSize = m_size;
  }
  MeshReduceBase(const MeshReduceBase&) = delete;
  MeshReduceBase& operator=(const MeshReduceBase&) = delete;
  virtual ~MeshReduceBase() = default;

  void reduce(krUtil::Progress& progress);
  void getRemoved(kr::vector<Point>& out) const {
    out.reserve(out.size() + m_removed.size());
    for (const Point& p : m_removed) out.append(p);
  }
  int getNumIterations() const { return m_iteration; }

 protected:
  virtual bool vertexRemoved() { return true; }  // false ends the iteration
  virtual void beginIteration(int /*iteration*/, int /*numCandidates*/, krUtil::Progress&) {}
  virtual void endIteration() {}
  virtual bool keepReducing(int numVertices) const = 0;
  // Whether the star's faces may take the vertex's place.
  virtual bool acceptRemoval(int /*vertex*/, const TopoMesh& /*star*/) { return true; }
  virtual bool isCandidate(int /*vertex*/) const { return true; }
  virtual void beforeMerge() {}
  virtual void afterMerge(const Remap& /*vertexMap*/) {}

  // The mesh without its seams: its triangles lead from place to place, which their first vertices
  // name. So vertices mean places where nothing else is said.
  const CompactMesh& surface() const { return m_joined ? *m_joined : m_mesh; }

  CompactMesh& m_mesh;
  SimpleMeshCache m_cache;
  int m_initialSize, m_size;  // in vertices
  int m_numHeld;              // of them: those at poles and where seams meet, as these places stay
  const double m_tolerance;
  Array<double> m_losses;
  Array<Point> m_removed;  // places
  int m_numRemoved = 0;    // vertices

  struct SizedNormal {
    explicit SizedNormal(const Vector& normal) : vector(normal), size(normal.length()) {}
    Vector vector;
    double size;  // its length, twice the triangle's area
  };

  // Of the vertex that is being removed.
  kr::vector<int> m_corners;          // which vertices of the mesh the star has, itself first
  kr::vector<int> m_sides[2];         // their vertices on either side of a seam, or -1
  kr::vector<TopoMeshEdge> m_freed;   // the edges in the gap
  kr::vector<SizedNormal> m_normals;  // of the triangles that were there
  bool m_isSmooth = false;            // without a sharp edge
  MeshTriangle verticesOf(TopoMeshFace face) const;

 private:
  void joinSeams();
  void passOverCollapsed(int nowhere);
  void uniteAcrossCollapsed();
  bool findSides(int vertex);
  int vertexNear(const Point& middle, int corner, bool isBeyond) const;
  bool isOnSeam() const { return m_sides[1][0] >= 0; }
  bool isSeamEnd(int corner) const { return m_sides[0][corner] >= 0 && m_sides[1][corner] >= 0; }
  bool isSeamEnd(TopoMeshVertex v) const { return isSeamEnd(int(v.hash())); }
  double bendOfSeam() const;
  double lossOf(const Vector& way, const kr::vector<SizedNormal>& normals) const;
  void computeLosses();
  void fetchAhead(int place, const MeshAdjTris& triangles, const BitVector& isBlocked) const;
  Array<int> findCandidates(bool isForAll);
  int removeVertices(const Array<int>& candidates, krUtil::Progress& progress);
  void setCorners(int triangle, BitVector& vertices) const;
  void extractStar(int vertex, TopoMesh& star);
  bool removeVertex(int index, TopoMesh& star);
  void replaceTriangles(int vertex, const TopoMesh& star);
  void writeTriangles();
  bool areJoined(int a, int b) const;
  bool swapEdge(TopoMesh& star, TopoMeshEdge edge) const;
  void collectSpokes(TopoMeshVertex vertex);
  void computeNormals(const Point& vertex);
  bool isUpright(const SizedNormal& normal) const;
  bool isUprightSwapped(TopoMeshEdge edge) const;
  bool isolateVertex(TopoMeshVertex vertex, TopoMesh& star);
  bool giveToNeighbour(TopoMesh& star);
  bool staysUpright(int spoke) const;
  bool cutAround(TopoMeshVertex vertex, TopoMesh& star);
  struct Target {
    bool coversVertex;
    double loss;
    int spoke;
    auto operator<=>(const Target&) const = default;
  };
  Target cutOff(const Point& vertex, int spoke) const;

  int m_iteration = 0;
  MeshPlaces m_places;
  std::unique_ptr<CompactMesh> m_joined;  // null without seams
  BitVector m_isShared, m_isHeld;         // places of several vertices; of more than two
  BitVector m_collapsed;                  // triangles; empty without seams
  bool m_isBesidePole = false;            // the vertex that is being removed

  // By loss. It keeps its memory, as do the lists below: fresh pages cost a large mesh much time.
  struct Place {
    double loss;
    int vertex;
    auto operator<=>(const Place&) const = default;
  };
  kr::vector<Place> m_order;

  // Of this iteration. The mesh stays as it was until its end.
  struct NewTriangle {
    int place;
    MeshTriangle corners;
  };
  struct NewEdge {
    int end, next;  // of those from the same vertex
  };
  kr::Reference<MeshAdjTris> m_adjacency;
  kr::vector<NewTriangle> m_newTriangles;
  BitVector m_unusedTriangles;
  kr::vector<NewEdge> m_newEdges;
  Array<int> m_firstNewEdges;  // from each vertex to later ones, counted from 1

  // Also of the vertex that is being removed.
  Array<int> m_cornerPlaces;          // where each of the corners stands in the star
  kr::vector<TopoMeshEdge> m_spokes;  // each before the triangle of a normal
  Vector m_side;  // to which all of them together face: it stays when the star is filled anew
  kr::vector<Target> m_targets;
};

void MeshReduceBase::reduce(krUtil::Progress& progress) {
  krOS::StopWatch watch;
  watch.start();
  bool isForAll = keepReducing(0);  // when no number is to be reached
  while (keepReducing(m_size)) {
    computeLosses();
    const Array<int> candidates = findCandidates(isForAll);
    if (candidates.size() == 0 && isForAll) break;
    beginIteration(m_iteration++, candidates.size(), progress);
    const int numRemoved = removeVertices(candidates, progress);
    endIteration();
    if (progress.cancelled()) break;
    constexpr double kLeastShare = 0.01;  // at 0.05 some of a bent surface stays that could go
    const bool isStuck = numRemoved < kLeastShare * m_size;
    if (isStuck && isForAll) break;
    isForAll = isStuck || keepReducing(0);
  }
  debugChannel().print("MeshReduce: reduced from %d vertices to %d vertices: %f s\n", m_initialSize,
                       m_size, watch.stop());
}

void MeshReduceBase::joinSeams() {
  m_size = m_mesh.getNumVertices();
  m_numHeld = 0;
  if (!m_places.areShared()) return;
  m_joined.reset(new CompactMesh(meshJoinPlaces(m_mesh, m_places)));
  m_isShared = m_isHeld = BitVector(m_size);
  int nowhere = -1;
  for (int v = 0; v < m_size; ++v) {
    const int place = m_places(v);
    if (place == v) continue;
    if (m_isShared.isBitSet(place)) m_isHeld.setBit(place);
    m_isShared.setBit(place);
    nowhere = v;
  }
  for (int v = 0; v < m_size; ++v) m_numHeld += m_isHeld.isBitSet(m_places(v));
  passOverCollapsed(nowhere);
}

// Triangles with two corners at one place have no area, but nothing around them could go. So on the
// surface they lead to a vertex that names no place, and they are left out with the first that
// goes.
void MeshReduceBase::passOverCollapsed(int nowhere) {
  m_collapsed = BitVector(m_mesh.getNumTriangles());
  for (int t = 0; t < m_collapsed.size(); ++t) {
    MeshTriangle& corners = m_joined->getTriangles()[t];
    if (!repeatsVertex(corners)) continue;
    m_collapsed.setBit(t);
    corners = {{nowhere, nowhere, nowhere}};
  }
}

// Where the vertices that a collapsed triangle has at one place are alike, the surface is closed
// only by that triangle. So when it goes they become one.
void MeshReduceBase::uniteAcrossCollapsed() {
  if (m_collapsed.numSet() == 0) return;
  const VertexChannels channels(m_mesh);
  JoinedSets vertices;
  for (int t = 0; t < m_collapsed.size(); ++t) {
    if (!m_collapsed.isBitSet(t)) continue;
    const MeshTriangle& corners = m_mesh.getTriangles()[t];
    for (int i = 0; i < 3; ++i) {
      const int a = corners[i], b = corners[nextCorner(i)];
      if (m_places(a) == m_places(b) && channels.agree(a, b)) vertices.join(a, b);
    }
  }
  for (int t = 0; t < m_mesh.getNumTriangles(); ++t) {
    for (int& v : m_mesh.getTriangles()[t].vertices) v = vertices.find(v);
  }
}

// Of the star that was extracted. A vertex can go if it lies beside all seams, or if one runs
// through it: then it has a vertex on either side, and two neighbours have, too. False where seams
// end or meet. Only a pole may have several vertices on one side.
bool MeshReduceBase::findSides(int vertex) {
  m_isBesidePole = false;
  m_sides[0] = m_sides[1] = m_corners;
  std::ranges::fill(m_sides[1], -1);
  if (!m_joined) return true;
  std::ranges::fill(m_sides[0], -1);
  for (int i = 0; i < m_adjacency->numTris(vertex); ++i) {
    const int t = m_adjacency->triIndices(vertex)[i];
    const MeshTriangle &places = surface().getTriangles()[t], &corners = m_mesh.getTriangles()[t];
    const int own = corners[cornerOf(places, vertex)];
    kr::vector<int>& side = m_sides[m_sides[0][0] >= 0 && m_sides[0][0] != own];
    if (side[0] >= 0 && side[0] != own) return false;
    for (int k = 0; k < 3; ++k) {
      int& there = side[m_cornerPlaces[places[k]]];
      if (there >= 0 && there != corners[k]) {
        if (!m_isHeld.isBitSet(places[k])) return false;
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
double MeshReduceBase::bendOfSeam() const {
  if (!isOnSeam()) return 0;
  const auto at = [&](int corner) { return m_mesh.getVertices()[m_corners[corner]].asPoint(); };
  int first = 1, second = m_corners.size() - 1;
  while (!isSeamEnd(first)) ++first;
  while (!isSeamEnd(second)) --second;
  const Vector chord = at(second) - at(first);
  return cross(at(0) - at(first), chord).length() / chord.length();
}

// How far the surface moves when a vertex goes this way into a neighbour: the neighbour's distance
// from the planes of the vertex's triangles. So it is nothing along a straight edge, however sharp,
// but not at a corner. With a tolerance the largest counts, else the root of the mean square over
// the area.
double MeshReduceBase::lossOf(const Vector& way, const kr::vector<SizedNormal>& normals) const {
  double squares = 0, area = 0, largest = 0;
  for (const auto& [normal, size] : normals) {
    const double distance = size > 0 ? std::abs(way * normal) / size : 0;
    squares += distance * distance * size;
    area += size;
    largest = std::max(largest, distance);
  }
  return m_tolerance < HUGE_VAL ? largest : area > 0 ? std::sqrt(squares / area) : 0;
}

// Of the neighbour that suits best. DBL_MAX for a vertex that does not lie within the surface.
void MeshReduceBase::computeLosses() {
  krOS::StopWatch watch;
  watch.start();
  m_adjacency = m_cache.getAdjTris(surface());
  const kr::Reference<MeshAdjTris> triangles = m_adjacency;
  m_cornerPlaces.resize(m_mesh.getNumVertices());
  m_losses.resize(m_mesh.getNumVertices());
  VisitMarks marks(m_mesh.getNumVertices());
  kr::vector<int> neighbours;
  kr::vector<SizedNormal> normals;
  for (int v = 0; v < m_losses.size(); ++v) {
    m_losses[v] = DBL_MAX;
    const int k = triangles->numTris(v);
    if (k < 3) continue;
    marks.clear();
    marks.mark(v);
    neighbours.clear();
    normals.clear();
    for (int i = 0; i < k; ++i) {
      const MeshTriangle& corners = surface().getTriangles()[triangles->triIndices(v)[i]];
      for (const int corner : corners.vertices) {
        if (marks.mark(corner)) neighbours.append(corner);
      }
      const Point a = m_mesh.getVertices()[corners[0]].asPoint();
      normals.append(SizedNormal(cross(m_mesh.getVertices()[corners[1]].asPoint() - a,
                                       m_mesh.getVertices()[corners[2]].asPoint() - a)));
    }
    if (neighbours.size() != k) continue;
    const Point centre = m_mesh.getVertices()[v].asPoint();
    const auto isShared = [&](int place) { return m_isShared.isBitSet(place); };
    const bool isBesideSeam = isShared(v) || std::ranges::any_of(neighbours, isShared);
    if (isBesideSeam) {
      TopoMesh star;
      extractStar(v, star);
      if (!findSides(v)) continue;
    }
    for (const int neighbour : neighbours) {
      if (isBesideSeam && isOnSeam() && !isSeamEnd(m_cornerPlaces[neighbour])) continue;
      const double loss = lossOf(m_mesh.getVertices()[neighbour].asPoint() - centre, normals);
      if (loss < m_losses[v]) m_losses[v] = loss;
    }
    if (isBesideSeam) m_losses[v] = std::max(m_losses[v], bendOfSeam());
  }
  debugChannel().print("MeshReduce: losses computed in %f s\n", watch.stop());
}

// For a walk by loss, which jumps about in the mesh: first where a vertex's triangles are listed,
// then these themselves.
void MeshReduceBase::fetchAhead(int place, const MeshAdjTris& triangles,
                                const BitVector& isBlocked) const {
  constexpr int kAhead = 16;  // vertices: enough for memory to answer, and few for the cache
  if (place + 2 * kAhead >= m_order.size()) return;
  __builtin_prefetch(triangles.triIndices(m_order[place + 2 * kAhead].vertex));
  const int next = m_order[place + kAhead].vertex;
  for (int i = 0; i < triangles.numTris(next) && !isBlocked.isBitSet(next); ++i) {
    __builtin_prefetch(surface().getTriangles() + triangles.triIndices(next)[i]);
  }
}

// Vertices inside the surface, none next to another, those first that are missed least. Unless it
// is for all, they are the first of all, as many as are to go or a fifth: else sharp corners would
// go before flat places whose neighbours go now. Equal ones are treated alike: else one end of a
// tube would be thinned out before the other. They come in the order of the mesh, but for the last
// ones, which are spare.
Array<int> MeshReduceBase::findCandidates(bool isForAll) {
  const kr::Reference<MeshAdjTris> triangles = m_cache.getAdjTris(surface());
  int numVertices = m_size;
  m_order.clear();
  for (int v = 0; v < m_losses.size(); ++v) m_order.append({m_losses[v], v});
  krUtil::smpSort(m_order.begin(), m_order.end(), std::less<>());
  Array<int> candidates;
  constexpr int kSpare = 8;  // as some can't go, and the last round would miss the number
  BitVector isBlocked(m_losses.size());
  for (int i = 0; i < m_order.size(); ++i) {
    fetchAhead(i, *triangles, isBlocked);
    const auto [loss, v] = m_order[i];
    const bool isEnough = i > m_order.size() / 5 && !keepReducing(m_size - i);
    if (!isForAll && isEnough && loss > m_order[i - 1].loss) break;
    if (isBlocked.isBitSet(v) || loss == DBL_MAX || !isCandidate(v)) continue;
    candidates.append(v);
    for (int j = 0; j < triangles->numTris(v); ++j) {
      const MeshTriangle& corners = surface().getTriangles()[triangles->triIndices(v)[j]];
      for (const int corner : corners.vertices) isBlocked.setBit(corner);
    }
    numVertices -= m_isShared.isBitSet(v) ? 2 : 1;
    if (!keepReducing(numVertices + kSpare)) break;
  }
  std::sort(candidates.begin(), candidates.begin() + std::max(0, candidates.size() - kSpare));
  return candidates;
}

// Returns the number of those removed.
int MeshReduceBase::removeVertices(const Array<int>& candidates, krUtil::Progress& progress) {
  const int numBefore = m_numRemoved;
  m_adjacency = m_cache.getAdjTris(surface());
  m_newTriangles.clear();
  m_newEdges.clear();
  m_firstNewEdges = Array<int>(m_mesh.getNumVertices());
  m_unusedTriangles = m_collapsed;
  m_unusedTriangles.resize(m_mesh.getNumTriangles());
  BitVector removed(m_mesh.getNumVertices());  // but for those that are still in use
  for (int t = 0; t < m_collapsed.size(); ++t) {
    if (m_collapsed.isBitSet(t)) setCorners(t, removed);
  }
  for (int i = 0; i < candidates.size(); ++i) {
    if (i % 100 == 0 && progress.cancelled()) break;
    const int v = candidates[i];
    TopoMesh star;
    extractStar(v, star);
    if (!findSides(v) || !removeVertex(v, star)) continue;
    replaceTriangles(v, star);
    m_numRemoved += 1 + isOnSeam() + m_isBesidePole;
    removed.setBit(v);
    for (int i = 0; m_joined && i < m_adjacency->numTris(v); ++i) {
      setCorners(m_adjacency->triIndices(v)[i], removed);
    }
    m_removed.append(m_mesh.getVertices()[v].asPoint());
    if (!vertexRemoved()) break;
  }
  if (m_numRemoved > numBefore) {
    beforeMerge();
    writeTriangles();
    uniteAcrossCollapsed();
    MeshDeleteSelected deleteRest(m_mesh);
    deleteRest(m_unusedTriangles, removed);
    if (m_joined) m_places.renumber(*deleteRest.getVertexMap());
    joinSeams();
    m_numRemoved = m_initialSize - m_size;
    afterMerge(*deleteRest.getVertexMap());
  }
  return m_numRemoved - numBefore;
}

void MeshReduceBase::setCorners(int triangle, BitVector& vertices) const {
  for (const int v : m_mesh.getTriangles()[triangle].vertices) vertices.setBit(v);
}

// The vertex becomes the first of the star.
void MeshReduceBase::extractStar(int vertex, TopoMesh& star) {
  m_corners.clear();
  const auto at = [&](int v) {
    int& place = m_cornerPlaces[v];
    if (place >= m_corners.size() || m_corners[place] != v) {
      place = m_corners.size();
      m_corners.append(v);
      star.allocVertex(m_mesh.getVertices()[v].asPoint());
    }
    return TopoMeshVertex(&star, place);
  };
  const int numTriangles = m_adjacency->numTris(vertex);
  star.reserve(numTriangles + 1, numTriangles);
  const TopoMeshVertex centre = at(vertex);
  for (int i = 0; i < numTriangles; ++i) {
    const auto [a, b, c] = surface().getTriangles()[m_adjacency->triIndices(vertex)[i]].vertices;
    const TopoMeshVertex corners[] = {at(a), at(b), at(c)};
    star.allocTriangle(corners[0], corners[1], corners[2]);
  }
  for (TopoMeshEdgeVertexIterator it(centre); it.valid();) {
    const TopoMeshEdge spoke = it.next();
    star.setTwins(spoke, TopoMesh::findEdge(spoke.secondVertex(), centre));
  }
}

// The mesh's vertices at the corners of one of the star's faces.
MeshTriangle MeshReduceBase::verticesOf(TopoMeshFace face) const {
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
int MeshReduceBase::vertexNear(const Point& middle, int corner, bool isBeyond) const {
  int nearest = -1;
  double least = HUGE_VAL;
  const int vertex = m_corners[0];
  for (int i = 0; i < m_adjacency->numTris(vertex); ++i) {
    const int t = m_adjacency->triIndices(vertex)[i];
    const MeshTriangle &places = surface().getTriangles()[t], &corners = m_mesh.getTriangles()[t];
    const int k = cornerOf(places, m_corners[corner]);
    if (k < 0 || corners[cornerOf(places, vertex)] != m_sides[isBeyond][0]) continue;
    const auto at = [&](int i) { return m_mesh.getVertices()[places[i]].asPoint(); };
    const double distance = distance2(at(0) + (at(1) - at(0) + (at(2) - at(0))) / 3, middle);
    if (nearest >= 0 && !(distance < least)) continue;
    least = distance;
    nearest = corners[k];
  }
  return nearest;
}

// The star's faces take the places of the triangles that were there.
void MeshReduceBase::replaceTriangles(int vertex, const TopoMesh& star) {
  const auto indexOf = [&](TopoMeshVertex v) { return m_corners[int(v.hash())]; };
  const int *place = m_adjacency->triIndices(vertex), *end = place + m_adjacency->numTris(vertex);
  for (TopoMeshFace face = star.firstFace(); face; face = face.next()) {
    m_newTriangles.append({*place++, verticesOf(face)});
  }
  while (place != end) m_unusedTriangles.setBit(*place++);
  for (const TopoMeshEdge e : m_freed) {
    const auto [from, to] = std::minmax({indexOf(e.firstVertex()), indexOf(e.secondVertex())});
    m_newEdges.append({to, m_firstNewEdges[from]});
    m_firstNewEdges[from] = m_newEdges.size();
  }
}

void MeshReduceBase::writeTriangles() {
  for (const auto& [place, corners] : m_newTriangles) {
    m_mesh.getTriangles()[place] = corners;
    m_mesh.getSelectedTriangles().clearBit(place);
    if (MeshNormal* normals = m_mesh.getTriangleNormals()) {
      const krLinear::Normal n = meshTriNormal(m_mesh.getVerticesRaw(), corners.vertices);
      normals[place].set(n.x, n.y, n.z);
    }
  }
}

// By an edge that the mesh had or that a vertex has left behind in this iteration. Those that have
// gone ended at such vertices.
bool MeshReduceBase::areJoined(int a, int b) const {
  for (int i = m_firstNewEdges[std::min(a, b)]; i > 0; i = m_newEdges[i - 1].next) {
    if (m_newEdges[i - 1].end == std::max(a, b)) return true;
  }
  const int from = quietEnd(*m_adjacency, a, b), to = from == a ? b : a;
  const int *begin = m_adjacency->triIndices(from), *end = begin + m_adjacency->numTris(from);
  return std::any_of(begin, end,
                     [&](int t) { return cornerOf(surface().getTriangles()[t], to) >= 0; });
}

// Not where an edge outside the star joins the two vertices already.
bool MeshReduceBase::swapEdge(TopoMesh& star, TopoMeshEdge edge) const {
  const TopoMeshVertex a = edge.prev().firstVertex(), b = edge.twin().prev().firstVertex();
  return !areJoined(m_corners[int(a.hash())], m_corners[int(b.hash())]) && star.swapEdge(edge);
}

void swapBack(TopoMesh& star, kr::vector<TopoMeshEdge>& edges) {
  for (int i = edges.size() - 1; i >= 0; --i) star.swapEdge(edges[i]);
  edges.clear();
}

void MeshReduceBase::collectSpokes(TopoMeshVertex vertex) {
  m_spokes.clear();
  for (TopoMeshEdgeVertexIterator it(vertex, false); it.valid();) m_spokes.append(it.next());
}

void MeshReduceBase::computeNormals(const Point& vertex) {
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

// Whether a new triangle faces roughly as the star did. On a rough surface triangles that are
// turned far aside now would be turned over later. At a sharp edge the star has no common side.
bool MeshReduceBase::isUpright(const SizedNormal& normal) const {
  constexpr double kLeastCosine = 0.4;  // at 0.2 scans keep four times as many that face down
  return !m_isSmooth || normal.vector * m_side > kLeastCosine * normal.size;
}

// Whether both triangles beside an edge are once it is swapped.
bool MeshReduceBase::isUprightSwapped(TopoMeshEdge edge) const {
  const Point a = edge.firstVertex().point(), b = edge.secondVertex().point();
  const Point c = edge.prev().firstVertex().point();
  const Vector across = edge.twin().prev().firstVertex().point() - c;
  return isUpright(SizedNormal(cross(across, b - c))) &&
         isUpright(SizedNormal(cross(a - c, across)));
}

// Swaps edges away from the vertex until three are left.
bool MeshReduceBase::isolateVertex(TopoMeshVertex vertex, TopoMesh& star) {
  if (vertex.onBoundary()) return false;
  collectSpokes(vertex);
  computeNormals(vertex.point());
  return giveToNeighbour(star) || (!isOnSeam() && cutAround(vertex, star));
}

// Without the vertex the others will run to one of its neighbours: the one that suits best of those
// where no triangle turns over.
bool MeshReduceBase::giveToNeighbour(TopoMesh& star) {
  const int n = m_spokes.size();
  m_targets.clear();
  for (int i = 0; i < n; ++i) {
    if (isOnSeam() && !isSeamEnd(m_spokes[i].secondVertex())) continue;
    const double loss = lossOf(m_spokes[i].vector(), m_normals);
    if (loss <= m_tolerance && staysUpright(i)) m_targets.append({false, loss, i});
  }
  std::sort(m_targets.begin(), m_targets.end());
  for (const auto& [covers, loss, target] : m_targets) {
    for (int i = 1; i < n - 2 && swapEdge(star, m_spokes[(target + i) % n]); ++i) {
      m_freed.append(m_spokes[(target + i) % n]);
    }
    if (n - m_freed.size() == 3) return true;
    swapBack(star, m_freed);
  }
  return false;
}

// Whether the triangles around a vertex that has gone along this spoke face as they did.
bool MeshReduceBase::staysUpright(int spoke) const {
  const TopoMeshVertex target = m_spokes[spoke].secondVertex();
  for (int i = 0; i < m_spokes.size(); ++i) {
    const TopoMeshVertex a = m_spokes[i].secondVertex(), b = m_spokes[i].prev().firstVertex();
    if (a == target || b == target) continue;
    const SizedNormal normal(cross(a.point() - target.point(), b.point() - target.point()));
    if (!(normal.vector * m_normals[i].vector > 0) || !isUpright(normal)) return false;
  }
  return true;
}

// For where no neighbour can take all edges, as on a regular grid. Each swap cuts off the triangle
// of three neighbours that lies closest to the vertex, if possible beside it: then the others still
// lie around the vertex, and on flat places there is always a next one.
bool MeshReduceBase::cutAround(TopoMeshVertex vertex, TopoMesh& star) {
  collectSpokes(vertex);
  const auto cutBest = [&] {
    m_targets.clear();
    for (int i = 0; i < m_spokes.size(); ++i) {
      const Target target = cutOff(vertex.point(), i);
      if (target.loss <= m_tolerance) m_targets.append(target);
    }
    std::sort(m_targets.begin(), m_targets.end());
    for (const auto& [covers, distance, i] : m_targets) {
      if (!swapEdge(star, m_spokes[i])) continue;
      m_freed.append(m_spokes[i]);
      m_spokes.erase(m_spokes.begin() + i);
      return true;
    }
    return false;
  };
  while (m_spokes.size() > 3 && cutBest()) {
  }
  if (m_spokes.size() == 3 && cutOff(vertex.point(), 0).loss <= m_tolerance) return true;
  swapBack(star, m_freed);
  return false;
}

// The triangle between a spoke's end and its neighbours, with its distance from the vertex. That is
// no number when the triangle would face against those it replaces.
MeshReduceBase::Target MeshReduceBase::cutOff(const Point& vertex, int spoke) const {
  const int n = m_spokes.size();
  const Vector a = m_spokes[(spoke + 1) % n].secondVertex().point() - vertex;
  const Vector b = m_spokes[spoke].secondVertex().point() - vertex;
  const Vector c = m_spokes[(spoke + n - 1) % n].secondVertex().point() - vertex;
  const SizedNormal normal(cross(b - a, c - b));
  const bool isGood = normal.vector * (cross(a, b) + cross(b, c)) > 0 && isUpright(normal);
  return {normal.vector * cross(a, c) < 0, isGood ? std::abs(normal.vector * a) / normal.size : NAN,
          spoke};
}

bool MeshReduceBase::removeVertex(int index, TopoMesh& star) {
  const TopoMeshVertex vertex = star.firstVertex();
  const Point place = vertex.point();
  m_freed.clear();
  if (!isolateVertex(vertex, star) || !star.deleteVertex(vertex)) return false;
  constexpr int kMostPasses = 10;  // three nearly always do; one leaves a quarter more error
  bool isSwapped = true;
  for (int pass = 0; pass < kMostPasses && isSwapped; ++pass) {
    isSwapped = false;
    for (const TopoMeshEdge e : m_freed) {
      if (isSeamEnd(e.firstVertex()) && isSeamEnd(e.secondVertex())) continue;
      isSwapped |=
          MeshEdgeSwapper::isBetterSwapped(e, place) && isUprightSwapped(e) && swapEdge(star, e);
    }
  }
  return acceptRemoval(index, star);
}

class MeshReduceFraction : public MeshReduceBase {
 public:
  MeshReduceFraction(CompactMesh& mesh, double fraction)
      : MeshReduceBase(mesh),
        m_target(int(m_initialSize * fraction)),
        m_leastFree(int((m_initialSize - m_numHeld) * fraction)) {}

 private:
  // Else all around the places that stay would have to go for them.
  bool keepReducing(int numVertices) const override {
    return numVertices > std::max(m_target, m_numHeld + m_leastFree);
  }
  void beginIteration(int, int, krUtil::Progress& progress) override { m_progress = &progress; }
  void endIteration() override { m_progress = nullptr; }
  bool vertexRemoved() override {
    if (!keepReducing(m_initialSize - m_numRemoved)) return false;
    if (m_numRemoved % 100) return true;
    const double done = m_numRemoved / double(m_initialSize - m_target);
    if (done <= 1) m_progress->set(done);
    return true;
  }

  const int m_target, m_leastFree;
  krUtil::Progress* m_progress = nullptr;
};

// Finds the triangle closest to each of some points: pairs of triangle and point.
class TriangleToVertices : public krUtil::ThreadedAlg {
 public:
  TriangleToVertices(const CompactMesh& mesh, const Octree& octree, const OctreeTris& tris,
                     const Array<Point>& points, const Array<int>& toPlace, int* pairs)
      : m_mesh(mesh),
        m_octree(octree),
        m_tris(tris),
        m_points(points),
        m_toPlace(toPlace),
        m_pairs(pairs) {}

  double getLargestDistance() const {
    return m_largest.size() ? *std::max_element(m_largest.begin(), m_largest.end()) : 0;
  }

  void initialize(int numThreads) override { m_largest.resize(numThreads); }
  void execute(int thread, int numThreads) override {
    MeshClosestPoint closest(m_mesh, m_octree, m_tris);
    const int begin = getBeginIndex(thread, numThreads, m_toPlace.size());
    const int end = getEndIndex(thread, numThreads, m_toPlace.size());
    double largest = 0;
    for (int i = begin; i < end; ++i) {
      if ((i - begin) % 1000 == 0) {
        if (cancelled(thread)) break;
        updateProgress(thread, double(i - begin) / (end - begin));
      }
      MeshCoord coord;
      const double distance = closest.compute(m_points[m_toPlace[i]], &coord);
      m_pairs[2L * i] = coord.triangle;
      m_pairs[2L * i + 1] = m_toPlace[i];
      if (coord.triangle >= 0) largest = std::max(largest, distance);
    }
    m_largest[thread] = largest;
  }

 private:
  const CompactMesh& m_mesh;
  const Octree& m_octree;
  const OctreeTris& m_tris;
  const Array<Point>& m_points;
  const Array<int>& m_toPlace;
  int* m_pairs;
  Array<double> m_largest;
};

// Every place that has been removed is attached to the triangle closest to it, so that the triangle
// can go only if others come as close.
class MeshReduceTolerance : public MeshReduceBase {
 public:
  MeshReduceTolerance(CompactMesh& mesh, double tolerance)
      : MeshReduceBase(mesh, tolerance),
        m_old(mesh.getNumVertices(), mesh.getVertices(), nullptr, nullptr, nullptr) {
    m_old.copyTriangles(mesh.getNumTriangles(), mesh.getTriangles());
  }

  double getDeviation() const { return m_deviation; }

 private:
  bool keepReducing(int) const override { return true; }
  bool isCandidate(int vertex) const override { return m_tolerance > m_losses[vertex]; }
  void beginIteration(int iteration, int numCandidates, krUtil::Progress& progress) override;
  void endIteration() override;
  bool acceptRemoval(int vertex, const TopoMesh& star) override;
  void beforeMerge() override;
  void afterMerge(const Remap& vertexMap) override;

  // What a place shows of pictures: (u, v) and (s, t).
  using Texel = std::array<float, 4>;
  using Texels = std::array<Texel, 2>;  // on both sides of a seam
  Texel texelAt(int vertex) const;
  Texels texelsOfVertex() const;
  bool shows(const Texel& texel, TopoMeshFace face, const MeshCoordBase& place) const;

  bool vertexRemoved() override {
    if (m_hasPicture) m_texels.append(texelsOfVertex());
    return true;
  }
  bool isNear(const Point& p, const TopoMesh& star, const Texel* texel = nullptr) const;
  bool isNear(const Point& p, const Point& a, const Point& b, const Point& c) const;
  bool keepsOpenings(const TopoMesh& star);
  bool isCovered(const Point& a, const Point& b);
  int findTriangle(const MeshAdjTris& adjacency, const MeshTriangle& corners) const;

  const bool m_hasPicture = m_mesh.getUVs() || m_mesh.getSTs();
  kr::vector<Texels> m_texels;  // of the removed places

  CompactMesh m_old;  // the surface as it was at the start
  std::optional<MeshClosestPoint> m_closestOld;
  double m_deviation = 0;
  ArrayOfSets m_attached;  // to each triangle, as indices of removed places
  Array<MeshTriangle> m_oldTriangles;
  int m_numCandidates = 0, m_expectedIterations = 1;
  double m_usedShare = 0;
  krUtil::Progress m_iterationProgress;
};

// Expects the number of candidates to go on falling as from the first iteration to the second,
// until a hundredth is left.
void MeshReduceTolerance::beginIteration(int iteration, int numCandidates,
                                         krUtil::Progress& progress) {
  if (iteration == 1) {
    const double decay = std::log(double(numCandidates) / m_numCandidates);
    const double estimate = decay < 0 ? std::ceil(std::log(0.01) / decay) : 1;
    m_expectedIterations = int(std::clamp(estimate, 1.0, 1000.0));
  }
  double share = 0.1;
  if (iteration > 0) {
    share = iteration == 1 || iteration < m_expectedIterations ? 0.9 / m_expectedIterations
                                                               : m_usedShare / 2;
  }
  progress.subPhase(share, m_iterationProgress);
  m_usedShare += share;
  m_numCandidates = numCandidates;
}

void MeshReduceTolerance::endIteration() {
  m_iterationProgress.set(1);
  krString::CString caption;
  caption.format("Reducing (%d verts)", m_mesh.getNumVertices());
  m_iterationProgress.setCaption(caption.asChar());
}

bool MeshReduceTolerance::isNear(const Point& p, const Point& a, const Point& b,
                                 const Point& c) const {
  MeshCoordBase coord;
  return coord.project(a, b, c, p) &&
         distance2(coord.evaluate(a, b, c), p) <= m_tolerance * m_tolerance;
}

// With a texel only where the star's faces show it.
bool MeshReduceTolerance::isNear(const Point& p, const TopoMesh& star, const Texel* texel) const {
  for (TopoMeshFace face = star.firstFace(); face; face = face.next()) {
    const TopoMeshEdge e = face.edge();
    const Point a = e.firstVertex().point(), b = e.secondVertex().point();
    const Point c = e.prev().firstVertex().point();
    MeshCoordBase coord;
    if (coord.project(a, b, c, p) &&
        distance2(coord.evaluate(a, b, c), p) <= m_tolerance * m_tolerance &&
        (!texel || shows(*texel, face, coord))) {
      return true;
    }
  }
  return false;
}

MeshReduceTolerance::Texel MeshReduceTolerance::texelAt(int vertex) const {
  const MeshUV *uvs = m_mesh.getUVs(), *sts = m_mesh.getSTs();
  Texel texel{};
  if (uvs) texel[0] = uvs[vertex].u, texel[1] = uvs[vertex].v;
  if (sts) texel[2] = sts[vertex].u, texel[3] = sts[vertex].v;
  return texel;
}

MeshReduceTolerance::Texels MeshReduceTolerance::texelsOfVertex() const {
  const int beyond = m_sides[1][0];
  return {texelAt(m_sides[0][0]), texelAt(beyond < 0 ? m_sides[0][0] : beyond)};
}

// Whether a place of a face shows the texel or lies so near to one that does that the picture
// hardly slides. Each coordinate counts for itself, by the way over which it changes as much.
bool MeshReduceTolerance::shows(const Texel& texel, TopoMeshFace face,
                                const MeshCoordBase& place) const {
  constexpr double kMostSlide = 3;     // tolerances
  constexpr double kInvisible = 1e-4;  // half a pixel of a picture with 4096
  const MeshTriangle corners = verticesOf(face);
  const Texel a = texelAt(corners[0]), b = texelAt(corners[1]), c = texelAt(corners[2]);
  for (int i = 0; i < 4; ++i) {
    const double shown = place.w[0] * a[i] + place.w[1] * b[i] + place.w[2] * c[i];
    const double difference = std::abs(texel[i] - shown);
    if (difference <= kInvisible) continue;
    const Vector u = face.edge().vector(), v = -face.edge().prev().vector(), n = cross(u, v);
    const Vector steepness = cross(v, n) * (b[i] - a[i]) + cross(n, u) * (c[i] - a[i]);
    if (difference * n.length2() > kMostSlide * m_tolerance * steepness.length()) return false;
  }
  return true;
}

bool MeshReduceTolerance::acceptRemoval(int vertex, const TopoMesh& star) {
  const Point place = m_mesh.getVertices()[vertex].asPoint();
  if (!m_hasPicture && !isNear(place, star)) return false;
  if (m_hasPicture) {
    for (const Texel& texel : texelsOfVertex()) {
      if (!isNear(place, star, &texel)) return false;
    }
  }
  // Halfway to the neighbours, too. Else coarse surfaces move farther there than at their vertices,
  // and narrow bridges between openings go.
  for (int i = 1; i < m_corners.size(); ++i) {
    if (!isNear(combine(place, m_mesh.getVertices()[m_corners[i]].asPoint()), star)) return false;
  }
  if (!m_isSmooth && !keepsOpenings(star)) return false;
  if (m_attached.size() == 0) return true;
  const auto isStillNear = [&](int removed) {
    const Point& p = m_removed[removed];
    if (!m_hasPicture) return isNear(p, star);
    const auto& [texel, beyond] = m_texels[removed];
    return isNear(p, star, &texel) || (beyond != texel && isNear(p, star, &beyond));
  };
  const kr::Reference<MeshAdjTris> adjacency = m_cache.getAdjTris(surface());
  for (int i = 0; i < adjacency->numTris(vertex); ++i) {
    const int t = adjacency->triIndices(vertex)[i];
    const int* attached = m_attached.getSet(t);
    if (!std::all_of(attached, attached + m_attached.getSetSize(t), isStillNear)) return false;
  }
  return true;
}

// In a thin plate, both sides and the rim of an opening lie within the tolerance of one plane. So
// there a vertex could move across the opening and cover it. That makes the surface larger, which
// thinning out a flat place doesn't: only then it is looked at whether the new triangles lie where
// the surface was.
bool MeshReduceTolerance::keepsOpenings(const TopoMesh& star) {
  double grown = 0, before = 0;
  for (const SizedNormal& normal : m_normals) before += normal.size;
  for (TopoMeshFace face = star.firstFace(); face; face = face.next()) {
    grown += cross(face.edge().vector(), face.edge().next().vector()).length();
  }
  if (grown <= before * (1 + 1e-6)) return true;
  for (const TopoMeshEdge e : m_freed) {
    if (!isCovered(e.firstVertex().point(), e.secondVertex().point())) return false;
  }
  for (TopoMeshFace face = star.firstFace(); face; face = face.next()) {
    const Point middle = face.centroid();
    for (const TopoMeshEdge e : {face.edge(), face.edge().next(), face.edge().prev()}) {
      if (!isCovered(e.firstVertex().point(), middle)) return false;
    }
  }
  return true;
}

// Whether a line lies within the tolerance of the old surface. What is near a triangle at both ends
// is near it all along; else both halves are looked at.
bool MeshReduceTolerance::isCovered(const Point& a, const Point& b) {
  if (distance2(a, b) < 0.01 * m_tolerance * m_tolerance) return true;
  if (!m_closestOld) {
    m_closestOld.emplace(m_old, *m_cache.getOctree(m_old, 0), *m_cache.getOctreeTris(m_old));
  }
  const Point middle = combine(a, b);
  MeshCoord foot;
  if (m_closestOld->compute(middle, &foot) > m_tolerance) return false;
  const auto& corners = m_old.getTriangles()[foot.triangle].vertices;
  const auto isNearFoot = [&](const Point& end) {
    const auto at = [&](int i) { return m_old.getVertices()[corners[i]].asPoint(); };
    return isNear(end, at(0), at(1), at(2));
  };
  return (isNearFoot(a) || isCovered(a, middle)) && (isNearFoot(b) || isCovered(middle, b));
}

void MeshReduceTolerance::beforeMerge() {
  if (m_attached.size()) m_oldTriangles.assign(m_mesh.getTriangles(), m_mesh.getNumTriangles());
}

int MeshReduceTolerance::findTriangle(const MeshAdjTris& adjacency,
                                      const MeshTriangle& corners) const {
  for (int i = 0; i < adjacency.numTris(corners[0]); ++i) {
    const int t = adjacency.triIndices(corners[0])[i];
    if (std::equal(corners.vertices, corners.vertices + 3, m_mesh.getTriangles()[t].vertices))
      return t;
  }
  return -1;
}

void MeshReduceTolerance::afterMerge(const Remap& vertexMap) {
  Array<int> pairs;
  BitVector isPlaced(m_removed.size());
  const kr::Reference<MeshAdjTris> adjacency = m_cache.getAdjTris(m_mesh);
  for (int t = 0; t < m_oldTriangles.size(); ++t) {
    if (m_attached.getSetSize(t) == 0) continue;
    MeshTriangle corners;
    for (int i = 0; i < 3; ++i) corners[i] = vertexMap(m_oldTriangles[t][i]);
    if (std::find(corners.vertices, corners.vertices + 3, -1) != corners.vertices + 3) continue;
    const int now = findTriangle(*adjacency, corners);
    for (int k = 0; now >= 0 && k < m_attached.getSetSize(t); ++k) {
      const int place = m_attached.getSet(t)[k];
      pairs.append(now);
      pairs.append(place);
      isPlaced.setBit(place);
    }
  }

  Array<int> toPlace;
  for (int i = 0; i < m_removed.size(); ++i) {
    if (!isPlaced.isBitSet(i)) toPlace.append(i);
  }
  const int numKept = pairs.size();
  pairs.resize(numKept + 2 * toPlace.size());
  const kr::Reference<Octree> octree = m_cache.getOctree(m_mesh, 64);
  TriangleToVertices placing(m_mesh, *octree, *m_cache.getOctreeTris(m_mesh), m_removed, toPlace,
                             pairs.data() + numKept);
  placing.setProgress(&m_iterationProgress);
  krUtil::ThreadPool::get()->execute(placing);
  m_deviation = std::max(m_deviation, placing.getLargestDistance());
  if (m_iterationProgress.cancelled()) return;
  m_attached.assignFromPairs(m_mesh.getNumTriangles(), pairs.size() / 2, pairs.data());
  m_oldTriangles.clear();
}

}  // namespace

void meshReduceToFraction(CompactMesh& mesh, double fraction, krUtil::Progress& progress,
                          kr::vector<Point>& removed) {
  MeshReduceFraction reduction(mesh, std::clamp(fraction, 0.0, 1.0));
  reduction.reduce(progress);
  reduction.getRemoved(removed);
}

double meshReduceWithTolerance(CompactMesh& mesh, double tolerance, krUtil::Progress& progress,
                               kr::vector<Point>& removed) {
  krOS::StopWatch watch;
  watch.start();
  MeshReduceTolerance reduction(mesh, tolerance);
  reduction.reduce(progress);
  reduction.getRemoved(removed);
  debugChannel().print("meshReduce: iterations(%d): %f s\n", reduction.getNumIterations(),
                       watch.stop());
  return reduction.getDeviation();
}

}  // namespace krGeom
