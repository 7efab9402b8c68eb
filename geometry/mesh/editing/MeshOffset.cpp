// The copy is made whole first. Then its vertices go that came too close to the surface, each one
// as in a reduction: edges are swapped away until three are left. That leaves folds, whose vertices
// follow until none is left. The dear part is one search for the closest vertex for each copy.
// Where triangles then lead far away from the surface, as across a hollow, all is done again
// without making such triangles on that piece of the mesh.

#include "geometry/mesh/editing/MeshOffset.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <memory>
#include <optional>
#include <utility>

#include "geometry/mesh/connectivity/MeshAdjacency.h"
#include "geometry/mesh/connectivity/MeshComponents.h"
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

// Tells how far a surface is. What that takes is made when it is first asked.
class Surroundings {
 public:
  explicit Surroundings(const CompactMesh& surface) : m_surface(surface) {}

  double distance(const Point& p, MeshCoord* foot) {
    ++m_numSearches;
    if (!m_closest) {
      m_closest.emplace(m_surface, *m_cache.getOctree(m_surface, 0),
                        *m_cache.getOctreeTris(m_surface));
    }
    return m_closest->compute(p, foot);
  }

  Point pointAt(const MeshCoord& coord) const {
    return coord.evaluate(m_surface.getVertices(), m_surface.getTriangles());
  }

  // Whether a triangle leads farther off than its corners may be. Nowhere is it farther from a
  // triangle of the surface than at a corner. So where one is far from the triangle closest to the
  // middle, the triangle is cut and both parts are looked at, but at most so many times: along fine
  // walls it could take a search for each of their triangles.
  bool isLeftBy(const Point& a, const Point& b, const Point& c, double farthest) {
    const bool isLate = m_numSearches > kManySearches * m_surface.getNumTriangles();
    return isLeftBy(a, b, c, farthest, isLate ? kFewCuts : kMostCuts);
  }

 private:
  static constexpr int kMostCuts = 6, kFewCuts = 1;
  // For each triangle of the surface. Only along large, fine walls thinner than the offset it takes
  // more, and there it could take a thousand.
  static constexpr long kManySearches = 50;

  bool isLeftBy(const Point& a, const Point& b, const Point& c, double farthest, int numCuts) {
    const double most = farthest * farthest;
    if (m_last.triangle >= 0 && gap2(a) <= most && gap2(b) <= most && gap2(c) <= most) return false;
    if (distance(a + (b - a + (c - a)) / 3, &m_last) > farthest) return true;
    std::pair<double, Point> corners[] = {{gap2(a), a}, {gap2(b), b}, {gap2(c), c}};
    std::ranges::sort(corners, {}, &std::pair<double, Point>::first);
    if (corners[2].first <= most || numCuts == 0) return false;
    const Point corner = corners[2].second;
    Point p = corners[0].second, q = corners[1].second;
    if (distance2(p, corner) < distance2(q, corner)) std::swap(p, q);
    if (distance2(p, corner) < most / 16) return false;
    const Point cut = combine(p, corner);
    return isLeftBy(p, q, cut, farthest, numCuts - 1) ||
           isLeftBy(cut, q, corner, farthest, numCuts - 1);
  }

  // Squared, from the triangle on which the place lies.
  double gap2(const Point& p) const {
    MeshCoord place = m_last;
    place.project(place.triangle, m_surface.getVerticesRaw(), m_surface.getTrianglesRaw(), p);
    return distance2(p, pointAt(place));
  }

  const CompactMesh& m_surface;
  SimpleMeshCache m_cache;
  std::optional<MeshClosestPoint> m_closest;
  MeshCoord m_last;
  long m_numSearches = 0;
};

// The mesh with its copy as a half-edge mesh. Copies of the careful vertices, which take much
// longer, stay where triangles would lead far away without them.
class OffsetBuilder {
 public:
  OffsetBuilder(const CompactMesh& source, const MeshAdjTris& adjacency, double distance,
                const BitVector& careful, Surroundings& surroundings, CompactMesh& result)
      : m_source(source),
        m_adjacency(adjacency),
        m_distance(distance),
        m_careful(careful),
        m_surroundings(surroundings),
        m_editor(result, allOf(result.getNumTriangles()), allOf(result.getNumVertices()),
                 adjacency),
        m_mesh(m_editor.extract()) {}

  void build(const MeshBoundaries& boundaries) {
    const int n = m_source.getNumVertices();
    m_normals.resize(n);
    m_copies.resize(n);
    for (int v = 0; v < n; ++v) {
      if (base(v).edge()) m_normals[v] = offsetNormal(base(v));
    }
    for (int v = 0; v < n; ++v) {
      if (base(v).edge()) {
        m_copies[v] = m_mesh.allocVertex(base(v).point() - m_normals[v] * m_distance);
      }
    }
    for (int t = 0; t < m_source.getNumTriangles(); ++t) {
      const auto [a, b, c] = m_source.getTriangles()[t].vertices;
      m_mesh.allocTriangle(m_copies[c], m_copies[b], m_copies[a]);
    }
    for (int i = 0; i < boundaries.size(); ++i) {
      const int *loop = boundaries.getStart(i), length = boundaries.getLength(i);
      for (int k = 0; k < length; ++k) {
        const int v = loop[k], next = loop[(k + 1) % length];
        m_mesh.allocTriangle(base(next), base(v), m_copies[v]);
        m_mesh.allocTriangle(m_copies[v], m_copies[next], base(next));
      }
    }
    meshTwin(m_mesh);
  }

