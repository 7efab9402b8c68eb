#include "Components/NacreneExt/NacreneAssetLibraryRequest.h"

#include "Components/NacreneExt/NacreneAssetLibraryManager.h"

namespace NacreneExt {

const assets::IAssetLibrary* NacreneAssetLibraryRequest::RequestLibrary(
    const assets::LibraryInfo& info) {
  assets::IAssetLibraryManager* manager = NacreneAssetLibraryManager::get();
  if (const assets::IAssetLibrary* known = manager->findLibrary(info.id)) return known;
  const assets::IAssetLibrary* library = manager->loadLibrary(info.location);
  if (!library) return nullptr;
  if (info.id.empty() || library->getId() != info.id) {  // each request would load it once more
    manager->unloadLibrary(library);
    return nullptr;
  }
  m_loaded.push_back(library);
  return library;
}

void NacreneAssetLibraryRequest::Destroy() {
  for (const auto& library : m_loaded)
    NacreneAssetLibraryManager::get()->unloadLibrary(library.get());
  delete this;
}

}  // namespace NacreneExt
