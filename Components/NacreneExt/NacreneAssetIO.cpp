/*
 * Writes and removes the files that hold serialized assets, recognises the addresses of embedded
 * pictures, and prints the addresses found in an asset and the maps connected to it. A new
 * embedded library replaces the old file by removing it first and then writing under the same
 * path. The functions share no state.
 */
#include "Components/NacreneExt/NacreneAssetIO.h"

#include <algorithm>
#include <cstdint>
#include <cstdio>

#include "krOS/File.h"
#include "krOS/ProtectedWrite.h"

namespace NacreneExt {
namespace {

// The dump indents by 4 more per level; from 0, the thirteenth step would need 52 spaces and gets
// 50.
constexpr unsigned kWidestIndent = 50;

bool isRegularFile(const krString::IString& path) {
  krOS::FileStatus status;
  krOS::File::query(path, status);
  return status.isFile();
}

void dumpAddress(const char* prefix, const assets::WideString& address) {
  std::printf("%s  URI found %s\n", prefix, core::string::toUTF8(address).c_str());
  if (address.empty())
    std::printf("%s  URI would be skipped (value empty)\n", prefix);
  else if (!NacreneAssetIO::isEmbedded(address))
    std::printf("%s  URI would be skipped (not vqc:?asset format)\n", prefix);
  // Flushed after each address, so that the lines are out even if the process dies later in the
  // dump.
  std::fflush(stdout);
}

}  // namespace

bool NacreneAssetIO::writeBlobToFile(const IString& path, const void* data, int size) {
  if (!data || size < 1) return false;
  krOS::ProtectedWrite file(path);
  file.skipDiskWait();
  return file.write(data, size);
}

bool NacreneAssetIO::removeBlobFile(const IString& path) {
  // Anything but a regular file is left alone, and then counts as removed. So does a path where
  // nothing was.
  if (isRegularFile(path)) krOS::fileDelete(path);
  return !isRegularFile(path);
}

bool NacreneAssetIO::createEmbeddedLibrary(const IString& folder, const IString& name,
                                           const void* data, int size) {
  const IString path = krOS::Filename::join(folder, name);
  // The result isn't needed, since the write below decides whether the new library is there.
  removeBlobFile(path);
  return writeBlobToFile(path, data, size);
}

bool NacreneAssetIO::isEmbedded(const assets::WideString& address) {
  // The prefix must stand at the very start: "x/vqc:?asset=/a" is an ordinary address. Either
  // slash will do.
  return address.starts_with(u"vqc:?asset=/") || address.starts_with(u"vqc:?asset=\\");
}

void NacreneAssetIO::dbgDumpURIs(const assets::IAssetInstance* instance, unsigned int indent) {
  if (!instance) return;
  const std::string prefix(std::min(indent, kWidestIndent), ' ');
  // %x takes an unsigned, so of a 64-bit address only the low 32 bits are printed.
  std::printf("%sDumping URIs in IAssetInstance %x\n", prefix.c_str(),
              static_cast<unsigned>(reinterpret_cast<std::uintptr_t>(instance)));
  for (const auto& property : instance->properties()) {
    if (const auto* addresses = property->valueAs<assets::IUriValue>())
      for (const assets::WideString& address : addresses->entries())
        dumpAddress(prefix.c_str(), address);
    // connectedInstance() hands over a count, which the adopting temporary holds until the
    // recursion returns. For an unconnected property the null test at the top ends it.
    dbgDumpURIs(assets::adopt(property->connectedInstance()).get(), indent + 4);
  }
}

}  // namespace NacreneExt
