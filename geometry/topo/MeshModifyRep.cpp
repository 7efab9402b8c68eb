// Only the selected part becomes a half-edge mesh, but putting it back renumbers the whole mesh
// once, in linear time. So edits should be collected in large regions.

#include "geometry/topo/MeshModifyRep.h"

#include <cmath>

#include "geometry/mesh/editing/MeshDelete.h"
#include "geometry/mesh/elements/MeshChannels.h"
#include "geometry/mesh/elements/MeshTriangles.h"
#include "geometry/topo/FaceTriangles.h"
#include "krOS/StopWatch.h"

namespace krGeom {
namespace {

void turn(float normal[3], const krLinear::AffineMatrix& matrix) {
  const krLinear::Vector turned = krLinear::Vector(normal[0], normal[1], normal[2]) * matrix;
  for (int i = 0; i < 3; ++i) normal[i] = float(turned[i]);
}

void normalize(float normal[3]) {
  const float length = std::hypot(normal[0], normal[1], normal[2]);
  for (int i = 0; i < 3 && length > 0; ++i) normal[i] /= length;
}

}  // namespace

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
  const int place = int(vertex.hash());
  const bool isThere = place >= 0 && place < m_vertices.size() && !m_isRemoved.isBitSet(place);
  return isThere ? place : -1;
}

void MeshModifyRep::removeVertex(TopoMeshVertex vertex) {
  if (const int place = placeOf(vertex); place >= 0) m_isRemoved.setBit(place);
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
  const int numOld = m_mesh.getNumVertices();
  int numVertices = numOld;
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
  if (numVertices > numOld) blend(indexOf);
  return indexOf;
}

// Vertices that were made take what those have between which they were made, which can be such
// vertices themselves.
Array<float> MeshModifyRep::valuesOf(const MeshAttributes& channel) const {
  const int size = channel.getNumComponents();
  const Array<TopoMeshVertexOrigin>& origins = m_topoMesh.vertexOrigins();
  const int numVertices =
      std::max(m_vertices.size(), origins.size() ? (origins.end() - 1)->vertex + 1 : 0);
  Array<float> all(numVertices * size);
  const auto valuesAt = [&](int vertex) { return all.data() + long(vertex) * size; };
  for (int k = 0; k < m_vertices.size(); ++k) {
    std::copy_n(channel.asFloat() + long(m_vertices[k]) * size, size, valuesAt(k));
  }
  for (const TopoMeshVertexOrigin& origin : origins) {
    float* values = valuesAt(origin.vertex);
    for (int part = 0; part < 3; ++part) {
      const float weight = origin.weights[part];
      for (int c = 0; weight > 0 && c < size; ++c) {
        values[c] += weight * valuesAt(origin.from[part])[c];
      }
    }
    if (channel.getName() == PointMesh::NormalsName && size == 3) {
      const bool isCopy = origin.weights[0] == 1 && origin.turn < 0;  // and so stays exactly alike
      if (origin.turn >= 0) turn(values, m_topoMesh.normalTurns()[origin.turn]);
      if (!isCopy) normalize(values);
    }
  }
  return all;
}

// Gives the new vertices their values in every channel but that of their places. The old ones still
// stand at their old numbers, also those that are to go.
void MeshModifyRep::blend(const ArrayMap<TopoMeshVertex, int>& indexOf) {
  for (int i = 1; MeshAttributes* channel = m_targetMesh.getAttributes(i); ++i) {
    const int size = channel->getNumComponents();
    const Array<float> values = valuesOf(*channel);
    for (const TopoMeshVertexOrigin& origin : m_topoMesh.vertexOrigins()) {
      const TopoMeshVertex vertex(&m_topoMesh, origin.vertex);
      const int index = oldIndex(vertex) < 0 ? indexOf.get(vertex) : -1;
      if (index < 0) continue;
      std::copy_n(values.data() + long(origin.vertex) * size, size,
                  channel->asFloat() + long(index) * size);
    }
    channel->invalidateRange();
  }
}

void MeshModifyRep::writeTriangles(const ArrayMap<TopoMeshVertex, int>& indexOf) {
  // The map is searched where vertices are missing; here each is asked for many times.
  Array<int> indices;
  if (indexOf.size()) indices.resize(int((indexOf.end() - 1)->key.hash()) + 1);
  for (const auto& [vertex, index] : indexOf) indices[int(vertex.hash())] = index;
  const auto at = [&](TopoMeshVertex v) { return indices[int(v.hash())]; };
  Array<MeshTriangle> triangles;
  FaceDiagonals diagonals;
  for (TopoMeshFace f = m_topoMesh.firstFace(); f; f = f.next()) {
    const auto add = [&](TopoMeshVertex a, TopoMeshVertex b, TopoMeshVertex c) {
      triangles.append({{at(a), at(b), at(c)}});
    };
    visitTriangles(f, add, &diagonals);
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
