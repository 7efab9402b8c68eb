/*
 * Gives the channels that have no texture the picture file they name. The textures which the model
 * already holds are first gathered by channel name; then each empty channel has its file located
 * and either shares the known texture of that name or gets a new one. A search can find the file
 * elsewhere, and the channel then takes over that path. Failures are counted and reported, and
 * don't stop the run.
 */
#include "modelbase/texture/file_texture_internalize.h"

#include <sys/stat.h>

#include <climits>
#include <memory>

#include "io/BufferedStream.h"
#include "io/PackageFile.h"
#include "krOS/pictureFile.h"
#include "modelbase/texture/file_channels.h"
#include "modelbase/tpf/tpf_file_operations.h"

namespace krModelDefn {

using krString::IString;

// A located file: an open descriptor, or for a package entry an empty one and the path of the
// entry in `name`.
struct file_texture_internalize::Source {
  krOS::Descriptor file;
  IString name;  // empty for a missing file
  bool wasSearched = false;
  int size = 0, timeStamp = 0;
};

file_texture_internalize::file_texture_internalize(model* owner, int& missingCount,
                                                   int& differentCount)
    : m_model(*owner), m_missingCount(missingCount = 0), m_differentCount(differentCount = 0) {}

file_texture_internalize::~file_texture_internalize() = default;

bool file_texture_internalize::internalizeAllFileTextures() {
  // The map must be complete before the first read, as a channel further on may hold the texture
  // that an earlier one can share.
  createTextureNameMap();
  forEachFileChannel(m_model, [&](auto& channel) { internalizeFileTexture(channel); });
  return true;
}

void file_texture_internalize::createTextureNameMap() {
  forEachFileChannel(m_model, [&](auto& channel) {
    if (channel.getFileTexture()) m_textures[channel.getFilename()] = channel.getFileTexture();
  });
}

template <class Channel>
void file_texture_internalize::internalizeFileTexture(Channel& channel) {
  if (channel.getFileTexture()) return;
  IString foundName;
  file_texture* const texture = internalizeTexture(channel.getFilename(), foundName);
  if (!texture) return;
  channel.setFileTexture(texture);
  if (!foundName.isEmpty()) channel.setFilename(foundName);
}

file_texture* file_texture_internalize::internalizeTexture(const IString& name,
                                                           IString& foundName) {
  const krOS::AppOutput& output = krOS::AppOutput::getInstance();
  Source source = locate(name);
  // Set ahead of the early return, so that a channel which shares a texture gets the found path
  // too.
  if (source.wasSearched) foundName = source.name;

  if (m_textures.contains(name) && !source.name.isEmpty()) {
    file_texture* const known = m_textures[name].get();
    if (known->getNumBytes() == source.size && known->getTimeStamp() == source.timeStamp)
      return known;
    output.channel(1)(
        "Info: the file texture is different than existing internalized references to\n"
        "  the same file.  The current file is being used rather than sharing the\n"
        "  previously internalized file texture.  The file textures filename is:\n    %S\n",
        name);
    // A successful read() then replaces the map's entry, so further channels of this name share
    // the new copy and the change counts once.
    ++m_differentCount;
  }

  file_texture* const texture = source.name.isEmpty() ? nullptr : read(name, source);
  if (!texture) {
    output.error(
        "Error: internalization of file texture failed: the file does not exist.\n  Filename: %S\n",
        name);
    ++m_missingCount;
  } else if (source.wasSearched) {
    output.error(
        "Fixed: an external file texture was not found where it was expected, but\n"
        "  searching for it found a file by the same name: %S\n  Using the found file.\n",
        foundName);
  }
  return texture;
}

// A file of 2 GB or more counts as missing: a texture can't hold it. So does one that is no
// picture.
file_texture_internalize::Source file_texture_internalize::locate(const IString& name) const {
  IString path;
  m_model.file.expandFilename(name, path);
  if (model_file::isFilenameInPackage(path)) {
    const ioPackageFileEntry* const entry = m_model.file.getPackageEntry(path);
    if (!entry || entry->getSize() > INT_MAX) return Source();
    return {krOS::Descriptor(), path, false, int(entry->getSize()), int(entry->getTimeStamp())};
  }
  const bool searched = !krOS::doesFileExist(path);
  if (searched) path = m_model.file.searchForFile(path);
  krOS::Descriptor file = krOS::openPicture(path);
  // Size and time come from the open descriptor, so they belong to the very file that read() gets,
  // even if the path is replaced meanwhile.
  struct stat info;
  if (!file || fstat(file.get(), &info) != 0 || info.st_size > INT_MAX) return Source();
  return {std::move(file), absolutePath(path), searched, int(info.st_size), int(info.st_mtime)};
}

file_texture* file_texture_internalize::read(const IString& name, Source& source) {
  ioBufferedStreamInput input;
  if (source.file)
    input.openFile(std::move(source.file));
  else
    input.openPackageFileEntry(m_model.file.getPackageEntry(source.name));
  auto bytes = std::make_unique_for_overwrite<char[]>(source.size);
  // A file that has shrunk since locate() gives too few bytes and ends up counted as missing.
  if (input.readData(bytes.get(), source.size) != source.size ||
      input.getStatus() != ioBufferedStream::kGood)
    return nullptr;

  auto* const texture = new file_texture(source.size, bytes.release(), source.timeStamp);
  // The map's reference keeps the texture alive until the channel takes it.
  m_textures[name] = texture;
  krOS::AppOutput::getInstance().channel(1)("Info: internalized file texture: %S\n", name);
  // With unloading open, the picture is unloaded right after its read, so a run over many files
  // need not hold them all in memory.
  if (m_model.unload.opened()) m_model.unload.unload(texture);
  return texture;
}

}  // namespace krModelDefn
