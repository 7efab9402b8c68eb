/*
 * Loads, describes and saves pictures, choosing the reader by the first bytes of the file. Loading
 * and describing share one path: the file is read into memory in growing steps, the matching
 * reader decodes it, and a failure or a lack of memory empties the picture. Saving checks the
 * number of samples and encodes the whole file in memory before it writes any of it.
 */
#include "krPicture/Picture.h"

#include <algorithm>
#include <cstdio>
#include <memory>
#include <new>

#include "krOS/ProtectedWrite.h"
#include "krPicture/Formats.h"
#include "krPicture/Text.h"

namespace krPicture {
namespace {

struct Close {
  void operator()(std::FILE* file) const { std::fclose(file); }
};
using File = std::unique_ptr<std::FILE, Close>;

using Reader = bool (*)(Bytes, Picture&, bool pixels);

// The one whose mark the file begins with; null for none.
Reader readerOf(Bytes file) {
  const auto begins = [&](std::initializer_list<std::uint8_t> mark) {
    return file.size() > mark.size() && std::equal(mark.begin(), mark.end(), file.begin());
  };
  if (begins({0x89, 'P', 'N', 'G'})) return readPng;
  if (begins({0xFF, 0xD8, 0xFF})) return readJpeg;
  // 42 marks a classic TIFF file and 43 a BigTIFF one, II little-endian and MM big-endian numbers.
  if (begins({'I', 'I', 42, 0}) || begins({'M', 'M', 0, 42}) || begins({'I', 'I', 43, 0}) ||
      begins({'M', 'M', 0, 43}))
    return readTiff;
  if (begins({'B', 'M'})) return readBmp;
  if (begins({'#', '?'})) return readHdr;
  return nullptr;
}

// Of a file that is no picture only the beginning: it may be a film, or one that never ends.
std::vector<std::uint8_t> readFile(const char16_t* name, std::size_t most) {
  std::vector<std::uint8_t> content;
  const File file(name ? std::fopen(systemPath(name).c_str(), "rb") : nullptr);
  if (!file) return content;
  // The steps double, so the content grows to 64 kB, 192 kB, 448 kB and so on.
  for (std::size_t size = 0, step = 1 << 16; size < most; step *= 2) {
    content.resize(std::min(size + step, most));
    size += std::fread(content.data() + size, 1, content.size() - size, file.get());
    // A short read means the end of the file; the unused rest is cut off.
    if (size < content.size()) {
      content.resize(size);
      break;
    }
    if (!readerOf(content)) break;
  }
  return content;
}

bool readPicture(const char16_t* name, Picture& picture, bool pixels, std::size_t most) {
  picture = {};
  try {
    const std::vector<std::uint8_t> file = readFile(name, most);
    const Reader read = readerOf(file);
    if (read && read(file, picture, pixels)) return true;
  } catch (const std::bad_alloc&) {  // the file asks for more than there is
  }
  // A reader may have set the size, or filled some rows, before it failed.
  picture = {};
  return false;
}

constexpr std::size_t kWhole = SIZE_MAX;

}  // namespace

bool describe(const char16_t* file, Picture& picture) {
  constexpr std::size_t kBeginning = 1 << 16;
  // What tells the size may lie behind the first 64 kB, so a failure there is followed by a try
  // with the whole file.
  return readPicture(file, picture, false, kBeginning) || readPicture(file, picture, false, kWhole);
}

bool load(const char16_t* file, Picture& picture) {
  return readPicture(file, picture, true, kWhole);
}

bool save(const char16_t* name, const Picture& picture) {
  const std::size_t samples = std::size_t(4) * picture.width * picture.height;
  // The writers rely on this: they go through 4 * width * height samples without asking the vector
  // for its length.
  if (!name || !samples ||
      samples != (picture.isFloat ? picture.floats.size() : picture.bytes.size()))
    return false;
  const auto content = picture.isFloat ? writeHdr(picture) : writePng(picture);
  if (content.empty()) return false;
  krOS::ProtectedWrite file{krString::IString(name)};
  file.skipDiskWait();
  return file.write(content.data(), content.size());
}

std::string systemPath(const char16_t* file) {
  std::string path = toUtf8(file);
  std::ranges::replace(path, '\\', '/');
  return path;
}

}  // namespace krPicture
