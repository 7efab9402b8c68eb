#pragma once

#include <vector>

#include "Components/NacreneExt/platform.h"

namespace NacreneExt {

// Loads the libraries that serialized assets ask for while they are read.
class NacreneAssetLibraryRequest : public assets::ILibraryRequest {
 public:
  // One that is loaded already, else the one at the location, provided that it has that id. Others
  // may unload it meanwhile.
  const assets::IAssetLibrary* RequestLibrary(const assets::LibraryInfo& info) override;

  // Unloads those that this request loaded, and deletes it. The destructor alone unloads nothing.
  void Destroy();

 private:
  std::vector<kr::Reference<const assets::IAssetLibrary>> m_given;
  std::vector<const assets::IAssetLibrary*> m_loaded;  // those of them that this request loaded
};

}  // namespace NacreneExt
