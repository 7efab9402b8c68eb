/*
 * Gives access to the process's library manager and initialises it exactly once, even if several
 * threads make the first call together. The others wait until it is ready.
 */
#include "Components/NacreneExt/NacreneAssetLibraryManager.h"

#include <mutex>

namespace NacreneExt {

assets::IAssetLibraryManager* NacreneAssetLibraryManager::get() {
  static std::once_flag initialized;
  assets::IAssetLibraryManager* manager = assets::GetIAssetLibraryManager();
  std::call_once(initialized, [&] { manager->initialize(); });
  return manager;
}

void NacreneAssetLibraryManager::shutdown() { get()->shutdown(); }

}  // namespace NacreneExt
