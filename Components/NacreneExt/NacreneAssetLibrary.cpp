/*
 * Loads a material library through the shared manager, derives the folders that belong to it from
 * its path, and creates asset instances from its definitions. Both public ways of loading end in
 * load(), which sets the handle, the id and the paths. Creation then finds a definition by id and
 * instantiates it. Before loading and after unloading the handle is null, and creation gives null.
 */
#include "Components/NacreneExt/NacreneAssetLibrary.h"

#include "Components/NacreneExt/NacreneAssetLibraryManager.h"
#include "krOS/Filename.h"

namespace NacreneExt {

using core::string::toIString;
using core::string::toWide;

bool NacreneAssetLibrary::loadSystemLibrary() {
  // The first system location that loads wins; the rest aren't tried.
  for (const auto& location : NacreneAssetLibraryManager::get()->libraryLocations())
    if (location.type == assets::LibraryLocation::kSystem &&
        load(toIString(location.path), toIString(location.texturePath)))
      return true;
  return false;
}

bool NacreneAssetLibrary::loadAlternativeLibrary(const IString& path) {
  using krOS::Filename;
  const Filename parent = Filename(path).dirname().dirname();
  return load(path, Filename::join(parent.getPath(), u"Textures") + Filename::separator());
}

bool NacreneAssetLibrary::load(const IString& path, const IString& texturePath) {
  m_path = path;
  m_texturePath = texturePath;
  // Assigning drops this object's hold on an earlier library but doesn't unload it; where that is
  // wanted, unloadLibrary() has to come first.
  m_library = NacreneAssetLibraryManager::get()->loadLibrary(toWide(path));
  if (!m_library) return false;
  m_id = toIString(m_library->getId());
  determineLibraryDefinitionDir();
  return true;
}

void NacreneAssetLibrary::determineLibraryDefinitionDir() {
  const IString suffix = u".trvllib";
  const unsigned at = m_path.rfind(suffix);
  // Only the last suffix goes, wherever it stands: "B/a.trvllib.trvllib.old" gives
  // "B/a.trvllib.old.qmm". Without one the folder stays as it was. The copy keeps m_path whole.
  if (at != IString::npos) m_definitionDir = IString(m_path).erase(at, suffix.length()) + u".qmm";
}

bool NacreneAssetLibrary::unloadLibrary() {
  // The exchanged reference lives until the call returns, so the pointer stays valid during it. A
  // second call passes null.
  return NacreneAssetLibraryManager::get()->unloadLibrary(std::exchange(m_library, nullptr).get());
}

assets::IAssetInstance* NacreneAssetLibrary::createAsset(const IString& classId) const {
  // In "NcrMaterial::Metal" the last colon is at 12, so "Metal" from 13 on is looked up.
  // "NcrMaterialMetal" has no colon and gives null, while "Other::Metal" is looked up whole.
  if (classId.find(u"NcrMaterial") != 0) return createAsset(library(), classId);
  const unsigned colon = classId.rfind(u':');
  return colon == IString::npos ? nullptr : createAsset(library(), classId.substr(colon + 1));
}

assets::IAssetInstance* NacreneAssetLibrary::createAsset(const assets::IAssetLibrary* library,
                                                         const IString& id) {
  // The definition comes with a count, which is released here once the instance is made.
  const auto definition = assets::adopt(getAssetDefinition(library, id));
  return definition ? library->createInstance(definition.get()) : nullptr;
}

assets::IAssetDefinition* NacreneAssetLibrary::getAssetDefinition(
    const assets::IAssetLibrary* library, const IString& id) {
  return library ? library->findDefinition(toWide(id)) : nullptr;
}

// Asks the manager, so it also finds libraries that other objects loaded.
kr::Reference<const assets::IAssetLibrary> NacreneAssetLibrary::getAssetLibrary(const IString& id) {
  return NacreneAssetLibraryManager::get()->findLibrary(toWide(id));
}

}  // namespace NacreneExt
