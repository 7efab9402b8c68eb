#include <algorithm>
#include <array>
#include <bit>

#include "krPicture/Formats.h"

namespace krPicture {
namespace {

enum Compression { kPlain = 0, kRuns8 = 1, kRuns4 = 2, kMasks = 3, kMasksWithAlpha = 6 };

struct Header {
  std::uint32_t pixelsAt = 0, size = 0, compression = kPlain, colors = 0;
  std::int64_t width = 0, height = 0;
  bool topDown = false;
  int bits = 0;
};

std::uint32_t number(Bytes file, std::size_t at, int bytes) {  // 0 beyond the end
  std::uint32_t value = 0;
  for (int i = 0; i < bytes && at + i < file.size(); ++i)
    value |= std::uint32_t(file[at + i]) << (8 * i);
  return value;
}

bool readHeader(Bytes file, Header& header) {
  header.pixelsAt = number(file, 10, 4);
  header.size = number(file, 14, 4);
  if (file.size() < std::uint64_t(14) + header.size) return false;
  if (header.size == 12) {
    header.width = number(file, 18, 2);
    header.height = number(file, 20, 2);
    header.bits = static_cast<int>(number(file, 24, 2));
    return true;
  }
  if (header.size < 40) return false;
  header.width = static_cast<std::int32_t>(number(file, 18, 4));
  header.height = static_cast<std::int32_t>(number(file, 22, 4));
  header.topDown = header.height < 0;
  header.height = std::abs(header.height);
  header.bits = static_cast<int>(number(file, 28, 2));
  header.compression = number(file, 30, 4);
  header.colors = number(file, 46, 4);
  return true;
}

// One channel of a pixel that is a single number.
struct Mask {
  std::uint32_t bits = 0;
  std::uint8_t missing = 0;
  std::uint8_t operator()(std::uint32_t pixel) const {
    if (!bits) return missing;
    const int shift = std::countr_zero(bits);
    return static_cast<std::uint8_t>(std::uint64_t((pixel & bits) >> shift) * 255 /
                                     (bits >> shift));
  }
};

std::array<Mask, 4> masks(Bytes file, const Header& header) {
  if (header.compression == kPlain) {
    if (header.bits == 16) return {{{0x7C00}, {0x3E0}, {0x1F}, {0, 255}}};
    return {{{0xFF0000}, {0xFF00}, {0xFF}, {0, 255}}};
  }
  const bool alpha = header.compression == kMasksWithAlpha || header.size >= 56;
  return {{{number(file, 54, 4)},
           {number(file, 58, 4)},
           {number(file, 62, 4)},
           {alpha ? number(file, 66, 4) : 0, 255}}};
}

// Runs of palette entries into one byte for each pixel, rows as in the file. Pixels that are
// skipped keep entry 0.
bool expandRuns(Bytes runs, const Header& header, std::vector<std::uint8_t>& entries) {
  const bool halves = header.compression == kRuns4;
  std::int64_t x = 0, y = 0;
  const auto put = [&](std::uint8_t entry) {
    if (x < header.width && y < header.height) entries[y * header.width + x] = entry;
    ++x;
  };
  for (std::size_t i = 0; i + 2 <= runs.size();) {
    const int count = runs[i], value = runs[i + 1];
    i += 2;
    if (count) {
      for (int k = 0; k < count; ++k) put(halves ? (k % 2 ? value & 15 : value >> 4) : value);
    } else if (value == 0) {  // end of row
      x = 0;
      ++y;
    } else if (value == 1) {  // end of picture
      return true;
    } else if (value == 2) {  // move
      if (i + 2 > runs.size()) return false;
      x += runs[i];
      y += runs[i + 1];
      i += 2;
    } else {  // single pixels, filled up to an even count of bytes
      const std::size_t bytes = halves ? (value + 1) / 2 : value;
      if (i + bytes > runs.size()) return false;
      for (int k = 0; k < value; ++k)
        put(halves ? (k % 2 ? runs[i + k / 2] & 15 : runs[i + k / 2] >> 4) : runs[i + k]);
      i += bytes + bytes % 2;
    }
  }
  return false;
}

}  // namespace

bool readBmp(Bytes file, Picture& picture, bool pixels) {
  Header header;
  if (!readHeader(file, header) || !setSize(picture, header.width, header.height, false))
    return false;
  const bool runs = header.compression == kRuns8 || header.compression == kRuns4;
  const bool masked = header.compression == kMasks || header.compression == kMasksWithAlpha;
  const int bits = header.bits;
  if (runs     ? bits != (header.compression == kRuns8 ? 8 : 4)
      : masked ? bits != 16 && bits != 32
               : header.compression != kPlain || (bits != 1 && bits != 4 && bits != 8 &&
                                                  bits != 16 && bits != 24 && bits != 32))
    return false;
  if (!pixels) return true;

  std::size_t rowSize = std::size_t(header.width * bits + 31) / 32 * 4;
  if (header.pixelsAt > file.size()) return false;
  Bytes data = file.subspan(header.pixelsAt);
  std::vector<std::uint8_t> entries;
  if (runs) {
    constexpr int kMostPixelsPerByte = 8192;  // runs reach 128, but rows may be left out
    if (!canHold(file, picture, kMostPixelsPerByte)) return false;
    entries.resize(header.width * header.height);
    if (!expandRuns(data, header, entries)) return false;
    data = entries;
    rowSize = header.width;
  }
  if (data.size() < rowSize * header.height) return false;

  allocate(picture);
  const auto channels = masks(file, header);
  const std::size_t paletteAt = 14 + header.size;
  const int entrySize = header.size == 12 ? 3 : 4;
  for (int y = 0; y < picture.height; ++y) {
    const Bytes from = data.subspan(rowSize * (header.topDown ? y : picture.height - 1 - y));
    std::uint8_t* to = byteRow(picture, y);
    for (int x = 0; x < picture.width; ++x, to += 4) {
      if (bits > 8) {
        const std::uint32_t pixel = number(from, std::size_t(x) * (bits / 8), bits / 8);
        for (int c = 0; c < 4; ++c) to[c] = channels[c](pixel);
        continue;
      }
      const int entry =
          runs ? from[x] : from[x * bits / 8] >> (8 - bits - x * bits % 8) & ((1 << bits) - 1);
      const std::uint32_t color = number(file, paletteAt + std::size_t(entry) * entrySize, 3);
      to[0] = static_cast<std::uint8_t>(color >> 16);
      to[1] = static_cast<std::uint8_t>(color >> 8);
      to[2] = static_cast<std::uint8_t>(color);
      to[3] = 255;
    }
  }
  return true;
}

}  // namespace krPicture
