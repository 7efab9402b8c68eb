/*
 * Runs single pixels of a cut-out through TileRows, as bytes and as floats, and compares the row
 * for a file with alpha and for one without.
 */
#include <gtest/gtest.h>

#include "support/images/TileRows.h"

namespace krSupport {
namespace {

// Of a cut-out whose page is light blue.
TEST(TileRows, GiveFilesAlphaOrThePage) {
  // Worked for "half clear": 0.4 / 0.5 = 0.8 with alpha, and 0.4 + 0.5 * 0.2 = 0.5 on the page.
  // The glow has alpha 0, so its brightest channel, 0.4, takes that place.
  const struct {
    const char* name;
    std::array<float, 4> pixel, withAlpha;
    std::array<float, 3> without;
  } cases[] = {{"nothing", {0, 0, 0, 0}, {0.2f, 0.6f, 1, 0}, {0.2f, 0.6f, 1}},
               {"opaque", {0.4f, 0.2f, 0, 1}, {0.4f, 0.2f, 0, 1}, {0.4f, 0.2f, 0}},
               {"half clear", {0.4f, 0.2f, 0, 0.5f}, {0.8f, 0.4f, 0, 0.5f}, {0.5f, 0.5f, 0.5f}},
               {"a glow", {0.4f, 0.2f, 0, 0}, {1, 0.5f, 0, 0.4f}, {0.6f, 0.8f, 1}}};
  for (const auto& c : cases)
    for (const int bytes : {1, 4}) {
      TileSet tiles(1, 1, 4, bytes);
      tiles.setPage({{0.2, 0.6, 1}});
      unsigned char* const data = tiles.createTile(0, 0, 1, 1)->getData();
      for (int i = 0; i < 4; ++i)
        if (bytes == 1)
          data[i] = static_cast<unsigned char>(c.pixel[i] * 255 + 0.5f);
        else
          reinterpret_cast<float*>(data)[i] = c.pixel[i];
      for (const int channels : {3, 4}) {
        TileRows rows(tiles, {1, 1, channels, bytes}, false);
        const unsigned char* const row = rows.row(0);
        // The tolerance leaves room for bytes: 0.5 is stored as 128, so 102 / 128 ends as 203 /
        // 255, about 0.004 below 0.8.
        for (int i = 0; i < channels; ++i)
          EXPECT_NEAR(bytes == 1 ? row[i] / 255.0 : reinterpret_cast<const float*>(row)[i],
                      channels == 4 ? c.withAlpha[i] : c.without[i], 0.005)
              << c.name << ' ' << bytes << ' ' << channels << ' ' << i;
      }
    }
}

}  // namespace
}  // namespace krSupport
