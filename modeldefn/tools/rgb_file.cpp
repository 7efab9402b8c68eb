/*
 * Turns pictures in memory into RGB files and back. Both ways share a 512-byte header, whose
 * numbers are read and set through Field positions, followed by one plane of values for each
 * channel. Writing builds the whole file in memory and hands it over in one call. Reading compares
 * the header with kFixed and with the size of the file before it reserves room for the pixels, and
 * gives out a buffer only once all planes have been read.
 */
#include "modeldefn/tools/rgb_file.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <string>
#include <vector>

#include "krOS/File.h"
#include "krOS/ProtectedWrite.h"

namespace krModelDefn {

namespace {

// A number in the header, the highest byte first.
struct Field {
  int offset, size;
};
constexpr Field kMagic{0, 2}, kWidth{6, 2}, kHeight{8, 2}, kChannels{10, 2};
constexpr unsigned kMagicNumber = 474;
constexpr int kNameOffset = 24, kNameSize = 80, kLargestSide = 65535;

// Not compressed, one byte a value, three dimensions, values from 0 to 255, no colour map.
constexpr std::pair<Field, unsigned> kFixed[] = {{{2, 1}, 0},  {{3, 1}, 1},    {{4, 2}, 3},
                                                 {{12, 4}, 0}, {{16, 4}, 255}, {{104, 4}, 0}};

struct Header {
  unsigned get(Field field) const {
    unsigned value = 0;
    for (int i = 0; i < field.size; ++i) value = value << 8 | bytes[field.offset + i];
    return value;
  }
  void set(Field field, unsigned value) {
    // Bits that don't fit the field are lost, so writeRGB limits the sides first. 474 in two bytes
    // becomes 1 and 218, as 1 * 256 + 218 = 474.
    for (int i = field.size - 1; i >= 0; --i, value >>= 8) bytes[field.offset + i] = value & 0xff;
  }
  char* name() { return reinterpret_cast<char*>(&bytes[kNameOffset]); }

  std::array<unsigned char, 512> bytes{};
};

// A short read counts as a failure, even if the file reports no error.
bool readAll(krOS::File& file, void* data, std::size_t size) {
  std::size_t got = 0;
  return file.read(data, size, &got).num() == 0 && got == size;
}

}  // namespace

bool writeRGB(const krString::IString& path, const krString::CString& name,
              const unsigned char* data, int width, int height, int channels) {
  if (!data || (channels != 1 && channels != 3 && channels != 4)) return false;
  if (std::min(width, height) < 0 || std::max(width, height) > kLargestSide) return false;

  Header header;
  for (const auto& [field, value] : kFixed) header.set(field, value);
  header.set(kMagic, kMagicNumber);
  header.set(kWidth, width);
  header.set(kHeight, height);
  header.set(kChannels, channels);
  // copy() adds no zero byte. The last byte of the field is still zero from the header's
  // initialisation and ends the name.
  std::string(name.isEmpty() ? "RGB_Texture" : name.asChar()).copy(header.name(), kNameSize - 1);

  // Widened before the product, as 65535 * 65535 exceeds an int.
  const std::size_t area = std::size_t(width) * height;
  std::vector<unsigned char> content(header.bytes.size() + channels * area);
  unsigned char* next = std::ranges::copy(header.bytes, content.data()).out;
  for (int c = 0; c < channels; ++c)
    for (std::size_t i = 0; i < area; ++i) *next++ = data[i * channels + c];
  krOS::ProtectedWrite file(path);
  file.skipDiskWait();
  return file.write(content.data(), content.size());
}

bool readRGB(const krString::IString& path, krString::CString& name, unsigned char*& data,
             int& width, int& height, int& channels) {
  krOS::File file(path);
  krOS::FileStatus status;
  Header header;
  if (file.query(status).num() != 0 || !status.isFile() ||
      file.open(krOS::File::kRead | krOS::File::kBinary).num() != 0 ||
      !readAll(file, header.bytes.data(), header.bytes.size()))
    return false;
  width = header.get(kWidth);
  height = header.get(kHeight);
  channels = header.get(kChannels);
  for (const auto& [field, value] : kFixed)
    if (header.get(field) != value) return false;
  const std::size_t numPixels = std::size_t(width) * height;
  // A short file may claim large sides; the comparison with its real size stops that before the
  // allocation. Bytes after the last plane are allowed.
  if (channels < 1 || channels > 4 ||
      header.bytes.size() + numPixels * channels > std::uint64_t(status.getSize()))
    return false;

  std::vector<unsigned char> planes(numPixels * channels);
  if (!readAll(file, planes.data(), planes.size())) return false;
  // A name that fills all 80 bytes has no zero at its end, hence the limit.
  name = std::string(header.name(), strnlen(header.name(), kNameSize)).c_str();
  data = new unsigned char[planes.size()];
  for (int c = 0; c < channels; ++c)
    for (std::size_t i = 0; i < numPixels; ++i) data[i * channels + c] = planes[c * numPixels + i];
  return true;
}

}  // namespace krModelDefn
