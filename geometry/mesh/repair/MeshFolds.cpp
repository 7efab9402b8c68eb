#include "geometry/mesh/repair/MeshFolds.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <utility>
#include <vector>

#include "geometry/mesh/connectivity/MeshComponents.h"
#include "geometry/mesh/connectivity/MeshPlaces.h"
#include "geometry/mesh/editing/MeshDelete.h"
#include "geometry/mesh/editing/MeshNormals.h"
#include "geometry/mesh/elements/JoinedSets.h"
#include "geometry/mesh/elements/MeshCache.h"
#include "geometry/topo/MeshConvertRep.h"
#include "krLinear/operations.h"

namespace krGeom {
namespace {

using krLinear::Point;
using krLinear::Vector;

// The surface as it is, or as it would be if the start of an edge went into its end.
class Trial {
 public:
  explicit Trial(double leastCosine, TopoMeshEdge way = {})
      : m_leastCosine(leastCosine), m_way(way), m_back(way ? way.twin() : way) {}

  struct Star {
    double folds = 0, area = 0;  // the length of the folds, and twice the area
    bool isSound = true;         // whether each triangle has an area
  };
  Star measure(TopoMeshVertex vertex) const {
    Star star;
    for (TopoMeshEdgeVertexIterator it(vertex); it.valid(); it.next()) {
      const TopoMeshEdge spoke = it.edge(), rim = spoke.next();
      if (isGone(spoke)) continue;
      const double area = normalOf(spoke).length();
      star.area += area;
      star.isSound = star.isSound && area > 0;
      star.folds += foldBetween(rim, rim.twin());
      if (!isGone(spoke.twin())) star.folds += foldBetween(spoke, spoke.twin());
    }
    for (const TopoMeshEdge side : {m_way, m_back})
      if (side) star.folds += foldBetween(side.next().twin(), side.prev().twin());
    return star;
  }
  // The length of the edge that both triangles have, or 0 if they don't fold there.
  double foldBetween(TopoMeshEdge e, TopoMeshEdge f) const {
    if (!e || !f) return 0;
    const Vector m = normalOf(e), n = normalOf(f);
    const bool isFold = m * n < m_leastCosine * m.length() * n.length();
    return isFold ? distance(at(e.firstVertex()), at(e.secondVertex())) : 0;
  }

 private:
  bool isGone(TopoMeshEdge e) const {
    const auto isBeside = [&](TopoMeshEdge way) { return way && e.face() == way.face(); };
    return e && (isBeside(m_way) || isBeside(m_back));
  }
  Point at(TopoMeshVertex v) const {
    return m_way && v == m_way.firstVertex() ? m_way.secondVertex().point() : v.point();
  }
  Vector normalOf(TopoMeshEdge e) const {
    const Point a = at(e.firstVertex());
    return cross(at(e.secondVertex()) - a, at(e.prev().firstVertex()) - a);
  }

