#pragma once

#include <array>
#include <optional>
#include <span>
#include <vector>

#include "kr/vector.h"
#include "krString/IString.h"
#include "support/objects/Thing.h"

namespace krSupport {

// A rectangle of a picture with its own pixels: row after row without padding, zero at first.
// A channel takes one byte, or four for a float. Negative sizes count as 0.
class Tile : public kr::Thing {
 public:
  Tile(int x, int y, int width, int height, int channelCount, int channelByteWidth);

  int getX() const { return m_x; }
  int getY() const { return m_y; }
  int getWidth() const { return m_width; }
  int getHeight() const { return m_height; }
  int getChannelCount() const { return m_channelCount; }
  unsigned char* getData() { return m_data.data(); }
  const unsigned char* getData() const { return m_data.data(); }

  void flip();  // upside down

  // Channel i gets what the channel named by argument i held: (2, 1, 0, 3) turns BGRA into RGBA.
  // A channel without an argument, or with one that names no channel, stays as it is.
  template <class... Rest>
  void swizzle(int first, Rest... rest) {
    const int sources[] = {first, rest...};
    reorderChannels(sources);
  }

 private:
  std::size_t pixelBytes() const { return std::size_t(m_channelCount) * m_channelByteWidth; }
  void reorderChannels(std::span<const int> sources);

  int m_x, m_y;
  int m_width, m_height;
  int m_channelCount, m_channelByteWidth;
  std::vector<unsigned char> m_data;
};

// A picture that is rendered piece by piece; row 0 is its top. The tiles should cover it once.
// Copies share the tiles. Takes no lock.
class TileSet : public kr::Thing {
 public:
  TileSet(int width, int height, int channelCount, int channelByteWidth);

  int getWidth() const { return m_width; }
  int getHeight() const { return m_height; }
  int getChannelCount() const { return m_channelCount; }
  int getChannelByteWidth() const { return m_channelByteWidth; }
  const krString::IString& getName() const { return m_name; }  // as a layer of a file
  void setName(const krString::IString& name) { m_name = name; }
  // Only a cut-out has a page: its first three channels are multiplied by the fourth, the alpha,
  // and files without alpha show it on the page. The colour is in the order of the channels.
  using Page = std::optional<std::array<double, 3>>;
  const Page& getPage() const { return m_page; }
  void setPage(const Page& page) { m_page = page; }

  kr::Reference<Tile> createTile(int x, int y, int width, int height);
  int getTileCount() const { return m_tiles.size(); }
  kr::Reference<Tile> operator[](int index) const { return m_tiles[index]; }
  void clear() { m_tiles.clear(); }

  // Copies the first channels of a row's pixels to `out`, which has room for getWidth() pixels of
  // so many channels. What no tile has stays as it is; what lies beyond the edges is left out.
  bool fillScanline(int row, unsigned char* out, int outChannels) const;

 private:
  int m_width, m_height;
  int m_channelCount, m_channelByteWidth;
  krString::IString m_name;
  Page m_page;
  kr::vector<kr::Reference<Tile>> m_tiles;
};

}  // namespace krSupport
