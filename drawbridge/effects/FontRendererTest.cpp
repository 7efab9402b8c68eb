/*
 * Checks the size, placement and pixel layout of rendered text through a small fixture that
 * renders once in its constructor. The tests then compare sums of alpha over areas of the picture,
 * so they don't depend on exact glyph shapes.
 */
#include <gtest/gtest.h>

#include <climits>

#include "drawbridge/effects/FontRenderer.h"

namespace krDrawBridge {
namespace {

struct Line {
  Line(int boxWidth, int boxHeight, const char16_t* text, unsigned alignment = 0) {
    const int orange[] = {255, 128, 0};
    pixels =
        kr::Reference<FontRenderer>(new FontRenderer)
            ->renderText(boxWidth, boxHeight, &width, &height, text, u"Sans", orange, alignment);
  }
  const std::uint8_t* at(int x, int y) const { return &pixels[4 * (y * width + x)]; }
  int ink(int left, int right, int firstRow, int endRow) const {
    int sum = 0;
    for (int y = firstRow; y < endRow; ++y)
      for (int x = left; x < right; ++x) sum += at(x, y)[3];
    return sum;
  }

  int width = 0, height = 0;
  std::unique_ptr<std::uint8_t[]> pixels;
};

TEST(FontRenderer, Sizes) {
  // 27 * 200 / 50 is 108, which rounds up to 128.
  EXPECT_EQ(Line(200, 50, u"Text").width, 128);
  EXPECT_EQ(Line(200, 50, u"Two\nlines").height, 32);
  EXPECT_EQ(Line(0, 0, u"Text").width, 64);
  // A box with one side at 0 counts as no box, so the text sets the width.
  EXPECT_EQ(Line(200, 0, u"Text").width, 64);
  EXPECT_EQ(Line(INT_MAX, 1, u"Text").width, 8192);
  EXPECT_EQ(Line(0, 0, u"").width, 1);
}

TEST(FontRenderer, PlacesPremultipliedTextBottomRowFirst) {
  for (const int alignment : {0, 1, 2}) {
    // 27 * 9 / 1 is 243, so the picture is 256 wide.
    const Line line(9, 1, u"T", alignment);
    const int all = line.ink(0, 256, 0, 32);
    EXPECT_GT(all, 0);
    // The 32 columns start at 0, 112 or 224, and all the ink must lie within them.
    EXPECT_EQ(line.ink(112 * alignment, 112 * alignment + 32, 0, 32), all) << alignment;
    EXPECT_GT(line.ink(0, 256, 18, 32), all / 2);  // the bar of the T
    for (int x = 0; x < line.width; ++x) {
      const std::uint8_t* const p = line.at(x, 12);
      EXPECT_EQ(std::tuple(p[0], p[1], p[2]), std::tuple(255 * p[3] / 256, p[3] / 2, 0));
    }
  }
}

}  // namespace
}  // namespace krDrawBridge
