/*
 * Stores a picture as separate tiles and puts its rows together on demand. A set gives each tile
 * it creates its own channel layout, so fillScanline can clip each tile to the picture and copy
 * the overlap with a single pixel size. Tiles can also be flipped and have their channels
 * reordered in place.
 */
#include "support/images/TileSet.h"

#include <algorithm>
#include <cstdint>
#include <cstring>

#include "kr/fetch.h"

namespace krSupport {
namespace {

// Copies what both kinds of pixel have of each of `count` pixels; there is at least one.
void copyPixels(unsigned char* to, std::size_t toBytes, const unsigned char* from,
                std::size_t fromBytes, std::size_t count) {
  if (toBytes == fromBytes) {
    std::memcpy(to, from, count * toBytes);
    return;
  }
  if (toBytes == 3 && fromBytes == 4) {  // most snapshots
    using Pixels [[gnu::vector_size(16), gnu::aligned(1), gnu::may_alias]] = unsigned char;
    // Taken before the loop, as `count` shrinks in it.
    const std::size_t rowBytes = 4 * count;
    // Each round writes 16 bytes but keeps 12. Six pixels have room for 18 bytes, five for just
    // 15, so the loop stops there and leaves at least two pixels to overwrite the surplus.
    for (; count >= 6; count -= 4, to += 12, from += 16) {  // the next two cover the last bytes
      kr::fetch(from + rowBytes);  // the next row arrives while the caller uses this one
      const auto four = *reinterpret_cast<const Pixels*>(from);
      *reinterpret_cast<Pixels*>(to) =
          __builtin_shufflevector(four, four, 0, 1, 2, 4, 5, 6, 8, 9, 10, 12, 13, 14, 3, 7, 11, 15);
    }
  }
  for (; count > 0; --count, to += toBytes, from += fromBytes)
    std::memcpy(to, from, std::min(toBytes, fromBytes));
}

}  // namespace

// The size of m_data comes from the clamped members, so it has to stay declared after them.
Tile::Tile(int x, int y, int width, int height, int channelCount, int channelByteWidth)
    : m_x(x),
      m_y(y),
      m_width(std::max(width, 0)),
      m_height(std::max(height, 0)),
      m_channelCount(std::max(channelCount, 0)),
      m_channelByteWidth(std::max(channelByteWidth, 0)),
      m_data(pixelBytes() * m_width * m_height) {}

// Swaps rows from the outside in; the middle one of an odd height stays put.
void Tile::flip() {
  const std::size_t rowBytes = pixelBytes() * m_width;
  for (int top = 0, bottom = m_height - 1; top < bottom; ++top, --bottom) {
    unsigned char* row = getData() + top * rowBytes;
    std::swap_ranges(row, row + rowBytes, getData() + bottom * rowBytes);
  }
}

// Works out a source for each byte of a pixel, then applies that map row by row. With two-byte
// channels, byte 1 of a channel that takes channel 2 comes from byte 2 * 2 + 1 = 5.
void Tile::reorderChannels(std::span<const int> sources) {
  const std::size_t size = pixelBytes();
  std::vector<std::size_t> sourceByte(size);
  for (std::size_t i = 0; i < size; ++i) {
    const std::size_t channel = i / m_channelByteWidth;
    const int source = channel < sources.size() ? sources[channel] : -1;
    const bool isChannel = source >= 0 && source < m_channelCount;
    sourceByte[i] = isChannel ? source * m_channelByteWidth + i % m_channelByteWidth : i;
  }

  // Sources are read from a copy of the row, as their place may already be overwritten. An empty
  // row means empty m_data, so the loop below does not run on a step of 0.
  std::vector<unsigned char> before(size * m_width);
  for (auto row = m_data.begin(); row != m_data.end(); row += before.size()) {
    std::copy_n(row, before.size(), before.begin());
    for (std::size_t i = 0; i < size; ++i) {
      const std::size_t source = sourceByte[i];
      if (source == i) continue;
      for (std::size_t pixel = 0; pixel < before.size(); pixel += size)
        row[pixel + i] = before[pixel + source];
    }
  }
}

TileSet::TileSet(int width, int height, int channelCount, int channelByteWidth)
    : m_width(width),
      m_height(height),
      m_channelCount(channelCount),
      m_channelByteWidth(channelByteWidth) {}

// The set keeps one reference and returns another. The place is not checked here; fillScanline
// cuts off what lies outside.
kr::Reference<Tile> TileSet::createTile(int x, int y, int width, int height) {
  m_tiles.append(new Tile(x, y, width, height, m_channelCount, m_channelByteWidth));
  return m_tiles.back();
}

bool TileSet::fillScanline(int row, unsigned char* out, int outChannels) const {
  if (std::min({outChannels, m_channelCount, m_channelByteWidth}) < 1) return true;
  const std::size_t outBytes = std::size_t(outChannels) * m_channelByteWidth;
  const std::size_t tileBytes = std::size_t(m_channelCount) * m_channelByteWidth;
  // Where tiles overlap, the one created last wins.
  for (const auto& tile : m_tiles) {
    // In 64 bits, as x plus the width may exceed an int.
    const std::int64_t x = tile->getX(), tileRow = std::int64_t(row) - tile->getY();
    const std::int64_t first = std::max<std::int64_t>(x, 0);
    const std::int64_t end = std::min<std::int64_t>(x + tile->getWidth(), m_width);
    // Past this check at least one pixel is left, as copyPixels needs, and the offsets below are
    // not negative.
    if (tileRow < 0 || tileRow >= tile->getHeight() || first >= end) continue;
    const std::size_t skipped = tileRow * tile->getWidth() + (first - x);
    copyPixels(out + first * outBytes, outBytes, tile->getData() + skipped * tileBytes, tileBytes,
               end - first);
  }
  return true;
}

}  // namespace krSupport