  // Takes out copies that are too close to the surface, and then those that are left in folds.
  void removeCollisions(const Octree& octree) {
    const double least2 = m_distance * m_distance * (1 - 1e-6);
    kr::vector<int> close;
    for (int v = 0; v < m_copies.size(); ++v) {
      if (!m_copies[v] || meshClosestVertex2(m_source, octree, m_copies[v].point()) >= least2)
        continue;
      close.append(v);
      m_isLeaving.insert(m_copies[v]);
    }
    m_isAnyGone = remove(close);
    m_isLeaving.clear();
    for (bool isChanged = m_isAnyGone; isChanged;) {
      kr::vector<int> folded;
      for (int v = 0; v < m_copies.size(); ++v) {
        if (m_copies[v] && isFolded(v)) folded.append(v);
      }
      isChanged = remove(folded);
    }
  }

  // The corners of triangles that lead far away, but for careful ones.
  kr::vector<int> findStrays() {
    if (!m_isAnyGone) return {};
    kr::unordered_set<TopoMeshVertex> corners;
    for (TopoMeshFace f = m_mesh.firstFace(); f; f = f.next()) {
      const TopoMeshEdge e = f.edge();
      if (!isStray(e)) continue;
      for (const TopoMeshEdge side : {e, e.next(), e.prev()}) corners.insert(side.firstVertex());
    }
    kr::vector<int> strays;
    for (int v = 0; v < m_copies.size(); ++v) {
      if (m_copies[v] && !m_careful.isBitSet(v) && corners.contains(m_copies[v])) strays.append(v);
    }
    return strays;
  }

  // Makes the pieces of the mesh careful on which strays are. Not those on which the offset has
  // vanished but for a few copies, as within walls thinner than twice the distance: hardly any of
  // these are well on their side of the surface. Returns whether there are any.
  bool addCareful(const kr::vector<int>& strays, BitVector& careful) {
    if (strays.isEmpty()) return false;
    struct Piece {
      bool hasStrays = false;
      int numLeft = 0, numSound = 0;
    };
    Array<int> pieceOf;
    kr::vector<Piece> pieces(meshComponents(m_source, m_adjacency, &pieceOf));
    for (const int v : strays) pieces[pieceOf[v]].hasStrays = true;
    for (int v = 0; v < m_copies.size(); ++v) {
      if (!m_copies[v] || !pieces[pieceOf[v]].hasStrays) continue;
      ++pieces[pieceOf[v]].numLeft;
      pieces[pieceOf[v]].numSound += isAway(m_copies[v].point());
    }
    bool isAny = false;
    for (int v = 0; v < m_copies.size(); ++v) {
      if (pieceOf[v] < 0) continue;
      const Piece& piece = pieces[pieceOf[v]];
      if (!piece.hasStrays || 10 * piece.numSound < piece.numLeft) continue;
      careful.setBit(v);
      isAny = true;
    }
    return isAny;
  }

