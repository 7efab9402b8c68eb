#pragma once

#include <cstdint>

#include "Components/NacreneExt/NacreneAssetInstance.h"
#include "krString/IString.h"

namespace NacreneExt {

// Packs material assets and their pictures: initialize, register each asset, write once. One
// thread at a time.
class NacreneAssetWriter {
 public:
  // Linked assets are smaller, but can be read only where their library is.
  explicit NacreneAssetWriter(bool linkToLibraries) : m_linkToLibraries(linkToLibraries) {}
  NacreneAssetWriter(const NacreneAssetWriter&) = delete;
  NacreneAssetWriter& operator=(const NacreneAssetWriter&) = delete;

  bool initialize();
  void cleanup() { m_serializer.reset(); }

  // `id` is what the reader is to be asked for; empty after a failure.
  bool registerAsset(const assets::IAssetInstance& asset, krString::IString& id);
  // A handle without an asset gives false and leaves `id` as it is.
  bool registerAssetH(kr::Reference<NacreneAssetInstanceHidden> handle, krString::IString& id);

  // The caller frees `data` with free(). Null and 0 after a failure.
  bool write(void*& data, std::int64_t& size);
  bool write(const krString::IString& path);  // a failure leaves an old file as it was

 private:
  bool write(core::io::IDataStream& stream);

  kr::Reference<assets::ISerializer> m_serializer;
  const bool m_linkToLibraries;
};

}  // namespace NacreneExt
