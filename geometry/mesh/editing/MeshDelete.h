#pragma once

#include "kr/unordered_map.h"
#include "krGeom/CompactMesh.h"
#include "krGeom/TopoMesh.h"
#include "krGeom/adjacency.h"

namespace krGeom {

// Deletes triangles of a mesh, which must outlive it. What stays keeps its order, all its channels
// and its lines; strips, fans and polygons go, since they show the triangles too.
class MeshDeleteSelected {
 public:
  explicit MeshDeleteSelected(CompactMesh& mesh) : m_mesh(mesh) {}

  // Deletes the triangles that are selected in the mesh and those selected vertices that no other
  // triangle uses; all vertices when no triangle and no line is left. Without a selected triangle
  // nothing happens, else nothing stays selected.
  void operator()();
  // Deletes these triangles and the vertices that only they use. What is selected stays so.
  void operator()(const MeshAdjTris& adjacency, const kr::vector<int>& triangles);
  // Deletes these triangles and those of the vertices that no other one uses.
  void operator()(const BitVector& triangles, const BitVector& vertices) {
    if (triangles.numSet() + vertices.numSet() > 0) erase(triangles, vertices);
  }

  // Old vertices to new ones, of the last deletion that left a triangle; null before the first.
  kr::Reference<Remap> getVertexMap() const { return m_vertexMap; }

 private:
  void erase(const BitVector& triangles, const BitVector& vertices);

  CompactMesh& m_mesh;
  kr::Reference<Remap> m_vertexMap;
};

// Vertices stay.
void deleteTopoMeshFaces(TopoMesh& mesh, const kr::unordered_set<TopoMeshFace>& faces);

}  // namespace krGeom
