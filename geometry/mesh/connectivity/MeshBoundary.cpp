#include "geometry/mesh/connectivity/MeshBoundary.h"

#include <algorithm>
#include <span>

#include "geometry/mesh/connectivity/MeshAdjacency.h"
#include "geometry/mesh/elements/TriangleEdges.h"
#include "kr/unordered_map.h"

namespace krGeom {
namespace {

// Follows boundary edges. A region is told by two functions: whether it holds a triangle, and
// whether a vertex may lie on its boundary.
template <class Holds, class MayBound>
class LoopTracer {
 public:
  LoopTracer(const CompactMesh& mesh, const MeshAdjTris& adjacency, Holds holds, MayBound mayBound)
      : m_triangles(mesh.getTriangles()),
        m_adjacency(adjacency),
        m_holds(holds),
        m_mayBound(mayBound),
        m_used(3 * mesh.getNumTriangles()),
        m_place(mesh.getNumVertices()) {}

  void traceFrom(int vertex) {
    if (!m_mayBound(vertex)) return;
    const int* tris = m_adjacency.triIndices(vertex);
    for (int i = 0; i < m_adjacency.numTris(vertex); ++i) {
      const Edge edge{tris[i], cornerOf(m_triangles[tris[i]], vertex)};
      if (holds(edge.triangle) && isBoundary(edge) && !isUsed(edge)) trace(edge);
    }
  }

  // Loops that were cut off a longer path began anywhere, and came before it.
  void orderByLowestVertex() {
    for (kr::vector<int>& loop : m_loops) {
      std::rotate(loop.begin(), std::min_element(loop.begin(), loop.end()), loop.end());
    }
    std::stable_sort(m_loops.begin(), m_loops.end(),
                     [](const auto& a, const auto& b) { return a[0] < b[0]; });
  }

  void getLoops(MeshBoundaries& out) {
    MeshSequence loops(m_loops);
    out.getSequence().swap(loops);
  }

 private:
  struct Edge {  // of a triangle, from a corner to the next one
    int triangle, corner;
  };

  int start(Edge e) const { return m_triangles[e.triangle][e.corner]; }
  int end(Edge e) const { return m_triangles[e.triangle][nextCorner(e.corner)]; }
  bool isUsed(Edge e) const { return m_used.isBitSet(3 * e.triangle + e.corner); }

  // A triangle that names a vertex twice has no sides, and so no part in the boundary.
  bool holds(int triangle) const {
    return m_holds(triangle) && !repeatsVertex(m_triangles[triangle]);
  }

  // The region's edge that runs back from the end of e to its start; its triangle is -1 if there
  // is none.
  Edge opposite(Edge e) const {
    const int from = end(e), to = start(e);
    const int pivot = quietEnd(m_adjacency, from, to);
    const int* tris = m_adjacency.triIndices(pivot);
    for (int i = 0; i < m_adjacency.numTris(pivot); ++i) {
      const Edge other{tris[i], findDirectedEdge(m_triangles[tris[i]], from, to)};
      if (other.corner >= 0 && holds(other.triangle)) return other;
    }
    return {-1, 0};
  }
  bool isBoundary(Edge e) const { return m_mayBound(end(e)) && opposite(e).triangle < 0; }

  // Turns around the end of e, through the triangles there, to the next boundary edge.
  Edge next(Edge e) const {
    const int pivot = end(e);
    e.corner = nextCorner(e.corner);
    for (int i = 0; i < m_adjacency.numTris(pivot); ++i) {
      const Edge other = opposite(e);
      if (other.triangle < 0) return e;
      e = {other.triangle, nextCorner(other.corner)};
    }
    return {-1, 0};  // a circle that the start is no part of; only where the mesh is no surface
  }

  // Where an edge has three triangles or more, turning may lead nowhere. As many edges leave a
  // vertex as arrive, so then one is left that runs more often in its direction than back.
  Edge findSurplus(int from) const {
    const std::span tris(m_adjacency.triIndices(from), m_adjacency.numTris(from));
    for (const int t : tris) {
      const Edge edge{t, cornerOf(m_triangles[t], from)};
      if (!holds(t) || isUsed(edge)) continue;
      int surplus = 0;
      for (const int other : tris) {
        if (!holds(other)) continue;
        const Edge along{other, findDirectedEdge(m_triangles[other], from, end(edge))};
        surplus += along.corner >= 0 && !isUsed(along);
        surplus -= findDirectedEdge(m_triangles[other], end(edge), from) >= 0;
      }
      if (surplus > 0) return edge;
    }
    return {-1, 0};
  }

