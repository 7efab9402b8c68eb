// The copy is made whole first. Then its vertices go that came too close to the surface, each one
// as in a reduction: edges are swapped away until three are left. That leaves folds, whose vertices
// follow until none is left. The dear part is one search for the closest vertex for each copy.

#include "geometry/mesh/editing/MeshOffset.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <memory>

#include "geometry/mesh/connectivity/MeshAdjacency.h"
#include "geometry/mesh/editing/MeshDelete.h"
#include "geometry/mesh/editing/MeshNormals.h"
#include "geometry/mesh/elements/MeshCache.h"
#include "geometry/mesh/queries/MeshClosestPoint.h"
#include "geometry/mesh/queries/MeshSelect.h"
#include "geometry/plane/TriangulatePolygon.h"
#include "geometry/topo/MeshEdgeSwapper.h"
#include "geometry/topo/MeshModifyRep.h"
#include "geometry/topo/MeshTwin.h"
#include "krLinear/operations.h"

namespace krGeom {
namespace {

using krLinear::Normal;
using krLinear::Point;
using krLinear::Vector;

BitVector allOf(int n) {
  BitVector bits(n);
  for (int i = 0; i < n; ++i) bits.setBit(i);
  return bits;
}

Normal normalOf(TopoMeshEdge e) {
  return triNormal(e.firstVertex().point(), e.secondVertex().point(),
                   e.next().secondVertex().point(), true);
}

// The mean of the normals around a vertex, in which those at sharp edges weigh more.
Normal offsetNormal(TopoMeshVertex v) {
  Vector sum;
  for (TopoMeshEdgeVertexIterator it(v); it.valid(); it.next()) {
    if (!it.edge().twin()) continue;
    const Normal a = normalOf(it.edge()), b = normalOf(it.edge().twin());
    sum += (a + b) * angle(a, b);
  }
  return sum.length() < krLinear::epsilonTol ? normalOf(v.edge()) : Normal(sum);
}

double longestSide2(const Point& a, const Point& b, const Point& c) {
  return std::max({distance2(a, b), distance2(b, c), distance2(c, a)});
}

// The mesh with its copy as a half-edge mesh.
class OffsetBuilder {
 public:
  OffsetBuilder(const CompactMesh& source, const MeshAdjTris& adjacency, CompactMesh& result)
      : m_source(source),
        m_editor(result, allOf(result.getNumTriangles()), allOf(result.getNumVertices()),
                 adjacency),
        m_mesh(m_editor.extract()) {}

  void build(const MeshBoundaries& boundaries, double distance) {
    const int n = m_source.getNumVertices();
    m_normals.resize(n);
    m_copies.resize(n);
    for (int v = 0; v < n; ++v) {
      if (base(v).edge()) m_normals[v] = offsetNormal(base(v));
    }
    for (int v = 0; v < n; ++v) {
      if (base(v).edge()) {
        m_copies[v] = m_mesh.allocVertex(base(v).point() - m_normals[v] * distance);
      }
    }
    for (int t = 0; t < m_source.getNumTriangles(); ++t) {
      const auto [a, b, c] = m_source.getTriangles()[t].vertices;
      m_longest2 =
          std::max(m_longest2, longestSide2(base(a).point(), base(b).point(), base(c).point()));
      m_meanSide += (base(b).point() - base(a).point()).length() / m_source.getNumTriangles();
      m_mesh.allocTriangle(m_copies[c], m_copies[b], m_copies[a]);
    }
    for (int i = 0; i < boundaries.size(); ++i) {
      const int *loop = boundaries.getStart(i), length = boundaries.getLength(i);
      for (int k = 0; k < length; ++k) {
        const int v = loop[k], next = loop[(k + 1) % length];
        m_isBoundary.insert(base(v));
        m_mesh.allocTriangle(base(next), base(v), m_copies[v]);
        m_mesh.allocTriangle(m_copies[v], m_copies[next], base(next));
      }
    }
    meshTwin(m_mesh);
  }

