#include "modelbase/texture/file_texture_externalize.h"

#include <fcntl.h>

#include <algorithm>

#include "krOS/errors.h"
#include "modelbase/texture/file_channels.h"
#include "modelbase/tpf/tpf_file_operations.h"

namespace krModelDefn {

using krOS::Filename;
using krString::IString;

namespace {

bool sameFile(const IString& path, const file_texture& texture) {
  const krOS::FileStatus status = tpf_file_operations().getStatus(path);
  if (!status.isFile() || status.getSize() != texture.getNumBytes()) return false;
  krOS::File file(path);
  kr::vector<char> bytes(texture.getNumBytes());
  std::size_t got = 0;
  return file.open(krOS::File::kRead | krOS::File::kBinary).num() == 0 &&
         file.read(bytes.data(), bytes.size(), &got).num() == 0 &&
         std::equal(bytes.begin(), bytes.begin() + got, texture.getTextureContent(),
                    texture.getTextureContent() + bytes.size());
}

bool writeTexture(const IString& path, const file_texture& texture) {
  const krOS::AppOutput& output = krOS::AppOutput::getInstance();
  krOS::Descriptor file(path, O_WRONLY | O_CREAT | O_EXCL);
  if (!file) {
    output.error(
        "Error: when externalizing texture to file, the file could not be written.\n"
        "   Filename: %S\n",
        path);
    return false;
  }
  const std::size_t size = texture.getNumBytes();
  if (file.write(texture.getTextureContent(), size) == size && file.close()) return true;
  const IString reason = krOS::getLastWin32ErrorMessage();
  output.error(
      "Error: write error when externalizing texture to file.\n  Filename: %S\n  Error: %S\n", path,
      reason);
  krOS::fileDelete(path);
  return false;
}

// The number takes the place of one that the name has.
IString numbered(const Filename& name, int number) {
  const unsigned mark = name.basename().find(u"_dup");
  IString result;
  result.format("%S_dup%02d",
                mark == IString::npos ? name.baseTrunk() : name.basename().substr(0, mark), number);
  return name.baseSuffix().isEmpty() ? result : result + u'.' + name.baseSuffix();
}

}  // namespace

file_texture_externalize::file_texture_externalize(model* owner, const IString& directory,
                                                   int& reusedCount, int& dupNameCount)
    : m_model(*owner),
      m_directory(directory),
      m_reusedCount(reusedCount = 0),
      m_dupNameCount(dupNameCount = 0) {}

file_texture_externalize::~file_texture_externalize() = default;

bool file_texture_externalize::externalizeAllFileTextures() {
  const krOS::FileStatus status = tpf_file_operations().getStatus(m_directory);
  if (!status.isDirectory() || !status.writable()) {
    krOS::AppOutput::getInstance().error(
        "Error: attempt to externalize the file textures into a directory either\n"
        "  does not exist, is not writable or is not a directory.\n"
        "  The filename given was: %S\n",
        m_directory);
    return false;
  }
  bool well = true;
  forEachFileChannel(m_model, [&](auto& channel) {
    if (channel.getFileTexture()) well &= externalizeFileTexture(channel);
  });
  return well;
}

template <class Channel>
bool file_texture_externalize::externalizeFileTexture(Channel& channel) {
  IString name = channel.getFilename();
  if (!externalizeTexture(name, channel.getFileTexture())) return false;
  channel.externalizedFileTexture(nameForModel(name));
  return true;
}

bool file_texture_externalize::externalizeTexture(IString& name, file_texture* texture) {
  if (m_written.contains(texture)) {
    name = m_written[texture];
    return true;
  }
  const bool wasLoaded = texture->isLoaded();
  if (!texture->load() || !texture->isDataPresent()) return false;
  IString path;
  const bool written = createExternalFilename(name, path, *texture) || writeTexture(path, *texture);
  if (!wasLoaded) texture->throwAway();
  if (written) name = m_written[texture] = path;
  return written;
}

bool file_texture_externalize::createExternalFilename(const IString& name, IString& path,
                                                      const file_texture& texture) {
  const Filename original(plainFileName(name));
  for (int number = 0;; ++number) {
    path = Filename::join(m_directory, number ? numbered(original, number) : original.basename());
    if (number == 1) ++m_dupNameCount;
    if (!isAnythingAt(path)) return false;
    if (sameFile(path, texture)) {
      ++m_reusedCount;
      return true;
    }
  }
}

// Relative where that leads the model to the file; the channel is about to drop its own copy.
IString file_texture_externalize::nameForModel(const IString& path) const {
  IString name, expanded;
  m_model.file.modelRelativeFilename(path, name);
  m_model.file.expandFilename(name, expanded);
  return isSameFile(expanded, path) ? name : absolutePath(path);
}

}  // namespace krModelDefn
