#pragma once

#include "Components/NacreneExt/platform.h"
#include "krString/IString.h"

namespace NacreneExt {

// The files through which serialized assets pass, so that they can be loaded as a library.
class NacreneAssetIO {
 public:
  using IString = krString::IString;

  NacreneAssetIO() = delete;

  // False without data, or when not all of it arrived; no partial file stays.
  static bool writeBlobToFile(const IString& path, const void* data, int size);
  static bool removeBlobFile(const IString& path);  // true if no such file is left
  static bool createEmbeddedLibrary(const IString& folder, const IString& name, const void* data,
                                    int size);

  static bool isEmbedded(const assets::WideString& address);  // a picture inside serialized assets

  // Lists the addresses of an asset and of its maps on standard output.
  static void dbgDumpURIs(const assets::IAssetInstance* instance, unsigned int indent);
};

}  // namespace NacreneExt
