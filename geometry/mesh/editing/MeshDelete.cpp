/*
 * Removes triangles from an indexed mesh and faces from a half-edge mesh. For the indexed one, the
 * input becomes two bit sets, the triangles to go and the vertices that may go, and one routine
 * builds maps from old to new numbers, closes the gaps and then tells the mesh what has changed.
 * For the other one, the vertices around the faces are redirected first, and then the faces are
 * deleted.
 */
#include "geometry/mesh/editing/MeshDelete.h"

#include "geometry/mesh/elements/MeshChannels.h"
#include "geometry/mesh/queries/MeshSelect.h"
#include "krOS/StopWatch.h"

namespace krGeom {
namespace {

// Those of the vertices that no triangle keeps.
BitVector findUnused(const CompactMesh& mesh, const BitVector& triangles,
                     const BitVector& vertices) {
  BitVector unused = vertices;
  unused.resize(mesh.getNumVertices());
  for (int t = 0; t < mesh.getNumTriangles() && unused.numSet() > 0; ++t) {
    if (triangles.isBitSet(t)) continue;
    for (const int v : mesh.getTriangles()[t].vertices) unused.clearBit(v);
  }
  return unused;
}

}  // namespace

void MeshDeleteSelected::operator()() {
  if (m_mesh.getSelectedTriangles().numSet() == 0) return;
  BitVector triangles, vertices;
  // Swapping empties the selection in the mesh, so old bits can't end up on elements with new
  // numbers.
  triangles.swap(m_mesh.getSelectedTriangles());
  vertices.swap(m_mesh.getSelectedVertices());
  erase(triangles, vertices);
}

void MeshDeleteSelected::operator()(const MeshAdjTris& adjacency,
                                    const kr::vector<int>& triangles) {
  if (triangles.isEmpty()) return;
  // Bits absorb repeats: {0, 1, 0} counts as two triangles.
  BitVector listed(m_mesh.getNumTriangles()), vertices;
  for (const int t : triangles) listed.setBit(t);
  MeshSelect(m_mesh, adjacency, listed, vertices).selectVerticesFromTriangles();
  erase(listed, vertices);
}

void MeshDeleteSelected::erase(const BitVector& triangles, const BitVector& vertices) {
  const int numVertices = m_mesh.getNumVertices(), numTriangles = m_mesh.getNumTriangles();
  // With no triangle or curve left to use them, all vertices go, even those not in `vertices`. The
  // vertex map stays that of an earlier call.
  if (triangles.numSet() == numTriangles && !m_mesh.hasCurveData()) {
    debugChannel().print("meshDeleteSelected:  deleting all vertices(%d) and triangles(%d)\n",
                         numVertices, numTriangles);
    m_mesh.resizeTriangleArray(0);
    m_mesh.resizeVertexArray(0);
    deleteTriangleRuns(m_mesh);
    MeshModification modification(&m_mesh, MeshModification::kContentChanged, nullptr);
    return m_mesh.modified(modification);
  }

  krOS::StopWatch watch;
  watch.start();
  debugChannel().print("meshDeleteSelected:  vertices %d(%d)  triangles %d(%d)\n",
                       vertices.numSet(), numVertices, triangles.numSet(), numTriangles);
  // A new object each time, so a map that a caller still holds doesn't change.
  m_vertexMap = new Remap;
  // Must be built before anything moves, as it looks up the kept triangles by their old numbers.
  m_vertexMap->setDeleteMap(findUnused(m_mesh, triangles, vertices));
  Remap triangleMap(numTriangles, 0);
  triangleMap.setDeleteMap(triangles);

  moveVertices(m_mesh, *m_vertexMap);
  debugChannel().print("  delete vertices: %f s\n", watch.clear());
  watch.start();
  deleteTriangleRuns(m_mesh);
  // Triangles that go are dropped before the rest is renumbered, so none with a deleted corner,
  // mapped to -1, gets that far.
  moveTriangles(m_mesh, triangleMap);
  renumberVertices(m_mesh, *m_vertexMap);
  debugChannel().print("  delete triangles: %f s\n", watch.clear());

  const MeshRemap remap(m_vertexMap.get(), &triangleMap);
  MeshModification modification(&m_mesh, MeshModification::kContentChanged, &remap);
  modification.normalsValid();
  modification.uvsValid();
  modification.stsValid();
  modification.coloursValid();
  modification.triangleNormalsValid();
  m_mesh.modified(modification);
}

void deleteTopoMeshFaces(TopoMesh& mesh, const kr::unordered_set<TopoMeshFace>& faces) {
  // Whoever walks around a vertex from its first half-edge must start in what stays.
  kr::unordered_set<TopoMeshVertex> done;
  const auto startOutside = [&](TopoMeshVertex v) {
    // Walks around each vertex once, however many of the faces share it.
    if (!done.insert(v).second) return;
    for (TopoMeshEdgeVertexIterator it(v, false); it.valid(); it.next()) {
      if (!faces.contains(it.edge().face())) return mesh.setFirstEdge(v, it.edge());
    }
  };
  for (const TopoMeshFace face : faces) {
    TopoMeshEdge edge = face.edge();
    do startOutside(edge.firstVertex());
    while ((edge = edge.next()) != face.edge());
  }
  // Deleting starts only when all vertices are redirected, since the walks above need the faces
  // and their links whole.
  for (const TopoMeshFace face : faces) mesh.deleteFace(face);
  TopoMeshModification modification(&mesh, TopoMeshModification::kContentChanged);
  mesh.modified(modification);
}

}  // namespace krGeom
