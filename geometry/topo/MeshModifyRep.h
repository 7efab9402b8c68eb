#pragma once

#include "geometry/topo/ArrayMap.h"
#include "geometry/topo/MeshConvertRep.h"

namespace krGeom {

// Edits the selected part of a mesh as a TopoMesh and puts the result in its place:
//
//   MeshModifyRep region(mesh, triangles, vertices, adjacency);
//   TopoMesh& topoMesh = region.extract();
//   ...  // removeVertex() for each vertex that is deleted
//   region.merge();
class MeshModifyRep : public MeshConvertRep {
 public:
  MeshModifyRep(CompactMesh& mesh, const MeshAdjTris& adjacency);  // its own selections
  MeshModifyRep(CompactMesh& mesh, const BitVector& triangles, const BitVector& vertices,
                const MeshAdjTris& adjacency);

  TopoMesh& extract() override;
  void removeVertex(TopoMeshVertex vertex);

  // What each vertex of the TopoMesh has in a channel of the mesh, by its index.
  Array<float> valuesOf(const MeshAttributes& channel) const;

  // To be called once. What was not selected comes first, in its order, then the faces and the
  // vertices of the TopoMesh in theirs, except that vertices which other triangles use keep their
  // place. Larger faces are split. Old vertices keep all their channels and lines. New ones
  // take what the channels have between the vertices where they were made, or zeros when
  // allocVertex() made them. The mesh's own selections are emptied if they were the ones to edit;
  // else they stay.
  void merge();
  // Also tells where the vertices are now: those that the mesh had, followed by those that were
  // added, -1 for one that is gone; and, if it is wanted, each vertex of the TopoMesh.
  void merge(Array<int>& vertexMap, ArrayMap<TopoMeshVertex, int>* vertexIndex);

 private:
  int placeOf(TopoMeshVertex vertex) const;
  int oldIndex(TopoMeshVertex vertex) const;
  bool isReleased(int index) const { return m_interiorVertices.isBitSet(index); }
  ArrayMap<TopoMeshVertex, int> writeVertices(Remap& moved);
  void blend(const ArrayMap<TopoMeshVertex, int>& indexOf);
  void writeTriangles(const ArrayMap<TopoMeshVertex, int>& indexOf);

  CompactMesh& m_targetMesh;
  BitVector m_interiorVertices;  // used by selected triangles only
  bool m_editsOwnSelection = false;
};

}  // namespace krGeom