  const double m_leastCosine;  // between normals
  const TopoMeshEdge m_way, m_back;
};

// How far a way leads out of the triangles around its start, each times its width.
double heightOf(TopoMeshEdge way) {
  double height = 0;
  for (TopoMeshEdgeVertexIterator it(way.firstVertex()); it.valid(); it.next()) {
    const Vector rim = it.edge().next().vector(), normal = cross(it.edge().vector(), rim);
    if (normal.length() > 0)
      height += std::abs(way.vector() * normal) / normal.length() * rim.length();
  }
  return height;
}

struct Way {
  TopoMeshEdge edge;
  double folds, height, change;  // what is left of the folds, and what the shape loses
};

// Whether all but one triangle of a body are around the vertex. Without it nothing would be inside.
bool isTipOfTetrahedron(TopoMeshVertex vertex) {
  const TopoMeshEdge rim = vertex.edge().next(), next = vertex.edge().prev().twin().next();
  return vertex.valence() == 3 && rim.twin() && next.twin() &&
         rim.twin().face() == next.twin().face();
}

// Adds the ways on which a fifth of the folds around the vertex goes at least. Where less does,
// they are the rim of something with two sides, which would be eaten up.
void findWays(TopoMeshVertex vertex, double leastCosine, std::vector<Way>& ways) {
  constexpr double kMostLeft = 0.8;
  constexpr int kMostWays = 200;  // lest fans of thousands take minutes
  if (vertex.valence() > kMostWays || isTipOfTetrahedron(vertex)) return;
  const Trial::Star before = Trial(leastCosine).measure(vertex);
  const bool isOnBorder = vertex.onBoundary();
  for (TopoMeshEdgeVertexIterator it(vertex); it.valid(); it.next()) {
    const TopoMeshEdge way = it.edge();
    if (isOnBorder && way.twin()) continue;
    const Trial::Star after = Trial(leastCosine, way).measure(vertex);
    if (!after.isSound || after.folds >= kMostLeft * before.folds) continue;
    const double height = heightOf(way);
    ways.push_back({way, after.folds, height, std::abs(after.area - before.area) + height});
  }
}

BitVector allOf(int n) {
  BitVector all(n);
  for (int i = 0; i < n; ++i) all.setBit(i);
  return all;
}

// For each vertex twice the area of the part that it belongs to.
std::vector<double> findPartAreas(const CompactMesh& mesh, const MeshAdjTris& adjacency) {
  Array<int> partOf;
  std::vector<double> areas(meshComponents(mesh, adjacency, &partOf)), areasAt;
  for (int t = 0; t < mesh.getNumTriangles(); ++t) {
    const MeshTriangle& corners = mesh.getTriangles()[t];
    const auto at = [&](int i) { return mesh.getVertices()[corners[i]].asPoint(); };
    areas[partOf[corners[0]]] += cross(at(1) - at(0), at(2) - at(0)).length();
  }
  for (const int part : partOf) areasAt.push_back(part < 0 ? 0 : areas[part]);
  return areasAt;
}

// Changes the surface of a mesh, and keeps which of the mesh's vertices are at its corners. Where
// an edge shrinks to a point, they become the one that was there, so pictures and normals stay in
// place.
class Unfolding {
 public:
  Unfolding(const CompactMesh& mesh, TopoMesh& surface, std::vector<double> partAreas)
      : m_mesh(mesh),
        m_surface(surface),
        m_partAreas(std::move(partAreas)),
        m_triedAt(m_partAreas.size()) {}

  bool removeFolds(double leastCosine) {  // whether the surface changed
    const int numBefore = m_surface.numVertices();
    for (int n = 0; n != m_surface.numVertices();) {
      n = m_surface.numVertices();
      for (TopoMeshEdge e = m_surface.firstEdge(); e; e = e.nextEdge())
        if (Trial(leastCosine).foldBetween(e, e.twin()) > 0 && !isSeam(e))
          removeFold(e, leastCosine);
    }
    return m_surface.numVertices() != numBefore;
  }

  // Makes the triangles of the mesh follow. Across a seam from an edge that went, a vertex has none
  // to become one with, and moves.
  void apply(CompactMesh& mesh, const MeshPlaces& places) {
    BitVector isGone = allOf(mesh.getNumTriangles()), isUsed(mesh.getNumVertices());
    for (int i = 0; i < 3 * mesh.getNumTriangles(); ++i) isUsed.setBit(mesh.getTrianglesRaw()[i]);
    // Of those that became one, where they are now, and the one that was there.
    std::vector<int> goals(mesh.getNumVertices(), -1), kept = goals;
    const auto forEachCorner = [&](const auto& take) {
      for (TopoMeshEdge e = m_surface.firstEdge(); e; e = e.nextEdge())
        take(mesh.getTrianglesRaw()[e.hash()], int(e.firstVertex().hash()));
    };
    forEachCorner([&](int v, int place) { goals[m_joined.find(v)] = place; });
    for (int v = 0; v < mesh.getNumVertices(); ++v)
      if (places(v) == goals[m_joined.find(v)]) kept[m_joined.find(v)] = v;
    forEachCorner([&](int& v, int place) {
      if (place == places(v)) return;
      int& keeps = kept[m_joined.find(v)];
      if (keeps < 0) mesh.getVertices()[keeps = v] = mesh.getVertices()[place];
      v = keeps;
    });
    for (TopoMeshFace face = m_surface.firstFace(); face; face = face.next())
      isGone.clearBit(int(face.hash()));
    MeshDeleteSelected{mesh}(isGone, isUsed);
    if (mesh.getTriangleNormals()) meshComputeTriangleNormals(mesh);
  }

