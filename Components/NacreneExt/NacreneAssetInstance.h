#pragma once

#include "Components/NacreneExt/NacreneAssetInstanceHidden.h"
#include "Components/NacreneExt/platform.h"

namespace NacreneExt {

class NacreneAssetInstance : public NacreneAssetInstanceHidden {
 public:
  // Takes over the caller's count of the instance, which may be null.
  explicit NacreneAssetInstance(assets::IAssetInstance* instance)
      : m_instance(assets::adopt(instance)) {}

  assets::IAssetInstance* getAssetInstance() { return m_instance.get(); }  // borrowed
  const assets::IAssetInstance* getAssetInstance() const { return m_instance.get(); }

 private:
  const kr::Reference<assets::IAssetInstance> m_instance;
};

}  // namespace NacreneExt
