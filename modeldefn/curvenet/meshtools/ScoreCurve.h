#pragma once

#include "krGeom/TopoMesh.h"
#include "krNQ/nqCompactSpline.h"

namespace krModeling {

// Imprints curves into a mesh, which must outlive it. Its tolerances are fixed, and fit meshes
// whose edges are well above 0.1 long.
class TopoMeshScoreCurve {
 public:
  explicit TopoMeshScoreCurve(krGeom::TopoMesh& mesh) : m_mesh(&mesh) {}

  // Lays edges along the curve as it is seen along the normal, on all layers of the mesh. Ends that
  // hang free inside the mesh are cut back; false when nothing is left. Whatever the result, all
  // faces are first cut into triangles, and at last into quads around their middles.
  bool operator()(const krNQ::nqCompactSpline& curve, const krLinear::Normal& normal);

 private:
  krGeom::TopoMesh* m_mesh;
};

}  // namespace krModeling
