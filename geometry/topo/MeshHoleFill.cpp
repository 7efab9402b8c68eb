// A hole is filled corner to corner with the triangles that fold least, which takes the time; these
// are refined as Liepa does it, until they are as large as those around; and the new vertices move
// to where the surface bends evenly, by one sparse system.

#include "geometry/topo/MeshHoleFill.h"

#include <algorithm>
#include <numbers>
#include <numeric>
#include <set>
#include <tuple>
#include <vector>

#include "geometry/mesh/connectivity/MeshAdjacency.h"
#include "geometry/mesh/connectivity/MeshBoundary.h"
#include "geometry/mesh/connectivity/MeshCharacteristics.h"
#include "geometry/mesh/connectivity/MeshManifold.h"
#include "geometry/mesh/connectivity/MeshPlaces.h"
#include "geometry/mesh/editing/MeshSplit.h"
#include "geometry/mesh/elements/MeshChannels.h"
#include "geometry/mesh/queries/MeshSelect.h"
#include "geometry/solve/SparseFactor.h"
#include "geometry/topo/FaceTriangles.h"
#include "geometry/topo/HoleCorners.h"
#include "geometry/topo/HolePictures.h"
#include "geometry/topo/HoleRings.h"
#include "geometry/topo/MeshEdgeSwapper.h"
#include "geometry/topo/MeshFromTopo.h"
#include "geometry/topo/MeshModifyRep.h"
#include "krLinear/Range.h"
#include "krLinear/operations.h"
#include "krUtil/Progress.h"

namespace krGeom {
namespace {

constexpr int kMaxLength = 46340;  // of a loop: its square must be an int

using Loop = kr::vector<TopoMeshVertex>;

class HoleFiller {
 public:
  HoleFiller(TopoMesh& mesh, MeshModifyRep& region, const MeshAdjVertices& neighbours,
             HoleQuality quality)
      : m_mesh(mesh), m_region(region), m_neighbours(neighbours), m_quality(quality) {
    m_swapper.addVeto(&MeshEdgeSwapper::minimizeOppositeAngleSum);
  }

  // False when the hole stays open, or the work was cancelled.
  bool fill(Loop loop, krUtil::Progress& progress);

 private:
  bool prepareLoop(Loop& loop);
  bool isClosed(TopoMeshVertex a, TopoMeshVertex b) const;
  bool isThere(TopoMeshVertex a, TopoMeshVertex b) const;
  bool addTriangles(const Loop& loop, const kr::vector<int>& corners);
  void linkTwin(TopoMeshEdge e);

  void refine(const Loop& loop, krUtil::Progress& progress);
  bool subdivideFaces();
  double scaleIfTooLarge(TopoMeshFace face) const;
  double scaleAround(TopoMeshVertex v) const;
  void fair(const Loop& loop);
  void moveNewVertices(const Array<krLinear::Vector>& positions);
  bool crossesItself() const;
  Array<krLinear::Vector> findFairPositions(bool isHeld) const;
  double densityAt(TopoMeshVertex v) const;

  TopoMesh& m_mesh;
  MeshModifyRep& m_region;
  const MeshAdjVertices& m_neighbours;
  HoleQuality m_quality;
  MeshEdgeSwapper m_swapper;