  // Takes out copies that are too close to the surface, and then those that are left in folds.
  // False when the rest doesn't follow the surface.
  bool removeCollisions(const Octree& octree, double distance, bool keepsStrays) {
    const double least2 = distance * distance * (1 - 1e-6);
    kr::vector<int> close;
    for (int v = 0; v < m_copies.size(); ++v) {
      if (!m_copies[v] || meshClosestVertex2(m_source, octree, m_copies[v].point()) >= least2)
        continue;
      close.append(v);
      m_isLeaving.insert(m_copies[v]);
    }
    bool isChanged = remove(close);
    m_isLeaving.clear();
    const bool isAnyGone = isChanged;
    while (isChanged) {
      kr::vector<int> folded;
      for (int v = 0; v < m_copies.size(); ++v) {
        if (m_copies[v] && isFolded(v)) folded.append(v);
      }
      isChanged = remove(folded);
    }
    return !isAnyGone || removeStrays(distance, keepsStrays);
  }

  void merge(Array<int>& vertexMap, Array<int>& copyIndex) {
    ArrayMap<TopoMeshVertex, int> indexOf(-1);
    m_editor.merge(vertexMap, &indexOf);
    copyIndex.resize(m_copies.size());
    for (int v = 0; v < m_copies.size(); ++v) {
      copyIndex[v] = m_copies[v] ? indexOf.get(m_copies[v]) : -1;
    }
  }

 private:
  TopoMeshVertex base(int v) const { return m_editor.getTopoMeshVertex(v); }

  // Whether the triangle of a copy's edge stands on the boundary.
  bool isWall(TopoMeshEdge e) const {
    return m_isBoundary.contains(e.secondVertex()) || m_isBoundary.contains(e.prev().firstVertex());
  }

  // Triangles of the copy face against the normal.
  bool isFolded(int v) const {
    for (TopoMeshEdgeVertexIterator it(m_copies[v]); it.valid(); it.next()) {
      if (!isWall(it.edge()) && normalOf(it.edge()) * m_normals[v] > 0) return true;
    }
    return false;
  }

  // Where walls are thinner than twice the distance, so few copies can be left that triangles hang
  // across a hollow. Their corners go too, with more and more around them until that succeeds.
  // False when such triangles are left, or when much of a copy that is mostly there would go.
  bool removeStrays(double distance, bool keepsStrays) {
    const int numCopies = int(std::ranges::count_if(m_copies, [](auto v) { return bool(v); }));
    const bool isRemnant = numCopies < m_copies.size() / 10;
    // Of the area. What spans the mouth of a hollow ball is more than a tenth of it; a remnant that
    // has so much is all wrong.
    const double mostFar = isRemnant ? 0.1 : 0.15;
    SimpleMeshCache cache;
    const MeshClosestPoint closest(m_source, *cache.getOctree(m_source, 0),
                                   *cache.getOctreeTris(m_source));
    if (keepsStrays) return !isRemnant && followsSurface(closest, distance, mostFar);
    for (;;) {
      const int before = m_isLeaving.size();
      bool isFound = false;
      for (const TopoMeshVertex v : m_copies) {
        if (!v || !hasStray(v, closest, distance)) continue;
        isFound = true;
        m_isLeaving.insert(v);
      }
      if (!isFound) return followsSurface(closest, distance, mostFar);
      if (!isRemnant && m_isLeaving.size() > numCopies / 10) return false;
      if (m_isLeaving.size() == before) includeNeighbours();
      kr::vector<int> leaving;
      for (int v = 0; v < m_copies.size(); ++v) {
        if (m_copies[v] && m_isLeaving.contains(m_copies[v])) leaving.append(v);
      }
      if (!remove(leaving) && m_isLeaving.size() == before) return false;
    }
  }

  // Whether a triangle of this copy is farther from the surface than the corner of an offset cube,
  // and not only because it spans a few others that were taken out.
  bool hasStray(TopoMeshVertex copy, const MeshClosestPoint& closest, double distance) const {
    constexpr double kLeastSpan = 3;  // edges
    for (TopoMeshEdgeVertexIterator it(copy); it.valid(); it.next()) {
      if (isWall(it.edge())) continue;
      const Point a = copy.point(), b = it.edge().secondVertex().point();
      const Point c = it.edge().prev().firstVertex().point();
      if (longestSide2(a, b, c) < kLeastSpan * kLeastSpan * m_longest2) continue;
      for (const Point& p :
           {a + (b - a + (c - a)) / 3, combine(a, b), combine(b, c), combine(c, a)}) {
        if (closest.compute(p, nullptr) > kFarthest * std::abs(distance)) return true;
      }
    }
    return false;
  }

