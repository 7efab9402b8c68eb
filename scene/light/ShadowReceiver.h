#pragma once

#include "support/objects/OwnedObject.h"
#include "support/paging/SignalListener.h"

namespace krScene {

class ShadowCaster;

// The link from appearances, its owners, to one caster. It outlives the caster as long as an
// appearance holds it.
class ShadowReceiver : public kr::Thing,
                       public krSupport::OwnedObject,
                       public krSupport::DeletionSignaller<ShadowReceiver>,
                       private krSupport::DeletionSignalListener<ShadowCaster> {
 public:
  ShadowReceiver();
  ~ShadowReceiver() override;

  ShadowCaster* getShadowCaster() const { return m_caster; }  // null after its end
  void setShadowCaster(ShadowCaster* caster);

  void onCasterDirty() { dirtyOwners(); }
  void onDeleted(ShadowCaster* caster) override;

  const krString::IString& getOwnedObjectType() const override;

 private:
  ShadowCaster* m_caster = nullptr;
};

}  // namespace krScene
