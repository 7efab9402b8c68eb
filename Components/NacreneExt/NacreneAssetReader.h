#pragma once

#include "Components/NacreneExt/NacreneAssetInstance.h"
#include "Components/NacreneExt/NacreneAssetLibraryRequest.h"
#include "kr/unordered_map.h"
#include "kr/vector.h"
#include "krString/IString.h"

namespace NacreneExt {

// Unpacks what NacreneAssetWriter wrote: initialize, read once, extract each asset. One thread at a
// time.
class NacreneAssetReader {
 public:
  using IString = krString::IString;

  NacreneAssetReader() = default;
  ~NacreneAssetReader() { cleanup(); }
  NacreneAssetReader(const NacreneAssetReader&) = delete;
  NacreneAssetReader& operator=(const NacreneAssetReader&) = delete;

  // `libraryFile` holds the same bytes as are read. Its pictures become files below
  // `textureFolder` and stay there. Where either is missing, the assets keep their pictures to
  // themselves.
  bool initialize(const IString& libraryFile, const IString& textureFolder);
  void cleanup();  // unloads what was loaded; the assets live on

  bool read(const void* data, std::size_t size);
  bool read(const IString& path);  // may throw core::IOException

  // The caller releases it. Null for an unknown id, and for a linked asset without its library.
  assets::IAssetInstance* extractAsset(const IString& id);
  // Always a handle, if need be one without an asset.
  kr::Reference<NacreneAssetInstanceHidden> extractAssetH(const IString& id);

  void extractedTextureFiles(kr::vector<IString>& files) const;

 private:
  bool read(core::io::IDataReadStream& stream);
  void extractEmbeddedResources(assets::IAssetInstance& asset);
  void extractEmbeddedResource(assets::IUriValue& addresses, int i);

  kr::Reference<assets::IDeserializer> m_deserializer;
  NacreneAssetLibraryRequest* m_request = nullptr;  // owned; ends by Destroy()
  kr::Reference<const assets::IAssetLibrary> m_library;
  IString m_textureFolder;
  kr::unordered_map<IString, IString> m_extracted;  // the file of each address
};

}  // namespace NacreneExt
