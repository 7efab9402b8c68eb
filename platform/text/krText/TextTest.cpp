#include <gtest/gtest.h>

#include <algorithm>
#include <limits>

#include "krText/Text.h"

namespace krText {
namespace {

const Font kFont{u"DejaVu Sans", 16, false};

struct Box {
  int left = 1 << 30, top = 1 << 30, right = -1, bottom = -1;
};
Box inkOf(const Image& image) {
  Box box;
  for (int y = 0; y < image.height; ++y)
    for (int x = 0; x < image.width; ++x)
      if (image.pixels[y * image.width + x])
        box = {std::min(box.left, x), std::min(box.top, y), std::max(box.right, x),
               std::max(box.bottom, y)};
  return box;
}

TEST(Text, InkLiesInsideWhatWasMeasured) {
  const struct {
    const char16_t* text;
    int wrap, align;
  } cases[] = {{u"Steering wheel", 0, 0},
               {u"Steering wheel", 60, 1},
               {u"Rear\nleft door", 0, 2},
               {u"Konstruktionszeichnung ab", 40, 1}};
  for (const auto& c : cases) {
    const Size size = measure(c.text, kFont, c.wrap);
    Image image(size.width + 40, size.height + 40);
    draw(image, c.text, kFont, 0xFFFF0000, 20, 20, c.wrap, c.align);
    const Box ink = inkOf(image);
    EXPECT_GE(ink.left, 19);
    EXPECT_LE(ink.left, 24);
    EXPECT_GE(ink.top, 20);
    EXPECT_GE(ink.right, size.width + 20 - 6);
    EXPECT_LE(ink.right, size.width + 20);
    EXPECT_LE(ink.bottom, size.height + 20);
  }
}

TEST(Text, LinesBreakAtBlanksOnly) {
  const int line = measure(u"x", kFont).height;
  EXPECT_EQ(measure(u"one two three", kFont).height, line);
  EXPECT_NEAR(measure(u"one two three", kFont, 40).height, 3 * line, 2);
  EXPECT_EQ(measure(u"onetwothree", kFont, 40).height, line);
  EXPECT_EQ(measure(u"one\n", kFont).height, measure(u"one\ntwo", kFont).height);
  EXPECT_EQ(measure(u"", kFont).width, 0);
}

TEST(Text, MissingFamilyGivesADefault) {
  EXPECT_GT(measure(u"abc", {u"No Such Family", 16, false}).width, 10);
  EXPECT_GT(measure(u"abc", {nullptr, 16, true}).width, 10);
  EXPECT_GE(measure(u"\xD800 \x4E2D\x6587", kFont).width, 10);
}

TEST(Text, EachCharacterComesFromAFontThatHasIt) {
  const auto pixelsOf = [](std::u16string_view text) {
    Image image(100, 40);
    draw(image, text, kFont, 0xFF000000, 5, 5, 0, 0);
    return image.pixels;
  };
  // No font of this family has both an arc and a Hebrew letter, and none at all has U+EFFF.
  EXPECT_NE(pixelsOf(u"\x2312\x05D0"), pixelsOf(u"\xEFFF\x05D0"));
  EXPECT_EQ(pixelsOf(u"a\tb"), pixelsOf(u"a b"));
}

TEST(Text, EarlierTextsChangeNoFont) {
  const Font serif{u"DejaVu Serif", 99, false}, anew{u"dejavu serif", 99, false};
  measure(u"width \x05D0", serif);  // which only the family without serifs has whole
  EXPECT_EQ(measure(u"width", serif).width, measure(u"width", anew).width);
}

TEST(Text, ImpossibleSizesSpoilNoOthers) {
  const int width = measure(u"abc", kFont).width;
  for (const float size : {0.0f, -5.0f, 1e6f, std::numeric_limits<float>::quiet_NaN()}) {
    measure(u"abc", {kFont.family, size, false});
    EXPECT_EQ(measure(u"abc", kFont).width, width) << size;
  }
}

TEST(Text, ShortensAtWords) {
  const std::u16string text = u"front left door handle";
  EXPECT_EQ(shorten(text, kFont, 1000), text);
  const int width = measure(u"front left d...", kFont).width;
  EXPECT_EQ(shorten(text, kFont, width), u"front left...");
  EXPECT_EQ(shorten(u"Konstruktion", kFont, measure(u"Kon...", kFont).width), u"Kon...");
  EXPECT_EQ(shorten(text, kFont, 0), u"...");
}

TEST(Text, PicturesCombine) {
  Image below(4, 4), above(2, 2);
  fillBox(below, 0, 0xFF0000FF);
  fillBox(above, 0, 0x80FF0000);
  put(below, above, 1, 1, false);
  EXPECT_EQ(below.pixels[0], 0xFF0000FF);
  EXPECT_EQ(below.pixels[5], 0xFF80007F);
  put(below, above, 3, 3, true);
  EXPECT_EQ(below.pixels[15], 0x80800000);

  const auto rgba = bytes(below, true), bgra = bytes(below, false);
  EXPECT_EQ(std::vector(rgba.end() - 4, rgba.end()), (std::vector<unsigned char>{255, 0, 0, 128}));
  EXPECT_EQ(std::vector(bgra.end() - 4, bgra.end()), (std::vector<unsigned char>{0, 0, 255, 128}));

  Image outline(10, 8);
  drawBox(outline, 2, 0xFFFFFFFF);
  EXPECT_EQ(outline.pixels[3 * 10], 0xFFFFFFFF);
  EXPECT_EQ(outline.pixels[3 * 10 + 1], 0u);
  EXPECT_EQ(outline.pixels[7 * 10 + 5], 0xFFFFFFFF);
  EXPECT_NE(outline.pixels[0], 0xFFFFFFFF);
}

}  // namespace
}  // namespace krText
