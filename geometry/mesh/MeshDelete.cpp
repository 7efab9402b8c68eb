/*
 * Removes the selected triangles of a compact mesh, or a given set of faces of a half-edge mesh,
 * and tells the listeners. For the compact mesh the selection is turned into two Remaps, for
 * vertices and triangles; these drive the moving and renumbering and then go along with the
 * notice.
 */
#include "geometry/mesh/MeshDelete.h"

#include "geometry/mesh/MeshChannels.h"
#include "geometry/mesh/MeshSelect.h"
#include "krOS/StopWatch.h"

namespace krGeom {
namespace {

// The selected vertices that no triangle keeps.
BitVector findUnused(const CompactMesh& mesh) {
  // With triangles 0 1 2 and 1 2 3, the first selected along with its corners, vertex 0 alone is
  // left in the end: the second triangle still needs 1 and 2.
  BitVector unused = mesh.getSelectedVertices();
  unused.resize(mesh.getNumVertices());
  for (int t = 0; t < mesh.getNumTriangles() && unused.numSet() > 0; ++t) {
    if (mesh.getSelectedTriangles().isBitSet(t)) continue;
    for (const int v : mesh.getTriangles()[t].vertices) unused.clearBit(v);
  }
  return unused;
}

}  // namespace

void MeshDeleteSelected::operator()() {
  const int numVertices = m_mesh.getNumVertices(), numTriangles = m_mesh.getNumTriangles();
  BitVector &vertices = m_mesh.getSelectedVertices(), &triangles = m_mesh.getSelectedTriangles();
  triangles.resize(numTriangles);
  // Selected vertices without a selected triangle delete nothing.
  if (triangles.numSet() == 0) return;
  // In this case all vertices go, even unselected ones, and the notice carries no remap.
  if (triangles.numSet() == numTriangles && !m_mesh.hasCurveData()) {
    debugChannel().print("meshDeleteSelected:  deleting all vertices(%d) and triangles(%d)\n",
                         numVertices, numTriangles);
    m_mesh.resizeTriangleArray(0);
    m_mesh.resizeVertexArray(0);
    deleteTriangleRuns(m_mesh);
    BitVector().swap(vertices);
    BitVector().swap(triangles);
    MeshModification modification(&m_mesh, MeshModification::kContentChanged, nullptr);
    return m_mesh.modified(modification);
  }

  krOS::StopWatch watch;
  watch.start();
  const BitVector unused = findUnused(m_mesh);
  debugChannel().print("meshDeleteSelected:  vertices %d(%d)  triangles %d(%d)\n",
                       vertices.numSet(), numVertices, triangles.numSet(), numTriangles);
  m_vertexMap = new Remap;
  m_vertexMap->setDeleteMap(unused);
  Remap triangleMap;
  triangleMap.setDeleteMap(triangles);
  // Both maps are made by now. The selections hold old numbers and must not outlive the move.
  BitVector().swap(vertices);
  BitVector().swap(triangles);

  moveVertices(m_mesh, *m_vertexMap);
  debugChannel().print("  delete vertices: %f s\n", watch.clear());
  watch.start();
  deleteTriangleRuns(m_mesh);
  moveTriangles(m_mesh, triangleMap);
  // Comes after the deleted triangles are gone: those that remain have no deleted corner, so each
  // corner has a new number.
  renumberVertices(m_mesh, *m_vertexMap);
  debugChannel().print("  delete triangles: %f s\n", watch.clear());

  // Points to the local triangleMap, so listeners can use it during modified() but must not keep
  // it.
  const MeshRemap remap(m_vertexMap.get(), &triangleMap);
  MeshModification modification(&m_mesh, MeshModification::kContentChanged, &remap);
  modification.normalsValid();
  modification.uvsValid();
  modification.stsValid();
  modification.coloursValid();
  modification.triangleNormalsValid();
  m_mesh.modified(modification);
}

void MeshDeleteSelected::operator()(const MeshAdjTris& adjacency,
                                    const kr::vector<int>& triangles) {
  // Passes the list on as a selection to the operator above. The adjacency describes the mesh
  // before the deletion and no longer fits it afterwards.
  MeshSelect select(m_mesh, adjacency);
  for (const int t : triangles) select.getSelectedTriangles().setBit(t);
  select.selectVerticesFromTriangles();
  (*this)();
}

void deleteTopoMeshFaces(TopoMesh& mesh, const kr::unordered_set<TopoMeshFace>& faces) {
  // Whoever walks around a vertex from its first half-edge must start in what stays.
  const auto startOutside = [&](TopoMeshVertex v) {
    for (TopoMeshEdgeVertexIterator it(v, false); it.valid(); it.next()) {
      if (!faces.contains(it.edge().face())) return mesh.setFirstEdge(v, it.edge());
    }
  };
  // All corners are handled before the first face goes, because the walk around a vertex needs the
  // faces still in place. If every face around a vertex is to go, its first half-edge is left as
  // it is.
  for (const TopoMeshFace face : faces) {
    TopoMeshEdge edge = face.edge();
    do startOutside(edge.firstVertex());
    while ((edge = edge.next()) != face.edge());
  }
  for (const TopoMeshFace face : faces) mesh.deleteFace(face);
  TopoMeshModification modification(&mesh, TopoMeshModification::kContentChanged);
  mesh.modified(modification);
}

}  // namespace krGeom
