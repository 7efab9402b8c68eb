/*
 * Answers requests for libraries by id: first from those given before, then from those the manager
 * knows, and last by loading the file at the location. Libraries loaded here are noted apart, so
 * that Destroy() leaves those of others loaded.
 */
#include "Components/NacreneExt/NacreneAssetLibraryRequest.h"

#include <algorithm>

#include "Components/NacreneExt/NacreneAssetLibraryManager.h"

namespace NacreneExt {

const assets::IAssetLibrary* NacreneAssetLibraryRequest::RequestLibrary(
    const assets::LibraryInfo& info) {
  const auto given =
      std::ranges::find(m_given, info.id, [](auto& known) { return known->getId(); });
  if (given != m_given.end()) return given->get();
  assets::IAssetLibraryManager* manager = NacreneAssetLibraryManager::get();
  // Not noted in m_loaded, because whoever loaded it will unload it.
  if (const auto known = manager->findLibrary(info.id)) return m_given.emplace_back(known).get();
  const assets::IAssetLibrary* library = manager->loadLibrary(info.location);
  if (!library) return nullptr;
  if (info.id.empty() || library->getId() != info.id) {  // each request would load it once more
    manager->unloadLibrary(library);
    return nullptr;
  }
  // The plain pointer stays valid because m_given holds a count of the same library.
  m_loaded.push_back(library);
  return m_given.emplace_back(library).get();
}

void NacreneAssetLibraryRequest::Destroy() {
  for (const assets::IAssetLibrary* library : m_loaded)
    NacreneAssetLibraryManager::get()->unloadLibrary(library);
  // The request must therefore come from new, and not be used afterwards.
  delete this;
}

}  // namespace NacreneExt
