#pragma once

#include "kr/list.h"
#include "kr/unordered_map.h"
#include "krGeom/CompactMesh.h"
#include "krGeom/TopoMesh.h"
#include "krGeom/adjacency.h"

namespace krGeom {

// Splits a mesh by the faces of a TopoMesh that its triangles were made from. Refers to the mesh
// and to the map; copies do too.
class FaceMapMeshPartition {
 public:
  // The remap gives triangles numbers, of which the map says to which face they belong.
  FaceMapMeshPartition(const CompactMesh& mesh, kr::unordered_map<int, TopoMeshFace>& faceMap,
                       const Remap& triangleToNumber);

  // A subset for each face, in the order in which the map names them; without triangles when there
  // are none. All faces in the map become null, so a second call finds nothing. The last argument
  // has no effect.
  kr::list<kr::Reference<MeshSubset>> partition(
      kr::unordered_map<TopoMeshFace, kr::Reference<MeshSubset>>& subsetOfFace, int sizeHint);

 private:
  const CompactMesh* m_mesh;
  kr::unordered_map<int, TopoMeshFace>* m_faceMap;
  ArrayOfSets m_trianglesOfNumber;
};

}  // namespace krGeom
