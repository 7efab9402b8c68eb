#include "geometry/topo/MeshModifyRep.h"

#include "geometry/mesh/editing/MeshDelete.h"
#include "geometry/mesh/elements/MeshChannels.h"
#include "geometry/mesh/elements/MeshTriangles.h"
#include "geometry/topo/FaceTriangles.h"
#include "krOS/StopWatch.h"

namespace krGeom {

MeshModifyRep::MeshModifyRep(CompactMesh& mesh, const MeshAdjTris& adjacency)
    : MeshConvertRep(mesh, adjacency), m_targetMesh(mesh), m_editsOwnSelection(true) {}

MeshModifyRep::MeshModifyRep(CompactMesh& mesh, const BitVector& triangles,
                             const BitVector& vertices, const MeshAdjTris& adjacency)
    : MeshConvertRep(mesh, triangles, vertices, adjacency), m_targetMesh(mesh) {}

TopoMesh& MeshModifyRep::extract() {
  krOS::StopWatch watch;
  watch.start();
  MeshConvertRep::extract();
  m_interiorVertices.resize(m_mesh.getNumVertices());
  // Without a triangle to replace, all vertices keep their places.
  for (int v = 0; v < m_mesh.getNumVertices() && m_triangleSelection.numSet() > 0; ++v) {
    const int *begin = m_adjacency.triIndices(v), *end = begin + m_adjacency.numTris(v);
    const auto isSelected = [&](int t) { return m_triangleSelection.isBitSet(t); };
    if (m_vertexSelection.isBitSet(v) && std::all_of(begin, end, isSelected)) {
      m_interiorVertices.setBit(v);
    }
  }
  debugChannel().print("MeshModifyRep::extract: %f s\n", watch.stop());
  return m_topoMesh;
}

// Among the vertices that were converted, -1 for others.
int MeshModifyRep::placeOf(TopoMeshVertex vertex) const {
  int place = int(vertex.hash());
  if (place >= m_topoVertices.size()) {
    const auto replacement = m_placeOfReplacement.find(vertex);
    place = replacement == m_placeOfReplacement.end() ? -1 : replacement.value();
  }
  return place >= 0 && m_topoVertices[place] == int(vertex.hash()) ? place : -1;
}

void MeshModifyRep::removeVertex(TopoMeshVertex vertex) {
  if (const int place = placeOf(vertex); place >= 0) m_topoVertices[place] = -1;
}

void MeshModifyRep::replaceVertex(TopoMeshVertex vertex, TopoMeshVertex by) {
  const int place = placeOf(vertex);
  if (place < 0) return;
  m_topoVertices[place] = int(by.hash());
  m_placeOfReplacement.insert(by, place);
}

// -1 for a new vertex.
int MeshModifyRep::oldIndex(TopoMeshVertex vertex) const {
  const int place = placeOf(vertex);
  return place < 0 ? -1 : m_vertices[place];
}

void MeshModifyRep::merge() {
  Array<int> vertexMap;
  merge(vertexMap, nullptr);
}

void MeshModifyRep::merge(Array<int>& vertexMap, ArrayMap<TopoMeshVertex, int>* vertexIndex) {
  krOS::StopWatch watch;
  watch.start();
  const int numOldVertices = m_mesh.getNumVertices();
  Remap moved;
  ArrayMap<TopoMeshVertex, int> indexOf = writeVertices(moved);
  const int numVertices = m_mesh.getNumVertices();
  writeTriangles(indexOf);
  if (m_editsOwnSelection) {
    m_targetMesh.getSelectedTriangles() = {};
    m_targetMesh.getSelectedVertices() = {};
  }

  MeshDeleteSelected deleteOld(m_targetMesh);
  deleteOld(m_triangleSelection, m_vertexSelection);
  const kr::Reference<Remap> kept = deleteOld.getVertexMap();
  if (m_triangleSelection.numSet() == 0) {  // nothing was to delete
    deleteTriangleRuns(m_targetMesh);
    MeshModification modification(&m_mesh, MeshModification::kContentChanged, nullptr);
    m_targetMesh.modified(modification);
  }

  vertexMap.resize(numVertices);
  const bool isEmpty = m_mesh.getNumVertices() == 0;
  for (int v = 0; v < numVertices; ++v) {
    const int place = v < numOldVertices ? moved(v) : v;
    vertexMap[v] = kept ? (*kept)(place) : isEmpty ? -1 : place;
  }
  if (vertexIndex) {
    for (auto& entry : indexOf) entry.value = vertexMap[entry.value];
    vertexIndex->swap(indexOf);
  }
  debugChannel().print("MeshModifyRep::merge(): %f s\n", watch.stop());
}

// Gives every vertex of the TopoMesh its place. Those that only selected triangles used move behind
// the old ones, followed by the new ones; `moved` tells so of the old vertices.
ArrayMap<TopoMeshVertex, int> MeshModifyRep::writeVertices(Remap& moved) {
  moved.resize(m_mesh.getNumVertices(), 0);
  moved.setSequential();
  Array<int> released;
  for (TopoMeshVertex v = m_topoMesh.firstVertex(); v; v = v.next()) {
    const int index = oldIndex(v);
    if (!isReleased(index)) continue;
    moved.set(index, m_mesh.getNumVertices() + released.size());
    released.append(index);
  }
  appendVertexCopies(m_targetMesh, released.size(), released.data());
  renumberVertices(m_targetMesh, moved);  // brings their lines along

  ArrayMap<TopoMeshVertex, int> indexOf(-1);
  indexOf.reserve(m_topoMesh.numVertices());
  int numVertices = m_mesh.getNumVertices();
  for (TopoMeshVertex v = m_topoMesh.firstVertex(); v; v = v.next()) {
    const int index = oldIndex(v);
    indexOf.append(v, index < 0 ? numVertices++ : moved(index));
  }
  indexOf.sort();
  m_targetMesh.resizeVertexArray(numVertices);
  for (const auto& [vertex, index] : indexOf) {
    const krLinear::Point p = vertex.point();
    m_targetMesh.getVertices()[index].set(p.x, p.y, p.z);
  }
  return indexOf;
}

void MeshModifyRep::writeTriangles(const ArrayMap<TopoMeshVertex, int>& indexOf) {
  // The map is searched where vertices are missing; here each is asked for many times.
  Array<int> indices;
  if (indexOf.size()) indices.resize(int((indexOf.end() - 1)->key.hash()) + 1);
  for (const auto& [vertex, index] : indexOf) indices[int(vertex.hash())] = index;
  const auto at = [&](TopoMeshVertex v) { return indices[int(v.hash())]; };
  Array<MeshTriangle> triangles;
  for (TopoMeshFace f = m_topoMesh.firstFace(); f; f = f.next()) {
    visitTriangles(f, [&](TopoMeshVertex a, TopoMeshVertex b, TopoMeshVertex c) {
      triangles.append({{at(a), at(b), at(c)}});
    });
  }
  const int first = m_mesh.getNumTriangles();
  m_targetMesh.resizeTriangleArray(first + triangles.size());
  std::copy(triangles.begin(), triangles.end(), m_targetMesh.getTriangles() + first);
  for (int t = first; t < m_mesh.getNumTriangles() && m_mesh.getTriangleNormals(); ++t) {
    const krLinear::Normal n =
        meshTriNormal(m_mesh.getVerticesRaw(), m_mesh.getTriangles()[t].vertices);
    m_targetMesh.getTriangleNormals()[t].set(n.x, n.y, n.z);
  }
}

}  // namespace krGeom
