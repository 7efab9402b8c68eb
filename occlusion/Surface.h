#pragma once

#include "krGeom/CompactMesh.h"
#include "nq/nq_records.h"
#include "occlusion/Octree.h"

namespace krOcclusion {

// What gets one texture: a trimmed face, else a NURBS surface, else just a mesh with uvs and
// normals. Pointers are borrowed.
struct Surface {
  const nq_face* face = nullptr;
  const nq_surface* surface = nullptr;
  // Into the space of the occluders. One that mirrors turns the normals over: set reverseNormals.
  krLinear::AffineMatrixFlt transform;
  kr::Reference<krGeom::CompactMesh> mesh;
  // With this, points of a NURBS surface are moved onto its mesh, which would else shade them.
  const Octree* meshOctree = nullptr;
  bool reverseNormals = false;

  const nq_surface* nurbs() const { return face ? face->srf : surface; }
  // These three are for NURBS surfaces.
  void getForm(bool& closedU, bool& closedV) const;
  void getSpans(int& spansU, int& spansV) const { spansU = nurbs()->nsu, spansV = nurbs()->nsv; }
  void getDomain(krLinear::Range2d& domain) const;

  // The (u, v) that its texture covers; without area if there is nothing to bake.
  krLinear::Range2d textureDomain(bool useMeshUvRange) const;
  // Gives the points of a grid the places of their uvs, before the transform. `valid` may be null;
  // else it tells which lie on the surface.
  void sample(krGeom::GridMesh& grid, bool normals, krGeom::BitVector* valid) const;
};

inline bool hasArea(const krLinear::Range2d& domain) {
  return domain.size().x > 0 && domain.size().y > 0 && std::isfinite(domain.area());
}

}  // namespace krOcclusion
