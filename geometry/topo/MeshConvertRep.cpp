/*
 * Converts the selected part of a mesh by numbering the selected vertices and triangles in
 * ascending order and allocating them in the TopoMesh in that order. The two sorted lists are then
 * the whole translation: a topological element's hash is its place in the list, and a mesh index
 * is found by binary search. The constructor completes the vertex selection, extract() fills the
 * lists, and the lookups read them.
 */
#include "geometry/topo/MeshConvertRep.h"

#include <algorithm>

#include "geometry/topo/MeshTwin.h"
#include "krOS/StopWatch.h"

namespace krGeom {
namespace {

Array<int> listBits(const BitVector& bits) {
  Array<int> list(bits.numSet());
  // Ends at the last set bit, not at the end of the bits: with 2 and 5 set, the list is {2, 5} and
  // i stops at 6.
  for (int i = 0, n = 0; n < list.size(); ++i) {
    if (bits.isBitSet(i)) list[n++] = i;
  }
  return list;
}

// The place of the number in an ascending list; -1 when it is not there.
int find(const Array<int>& list, int number) {
  // In {2, 5, 9}, 5 gives 1, while 6 lands on the 9 and gives -1. A number above 9 lands on the
  // end, which must not be read.
  const int* found = std::lower_bound(list.begin(), list.end(), number);
  return found != list.end() && *found == number ? int(found - list.begin()) : -1;
}

}  // namespace

MeshConvertRep::MeshConvertRep(const CompactMesh& mesh, const MeshAdjTris& adjacency)
    : MeshConvertRep(mesh, mesh.getSelectedTriangles(), mesh.getSelectedVertices(), adjacency) {}

MeshConvertRep::MeshConvertRep(const CompactMesh& mesh, const BitVector& triangles,
                               const BitVector& vertices, const MeshAdjTris& adjacency)
    : m_mesh(mesh),
      m_adjacency(adjacency),
      m_triangleSelection(triangles),
      m_vertexSelection(vertices) {
  m_triangleSelection.resize(mesh.getNumTriangles());
  m_vertexSelection.resize(mesh.getNumVertices());
  // extract() looks up the place of each corner of a selected triangle, so each must be selected.
  // Vertices selected without a triangle stay selected and are converted as well.
  for (int t = 0; t < mesh.getNumTriangles(); ++t) {
    if (!m_triangleSelection.isBitSet(t)) continue;
    for (const int v : mesh.getTriangles()[t].vertices) m_vertexSelection.setBit(v);
  }
}

TopoMesh& MeshConvertRep::extract() {
  krOS::StopWatch watch;
  watch.start();
  m_vertices = listBits(m_vertexSelection);
  m_triangles = listBits(m_triangleSelection);
  m_isRemoved.resize(m_vertices.size());
  m_topoMesh.reserve(m_vertices.size(), m_triangles.size());
  // The inverse of m_vertices: for {2, 5, 9}, places[5] is 1. Entries of vertices that are not
  // selected are never filled in, nor read.
  Array<int> places(m_mesh.getNumVertices());
  for (int k = 0; k < m_vertices.size(); ++k) {
    places[m_vertices[k]] = k;
    m_topoMesh.allocVertex(m_mesh.getVertices()[m_vertices[k]].asPoint());
  }
  const auto vertex = [&](int v) { return TopoMeshVertex(&m_topoMesh, places[v]); };
  for (const int t : m_triangles) {
    const auto [a, b, c] = m_mesh.getTriangles()[t].vertices;
    m_topoMesh.allocTriangle(vertex(a), vertex(b), vertex(c));
  }
  meshTwin(m_topoMesh);
  debugChannel().print("MeshConvertRep::extract: %f s\n", watch.stop());
  return m_topoMesh;
}

TopoMeshVertex MeshConvertRep::getTopoMeshVertex(int vertex) const {
  const int place = find(m_vertices, vertex);
  return {&m_topoMesh, place < 0 || m_isRemoved.isBitSet(place) ? -1 : place};
}
int MeshConvertRep::getCompactMeshIndex(TopoMeshVertex vertex) const {
  // Compared as std::size_t before narrowing to int, so a hash too large for an int cannot wrap
  // round to a valid place. Removed vertices still get their mesh index here, unlike in
  // getTopoMeshVertex().
  const std::size_t place = vertex.hash();
  return place < std::size_t(m_vertices.size()) ? m_vertices[int(place)] : -1;
}
int MeshConvertRep::getCompactMeshIndex(TopoMeshFace face) const {
  const std::size_t place = face.hash();
  return place < std::size_t(m_triangles.size()) ? m_triangles[int(place)] : -1;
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
  // The indices come in the set's own order of iteration, which need not be ascending.
  for (const TopoMeshFace face : faces) out[i++] = getCompactMeshIndex(face);
}

TopoMeshCoord MeshConvertRep::copy(const MeshCoord& in) const {
  TopoMeshCoord out;
  out.face = {&m_topoMesh, find(m_triangles, in.triangle)};
  // The weights fit as they are because extract() passes the corners in the order of the mesh's
  // triangle.
  if (out.face) std::copy_n(in.w, 3, out.w);
  return out;
}

}  // namespace krGeom
