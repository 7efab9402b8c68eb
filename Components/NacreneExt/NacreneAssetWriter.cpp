/*
 * Hands assets to a serializer obtained from the library manager and delivers the packed result as
 * a malloc block or as a file. Both public ways of writing fill a memory stream first and share
 * the private overload, which opens that stream, serializes and closes it. Without a successful
 * initialize(), registering and writing report failure.
 */
#include "Components/NacreneExt/NacreneAssetWriter.h"

#include "Components/NacreneExt/NacreneAssetLibraryManager.h"
#include "Components/NacreneExt/VQCMemStream.h"
#include "krOS/ProtectedWrite.h"

namespace NacreneExt {

bool NacreneAssetWriter::initialize() {
  m_serializer = assets::adopt(NacreneAssetLibraryManager::get()->createSerializer(
      {.embedPictures = true, .linkToLibraries = m_linkToLibraries}));
  return m_serializer != nullptr;
}

bool NacreneAssetWriter::registerAsset(const assets::IAssetInstance& asset, krString::IString& id) {
  assets::WideString given;
  const bool registered = m_serializer && m_serializer->registerAsset(asset, given);
  id = core::string::toIString(given);
  return registered;
}

bool NacreneAssetWriter::registerAssetH(kr::Reference<NacreneAssetInstanceHidden> handle,
                                        krString::IString& id) {
  const auto* holder = dynamic_cast<const NacreneAssetInstance*>(handle.get());
  return holder && holder->getAssetInstance() && registerAsset(*holder->getAssetInstance(), id);
}

bool NacreneAssetWriter::write(void*& data, std::int64_t& size) {
  VQCMemStream stream;
  size = write(stream) ? stream.dataSize() : 0;
  data = size > 0 ? stream.releaseBufferToCaller() : nullptr;
  // A null block despite a positive size means that memory ran out; the size must then not promise
  // bytes.
  if (!data) size = 0;
  return data != nullptr;
}

bool NacreneAssetWriter::write(const krString::IString& path) {
  VQCMemStream stream;
  return write(stream) && krOS::ProtectedWrite(path).write(stream.data(), stream.dataSize());
}

bool NacreneAssetWriter::write(core::io::IDataStream& stream) {
  if (!m_serializer || !stream.open()) return false;
  const bool written = m_serializer->write(stream);
  // close() stands first, so that it runs even when serializing failed.
  return stream.close() && written;
}

}  // namespace NacreneExt
