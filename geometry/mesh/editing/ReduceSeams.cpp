/*
 * Builds a copy of the mesh in which vertices at one place are merged, and marks the places that
 * had two or more. The constructor and each renewal build it through the same step. Uniting
 * changes the mesh's own triangles but not the copy, which follows at the next renewal.
 */
#include "geometry/mesh/editing/ReduceSeams.h"

#include "geometry/mesh/elements/JoinedSets.h"
#include "geometry/mesh/elements/MeshChannels.h"
#include "geometry/mesh/elements/TriangleEdges.h"

namespace krGeom {

ReduceSeams::ReduceSeams(CompactMesh& mesh) : m_mesh(mesh), m_places(MeshSeams(mesh).join()) {
  join();
}

void ReduceSeams::renew(const Remap& vertexMap) {
  if (m_joined) m_places.renumber(vertexMap);
  join();
}

void ReduceSeams::join() {
  m_numHeld = 0;
  if (!m_places.areShared()) return;
  const int numVertices = m_mesh.getNumVertices();
  m_joined.reset(new CompactMesh(meshJoinPlaces(m_mesh, m_places)));
  m_isShared = m_isHeld = BitVector(numVertices);
  int nowhere = -1;
  for (int v = 0; v < numVertices; ++v) {
    const int place = m_places(v);
    if (place == v) continue;
    // With vertices 2, 5 and 9 at place 2, 5 marks it as shared, then 9 finds that mark and holds
    // it.
    if (m_isShared.isBitSet(place)) m_isHeld.setBit(place);
    m_isShared.setBit(place);
    // Not the first at its place, so no place bears this number.
    nowhere = v;
  }
  // Marks stand only at first vertices, so each vertex asks through its place: 3 in that example.
  for (int v = 0; v < numVertices; ++v) m_numHeld += m_isHeld.isBitSet(m_places(v));

  m_collapsed = BitVector(m_mesh.getNumTriangles());
  for (int t = 0; t < m_collapsed.size(); ++t) {
    MeshTriangle& corners = m_joined->getTriangles()[t];
    if (!repeatsVertex(corners)) continue;
    m_collapsed.setBit(t);
    corners = {{nowhere, nowhere, nowhere}};
  }
}

void ReduceSeams::uniteAcrossCollapsed() {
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
  // Neighbours of collapsed triangles must change too, or they would still use different vertices.
  for (int t = 0; t < m_mesh.getNumTriangles(); ++t) {
    for (int& v : m_mesh.getTriangles()[t].vertices) v = vertices.find(v);
  }
}

}  // namespace krGeom