  // Whether only a small part of the copy is too far away. Where the surface has long edges, what
  // hangs across a hollow need not span more than a few. But few triangles can't follow it closely.
  bool followsSurface(const MeshClosestPoint& closest, double distance, double mostFar) const {
    const double farthest = std::max(kFarthest * std::abs(distance), m_meanSide);
    double area = 0, farArea = 0;
    for (const TopoMeshVertex v : m_copies) {
      if (!v) continue;
      for (TopoMeshEdgeVertexIterator it(v); it.valid(); it.next()) {
        const TopoMeshEdge e = it.edge();
        if (isWall(e) || e.next() < e || e.prev() < e) continue;  // each triangle once
        const Point a = v.point(), b = e.secondVertex().point(), c = e.prev().firstVertex().point();
        const double size = cross(b - a, c - a).length();
        area += size;
        // The corners are at the distance, so small triangles are near.
        if (longestSide2(a, b, c) > distance * distance &&
            closest.compute(a + (b - a + (c - a)) / 3, nullptr) > farthest)
          farArea += size;
      }
    }
    return farArea <= mostFar * area;
  }

  void includeNeighbours() {
    kr::vector<TopoMeshVertex> neighbours;
    for (const TopoMeshVertex v : m_copies) {
      if (!v || !m_isLeaving.contains(v)) continue;
      for (TopoMeshEdgeVertexIterator it(v); it.valid(); it.next()) {
        if (!isWall(it.edge())) neighbours.append(it.edge().secondVertex());
      }
    }
    for (const TopoMeshVertex v : neighbours) m_isLeaving.insert(v);
  }

  // Takes out these copies, as far as that is possible. One that cannot go may do so when its
  // neighbours have gone. Returns whether any went.
  bool remove(kr::vector<int>& copies) {
    const auto goes = [&](int v) {
      if (!remove(m_copies[v], m_normals[v])) return false;
      m_copies[v] = {};
      return true;
    };
    bool isChanged = false;
    for (;;) {
      const int before = copies.size();
      copies.erase(std::remove_if(copies.begin(), copies.end(), goes), copies.end());
      if (copies.size() == before) return isChanged;
      isChanged = true;
    }
  }

  // How well a triangle fills the place of a vertex with this normal, against which the copy faces:
  // the more, the more equal its sides. Negative when it would be folded over, unless one of its
  // corners is to leave as well.
  double quality(const Normal& normal, TopoMeshVertex a, TopoMeshVertex b, TopoMeshVertex c) const {
    const Vector u = b.point() - a.point(), v = c.point() - b.point(), w = a.point() - c.point();
    const double quality = -(cross(u, v) * normal) / (u.length2() + v.length2() + w.length2());
    const bool isPassing =
        m_isLeaving.contains(a) || m_isLeaving.contains(b) || m_isLeaving.contains(c);
    return quality > 0 || !isPassing ? quality : 1e-6 / (1 - quality);
  }

  // Swaps the edge of a vertex that leaves the best triangle behind.
  TopoMeshEdge swapBest(TopoMeshVertex vertex, const Normal& normal) {
    kr::vector<std::pair<double, TopoMeshEdge>> places;
    for (TopoMeshEdgeVertexIterator it(vertex); it.valid(); it.next()) {
      const TopoMeshEdge e = it.edge();
      if (!e.twin()) continue;
      const double gain =
          quality(normal, e.twin().prev().firstVertex(), e.secondVertex(), e.prev().firstVertex());
      if (gain > 0) places.append({gain, e});
    }
    std::sort(places.begin(), places.end(), std::greater<>());
    for (const auto& [gain, e] : places) {
      if (m_mesh.swapEdge(e)) return e;
    }
    return {};
  }

  bool isLastTriangleGood(TopoMeshVertex vertex, const Normal& normal) const {
    const TopoMeshEdge e = vertex.edge();
    return vertex.valence() == 3 && e.twin() &&
           quality(normal, e.secondVertex(), e.prev().firstVertex(),
                   e.twin().prev().firstVertex()) > 0;
  }

