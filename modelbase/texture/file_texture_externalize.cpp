/*
 * Writes the file textures held by a model's materials to picture files in one directory and makes
 * the channels name those files instead. For each texture a name is sought: a file with the same
 * bytes is reused, and a name taken by other content gets a _dup number. Two memories save
 * repeated work: m_written maps a finished texture to its path, and m_present holds what is known
 * of the files under each name. A failure with one texture doesn't stop the others, and the
 * channel concerned isn't changed.
 */
#include "modelbase/texture/file_texture_externalize.h"

#include <fcntl.h>

#include <algorithm>
#include <functional>
#include <string>

#include "krOS/errors.h"
#include "modelbase/texture/file_channels.h"
#include "modelbase/tpf/tpf_file_operations.h"

namespace krModelDefn {

using krOS::Filename;
using krString::IString;

namespace {

// -1 for anything but a regular file.
std::int64_t sizeOf(const IString& path) {
  const krOS::FileStatus status = tpf_file_operations().getStatus(path);
  return status.isFile() ? status.getSize() : -1;
}

std::string readFile(const IString& path, std::size_t size) {
  std::string bytes(size, 0);
  // A failed read gives a negative count, clamped to 0, and a file that has become shorter gives
  // fewer bytes, so the result holds only what was really read.
  const std::int64_t got = krOS::Descriptor(path, O_RDONLY).read(bytes.data(), size);
  bytes.resize(std::max<std::int64_t>(got, 0));
  return bytes;
}

bool writeTexture(const IString& path, const file_texture& texture) {
  const krOS::AppOutput& output = krOS::AppOutput::getInstance();
  // O_EXCL refuses a file that has appeared since the name was found free, so nothing is
  // overwritten. It also means that the fileDelete below removes only a file made here.
  krOS::Descriptor file(path, O_WRONLY | O_CREAT | O_EXCL);
  if (!file) {
    output.error(
        "Error: when externalizing texture to file, the file could not be written.\n"
        "   Filename: %S\n",
        path);
    return false;
  }
  const std::size_t size = texture.getNumBytes();
  // Closing counts as part of writing, as some errors surface only then.
  if (file.write(texture.getTextureContent(), size) == size && file.close()) return true;
  // Fetched before the calls below can replace the last error.
  const IString reason = krOS::getLastWin32ErrorMessage();
  output.error(
      "Error: write error when externalizing texture to file.\n  Filename: %S\n  Error: %S\n", path,
      reason);
  krOS::fileDelete(path);
  return false;
}

// The number takes the place of one that the name has.
IString numbered(const Filename& name, int number) {
  // With number 1, wood.png becomes wood_dup01.png. With number 2, wood_dup01.png becomes
  // wood_dup02.png and not wood_dup01_dup02.png.
  const unsigned mark = name.basename().find(u"_dup");
  IString result;
  result.format("%S_dup%02d",
                mark == IString::npos ? name.baseTrunk() : name.basename().substr(0, mark), number);
  return name.baseSuffix().isEmpty() ? result : result + u'.' + name.baseSuffix();
}

}  // namespace

// Sets the caller's two counters to 0 and keeps references to them, so they must outlive this
// object.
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
  // The parameter is auto because colour and value channels are different types. As &= evaluates
  // its right side even after a failure, the remaining channels are still handled.
  forEachFileChannel(m_model, [&](auto& channel) {
    if (channel.getFileTexture()) well &= externalizeFileTexture(channel);
  });
  return well;
}

// The name goes in as the channel's file name and comes out as the path of the written or reused
// file.
template <class Channel>
bool file_texture_externalize::externalizeFileTexture(Channel& channel) {
  IString name = channel.getFilename();
  if (!externalizeTexture(name, channel.getFileTexture())) return false;
  channel.externalizedFileTexture(nameForModel(name));
  return true;
}

bool file_texture_externalize::externalizeTexture(IString& name, file_texture* texture) {
  // Several channels may share a texture. Later ones get the first one's path, without a second
  // file and without being counted.
  if (m_written.contains(texture)) {
    name = m_written[texture];
    return true;
  }
  // Remembered so that a texture loaded just for this is unloaded again, while one that was in
  // memory stays.
  const bool wasLoaded = texture->isLoaded();
  if (!texture->load() || !texture->isDataPresent()) return false;
  IString path;
  // True from the first call means that the same picture is there already, so || skips the
  // writing. The path is set in both cases.
  const bool written = createExternalFilename(name, path, *texture) || writeTexture(path, *texture);
  if (!wasLoaded) texture->throwAway();
  // A failed texture isn't entered, so the next channel that uses it tries again.
  if (written) name = m_written[texture] = path;
  return written;
}

bool file_texture_externalize::createExternalFilename(const IString& name, IString& path,
                                                      const file_texture& texture) {
  const Filename original(plainFileName(name));
  const std::string_view picture(texture.getTextureContent(), texture.getNumBytes());
  const std::size_t hash = std::hash<std::string_view>()(picture);
  const auto pathOf = [&](int number) {
    return Filename::join(m_directory, number ? numbered(original, number) : original.basename());
  };

  kr::vector<PresentFile>& present = m_present[original.basename()];
  for (int number = 0;; ++number) {
    // Past the known entries the disk is asked. A free path isn't entered; once it has been
    // written, the next search under that name finds it here.
    if (number == present.size()) {
      path = pathOf(number);
      if (!isAnythingAt(path)) {
        m_dupNameCount += number > 0;
        return false;
      }
      present.append(PresentFile{sizeOf(path)});
    }
    PresentFile& file = present[number];
    // Cheapest tests first. A hash not yet known counts as equal, so the file is read below, and
    // from then on a different hash rules it out unread. Anything but a regular file has size -1
    // and doesn't match.
    if (file.size != texture.getNumBytes() || file.hash.value_or(hash) != hash) continue;
    path = pathOf(number);
    const std::string bytes = readFile(path, picture.size());
    file.hash = std::hash<std::string_view>()(bytes);
    // Equal hashes don't prove equal pictures, so the bytes decide.
    if (bytes != picture) continue;
    m_dupNameCount += number > 0;
    ++m_reusedCount;
    return true;
  }
}

// Relative where that leads the model to the file; the channel is about to drop its own copy.
IString file_texture_externalize::nameForModel(const IString& path) const {
  IString name, expanded;
  // The relative name is expanded again to see where the model would really look. If that is a
  // different file, the absolute path is used.
  m_model.file.modelRelativeFilename(path, name);
  m_model.file.expandFilename(name, expanded);
  return isSameFile(expanded, path) ? name : absolutePath(path);
}

}  // namespace krModelDefn
