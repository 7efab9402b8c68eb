#pragma once

#include <mutex>
#include <vector>

#include "tremvale/assets/serializers.h"

namespace tremvale::platform::assets {

struct LibraryLocation {
  static constexpr int kSystem = 3;

  int type;
  WideString path;         // of the library file
  WideString texturePath;  // the folder of its pictures, with a separator at the end
};

// Knows where libraries lie and which are loaded. Any thread may call it.
class IAssetLibraryManager {
 public:
  // Adds the system library "Assets/Library/System.trvllib": first the installation's, below its
  // base folder, then the one beside this shared library.
  void initialize();
  void shutdown();  // unloads all libraries and forgets all locations

  ISerializer* createSerializer(SerializerOptions options) const;
  IDeserializer* createDeserializer() const;

  // Null unless the path names a sound, regular file. Each call gives a library of its own, to be
  // unloaded by its caller.
  const IAssetLibrary* loadLibrary(const WideString& path);
  // The first one loaded, or null. Whoever loaded it may unload it at any time.
  kr::Reference<const IAssetLibrary> findLibrary(const WideString& id) const;
  bool unloadLibrary(const IAssetLibrary* library);  // false if it isn't loaded

  void addLocation(LibraryLocation location);
  std::vector<LibraryLocation> libraryLocations() const;

 private:
  mutable std::mutex m_mutex;
  std::vector<LibraryLocation> m_locations;
  std::vector<kr::Reference<const IAssetLibrary>> m_libraries;
};

IAssetLibraryManager* GetIAssetLibraryManager();  // never null

}  // namespace tremvale::platform::assets
