#pragma once

#include "tremvale/assets.h"

namespace NacreneExt {

namespace assets = tremvale::platform::assets;
namespace core = tremvale::platform::core;

}  // namespace NacreneExt
