#pragma once

#include <vector>

#include "support/images/TileSet.h"

namespace krSupport {

// The rows of a tile set in the layout of a file, for its writer. The set must outlive it.
class TileRows {
 public:
  struct Layout {
    int width, height;
    int channels;
    int channelByteWidth = 1;
  };

  TileRows(const TileSet& tiles, const Layout& layout, bool bottomFirst)
      : m_tiles(tiles), m_layout(layout), m_bottomFirst(bottomFirst) {}

  // Whether the set has that size and kind of channels, and at least so many of them.
  bool fit() const {
    return m_tiles.getWidth() == m_layout.width && m_tiles.getHeight() == m_layout.height &&
           m_tiles.getChannelCount() >= m_layout.channels &&
           m_tiles.getChannelByteWidth() == m_layout.channelByteWidth;
  }

  // The i-th row to write, valid until the next call. Only for a set that fits.
  const unsigned char* row(int i) {
    KR_CHECK(fit());
    m_row.resize(std::size_t(m_layout.width) * m_layout.channels * m_layout.channelByteWidth);
    m_tiles.fillScanline(m_bottomFirst ? m_layout.height - 1 - i : i, m_row.data(),
                         m_layout.channels);
    return m_row.data();
  }

 private:
  const TileSet& m_tiles;
  const Layout m_layout;
  const bool m_bottomFirst;
  std::vector<unsigned char> m_row;
};

}  // namespace krSupport
