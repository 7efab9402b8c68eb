#pragma once

#include "krGeom/TopoMesh.h"
#include "krNQ/nqCompactSpline.h"

namespace krModeling {

// Imprints curves into a mesh, which must outlive it, to within 0.01 or, on meshes below 100 in
// size, a ten-thousandth of that.
class TopoMeshScoreCurve {
 public:
  explicit TopoMeshScoreCurve(krGeom::TopoMesh& mesh) : m_mesh(&mesh) {}

  // Lays edges along the curve as it is seen along the normal, on all layers of the mesh. Ends that
  // hang free inside the mesh are cut back; false when nothing is left. Whatever the result, all
  // faces are first cut into triangles, and at last into quads around their middles.
  //
  // So each call makes six faces of every quad. Lay several outlines in at once, by
  // meshProjectCurve and krGeom::meshScore.
  bool operator()(const krNQ::nqCompactSpline& curve, const krLinear::Normal& normal);

 private:
  krGeom::TopoMesh* m_mesh;
};

}  // namespace krModeling
