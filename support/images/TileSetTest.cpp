/*
 * Checks reordering inside a tile and the assembly of rows from tiles that stick out of the
 * picture or miss it.
 */
#include <gtest/gtest.h>

#include <numeric>
#include <vector>

#include "support/images/TileSet.h"

namespace krSupport {
namespace {

using Bytes = std::vector<unsigned char>;

TEST(Tile, FlipsAndReordersChannels) {
  // Three pixels of 6 bytes. After the flip the top one holds 12 to 17; its first and third
  // channels then trade places, giving 16, 17, 14, 15, 12, 13.
  Tile tile(0, 0, 1, 3, 3, 2);
  std::iota(tile.getData(), tile.getData() + 18, 0);
  tile.flip();
  tile.swizzle(2, 7, 0, 1);  // the second and the fourth name nothing
  EXPECT_EQ(Bytes(tile.getData(), tile.getData() + 18),
            (Bytes{16, 17, 14, 15, 12, 13, 10, 11, 8, 9, 6, 7, 4, 5, 2, 3, 0, 1}));
}

TEST(TileSet, ARowIsClippedAndKeepsItsGaps) {
  TileSet tiles(4, 2, 4, 1);
  // All start one row above the picture, so its row 0 is their second row and row 1 stays at 99.
  // The tile at -1 shows just its second pixel, which starts at byte 12.
  for (const int x : {-1, 2, 9}) {
    const auto tile = tiles.createTile(x, -1, x < 0 ? 2 : 3, 2);
    std::iota(tile->getData(), tile->getData() + tile->getWidth() * 2 * 4, 0);
  }
  const struct {
    int row, channels;
    Bytes expected;
  } cases[] = {
      {0, 1, {12, 99, 12, 16}},
      {0, 3, {12, 13, 14, 99, 99, 99, 12, 13, 14, 16, 17, 18}},
      {0, 5, {12, 13, 14, 15, 99, 99, 99, 99, 99, 99, 12, 13, 14, 15, 99, 16, 17, 18, 19, 99}},
      {1, 1, {99, 99, 99, 99}},
  };
  for (const auto& c : cases) {
    Bytes row(c.expected.size(), 99);
    tiles.fillScanline(c.row, row.data(), c.channels);
    EXPECT_EQ(row, c.expected) << c.channels << " channels of row " << c.row;
  }
}

}  // namespace
}  // namespace krSupport
