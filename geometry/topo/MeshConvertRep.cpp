#include "geometry/topo/MeshConvertRep.h"

#include "geometry/topo/MeshTwin.h"
#include "krOS/StopWatch.h"

namespace krGeom {

MeshConvertRep::MeshConvertRep(const CompactMesh& mesh, const MeshAdjTris& adjacency)
    : MeshConvertRep(mesh, mesh.getSelectedTriangles(), mesh.getSelectedVertices(), adjacency) {}

MeshConvertRep::MeshConvertRep(const CompactMesh& mesh, const BitVector& triangles,
                               const BitVector& vertices, const MeshAdjTris& adjacency)
    : m_mesh(mesh),
      m_adjacency(adjacency),
      m_triangleSelection(triangles),
      m_vertexSelection(vertices),
      m_vertexOfIndex({}),
      m_indexOfVertex(-1),
      m_faceOfTriangle({}),
      m_triangleOfFace(-1) {
  m_triangleSelection.resize(mesh.getNumTriangles());
  m_vertexSelection.resize(mesh.getNumVertices());
  for (int t = 0; t < mesh.getNumTriangles(); ++t) {
    if (!m_triangleSelection.isBitSet(t)) continue;
    for (const int v : mesh.getTriangles()[t].vertices) m_vertexSelection.setBit(v);
  }
}

TopoMesh& MeshConvertRep::extract() {
  krOS::StopWatch watch;
  watch.start();
  Array<TopoMeshVertex> vertexOf(m_mesh.getNumVertices());
  extractVertices(vertexOf);
  extractTriangles(vertexOf);
  meshTwin(m_topoMesh);
  debugChannel().print("MeshConvertRep::extract: %f s\n", watch.stop());
  return m_topoMesh;
}

void MeshConvertRep::extractVertices(Array<TopoMeshVertex>& vertexOf) {
  m_vertexOfIndex.reserve(m_vertexSelection.numSet());
  m_indexOfVertex.reserve(m_vertexSelection.numSet());
  for (int v = 0; v < m_mesh.getNumVertices(); ++v) {
    if (!m_vertexSelection.isBitSet(v)) continue;
    vertexOf[v] = m_topoMesh.allocVertex(m_mesh.getVertices()[v].asPoint());
    m_vertexOfIndex.append(v, vertexOf[v]);
    m_indexOfVertex.append(vertexOf[v], v);
  }
  m_vertexOfIndex.sort();
  m_indexOfVertex.sort();
}

void MeshConvertRep::extractTriangles(const Array<TopoMeshVertex>& vertexOf) {
  m_faceOfTriangle.reserve(m_triangleSelection.numSet());
  m_triangleOfFace.reserve(m_triangleSelection.numSet());
  for (int t = 0; t < m_mesh.getNumTriangles(); ++t) {
    if (!m_triangleSelection.isBitSet(t)) continue;
    const MeshTriangle& corners = m_mesh.getTriangles()[t];
    const TopoMeshFace face =
        m_topoMesh.allocTriangle(vertexOf[corners[0]], vertexOf[corners[1]], vertexOf[corners[2]]);
    m_faceOfTriangle.append(t, face);
    m_triangleOfFace.append(face, t);
  }
  m_faceOfTriangle.sort();
  m_triangleOfFace.sort();
}

TopoMeshVertex MeshConvertRep::getTopoMeshVertex(int vertex) const {
  return m_vertexOfIndex.get(vertex);
}
int MeshConvertRep::getCompactMeshIndex(TopoMeshVertex vertex) const {
  return m_indexOfVertex.get(vertex);
}
int MeshConvertRep::getCompactMeshIndex(TopoMeshFace face) const {
  return m_triangleOfFace.get(face);
}

void MeshConvertRep::getCompactMeshIndices(const kr::vector<TopoMeshVertex>& vertices,
                                           Array<int>& out) const {
  out.resize(vertices.size());
  for (int i = 0; i < vertices.size(); ++i) out[i] = getCompactMeshIndex(vertices[i]);
}

void MeshConvertRep::getCompactMeshIndices(const kr::unordered_set<TopoMeshFace>& faces,
                                           Array<int>& out) const {
  out.resize(faces.size());
  int i = 0;
  for (const TopoMeshFace face : faces) out[i++] = getCompactMeshIndex(face);
}

TopoMeshCoord MeshConvertRep::copy(const MeshCoord& in) const {
  TopoMeshCoord out;
  out.face = m_faceOfTriangle.get(in.triangle);
  if (out.face) std::copy_n(in.w, 3, out.w);
  return out;
}

}  // namespace krGeom
