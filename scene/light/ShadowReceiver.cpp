#include "scene/light/ShadowReceiver.h"

#include "scene/light/ShadowCaster.h"

namespace krScene {

ShadowReceiver::ShadowReceiver() : DeletionSignalListener(true) {}

ShadowReceiver::~ShadowReceiver() {
  clearMonitoredDeletions();
  sendDeletionSignal();
}

void ShadowReceiver::setShadowCaster(ShadowCaster* caster) {
  if (caster == m_caster) return;
  clearMonitoredDeletions();
  m_caster = caster;
  if (caster) monitorDeletion(*caster);
}

void ShadowReceiver::onDeleted(ShadowCaster*) {
  m_caster = nullptr;
  onCasterDirty();
}

const krString::IString& ShadowReceiver::getOwnedObjectType() const {
  static const krString::IString kType = u"ShadowReceiver";
  return kType;
}

}  // namespace krScene
