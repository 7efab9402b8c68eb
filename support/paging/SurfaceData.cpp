#include "support/paging/SurfaceData.h"

namespace krSupport {

krNQ::nqCompactSurface* SurfaceDatum::surface() const {
  if (!m_surface && m_face && m_face->srf)
    m_surface = std::make_unique<krNQ::nqCompactSurface>(m_face->srf);
  return m_surface.get();
}

void SurfaceDatum::setSurface(krNQ::nqCompactSurface* surface) {
  if (surface != m_surface.get()) m_surface.reset(surface);
}

const krString::IString& SurfaceData::getOwnedObjectType() const {
  static const krString::IString type = u"SurfaceData";
  return type;
}

void SurfaceData::setLoadState(LoadState state) {
  if (state != kLoaded) keepInMemory();
  m_loadState = state;
}

bool SurfaceData::unloadUnlessGuarded() {
  kr::vector<kr::Reference<SurfaceDatum>> released;  // freed after the lock has gone
  const std::lock_guard lock(m_stateMutex);
  if (m_loadState != kLoaded || !mayUnload()) return false;
  swap(released);
  m_loaderSerial = kNoLoader;
  m_loadState = kUnloaded;
  return true;
}

}  // namespace krSupport
