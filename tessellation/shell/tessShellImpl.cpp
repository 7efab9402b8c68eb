/*
 * Creates result meshes on demand and keeps them by face number or by edge, along with face data
 * that is derived from a mesh when first asked for.
 */
#include "tessellation/shell/tessShellImpl.h"

namespace krTess {

tessShellImpl::Mesh tessShellImpl::getMesh(int face, bool create) {
  if (face < 0 || (face >= m_faceMeshes.size() && !create)) return nullptr;
  // Asking for face 5 of an empty list makes six entries, of which the first five stay null until
  // they are requested with create.
  if (face >= m_faceMeshes.size()) m_faceMeshes.setSize(face + 1);
  return create && !m_faceMeshes[face] ? replaceMesh(face) : m_faceMeshes[face];
}

tessShellImpl::Mesh tessShellImpl::getMesh(const nq_tedge* edge, bool create) {
  // Looked up with find because the index operator would add a null entry even without create.
  if (const auto found = m_edgeMeshes.find(edge); found != m_edgeMeshes.end()) return found.value();
  return create ? m_edgeMeshes[edge] = new krGeom::CompactMesh : nullptr;
}

tessShellImpl::Mesh tessShellImpl::replaceMesh(int face) {
  return m_faceMeshes[face] = new krGeom::CompactMesh;
}

const FaceData* tessShellImpl::getFaceData(int face) {
  const Mesh mesh = getMesh(face, false);
  if (!mesh) return nullptr;
  std::unique_ptr<FaceData>& data = m_faceData[face];
  if (!data) data.reset(createFaceData(mesh.get()));
  return data.get();
}

void tessShellImpl::clearResults() {
  m_faceMeshes.clear();
  m_edgeMeshes.clear();
  m_faceData.clear();
}

}  // namespace krTess
