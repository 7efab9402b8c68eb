/*
 * Turns serialized assets back into instances and their embedded pictures into files. initialize()
 * provides the deserializer, the library request and the library from which pictures are taken;
 * read() feeds the deserializer; extractAsset() then resolves one asset and walks through its
 * properties and connected maps. m_extracted remembers the file of each embedded address, so a
 * picture that several assets share is extracted once.
 */
#include "Components/NacreneExt/NacreneAssetReader.h"

#include "Components/NacreneExt/FileDataStream.h"
#include "Components/NacreneExt/NacreneAssetIO.h"
#include "Components/NacreneExt/NacreneAssetLibraryManager.h"
#include "Components/NacreneExt/VQCMemStream.h"
#include "krOS/File.h"

namespace NacreneExt {

using core::string::toIString;
using core::string::toWide;

bool NacreneAssetReader::initialize(const IString& libraryFile, const IString& textureFolder) {
  // Lets a reader be used again: the old request has to unload its libraries before it is
  // replaced.
  cleanup();
  assets::IAssetLibraryManager* manager = NacreneAssetLibraryManager::get();
  m_deserializer = assets::adopt(manager->createDeserializer());
  m_request = new NacreneAssetLibraryRequest;
  // Null if the file can't be loaded. That isn't a failure here: assets can still be read, but
  // their pictures aren't extracted.
  m_library = manager->loadLibrary(toWide(libraryFile));
  m_textureFolder = krOS::File(textureFolder).isDirectory() ? textureFolder : IString();
  // The same addresses may come again with another folder. Cleared here and not in cleanup(), so
  // the list of files can still be fetched after that.
  m_extracted.clear();
  return true;
}

void NacreneAssetReader::cleanup() {
  m_deserializer.reset();
  // Clearing the pointer keeps a second cleanup(), such as the destructor's, from destroying the
  // request twice.
  if (m_request) std::exchange(m_request, nullptr)->Destroy();
  if (m_library) NacreneAssetLibraryManager::get()->unloadLibrary(m_library.get());
  m_library.reset();
}

bool NacreneAssetReader::read(const void* data, std::size_t size) {
  if (!data || size == 0) return false;
  VQCMemStream stream;
  stream.write(data, size);
  return read(stream);
}

bool NacreneAssetReader::read(const IString& path) {
  FileDataStream stream(path.asWChar(), u"rb", FileDataStream::kUsualBufferSize);
  return stream.openForRead() && read(stream);
}

bool NacreneAssetReader::read(core::io::IDataReadStream& stream) {
  // The request is set and cleared together with the deserializer, so one test covers both.
  return m_deserializer && m_deserializer->read(stream, *m_request);
}

assets::IAssetInstance* NacreneAssetReader::extractAsset(const IString& id) {
  if (!m_deserializer) return nullptr;
  const auto asset = assets::adopt(m_deserializer->extractAsset(toWide(id)));
  if (asset && m_library) {
    // Resolved before the walk, so that the walk sees the complete asset.
    if (asset->isUnresolved() && !asset->resolve(*m_request)) return nullptr;
    extractEmbeddedResources(*asset);
  }
  return assets::handOver(asset);
}

kr::Reference<NacreneAssetInstanceHidden> NacreneAssetReader::extractAssetH(const IString& id) {
  return new NacreneAssetInstance(extractAsset(id));
}

// Goes down through the maps: a bitmap connected to a material's color is reached in the second
// call.
void NacreneAssetReader::extractEmbeddedResources(assets::IAssetInstance& asset) {
  for (const auto& property : asset.properties()) {
    if (auto* addresses = property->valueAs<assets::IUriValue>())
      for (int i = 0; i < addresses->count(); ++i) extractEmbeddedResource(*addresses, i);
    if (const auto map = assets::adopt(property->connectedInstance()))
      extractEmbeddedResources(*map);
  }
}

void NacreneAssetReader::extractEmbeddedResource(assets::IUriValue& addresses, int i) {
  const assets::WideString address = addresses.entries()[i];
  if (!NacreneAssetIO::isEmbedded(address)) return;
  const IString key = toIString(address);
  if (!m_extracted.contains(key)) {
    assets::WideString path;
    // A failure isn't remembered: the embedded address stays, and the next asset that has it tries
    // again. m_library can't be null, since extractAsset() tested it before the walk.
    if (!m_library->extractEmbeddedResource(path, address, toWide(m_textureFolder))) return;
    m_extracted[key] = toIString(path);
  }
  addresses.setExtracted(toWide(m_extracted[key]), i);
}

void NacreneAssetReader::extractedTextureFiles(kr::vector<IString>& files) const {
  // The list is replaced, not extended, and has one file for each address however many assets use
  // it.
  files.clear();
  for (const auto& [address, file] : m_extracted) files.append(file);
}

}  // namespace NacreneExt