  // Takes out the strays until there are none. False when one is left.
  bool removeStrays(kr::vector<int>& strays) {
    for (; !strays.isEmpty(); strays = findStrays()) {
      for (const int v : strays) m_isLeaving.insert(m_copies[v]);
      if (!remove(strays)) return false;
    }
    return true;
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

  bool isBase(TopoMeshVertex v) const { return m_editor.getCompactMeshIndex(v) >= 0; }
  // Whether the triangle of a copy's edge stands on the boundary.
  bool isWall(TopoMeshEdge e) const {
    return isBase(e.secondVertex()) || isBase(e.prev().firstVertex());
  }

  // Whether a place is on the copy's side of the surface and at least half as far as the copy.
  bool isAway(const Point& p) {
    MeshCoord foot;
    const double distance = m_surroundings.distance(p, &foot);
    if (foot.triangle < 0 || distance < 0.5 * std::abs(m_distance)) return false;
    const auto& corners = m_source.getTriangles()[foot.triangle].vertices;
    Vector normal;
    for (int i = 0; i < 3; ++i) normal += m_normals[corners[i]] * foot.w[i];
    return (p - m_surroundings.pointAt(foot)) * normal * m_distance < 0;
  }

  // Triangles of the copy face against the normal.
  bool isFolded(int v) const {
    for (TopoMeshEdgeVertexIterator it(m_copies[v]); it.valid(); it.next()) {
      if (!isWall(it.edge()) && normalOf(it.edge()) * m_normals[v] > 0) return true;
    }
    return false;
  }

  // Whether a triangle of the copy leads far away from the surface. Its corners are at most at the
  // distance, so small ones don't.
  bool isStray(TopoMeshVertex a, TopoMeshVertex b, TopoMeshVertex c) {
    const double distance = std::abs(m_distance), reach = (kFarthest - 1) * distance;
    return longestSide2(a.point(), b.point(), c.point()) > 3 * reach * reach &&
           m_surroundings.isLeftBy(a.point(), b.point(), c.point(), kFarthest * distance);
  }
  // The one of this edge, if it is of the copy.
  bool isStray(TopoMeshEdge e) {
    return !isBase(e.firstVertex()) && !isWall(e) &&
           isStray(e.firstVertex(), e.secondVertex(), e.prev().firstVertex());
  }

  // Takes out these copies, as far as that is possible. One that cannot go may do so when its
  // neighbours have gone. Returns whether any went.
  bool remove(kr::vector<int>& copies) {
    const auto goes = [&](int v) {
      m_isCareful = m_careful.isBitSet(v);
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

  // Whether another edge joins the same vertices. A swap could not be taken back then, which leaves
  // triangles that nothing has looked at.
  static bool isDouble(TopoMeshEdge edge) {
    for (TopoMeshEdgeVertexIterator it(edge.firstVertex()); it.valid(); it.next()) {
      if (it.edge().secondVertex() == edge.secondVertex() && !(it.edge() == edge)) return true;
    }
    return false;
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
      if (!(m_isCareful && isDouble(e)) && m_mesh.swapEdge(e)) return e;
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
    if (!isLastTriangleGood(vertex, normal) || (m_isCareful && leavesStray(vertex, queue)) ||
        !m_mesh.deleteVertex(vertex)) {
      for (int i = queue.size() - 1; i >= 0; --i) m_mesh.swapEdge(queue[i]);
      return false;
    }
    kr::unordered_set<TopoMeshEdge> swapped;
    for (const TopoMeshEdge e : queue) swapped.insert(e);
    const int most = 10 * queue.size();
    for (int i = 0; i < queue.size() && i < most; ++i) {
      const TopoMeshEdge e = queue[i];
      if (!e.twin() || !MeshEdgeSwapper::isBetterSwapped(e, place) ||
          (m_isCareful && makesStray(e)) || !m_mesh.swapEdge(e))
        continue;
      for (const TopoMeshEdge side : {e.next(), e.prev(), e.twin().next(), e.twin().prev()}) {
        if (swapped.contains(side)) queue.append(side);
      }
    }
    return true;
  }

  // Whether one of the triangles would lead far away that a vertex with three edges leaves behind.
  bool leavesStray(TopoMeshVertex vertex, const kr::vector<TopoMeshEdge>& swapped) {
    const TopoMeshEdge e = vertex.edge();
    return isStray(e.secondVertex(), e.prev().firstVertex(), e.twin().prev().firstVertex()) ||
           std::ranges::any_of(swapped, [&](TopoMeshEdge edge) { return isStray(edge.twin()); });
  }
  bool makesStray(TopoMeshEdge e) {
    const TopoMeshVertex c = e.prev().firstVertex(), d = e.twin().prev().firstVertex();
    return isStray(c, d, e.firstVertex()) || isStray(c, d, e.secondVertex());
  }

  // Times the distance: the corner of an offset cube is at the root of 3.
  static constexpr double kFarthest = 1.8;

  const CompactMesh& m_source;
  const MeshAdjTris& m_adjacency;
  const double m_distance;
  const BitVector m_careful;
  Surroundings& m_surroundings;
  MeshModifyRep m_editor;
  TopoMesh& m_mesh;
  Array<Normal> m_normals;
  Array<TopoMeshVertex> m_copies;  // null without triangles, and when taken out
  kr::unordered_set<TopoMeshVertex> m_isLeaving;
  bool m_isAnyGone = false;
  bool m_isCareful = false;  // with the copy that leaves now
};

void copyChannels(CompactMesh& mesh, int from, int to) {
  for (int i = 1; MeshAttributes* channel = mesh.getAttributes(i); ++i) {
    const long n = channel->getNumComponents();
    std::copy_n(channel->asFloat() + from * n, n, channel->asFloat() + to * n);
  }
}

}  // namespace

CompactMesh* MeshOffset::calculate(Array<int>& vertexMap, Array<int>& offsetIndex) {
  Surroundings surroundings(m_mesh);
  BitVector careful(m_mesh.getNumVertices());
  for (;;) {
    auto result = std::make_unique<CompactMesh>(m_mesh);
    OffsetBuilder builder(m_mesh, m_adjacency, m_distance, careful, surroundings, *result);
    builder.build(m_boundaries);
    builder.removeCollisions(m_octree);
    kr::vector<int> strays = builder.findStrays();
    if (builder.addCareful(strays, careful)) continue;
    if (!builder.removeStrays(strays)) return nullptr;
    builder.merge(vertexMap, offsetIndex);
    for (int v = 0; v < offsetIndex.size(); ++v) {
      if (offsetIndex[v] >= 0) copyChannels(*result, vertexMap[v], offsetIndex[v]);
    }
    meshComputeNormals(*result);
    return result.release();
  }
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
