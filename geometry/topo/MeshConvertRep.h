#pragma once

#include "kr/unordered_map.h"
#include "krGeom/CompactMesh.h"
#include "krGeom/TopoMesh.h"
#include "krGeom/adjacency.h"

namespace krGeom {

// Turns the selected part of a mesh into a TopoMesh and translates between the two. Vertices at one
// place stay apart. Corners of selected triangles are converted too when they are not selected.
//
// The mesh and its adjacency must outlive the converter, the selections are copied. Before
// extract() nothing is found.
class MeshConvertRep {
 public:
  MeshConvertRep(const CompactMesh& mesh, const MeshAdjTris& adjacency);  // its own selections
  MeshConvertRep(const CompactMesh& mesh, const BitVector& triangles, const BitVector& vertices,
                 const MeshAdjTris& adjacency);
  MeshConvertRep(const MeshConvertRep&) = delete;
  MeshConvertRep& operator=(const MeshConvertRep&) = delete;
  virtual ~MeshConvertRep() = default;

  // To be called once. The result, whose elements come in the order of the mesh, belongs to the
  // converter.
  virtual TopoMesh& extract();

  TopoMeshVertex getTopoMeshVertex(int vertex) const;  // null when it was not converted, or removed
  int getCompactMeshIndex(TopoMeshVertex vertex) const;  // -1 when it was not there
  int getCompactMeshIndex(TopoMeshFace face) const;
  void getCompactMeshIndices(const kr::vector<TopoMeshVertex>& vertices, Array<int>& out) const;
  void getCompactMeshIndices(const kr::unordered_set<TopoMeshFace>& faces, Array<int>& out) const;

  // All zero for a triangle that was not converted.
  void copy(TopoMeshCoord& out, const MeshCoord& in) const { out = copy(in); }
  TopoMeshCoord copy(const MeshCoord& in) const;

  // For connections to members of this object, which end with it.
  krRTB::SignalClient& signalClient() { return m_signalClient; }

 protected:
  const CompactMesh& m_mesh;
  const MeshAdjTris& m_adjacency;
  BitVector m_triangleSelection;
  BitVector m_vertexSelection;
  TopoMesh m_topoMesh;
  Array<int> m_vertices;  // ascending: number k became the k-th vertex
  BitVector m_isRemoved;  // of these

 private:
  Array<int> m_triangles;  // number k became the k-th face
  krRTB::SignalClient m_signalClient;
};

}  // namespace krGeom
