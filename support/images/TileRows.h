#pragma once

#include <vector>

#include "support/images/TileSet.h"

namespace krSupport {

// The rows of a tile set in the layout of a file, for its writer. The set must outlive it. A
// cut-out comes as files want it: its colours not multiplied by alpha, or laid over its page.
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

  int channels() const { return m_layout.channels; }

  // The i-th row to write, valid until the next call. Only for a set that fits.
  const unsigned char* row(int i);

 private:
  const TileSet& m_tiles;
  const Layout m_layout;
  const bool m_bottomFirst;
  std::vector<unsigned char> m_row;
};

}  // namespace krSupport
