#pragma once

#include "Components/NacreneExt/platform.h"

namespace NacreneExt {

// The way to the process's one library manager, from any thread.
class NacreneAssetLibraryManager {
 public:
  NacreneAssetLibraryManager() = delete;

  static assets::IAssetLibraryManager* get();  // initialises it the first time; never null
  static void shutdown();                      // for the host; get() doesn't initialise it again
};

}  // namespace NacreneExt
