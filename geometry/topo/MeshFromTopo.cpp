/*
 * Copies a linked mesh, or a chosen part of it, into the flat arrays of a compact mesh. The
 * vertices go first, and an index records the number each one got; triangles, lines or quads are
 * then written by looking their corners up there. So the index has to be filled and sorted before
 * any face or edge is written. The variants differ in which vertices they gather and which array
 * they fill.
 */
#include "geometry/topo/MeshFromTopo.h"

#include <algorithm>

#include "geometry/topo/FaceTriangles.h"

namespace krGeom {
namespace {

using VertexIndex = ArrayMap<TopoMeshVertex, int>;

kr::Reference<CompactMesh> makeMesh(int numVertices) {
  return new CompactMesh(numVertices, nullptr, nullptr, nullptr, nullptr);
}

// The next vertex of the mesh and its number.
void addVertex(CompactMesh& mesh, VertexIndex& index, TopoMeshVertex vertex) {
  // The size of the index is the next free number, so it has to start out empty, and the position
  // is written before the append makes it grow.
  const krLinear::Point p = vertex.point();
  mesh.getVertices()[index.size()].set(p.x, p.y, p.z);
  index.append(vertex, index.size());
}

kr::Reference<CompactMesh> addAllVertices(const TopoMesh& topo, VertexIndex& index) {
  const kr::Reference<CompactMesh> mesh = makeMesh(topo.numVertices());
  // The index comes from the caller and may hold an earlier mesh, whose entries would shift the
  // numbering.
  index.clear();
  index.reserve(topo.numVertices());
  for (TopoMeshVertex v = topo.firstVertex(); v; v = v.next()) addVertex(*mesh, index, v);
  // Sorting moves the entries but not the numbers stored in them, so from here on an entry's place
  // no longer tells the vertex number.
  index.sort();
  return mesh;
}

kr::Reference<CompactMesh> addVertices(const kr::unordered_set<TopoMeshVertex>& vertices,
                                       VertexIndex& index) {
  const kr::Reference<CompactMesh> mesh = makeMesh(vertices.size());
  index.reserve(vertices.size());
  // The numbers follow the iteration order of the set, not the order of the vertices in the mesh.
  for (const TopoMeshVertex v : vertices) addVertex(*mesh, index, v);
  index.sort();
  return mesh;
}

// Gives the mesh the triangles of all faces that the walk visits.
template <class Walk>
void addTriangles(CompactMesh& mesh, const VertexIndex& index, const Walk& forEachFace) {
  // The walk runs twice, to count and to fill, and must visit the same faces both times. A face
  // with n corners counts as n - 2 triangles, so a quad as 2 and a pentagon as 3; visitTriangles
  // has to deliver just as many, since the writing below checks no bounds.
  int numTriangles = 0;
  forEachFace([&](TopoMeshFace face) { numTriangles += std::max(face.numVertices() - 2, 0); });
  mesh.resizeTriangleArray(numTriangles);
  MeshTriangle* next = mesh.getTriangles();
  forEachFace([&](TopoMeshFace face) {
    visitTriangles(face, [&](TopoMeshVertex a, TopoMeshVertex b, TopoMeshVertex c) {
      *next++ = {{index.get(a), index.get(b), index.get(c)}};
    });
  });
}

}  // namespace

kr::Reference<CompactMesh> meshConvertRep(const TopoMesh& mesh) {
  VertexIndex vertexIndex(-1);
  return meshConvertRep(mesh, vertexIndex);
}

kr::Reference<CompactMesh> meshConvertRep(const TopoMesh& topo, VertexIndex& vertexIndex) {
  const kr::Reference<CompactMesh> mesh = addAllVertices(topo, vertexIndex);
  addTriangles(*mesh, vertexIndex, [&](const auto& visit) {
    for (TopoMeshFace f = topo.firstFace(); f; f = f.next()) visit(f);
  });
  return mesh;
}

kr::Reference<CompactMesh> meshConvertRep(const TopoMesh& mesh,
                                          const kr::unordered_set<TopoMeshFace>& faces) {
  return meshConvertRep(mesh, {}, faces);
}

kr::Reference<CompactMesh> meshConvertRep(const TopoMesh&,
                                          const kr::map<TopoMeshVertex, krLinear::Normal>& normals,
                                          const kr::unordered_set<TopoMeshFace>& faces) {
  kr::unordered_set<TopoMeshVertex> vertices;
  for (const TopoMeshFace face : faces) {
    TopoMeshEdge e = face.edge();
    while (e) {
      vertices.insert(e.firstVertex());
      // Back at the first edge e becomes null, which ends the loop; a face without an edge never
      // enters it.
      e = e.next() == face.edge() ? TopoMeshEdge() : e.next();
    }
  }
  VertexIndex index(-1);
  const kr::Reference<CompactMesh> mesh = addVertices(vertices, index);
  // Without any normals the mesh gets no normal array at all. Otherwise each vertex needs an
  // entry, and those missing from the map get the z axis.
  if (!normals.isEmpty()) {
    mesh->allocNormalArray();
    for (const auto& [vertex, i] : index) {
      const auto normal = normals.find(vertex);
      const krLinear::Normal n = normal == normals.end() ? krLinear::Normal::zAxis : normal.value();
      mesh->getNormals()[i].set(n.x, n.y, n.z);
    }
  }
  addTriangles(*mesh, index, [&](const auto& visit) {
    for (const TopoMeshFace face : faces) visit(face);
  });
  return mesh;
}

kr::Reference<CompactMesh> meshConvertRep(const TopoMesh&,
                                          const kr::unordered_set<TopoMeshEdge>& edges) {
  kr::unordered_set<TopoMeshVertex> vertices;
  for (const TopoMeshEdge e : edges) {
    vertices.insert(e.firstVertex());
    vertices.insert(e.secondVertex());
  }
  VertexIndex index(-1);
  const kr::Reference<CompactMesh> mesh = addVertices(vertices, index);
  // One line for each listed edge, so an edge listed along with its twin gives two lines between
  // the same vertices.
  mesh->resizeLineArray(edges.size());
  int i = 0;
  for (const TopoMeshEdge e : edges) {
    mesh->getLines()[i++] = {{index.get(e.firstVertex()), index.get(e.secondVertex())}};
  }
  return mesh;
}

kr::Reference<CompactMesh> meshConvertRepQuad(const TopoMesh& topo,
                                              kr::unordered_map<int, TopoMeshFace>& faceOfPoly,
                                              VertexIndex& vertexIndex) {
  // Checked before anything is written, so on a null result the caller's map and index are
  // unchanged. A mesh without faces passes.
  for (TopoMeshFace f = topo.firstFace(); f; f = f.next()) {
    if (f.numVertices() != 4) return {};
  }
  const kr::Reference<CompactMesh> mesh = addAllVertices(topo, vertexIndex);
  // Quad i has its corners at 4 * i to 4 * i + 3, so 3 quads take 12 corners and 3 lengths.
  mesh->resizePolyArrays(4 * topo.numFaces(), topo.numFaces());
  faceOfPoly.clear();
  int* corner = mesh->getPolyPoints();
  int i = 0;
  for (TopoMeshFace f = topo.firstFace(); f; f = f.next(), ++i) {
    mesh->getPolyLengths()[i] = 4;
    TopoMeshEdge e = f.edge();
    for (int k = 0; k < 4; ++k, e = e.next()) *corner++ = vertexIndex.get(e.firstVertex());
    faceOfPoly.insert(i, f);
  }
  return mesh;
}

}  // namespace krGeom