  void trace(Edge e) {
    while (e.triangle >= 0) {
      const int vertex = start(e), reached = end(e);
      if (m_place[vertex]) cutLoop(m_place[vertex] - 1);
      m_path.append(vertex);
      m_place[vertex] = m_path.size();
      m_used.setBit(3 * e.triangle + e.corner);
      e = next(e);
      if (e.triangle >= 0 && !isUsed(e)) continue;
      if (reached == m_path[0]) break;
      e = findSurplus(reached);
    }
    cutLoop(0);
  }

  void cutLoop(int from) {
    m_loops.append(kr::vector<int>());
    for (int i = from; i < m_path.size(); ++i) {
      m_loops.back().append(m_path[i]);
      m_place[m_path[i]] = 0;
    }
    m_path.setSize(from);
  }

  const MeshTriangle* m_triangles;
  const MeshAdjTris& m_adjacency;
  Holds m_holds;
  MayBound m_mayBound;
  BitVector m_used;
  kr::vector<int> m_path;
  Array<int> m_place;  // of each vertex on the path, counted from 1; 0 for the others
  kr::vector<kr::vector<int>> m_loops;
};

bool onBoundary(int v, const MeshAdjTris& adjacency, const MeshAdjVertices& neighbours) {
  return adjacency.numTris(v) != neighbours.numVertices(v);
}

// The corners of triangles that name a vertex twice. Counting tells nothing there.
BitVector findUncountable(const CompactMesh& mesh) {
  BitVector found(mesh.getNumVertices());
  for (int t = 0; t < mesh.getNumTriangles(); ++t) {
    if (!repeatsVertex(mesh.getTriangles()[t])) continue;
    for (const int v : mesh.getTriangles()[t].vertices) found.setBit(v);
  }
  return found;
}

}  // namespace

int Boundary::findEdge(int v, const MeshTriangle& triangle) {
  const int corner = cornerOf(triangle, v);
  return corner < 0 ? -1 : triangle[nextCorner(corner)];
}

bool Boundary::hasEdge(const CompactMesh& mesh, const MeshAdjTris& adjacency, int a, int b) {
  const int* tris = adjacency.triIndices(a);
  for (int i = 0; i < adjacency.numTris(a); ++i) {
    if (findEdge(a, mesh.getTriangles()[tris[i]]) == b) return true;
  }
  return false;
}

bool Boundary::walkBoundary(int v, int& next, const CompactMesh& mesh, const MeshAdjTris& adjacency,
                            const MeshAdjVertices& neighbours) {
  const int* tris = adjacency.triIndices(v);
  for (int i = 0; i < adjacency.numTris(v); ++i) {
    next = findEdge(v, mesh.getTriangles()[tris[i]]);
    if (onBoundary(next, adjacency, neighbours) && !hasEdge(mesh, adjacency, next, v)) return true;
  }
  return false;
}

void meshComputeBoundary(const CompactMesh& mesh, const MeshAdjTris& adjacency,
                         const MeshAdjVertices& neighbours, MeshBoundaries& out) {
  const BitVector uncountable = findUncountable(mesh);
  LoopTracer tracer(
      mesh, adjacency, [](int) { return true; },
      [&](int v) { return onBoundary(v, adjacency, neighbours) || uncountable.isBitSet(v); });
  for (int v = 0; v < mesh.getNumVertices(); ++v) tracer.traceFrom(v);
  tracer.orderByLowestVertex();
  tracer.getLoops(out);
}

void meshComputeSubsetBoundary(const CompactMesh& mesh, const MeshSubset& subset, int region,
                               const MeshAdjTris& adjacency, const MeshAdjVertices& neighbours,
                               const ArrayOfSets& regionsOfVertex, const Remap& regionOfTriangle,
                               MeshBoundaries& out) {
  const BitVector uncountable = findUncountable(mesh);
  LoopTracer tracer(
      mesh, adjacency, [&](int t) { return regionOfTriangle(t) == region; },
      [&](int v) {
        return regionsOfVertex.getSetSize(v) >= 2 || onBoundary(v, adjacency, neighbours) ||
               uncountable.isBitSet(v);
      });
  for (int i = 0; i < subset.getNumVertices(); ++i) tracer.traceFrom(subset.getVertices()[i]);
  tracer.getLoops(out);
}

void meshComputeBoundary(const TopoMesh& mesh, kr::vector<kr::vector<TopoMeshEdge>>& out) {
  out.clear();
  kr::unordered_set<TopoMeshEdge> seen;
  for (TopoMeshEdge first = mesh.firstEdge(); first; first = first.nextEdge()) {
    if (first.twin() || seen.contains(first)) continue;
    out.append(kr::vector<TopoMeshEdge>());
    TopoMeshBoundaryIterator it(first);
    for (TopoMeshEdge e = first; e && seen.insert(e).second; e = it.nextEdge()) {
      out.back().append(e);
    }
  }
}

}  // namespace krGeom
