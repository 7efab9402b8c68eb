/*
 * Serves lookups in a loaded AssetFile, which stays unchanged: callers get counted definitions,
 * copies of the defaults, or a picture unpacked into a folder.
 */
#include "tremvale/assets/IAssetLibrary.h"

namespace tremvale::platform::assets {

IAssetDefinition* IAssetLibrary::findDefinition(const WideString& id) const {
  const auto found = m_file.definitions.find(id);
  if (found == m_file.definitions.end()) return nullptr;
  // Each call makes a new wrapper around the same stored defaults, so pointers to one definition
  // may differ.
  return handOver<IAssetDefinition>(new IAssetDefinition(found->second));
}

IAssetInstance* IAssetLibrary::createInstance(const IAssetDefinition* definition) const {
  return definition ? definition->defaults().copy() : nullptr;
}

bool IAssetLibrary::extractEmbeddedResource(WideString& path, const WideString& address,
                                            const WideString& folder) const {
  WideString key = address;
  // The pictures are looked up by addresses with forward slashes.
  std::ranges::replace(key, u'\\', u'/');
  const auto found = m_file.pictures.find(key);
  if (found == m_file.pictures.end()) return false;
  const std::optional<WideString> file = found->second->extractInto(folder);
  // On failure, path keeps its old content.
  if (file) path = *file;
  return file.has_value();
}

}  // namespace tremvale::platform::assets
