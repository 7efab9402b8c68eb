#pragma once

#include "kr/map.h"
#include "kr/vector.h"
#include "krGeom/TopoMesh.h"

namespace krGeom {

// Meant to pave a boundary into a mesh, given the normals at its vertices. At present it leaves the
// mesh as it is and reports success. Refers to its arguments, which must outlive it.
class TopoMeshPaveImprintBoundary {
 public:
  TopoMeshPaveImprintBoundary(const kr::vector<TopoMeshVertex>& boundary,
                              const kr::map<TopoMeshVertex, krLinear::Normal>& normals)
      : m_boundary(&boundary), m_normals(&normals) {}

  bool operator()(TopoMesh&, int) const { return true; }

 private:
  const kr::vector<TopoMeshVertex>* m_boundary;
  const kr::map<TopoMeshVertex, krLinear::Normal>* m_normals;
};

}  // namespace krGeom