  // Of the current hole:
  kr::unordered_set<TopoMeshFace> m_dropped;  // faces that will go, with a corner of each
  kr::vector<TopoMeshVertex> m_droppedCorners;
  kr::vector<TopoMeshFace> m_faces;                   // of the patch
  kr::set<TopoMeshEdge> m_inner;                      // one half of each edge inside the patch
  kr::vector<TopoMeshVertex> m_newVertices;           // inside the patch
  kr::unordered_map<TopoMeshVertex, double> m_scale;  // how long edges are around it
  bool m_isGraded = false;  // triangles in the middle are larger than at the rim
};

template <class Visit>
void forEachInnerNeighbour(TopoMeshVertex v, const Visit& visit) {
  for (TopoMeshEdgeVertexIterator it(v); it.valid(); it.next()) {
    if (!it.edge().secondVertex().onBoundary()) visit(it.edge().secondVertex());
  }
}

bool HoleFiller::fill(Loop loop, krUtil::Progress& progress) {
  const double triangulationShare = m_quality == kTriangulated ? 1
                                    : m_quality == kRefined    ? 0.95
                                                               : 0.85;
  m_dropped.clear();
  m_droppedCorners.clear();
  m_faces.clear();
  m_inner.clear();
  m_newVertices.clear();
  m_scale.clear();
  if (loop.size() > kMaxLength || !prepareLoop(loop) || loop.size() < 3) return false;
  for (int i = 0; i < loop.size(); ++i) {
    if (isClosed(loop[i], loop[(i + 1) % loop.size()])) return false;
  }

  krUtil::Progress triangulation;
  progress.subPhase(triangulationShare, triangulation);
  const kr::vector<int> corners = triangulateRing(loop, nullptr, &triangulation);
  if (corners.isEmpty() || progress.cancelled() || !addTriangles(loop, corners)) return false;
  triangulation.set(1);
  if (m_quality == kTriangulated) return true;

  krUtil::Progress refinement;
  progress.subPhase(1 - triangulationShare, refinement);
  refine(loop, progress);
  if (progress.cancelled()) return false;
  if (m_quality != kRefined) fair(loop);
  refinement.set(1);
  return !progress.cancelled();
}

// ---- Triangles from corner to corner

// A loop may hold two vertices at one place. Of such, one that hangs on a single face is dropped
// together with this face, unless that would leave another vertex without any. False when it
// would. Nothing is deleted before the hole is sure to be filled.
bool HoleFiller::prepareLoop(Loop& loop) {
  Array<int> order(loop.size());
  std::iota(order.begin(), order.end(), 0);
  for (const TopoMeshVertex v : loop) {
    const krLinear::Point p = v.point();
    if (!v || !std::isfinite(p.x + p.y + p.z)) return false;
  }
  std::sort(order.begin(), order.end(), [&](int a, int b) {
    const krLinear::Point p = loop[a].point(), q = loop[b].point();
    return std::tie(p.x, p.y, p.z, a) < std::tie(q.x, q.y, q.z, b);
  });

  const auto onlyEdge = [&](TopoMeshVertex v) {
    TopoMeshEdge only;
    for (TopoMeshEdgeVertexIterator it(v); it.valid(); it.next()) {
      if (m_dropped.contains(it.edge().face())) continue;
      if (only) return TopoMeshEdge();
      only = it.edge();
    }
    return only;
  };
  bool failed = false;
  const auto drop = [&](TopoMeshVertex v) {
    const TopoMeshEdge e = onlyEdge(v);
    if (!e || failed) return false;
    failed = onlyEdge(e.secondVertex()) || onlyEdge(e.prev().firstVertex());
    if (failed) return false;
    m_dropped.insert(e.face());
    m_droppedCorners.append(v);
    return true;
  };
  for (int i = 1, reference = 0; i < order.size(); ++i) {
    const TopoMeshVertex v = loop[order[i]], other = loop[order[reference]];
    if (!krLinear::equivalent(v.point(), other.point(), krLinear::epsilonTol)) {
      reference = i;
      continue;
    }
    const bool isDropped = drop(v), isOtherDropped = drop(other);
    if (isDropped && isOtherDropped)
      reference = ++i;
    else if (!isDropped)
      reference = i;
  }
  Loop kept;
  for (const TopoMeshVertex v : loop) {
    if (std::find(m_droppedCorners.begin(), m_droppedCorners.end(), v) == m_droppedCorners.end()) {
      kept.append(v);
    }
  }
  loop.swap(kept);
  return !failed;
}

// Whether faces meet along this part of the loop. It runs with them, so they are wound against each
// other, and there is no hole between them.
bool HoleFiller::isClosed(TopoMeshVertex a, TopoMeshVertex b) const {
  bool isFound = false;
  for (TopoMeshEdgeVertexIterator it(a); it.valid(); it.next()) {
    const TopoMeshEdge e = it.edge();
    if (e.secondVertex() != b || m_dropped.contains(e.face())) continue;
    if (!e.twin() || m_dropped.contains(e.twin().face())) return false;
    isFound = true;
  }
  return isFound;
}

// Whether a half-edge runs from a to b in a face that stays.
bool HoleFiller::isThere(TopoMeshVertex a, TopoMeshVertex b) const {
  for (TopoMeshEdgeVertexIterator it(a); it.valid(); it.next()) {
    if (it.edge().secondVertex() == b && !m_dropped.contains(it.edge().face())) return true;
  }
  return false;
}

// The loop runs with the faces around the hole, so the triangles run against it.
bool HoleFiller::addTriangles(const Loop& loop, const kr::vector<int>& corners) {
  std::vector<std::pair<TopoMeshVertex, TopoMeshVertex>> sides;
  for (int i = 0; i < corners.size(); i += 3) {
    const TopoMeshVertex a = loop[corners[i]], b = loop[corners[i + 1]], c = loop[corners[i + 2]];
    for (const auto& side : {std::pair(b, a), std::pair(a, c), std::pair(c, b)}) {
      if (side.first == side.second || isThere(side.first, side.second)) return false;
      sides.push_back(side);
    }
  }
  std::ranges::sort(sides);
  if (std::ranges::adjacent_find(sides) != sides.end()) return false;
  for (const TopoMeshVertex v : m_droppedCorners) {
    m_region.removeVertex(v);
    m_mesh.deleteVertex(v);
  }
  for (int i = 0; i < corners.size(); i += 3) {
    const TopoMeshFace face =
        m_mesh.allocTriangle(loop[corners[i + 1]], loop[corners[i]], loop[corners[i + 2]]);
    m_faces.append(face);
  }
  const TopoMeshEdge first = m_faces[0].edge();
  for (const TopoMeshFace face : m_faces) {
    TopoMeshEdge e = face.edge();
    for (int i = 0; i < 3; ++i, e = e.next()) {
      if (!e.twin()) linkTwin(e);
      if (e.twin() && !(e.twin() < first) && !m_inner.contains(e.twin())) m_inner.insert(e);
    }
  }
  return true;
}

void HoleFiller::linkTwin(TopoMeshEdge e) {
  for (TopoMeshEdgeVertexIterator it(e.secondVertex()); it.valid(); it.next()) {
    if (it.edge().secondVertex() != e.firstVertex() || it.edge().twin()) continue;
    return m_mesh.setTwins(e, it.edge());
  }
}

// ---- Refining, after Liepa: triangles are cut in three until they are as small as their corners'
// scales ask, and their edges swapped for better ones

double HoleFiller::scaleAround(TopoMeshVertex v) const {
  const int index = m_region.getCompactMeshIndex(v), n = m_neighbours.numVertices(index);
  double sum = 0;
  for (int i = 0; i < n; ++i) {
    const TopoMeshVertex other = m_region.getTopoMeshVertex(m_neighbours.vertexIndices(index)[i]);
    if (other) sum += distance(v.point(), other.point());
  }
  return n ? sum / n : 0;
}

void HoleFiller::refine(const Loop& loop, krUtil::Progress& progress) {
  // However fine the rim is: smoothing these takes seconds, and their number grows with the square
  // of the rim's.
  constexpr int kEnough = 100000;
  for (const TopoMeshVertex v : loop) m_scale[v] = scaleAround(v);
  while (!progress.cancelled() && m_newVertices.size() < kEnough && subdivideFaces())
    meshSwapEdgesRepeatedly(m_mesh, m_inner, m_swapper);
  m_isGraded = m_newVertices.size() >= kEnough;
}

double heightOf(const TopoMeshVertex (&corners)[3]) {
  const krLinear::Point a = corners[0].point(), b = corners[1].point(), c = corners[2].point();
  const double side2 = std::max({distance2(a, b), distance2(b, c), distance2(c, a)});
  return side2 > 0 ? cross(b - a, c - a).length() / std::sqrt(side2) : 0;
}

// The scale of a new vertex in the middle, or 0 when the face is small enough. Corners without a
// scale say nothing about how small it should be. In a crack faces are long, but so narrow that a
// vertex has no room between the sides: fairing would push it out of the surface.
double HoleFiller::scaleIfTooLarge(TopoMeshFace face) const {
  const krLinear::Point centre = face.centroid();
  TopoMeshVertex corners[3];
  double scales[3];
  TopoMeshEdge e = face.edge();
  for (int i = 0; i < 3; ++i, e = e.next()) {
    corners[i] = e.firstVertex();
    scales[i] = m_scale.find(corners[i]).value();
  }
  const double scale = (scales[0] + scales[1] + scales[2]) / 3;
  constexpr double kNarrow = 0.01;  // a full triangle's height is about one scale
  if (heightOf(corners) < kNarrow * scale) return 0;
  for (int i = 0; i < 3; ++i) {
    const double size = std::numbers::sqrt2 * distance(centre, corners[i].point());
    if (!(scales[i] > 0 && size > scales[i] && size > scale)) return 0;
  }
  return scale;
}

// Whether there was one too large.
bool HoleFiller::subdivideFaces() {
  kr::vector<TopoMeshFace> kept, added;
  for (const TopoMeshFace face : m_faces) {
    const double scale = scaleIfTooLarge(face);
    if (scale == 0) {
      kept.append(face);
      continue;
    }
    const TopoMeshEdge sides[] = {face.edge(), face.edge().next(), face.edge().prev()};
    const TopoMeshVertex v = m_mesh.subdivideFace(face, face.centroid());
    m_scale[v] = scale;
    m_newVertices.append(v);
    for (TopoMeshEdgeVertexIterator it(v); it.valid(); it.next()) {
      m_inner.insert(it.edge());
      added.append(it.edge().face());
    }
    for (const TopoMeshEdge e : sides) {
      const bool isInner = m_inner.contains(e) || m_inner.contains(e.twin());
      if (isInner && m_swapper.shouldSwap(e)) m_mesh.swapEdge(e);
    }
  }
  m_faces.swap(kept);
  m_faces.append(added);
  return !added.isEmpty();
}

// ---- Fairing

// Beside long triangles, and where a fan of them meets, the sum of the edges from v to vertices
// that stay may be longer than its edges into the patch are together. This is the share of that sum
// which these can balance without growing.
template <class Rows>
double shareInBalance(TopoMeshVertex v, const Rows& moving) {
  krLinear::Vector outside;
  double inside = 0;
  forEachInnerNeighbour(v, [&](TopoMeshVertex w) {
    const krLinear::Vector edge = w.point() - v.point();
    if (moving.contains(w))
      inside += edge.length();
    else
      outside += edge;
  });
  return outside.length() > inside ? inside / outside.length() : 1;
}

// Moves the new vertices to where the surface bends evenly. Long triangles around can throw them
// far out, as the patch's short edges must balance theirs; such a patch is held back. One that
// crosses itself even so stays as it was refined.
void HoleFiller::fair(const Loop& loop) {
  krLinear::Range3d rim(loop[0].point());
  for (const TopoMeshVertex v : loop) rim.include(v.point());
  const double farOut = 0.5 * distance(rim.min, rim.max);  // 0.2 for a ball's cap
  Array<krLinear::Vector> refined(m_newVertices.size());
  for (int i = 0; i < refined.size(); ++i) refined[i] = m_newVertices[i].point().asVector();
  const auto isFarOut = [&](const Array<krLinear::Vector>& positions) {
    for (int i = 0; i < positions.size(); ++i) {
      if ((positions[i] - refined[i]).length() > farOut) return true;
    }
    return false;
  };
  for (const bool isHeld : {false, true}) {
    const Array<krLinear::Vector> positions = findFairPositions(isHeld);
    if (!isHeld && isFarOut(positions)) continue;
    moveNewVertices(positions);
    if (!crossesItself()) return;
  }
  moveNewVertices(refined);
}

void HoleFiller::moveNewVertices(const Array<krLinear::Vector>& positions) {
  for (int i = 0; i < positions.size(); ++i) {
    m_mesh.setPoint(m_newVertices[i], krLinear::Point() + positions[i]);
  }
}

// Only a patch that bends back can, so most need no search.
bool HoleFiller::crossesItself() const {
  const auto normalOf = [](TopoMeshFace face) {
    return cross(face.edge().vector(), face.edge().next().vector());
  };
  krLinear::Vector sum;
  for (const TopoMeshFace face : m_faces) sum += normalOf(face);
  const auto facesOut = [&](TopoMeshFace face) { return normalOf(face) * sum > 0; };
  if (std::all_of(m_faces.begin(), m_faces.end(), facesOut)) return false;
  kr::unordered_set<TopoMeshFace> faces;
  for (const TopoMeshFace face : m_faces) faces.insert(face);
  return !MeshCharacteristics(*meshConvertRep(m_mesh, faces)).checkNonIntersecting();
}

// An umbrella grows with the area that it spans. Unless that is taken out, a patch whose triangles
// are larger in the middle comes out flat there.
double HoleFiller::densityAt(TopoMeshVertex v) const {
  if (!m_isGraded) return 1;
  double sum2 = 0;
  int n = 0;
  for (TopoMeshEdgeVertexIterator it(v); it.valid(); it.next(), ++n)
    sum2 += it.edge().vector().length2();
  return sum2 > 0 ? n / sum2 : 0;
}

// Where the umbrella, the sum of the vectors to a vertex's neighbours, vanishes when it is taken
// twice. Vertices on a boundary have no part in it. None when nothing around ties the patch down.
// Those around a patch that is held back pull it no more than its edges can balance.
Array<krLinear::Vector> HoleFiller::findFairPositions(bool isHeld) const {
  kr::unordered_map<TopoMeshVertex, int> rows;
  for (const TopoMeshVertex v : m_newVertices) rows.insert(v, rows.size());
  SparseMatrix system(m_newVertices.size());
  Array<krLinear::Vector> positions(system.size());
  // Adds the umbrella of v times a factor.
  const auto addUmbrella = [&](int row, TopoMeshVertex v, double factor) {
    const auto add = [&](TopoMeshVertex w, double weight) {
      if (const auto column = rows.find(w); column != rows.end())
        system.addToElement(row, column.value(), weight);
      else
        positions[row] -= w.point().asVector() * weight;
    };
    const double share = isHeld && !rows.contains(v) ? shareInBalance(v, rows) : 1;
    forEachInnerNeighbour(v, [&](TopoMeshVertex w) {
      const double weight = rows.contains(w) ? factor : factor * share;
      add(w, weight);
      add(v, -weight);
    });
  };
  for (int row = 0; row < system.size(); ++row) {
    const TopoMeshVertex v = m_newVertices[row];
    int numNeighbours = 0;
    forEachInnerNeighbour(v, [&](TopoMeshVertex w) {
      addUmbrella(row, w, densityAt(w));
      ++numNeighbours;
    });
    addUmbrella(row, v, -numNeighbours * densityAt(v));
  }
  SparseFactor factor;
  if (!factor.factorize(system)) return {};
  factor.solve(positions);
  return positions;
}

template <class Visit>
void forEachEdge(const MeshBoundaries& boundaries, int loop, const Visit& visit) {
  int last = boundaries.getEnd(loop)[-1];
  for (const int* v = boundaries.getStart(loop); v != boundaries.getEnd(loop); last = *v++) {
    visit(last, *v);
  }
}

// Where the triangles and vertices of a mesh are after its holes were filled.
struct Movement {
  Array<int> oldTriangles;  // of the first ones now, followed by the patches
  Array<int> vertexMap;
};

Array<int> findOldTriangles(const TopoMesh& topoMesh, const MeshModifyRep& region,
                            const BitVector& triangles) {
  Array<int> old;
  for (int t = 0; t < triangles.size(); ++t) {
    if (!triangles.isBitSet(t)) old.append(t);
  }
  for (TopoMeshFace f = topoMesh.firstFace(); f; f = f.next()) {
    const int t = region.getCompactMeshIndex(f);
    if (t >= 0) old.append(t);
  }
  return old;
}

// What was selected stays so.
void moveSelection(const BitVector& triangles, const BitVector& vertices, const Movement& movement,
                   CompactMesh& mesh) {
  BitVector& nowTriangles = mesh.getSelectedTriangles();
  BitVector& nowVertices = mesh.getSelectedVertices();
  nowTriangles = BitVector(triangles.size() > 0 ? mesh.getNumTriangles() : 0);
  nowVertices = BitVector(vertices.size() > 0 ? mesh.getNumVertices() : 0);
  for (int t = 0; t < movement.oldTriangles.size(); ++t) {
    if (triangles.isBitSet(movement.oldTriangles[t])) nowTriangles.setBit(t);
  }
  for (int v = 0; v < movement.vertexMap.size(); ++v) {
    if (vertices.isBitSet(v) && movement.vertexMap[v] >= 0)
      nowVertices.setBit(movement.vertexMap[v]);
  }
}

int countLoops(const MeshBoundaries& boundaries, const kr::list<int>& loops) {
  const std::set<int> given(loops.begin(), loops.end());
  return int(std::ranges::count_if(
      given, [&](int loop) { return loop >= 0 && loop < boundaries.size(); }));
}

// Returns how many of the loops are closed. Where parts touch in corners, these aren't as many as
// the rims that are filled.
int fillLoops(CompactMesh& mesh, const MeshAdjTris& adjacency, const MeshAdjVertices& neighbours,
              const MeshBoundaries& boundaries, const kr::list<int>& loops, HoleQuality quality,
              krUtil::Progress& progress, Movement& movement) {
  BitVector vertices(mesh.getNumVertices()), triangles(mesh.getNumTriangles());
  const kr::vector<kr::vector<int>> rings = findHoleRings(mesh, adjacency, boundaries, loops);
  double totalLength = 0;
  for (const kr::vector<int>& ring : rings) {
    for (const int v : ring) vertices.setBit(v);
    totalLength += ring.size();
  }
  MeshSelect(mesh, adjacency, triangles, vertices).selectRegionFromVertices();
  MeshModifyRep region(mesh, triangles, vertices, adjacency);
  TopoMesh& topoMesh = region.extract();
  HoleFiller filler(topoMesh, region, neighbours, quality);

  int numFilled = 0, number = 0;
  for (const kr::vector<int>& ring : rings) {
    krString::CString caption;
    caption.format("Filling hole %d of %d", ++number, rings.size());
    progress.setCaption(caption.asChar());
    krUtil::Progress holeProgress;
    progress.subPhase(ring.size() / totalLength, holeProgress);
    Loop hole;
    for (const int v : ring) hole.append(region.getTopoMeshVertex(v));
    if (filler.fill(hole, holeProgress)) ++numFilled;
    if (progress.cancelled()) return 0;
  }
  if (numFilled == 0) return 0;
  movement.oldTriangles = findOldTriangles(topoMesh, region, triangles);
  const BitVector selectedTriangles = mesh.getSelectedTriangles();
  const BitVector selectedVertices = mesh.getSelectedVertices();
  region.merge(movement.vertexMap, nullptr);
  moveSelection(selectedTriangles, selectedVertices, movement, mesh);
  return std::max(1, countLoops(boundaries, loops) - (rings.size() - numFilled));
}

// The holes that share an edge with one of the given loops, whose vertices `places` leads to
// theirs.
template <class Places>
kr::list<int> findHoles(const Places& places, const MeshBoundaries& boundaries,
                        const kr::list<int>& loops, const MeshBoundaries& holes) {
  std::vector<std::pair<int, int>> edges;
  for (const int loop : loops) {
    if (loop < 0 || loop >= boundaries.size()) continue;
    forEachEdge(boundaries, loop, [&](int a, int b) { edges.push_back({places(a), places(b)}); });
  }
  std::ranges::sort(edges);
  kr::list<int> listed;
  for (int hole = 0; hole < holes.size(); ++hole) {
    bool isListed = false;
    forEachEdge(holes, hole, [&](int a, int b) {
      isListed |= std::ranges::binary_search(edges, std::pair(a, b));
    });
    if (isListed) listed.append(hole);
  }
  return listed;
}

// A mesh without its seams, and its holes.
struct Surface {
  Surface(const CompactMesh& seamed, const MeshPlaces& places) : mesh(seamed) {
    for (int t = 0; t < mesh.getNumTriangles(); ++t)
      mesh.getTriangles()[t] = places(seamed.getTriangles()[t]);
    meshAdjTris(mesh, adjacency);
    meshAdjVertices(mesh, adjacency, neighbours);
    meshComputeBoundary(mesh, adjacency, neighbours, boundaries);
  }