  // Swaps edges away until three are left, and afterwards those that make bad triangles. A vertex
  // that would leave a fold stays: taking out the fold would make the next one, and so on until
  // nothing of the copy is left.
  bool remove(TopoMeshVertex vertex, const Normal& normal) {
    const Point place = vertex.point();
    kr::vector<TopoMeshEdge> queue;
    for (int valence = vertex.valence(); valence > 3; --valence) {
      const TopoMeshEdge e = swapBest(vertex, normal);
      if (!e) break;
      queue.append(e);
    }
    if (!isLastTriangleGood(vertex, normal) || !m_mesh.deleteVertex(vertex)) {
      for (int i = queue.size() - 1; i >= 0; --i) m_mesh.swapEdge(queue[i]);
      return false;
    }
    kr::unordered_set<TopoMeshEdge> swapped;
    for (const TopoMeshEdge e : queue) swapped.insert(e);
    const int most = 10 * queue.size();
    for (int i = 0; i < queue.size() && i < most; ++i) {
      const TopoMeshEdge e = queue[i];
      if (!e.twin() || !MeshEdgeSwapper::isBetterSwapped(e, place) || !m_mesh.swapEdge(e)) continue;
      for (const TopoMeshEdge side : {e.next(), e.prev(), e.twin().next(), e.twin().prev()}) {
        if (swapped.contains(side)) queue.append(side);
      }
    }
    return true;
  }

  // Times the distance: the corner of an offset cube is at the root of 3.
  static constexpr double kFarthest = 1.8;

  const CompactMesh& m_source;
  MeshModifyRep m_editor;
  TopoMesh& m_mesh;
  Array<Normal> m_normals;
  Array<TopoMeshVertex> m_copies;  // null without triangles, and when taken out
  kr::unordered_set<TopoMeshVertex> m_isBoundary;
  kr::unordered_set<TopoMeshVertex> m_isLeaving;
  double m_longest2 = 0;  // squared, of the source's edges
  double m_meanSide = 0;  // of its triangles
};

void copyChannels(CompactMesh& mesh, int from, int to) {
  for (int i = 1; MeshAttributes* channel = mesh.getAttributes(i); ++i) {
    const long n = channel->getNumComponents();
    std::copy_n(channel->asFloat() + from * n, n, channel->asFloat() + to * n);
  }
}

}  // namespace

CompactMesh* MeshOffset::calculate(Array<int>& vertexMap, Array<int>& offsetIndex) {
  // On curved walls, taking out triangles that hang across a hollow leaves larger ones, and so on.
  // So a second try keeps them.
  for (const bool keepsStrays : {false, true}) {
    auto result = std::make_unique<CompactMesh>(m_mesh);
    OffsetBuilder builder(m_mesh, m_adjacency, *result);
    builder.build(m_boundaries, m_distance);
    if (!builder.removeCollisions(m_octree, m_distance, keepsStrays)) continue;
    builder.merge(vertexMap, offsetIndex);
    for (int v = 0; v < offsetIndex.size(); ++v) {
      if (offsetIndex[v] >= 0) copyChannels(*result, vertexMap[v], offsetIndex[v]);
    }
    meshComputeNormals(*result);
    return result.release();
  }
  return nullptr;
}

CompactMesh* MeshOffset::calculate(bool closedShell) {
  Array<int> vertexMap, offsetIndex;
  std::unique_ptr<CompactMesh> result(calculate(vertexMap, offsetIndex));
  if (closedShell || !result) return result.release();
  MeshAdjTris adjacency;
  meshAdjTris(*result, adjacency);
  BitVector triangles, vertices(result->getNumVertices());
  for (int v = 0; v < m_mesh.getNumVertices(); ++v) {
    if (vertexMap[v] >= 0) vertices.setBit(vertexMap[v]);
  }
  MeshSelect select(*result, adjacency, triangles, vertices);
  select.selectAllTrianglesFromVertices();
  select.selectVerticesFromTriangles();
  MeshDeleteSelected{*result}(triangles, vertices);
  meshComputeNormals(*result);
  return result.release();
}

}  // namespace krGeom
