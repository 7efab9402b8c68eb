/*
 * Answers for the NURBS surface where there is one, also beneath a trimmed face, and falls back on
 * the mesh otherwise.
 */
#include "occlusion/Surface.h"

#include "tessellation/surface/PointSampling.h"

namespace krOcclusion {

void Surface::getForm(bool& closedU, bool& closedV) const {
  const auto isClosed = [](int form) { return form == 1 || form == 2; };  // 2 is periodic
  closedU = isClosed(nurbs()->formu);
  closedV = isClosed(nurbs()->formv);
}

void Surface::getDomain(krLinear::Range2d& domain) const {
  const krNQ::nqCompactSurface compact(nurbs());
  compact.getUDomain(domain.min.x, domain.max.x);
  compact.getVDomain(domain.min.y, domain.max.y);
}

krLinear::Range2d Surface::textureDomain(bool useMeshUvRange) const {
  krLinear::Range2d domain;
  // The mesh's range wins only on request or for want of a surface; a mesh without uvs leaves the
  // choice to the surface, and with neither the range stays as constructed.
  if (mesh && mesh->getUVs() && (useMeshUvRange || !nurbs()))
    domain = mesh->getUVRange();
  else if (nurbs())
    getDomain(domain);
  return domain;
}

void Surface::sample(krGeom::GridMesh& grid, bool normals, krGeom::BitVector* valid) const {
  const krString::CString& uvs = krGeom::PointMesh::UVsName;
  if (!nurbs()) {
    krTess::sampleMesh(mesh.get(), grid, uvs, normals, reverseNormals, valid);
    return;
  }
  // The face only says which points are on it: those beside it need their true places too.
  if (face && valid) krTess::sampleFace(face, grid, uvs, false, false, valid);
  // With a face `valid` is held back, or the untrimmed surface would replace what the face has
  // just written there.
  krTess::sampleSurface(nurbs(), grid, uvs, normals, reverseNormals, face ? nullptr : valid);
}

}  // namespace krOcclusion