  CompactMesh mesh;
  MeshAdjTris adjacency;
  MeshAdjVertices neighbours;
  MeshBoundaries boundaries;
};

// Gives each body a vertex of its own where they touch in a corner.
void partCorners(CompactMesh& mesh) {
  MeshAdjTris adjacency;
  meshAdjTris(mesh, adjacency);
  MeshManifoldResult result;
  meshManifold(mesh, adjacency, result);
  if (result.badEdges.isEmpty()) meshMakeManifold(mesh, adjacency, result);
}

// Fills the holes of a copy in which the corners have become one where holes touch. They stay one
// unless bodies touch there. Returns how many of the given loops are closed.
int fillJoined(CompactMesh& mesh, const Remap& joined, const MeshBoundaries& boundaries,
               const kr::list<int>& loops, HoleQuality quality, krUtil::Progress& progress) {
  CompactMesh whole = mesh;
  moveVertices(whole, joined);
  renumberVertices(whole, joined);
  const MeshPlaces places = MeshSeams(whole).join();
  const Surface surface(whole, places);
  const kr::list<int> holes =
      findHoles([&](int v) { return places(joined(v)); }, boundaries, loops, surface.boundaries);
  const int numClosed = meshHoleFill(whole, surface.adjacency, surface.neighbours,
                                     surface.boundaries, holes, quality, progress);
  if (numClosed == 0) return 0;
  partCorners(whole);
  meshSwap(mesh, whole);
  return std::max(1, countLoops(boundaries, loops) - (holes.size() - numClosed));
}

}  // namespace

// Where the mesh has seams, a copy without them is filled, and its old triangles get their own
// corners back.
int meshHoleFill(CompactMesh& mesh, const MeshAdjTris& adjacency, const MeshAdjVertices& neighbours,
                 const MeshBoundaries& boundaries, const kr::list<int>& loops, HoleQuality quality,
                 krUtil::Progress& progress) {
  Movement movement;
  Remap joined;
  const MeshPlaces places = MeshSeams(mesh).join();
  if (!places.areShared()) {
    if (findHoleCorners(mesh, neighbours, boundaries, loops, joined) > 0)
      return fillJoined(mesh, joined, boundaries, loops, quality, progress);
    return fillLoops(mesh, adjacency, neighbours, boundaries, loops, quality, progress, movement);
  }
  Surface surface(mesh, places);
  const kr::list<int> holes = findHoles(places, boundaries, loops, surface.boundaries);
  if (findHoleCorners(surface.mesh, surface.neighbours, surface.boundaries, holes, joined) > 0)
    return fillJoined(mesh, joined, surface.boundaries, holes, quality, progress);
  HolePictures pictures(mesh, surface.mesh, surface.adjacency);
  pictures.findRims(surface.boundaries, holes);
  const int numFilled = fillLoops(surface.mesh, surface.adjacency, surface.neighbours,
                                  surface.boundaries, holes, quality, progress, movement);
  if (numFilled == 0) return 0;
  pictures.fill(movement.vertexMap, movement.oldTriangles.size());
  for (int t = 0; t < movement.oldTriangles.size(); ++t) {
    for (int i = 0; i < 3; ++i) {
      const int corner = mesh.getTriangles()[movement.oldTriangles[t]][i];
      surface.mesh.getTriangles()[t][i] = movement.vertexMap[corner];
    }
  }
  meshSwap(mesh, surface.mesh);
  return numFilled;
}

}  // namespace krGeom
