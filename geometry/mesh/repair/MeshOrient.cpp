#include "geometry/mesh/repair/MeshOrient.h"

#include "geometry/mesh/connectivity/MeshAdjacency.h"
#include "geometry/mesh/elements/TriangleEdges.h"

namespace krGeom {
namespace {

// Calls visit(other, sameWay) for each edge of the triangle and each other triangle there, until it
// returns false; sameWay: whether both pass the edge in the same direction. Triangles that name a
// vertex twice pass theirs both ways, so they have no say.
template <class Visit>
bool forEachNeighbour(const MeshTriangle* triangles, const MeshAdjTris& adjacency, int t,
                      const Visit& visit) {
  if (repeatsVertex(triangles[t])) return true;
  for (int i = 0; i < 3; ++i) {
    const int a = triangles[t][i], b = triangles[t][nextCorner(i)];
    const int pivot = quietEnd(adjacency, a, b);
    for (int k = 0; k < adjacency.numTris(pivot); ++k) {
      const int other = adjacency.triIndices(pivot)[k];
      if (other == t) continue;
      const bool sameWay = findDirectedEdge(triangles[other], a, b) >= 0;
      if (!sameWay && findDirectedEdge(triangles[other], b, a) < 0) continue;
      if (!repeatsVertex(triangles[other]) && !visit(other, sameWay)) return false;
    }
  }
  return true;
}

}  // namespace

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
  for (int t = 0; t < n && good; ++t) {
    if (m_visited.isBitSet(t) || search(t, reversed)) continue;
    good = false;
    m_visited.clearBits();
    search(m_conflict, reversed);  // marks what lies around it
  }
  m_oriented = good;
  m_orientable = m_orientable || good;
  if (!reversed) return;
  MeshModification modification(m_mesh, MeshModification::kContentChanged, nullptr);
  modification.uvsValid();
  modification.stsValid();
  modification.coloursValid();
  modification.triangleNormalsValid();
  m_mesh->modified(modification);
}

// Breadth first over all triangles that are connected by edges.
bool MeshOrient::search(int first, bool& reversed) {
  MeshTriangle* triangles = m_mesh->getTriangles();
  MeshNormal* normals = m_mesh->getTriangleNormals();
  m_visited.setBit(first);
  m_queue[0] = first;
  int numQueued = 1;
  const auto visit = [&](int other, bool sameWay) {
    const bool isNew = !m_visited.isBitSet(other);
    if (sameWay) {
      if (!isNew) return m_conflict = other, false;
      std::swap(triangles[other][1], triangles[other][2]);
      if (normals) normals[other].set(-normals[other].x, -normals[other].y, -normals[other].z);
      reversed = true;
    }
    if (isNew) {
      m_visited.setBit(other);
      m_queue[numQueued++] = other;
    }
    return true;
  };
  for (int head = 0; head < numQueued; ++head) {
    if (!forEachNeighbour(triangles, *m_adjacency, m_queue[head], visit)) return false;
  }
  return true;
}

bool meshOriented(const CompactMesh& mesh, const MeshAdjTris& adjacency) {
  const MeshTriangle* triangles = mesh.getTriangles();
  const auto agrees = [](int, bool sameWay) { return !sameWay; };
  for (int t = 0; t < mesh.getNumTriangles(); ++t) {
    if (!forEachNeighbour(triangles, adjacency, t, agrees)) return false;
  }
  return true;
}

bool meshMakeOriented(CompactMesh& mesh, const MeshAdjTris& adjacency) {
  MeshOrient orient(mesh, adjacency);
  orient.orient();
  return orient.isOriented();
}

}  // namespace krGeom
