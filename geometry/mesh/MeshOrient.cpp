/*
 * Makes triangles that share an edge pass it in opposite directions, which gives a surface one
 * winding. The constructor tests for this first, and orient() returns at once if it holds.
 * Otherwise a search walks from triangle to triangle across shared edges and swaps two corners of
 * those that disagree.
 */
#include "geometry/mesh/MeshOrient.h"

#include "geometry/mesh/TriangleEdges.h"

namespace krGeom {

MeshOrient::MeshOrient(CompactMesh& mesh, const MeshAdjTris& adjacency)
    : m_mesh(&mesh),
      m_adjacency(&adjacency),
      m_oriented(meshOriented(mesh, adjacency)),
      m_orientable(m_oriented) {}

void MeshOrient::orient() {
  if (m_oriented) return;
  const int n = m_mesh->getNumTriangles();
  m_visited.resize(n);
  m_queue.resize(n);
  bool reversed = false, good = true;
  // Each unvisited triangle starts another connected piece and keeps its winding; the rest of the
  // piece follows it.
  for (int t = 0; t < n && good; ++t) {
    if (m_visited.isBitSet(t) || search(t, reversed)) continue;
    good = false;
    m_visited.clearBits();
    search(m_conflict, reversed);  // marks what lies around it
  }
  m_oriented = good;
  m_orientable = m_orientable || good;
  // Swaps made before a conflict stay in the mesh, so the notice goes out after a failure as well.
  if (!reversed) return;
  MeshModification modification(m_mesh, MeshModification::kContentChanged, nullptr);
  modification.uvsValid();
  modification.stsValid();
  modification.coloursValid();
  m_mesh->modified(modification);
}

// Breadth first over all triangles that are connected by edges.
bool MeshOrient::search(int first, bool& reversed) {
  MeshTriangle* triangles = m_mesh->getTriangles();
  m_visited.setBit(first);
  // A triangle enters the queue only when its bit is first set, so n places suffice.
  m_queue[0] = first;
  for (int head = 0, tail = 1; head < tail; ++head) {
    const int t = m_queue[head];
    for (int i = 0; i < 3; ++i) {
      const int a = triangles[t][i], b = triangles[t][nextCorner(i)];
      for (int k = 0; k < m_adjacency->numTris(a); ++k) {
        const int other = m_adjacency->triIndices(a)[k];
        if (other == t || findEdge(triangles[other], a, b) < 0) continue;
        const bool visited = m_visited.isBitSet(other);
        if (findDirectedEdge(triangles[other], a, b) >= 0) {
          // The winding of a visited triangle is already settled, so no consistent one exists, as
          // on a Moebius strip.
          if (visited) return m_conflict = other, false;
          // Next to (0, 1, 2), a neighbour (0, 1, 3) becomes (0, 3, 1) and passes from 1 to 0.
          std::swap(triangles[other][1], triangles[other][2]);
          reversed = true;
        }
        if (visited) continue;
        m_visited.setBit(other);
        m_queue[tail++] = other;
      }
    }
  }
  return true;
}

bool meshOriented(const CompactMesh& mesh, const MeshAdjTris& adjacency) {
  const MeshTriangle* triangles = mesh.getTriangles();
  for (int t = 0; t < mesh.getNumTriangles(); ++t) {
    for (int i = 0; i < 3; ++i) {
      const int a = triangles[t][i], b = triangles[t][nextCorner(i)];
      for (int k = 0; k < adjacency.numTris(a); ++k) {
        const int other = adjacency.triIndices(a)[k];
        if (other != t && findDirectedEdge(triangles[other], a, b) >= 0) return false;
      }
    }
  }
  return true;
}

bool meshMakeOriented(CompactMesh& mesh, const MeshAdjTris& adjacency) {
  MeshOrient orient(mesh, adjacency);
  orient.orient();
  return orient.isOriented();
}

}  // namespace krGeom
