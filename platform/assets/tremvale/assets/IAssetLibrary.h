#pragma once

#include "tremvale/assets/AssetFile.h"

namespace tremvale::platform::assets {

// A kind of material or map, with the values that a new one has.
class IAssetDefinition : public Counted {
 public:
  explicit IAssetDefinition(kr::Reference<const IAssetInstance> defaults)
      : m_defaults(std::move(defaults)) {}

  const IAssetInstance& defaults() const { return *m_defaults; }

 private:
  const kr::Reference<const IAssetInstance> m_defaults;
};

// A loaded library file. It never changes, so any thread may use it. It lives until the manager
// unloads it, or longer for whoever holds a kr::Reference.
class IAssetLibrary : public Counted {
 public:
  explicit IAssetLibrary(AssetFile file) : m_file(std::move(file)) {}

  const WideString& getId() const { return m_file.id; }

  IAssetDefinition* findDefinition(const WideString& id) const;  // null if there is none
  IAssetInstance* createInstance(const IAssetDefinition* definition) const;

  // Makes the picture of a "vqc:?asset=" address a file in the folder; `path` tells which.
  bool extractEmbeddedResource(WideString& path, const WideString& address,
                               const WideString& folder) const;

 private:
  const AssetFile m_file;
};

// Asked for the libraries that linked assets need.
struct ILibraryRequest {
  // Null if it can't be had. The library lives as long as the request.
  virtual const IAssetLibrary* RequestLibrary(const LibraryInfo& info) = 0;
  virtual ~ILibraryRequest() = default;
};

}  // namespace tremvale::platform::assets
