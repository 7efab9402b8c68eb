/*
 * Keeps the list of library locations and the list of loaded libraries, both under one mutex. A
 * library file is read before the lock is taken, then joins the list, which holds a count on it
 * until unloadLibrary() or shutdown(). Serializers and deserializers are only created here, and
 * their callers own them.
 */
#include "tremvale/assets/IAssetLibraryManager.h"

#include <dlfcn.h>
#include <fcntl.h>

#include "krOS/AppMain.h"
#include "krOS/File.h"

namespace tremvale::platform::assets {
namespace {

using core::string::toWide;
using krOS::Filename;
using krString::IString;

IString folderOfThisLibrary() {
  static const char anchor = 0;
  Dl_info info{};
  // The address of a static variable lies within this shared library, so dladdr() tells which file
  // it was loaded from.
  dladdr(&anchor, &info);
  return Filename(IString(info.dli_fname, krString::kMultibyte)).dirname().getPath();
}

LibraryLocation systemLibraryBelow(const IString& folder) {
  return {LibraryLocation::kSystem,
          toWide(Filename::join(folder, u"Assets/Library/System.trvllib")),
          toWide(Filename::join(folder, u"Assets/Textures/"))};
}

}  // namespace

void IAssetLibraryManager::initialize() {
  // The order counts: linked assets look for their library in the locations from first to last.
  addLocation(systemLibraryBelow(krOS::AppMain::getInstance().getBaseLocation()));
  addLocation(systemLibraryBelow(folderOfThisLibrary()));
}

void IAssetLibraryManager::shutdown() {
  const std::lock_guard lock(m_mutex);
  // This drops only the manager's counts; whoever holds a reference keeps the library.
  m_libraries.clear();
  m_locations.clear();
}

ISerializer* IAssetLibraryManager::createSerializer(SerializerOptions options) const {
  return handOver<ISerializer>(new ISerializer(options));
}

IDeserializer* IAssetLibraryManager::createDeserializer() const {
  return handOver<IDeserializer>(new IDeserializer);
}

const IAssetLibrary* IAssetLibraryManager::loadLibrary(const WideString& path) {
  const IString name = core::string::toIString(path);
  krOS::FileStatus status;
  krOS::File::query(name, status);
  if (!status.isFile()) return nullptr;  // the path may come from a model and name a device
  const krOS::Descriptor descriptor(name, O_RDONLY);
  const auto source = [&](void* buffer, std::size_t size) -> std::size_t {
    // A read error becomes 0, the same as the end of the file, so that the negative result can't
    // turn into a huge size.
    return std::max<std::int64_t>(descriptor.read(buffer, size), 0);
  };
  std::optional<AssetFile> file = AssetFile::read(source, path);
  if (!file) return nullptr;
  const std::lock_guard lock(m_mutex);
  // The pointer carries no count and is valid only while the list holds the library. Loading a
  // path twice gives two entries.
  return m_libraries.emplace_back(new IAssetLibrary(std::move(*file))).get();
}

kr::Reference<const IAssetLibrary> IAssetLibraryManager::findLibrary(const WideString& id) const {
  const std::lock_guard lock(m_mutex);
  for (const auto& library : m_libraries)
    if (!id.empty() && library->getId() == id) return library;
  return nullptr;
}

bool IAssetLibraryManager::unloadLibrary(const IAssetLibrary* library) {
  const std::lock_guard lock(m_mutex);
  // The pointer is only compared, not followed, so an unknown one just gives false.
  return std::erase(m_libraries, library) > 0;
}

void IAssetLibraryManager::addLocation(LibraryLocation location) {
  const std::lock_guard lock(m_mutex);
  m_locations.push_back(std::move(location));
}

std::vector<LibraryLocation> IAssetLibraryManager::libraryLocations() const {
  const std::lock_guard lock(m_mutex);
  return m_locations;
}

IAssetLibraryManager* GetIAssetLibraryManager() {
  static auto* const manager = new IAssetLibraryManager;  // outlives every static that uses it
  return manager;
}

}  // namespace tremvale::platform::assets
