#pragma once

#include "kr/ReferenceCount.h"

namespace NacreneExt {

// A material asset, for those who hold one without knowing the asset platform.
class NacreneAssetInstanceHidden : public kr::ReferenceCount {
 protected:
  NacreneAssetInstanceHidden() = default;
};

}  // namespace NacreneExt
