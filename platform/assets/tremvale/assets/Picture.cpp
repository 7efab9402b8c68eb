#include "tremvale/assets/Picture.h"

#include <fcntl.h>
#include <zlib.h>

#include <algorithm>
#include <cerrno>

#include "krOS/File.h"
#include "krOS/pictureFile.h"

namespace tremvale::platform::assets {
namespace {

using core::string::toIString;
using core::string::toWide;
using krString::IString;

constexpr int kMostNamesakes = 10000;

// -1 for anything but a regular file: opening a pipe would wait for ever.
std::int64_t sizeOf(const IString& path) {
  krOS::FileStatus status;
  krOS::File::query(path, status);
  return status.isFile() ? status.getSize() : -1;
}

// 0 or the system's error; EEXIST if the name is taken. Under its name a file is whole from the
// start: several processes may unpack the same pictures, and each may be killed.
int writeNewFile(const IString& path, const std::string& bytes) {
  const krOS::Filename whole(krOS::Filename(path).dirname().getPath(),
                             krOS::createTmpFilename(u"picture", u"tmp").basename());
  krOS::Descriptor file(whole.getPath(), O_WRONLY | O_CREAT | O_EXCL);
  if (!file) return errno;
  const bool written = file.write(bytes.data(), bytes.size()) == bytes.size() && file.close();
  const int error = written ? krOS::fileRename(whole, path).num() : EIO;
  if (error != 0) krOS::fileDelete(whole);
  return error;
}

std::string readStart(const IString& path, std::size_t count) {
  std::string bytes(count, 0);
  const std::int64_t got = krOS::Descriptor(path, O_RDONLY).read(bytes.data(), count);
  bytes.resize(std::max<std::int64_t>(got, 0));
  return bytes;
}

// The address comes from a file, so only its last step counts.
IString fileNameOf(const WideString& address) {
  WideString name = address.substr(address.find_last_of(u"/\\") + 1);
  std::ranges::replace_if(
      name, [](char16_t c) { return c < u' ' || c == u':'; }, u'_');
  return name.find_first_not_of(u'.') == WideString::npos ? IString(u"picture") : toIString(name);
}

IString numbered(IString name, int number) {
  if (number == 0) return name;
  IString suffix;
  suffix.format(u"_%d", number);
  return name.insert(name.rfind(u'.'), suffix);
}

}  // namespace

std::shared_ptr<Picture> Picture::load(const WideString& path) {
  const krOS::Filename file(toIString(path));
  const std::int64_t size = file.isAbsolute() ? sizeOf(file.getPath()) : -1;
  if (size < 0 || !krOS::beginsLikePicture(readStart(file.getPath(), krOS::kPictureMarkSize)))
    return nullptr;

  auto picture = std::make_shared<Picture>();
  picture->bytes = readStart(file.getPath(), size);
  if (std::ssize(picture->bytes) != size || !krOS::beginsLikePicture(picture->bytes))
    return nullptr;  // another file has taken its place meanwhile
  IString folder;
  folder.format(u"vqc:?asset=/%08x/", picture->checksum());
  picture->address = toWide(folder + file.basename());
  return picture;
}

std::uint32_t Picture::checksum() const {
  return crc32_z(0, reinterpret_cast<const Bytef*>(bytes.data()), bytes.size());
}

std::optional<WideString> Picture::extractInto(const WideString& folder) const {
  if (folder.empty() || !krOS::beginsLikePicture(bytes)) return std::nullopt;
  IString ownFolder;
  ownFolder.format(u"%08x", checksum());
  const krOS::Filename place(toIString(folder), ownFolder);
  place.makeDir();  // unless it is there; without it, nothing can be written
  const IString name = fileNameOf(address);
  for (int number = 0; number < kMostNamesakes; ++number) {
    const IString path = krOS::Filename::join(place.getPath(), numbered(name, number));
    const int error = krOS::doesFileExist(path) ? EEXIST : writeNewFile(path, bytes);
    if (error == 0) return toWide(path);
    if (error != EEXIST) return std::nullopt;
    if (sizeOf(path) == std::ssize(bytes) && readStart(path, bytes.size()) == bytes)
      return toWide(path);
  }
  return std::nullopt;
}

}  // namespace tremvale::platform::assets
