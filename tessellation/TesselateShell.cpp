/*
 * Passes each call on to a tessShellTovra, which does the work, so that users of the class need
 * not know that type. The implementation gets a reference to this object along with the shell, and
 * lives exactly as long as it.
 */
#include "tessellation/TesselateShell.h"

#include "tessellation/shell/tessShellTovra.h"

namespace krTess {

TesselateShell::TesselateShell(nq_shell* shell, const TessellationProperties& properties)
    : Tesselator(properties), m_impl(std::make_unique<tessShellTovra>(*this, shell)) {}

// Defined here and not in the class, because the unique_ptr can delete a tessShellTovra only where
// that type is complete.
TesselateShell::~TesselateShell() = default;

void TesselateShell::setIsSurface() { m_impl->setIsSurface(); }

bool TesselateShell::compute() { return m_impl->compute(); }

bool TesselateShell::recompute(nq_face* face, const TessellationProperties& properties,
                               kr::vector<int>& changed) {
  return m_impl->recompute(face, properties, changed);
}

const nq_shell* TesselateShell::getShell() const { return m_impl->getShell(); }

int TesselateShell::getNumFaces() const { return m_impl->getNumFaces(); }

kr::Reference<krGeom::CompactMesh> TesselateShell::getMesh(int face, bool create) {
  return m_impl->getMesh(face, create);
}

kr::Reference<krGeom::CompactMesh> TesselateShell::getMesh(const nq_tedge* edge, bool create) {
  return m_impl->getMesh(edge, create);
}

const FaceData* TesselateShell::getFaceData(int face) { return m_impl->getFaceData(face); }

}  // namespace krTess