 private:
  int vertexAt(TopoMeshEdge start) { return m_joined.find(m_mesh.getTrianglesRaw()[start.hash()]); }
  // The rims of a panel whose sides have normals of their own are no folds.
  bool isSeam(TopoMeshEdge e) {
    const TopoMeshEdge twin = e.twin();
    return vertexAt(e) != vertexAt(twin.next()) || vertexAt(e.next()) != vertexAt(twin);
  }

  // Where triangles lie on each other, a polygon may have been cut up wrongly. Then its corners are
  // right, and none may go far.
  void removeFold(TopoMeshEdge fold, double leastCosine) {
    constexpr double kFlat = -0.999;       // between normals: 2.6 degrees, more than count at first
    constexpr double kMostHeight = 0.005;  // of the part's area
    const bool isFlat = Trial(kFlat).foldBetween(fold, fold.twin()) > 0;
    const double most = kMostHeight * m_partAreas[fold.firstVertex().hash()];
    std::vector<Way> ways;
    for (const TopoMeshEdge corner : {fold, fold.next(), fold.prev(), fold.twin().prev()}) {
      const std::size_t numBefore = ways.size();
      int& triedAt = m_triedAt[corner.firstVertex().hash()];
      if (triedAt == m_surface.numVertices()) continue;
      findWays(corner.firstVertex(), leastCosine, ways);
      if (ways.size() == numBefore) triedAt = m_surface.numVertices();
    }
    std::ranges::sort(ways, {}, [](const Way& way) { return std::pair(way.folds, way.change); });
    for (const Way& way : ways)
      if ((!isFlat || way.height < most) && contract(way.edge)) return;
  }

  bool contract(TopoMeshEdge e) {
    const TopoMeshEdge other = e.twin() ? e.twin() : e;
    const int ends[] = {vertexAt(e), vertexAt(e.next()), vertexAt(other), vertexAt(other.next())};
    if (!m_surface.contractEdge(e)) return false;
    m_joined.join(ends[0], ends[1]);
    m_joined.join(ends[2], ends[3]);
    return true;
  }

  const CompactMesh& m_mesh;
  TopoMesh& m_surface;
  const std::vector<double> m_partAreas;
  // For each vertex how many the surface had when it was tried in vain, lest the middle of a disc
  // with two sides is tried again for each part of its rim.
  std::vector<int> m_triedAt;
  JoinedSets m_joined;
};

}  // namespace

bool meshRemoveFolds(CompactMesh& mesh, double angleDegrees) {
  const double leastCosine = -std::cos(angleDegrees / 180 * std::numbers::pi);
  const MeshPlaces places = MeshSeams(mesh, MeshSeams::kSeamsAndCuts).join();
  const CompactMesh joined = meshJoinPlaces(mesh, places);
  SimpleMeshCache cache;
  const kr::Reference<MeshAdjTris> adjacency = cache.getAdjTris(joined);
  MeshConvertRep converter(joined, allOf(joined.getNumTriangles()), allOf(joined.getNumVertices()),
                           *adjacency);
  Unfolding unfolding(mesh, converter.extract(), findPartAreas(joined, *adjacency));
  if (!unfolding.removeFolds(leastCosine)) return false;
  unfolding.apply(mesh, places);
  return true;
}

}  // namespace krGeom
