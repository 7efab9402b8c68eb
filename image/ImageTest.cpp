/*
 * Checks pixel arithmetic and the storage, wrapping, coordinates, creation and filling of images.
 * The tests share no state; each builds what it needs. Sizes are small except where an overflow or
 * a long fill is the point.
 */
#include <gtest/gtest.h>

#include <limits>
#include <new>

#include "image/Image.h"

namespace krImage {
namespace {

TEST(Pixels, HalvesRoundAfterEveryOperation) {
  using Half4 = FloatPixel4<half>;
  // Halves from 1024 to 2048 are 1 apart, so the sum 1024.25 rounds back to 1024.
  EXPECT_EQ((Half4(half(1024.f)) + Half4(half(0.25f))).r, half(1024.f));
  EXPECT_EQ(FloatPixel4<float>(FloatPixel3<float>(0.2f, 0.4f, 0.6f)),
            FloatPixel4<float>(0.2f, 0.4f, 0.6f, 1));
  Int4 sum(0, 0, 0, 0);
  sum += Byte4(255, 1, 2, 3);
  sum += Byte4(255, 0, 0, 0);
  // The sum is (510, 1, 2, 3); its halves are cut toward zero, so 0.5 gives 0 and 1.5 gives 1.
  EXPECT_EQ(sum * 0.5f, Int4(255, 0, 1, 1));
  // Two ints and 121 colours of three doubles: 8 + 121 * 24.
  static_assert(sizeof(SH10) == 2912);
}

TEST(Image, SizeAndStorage) {
  TypedImage<Byte4> image;
  EXPECT_EQ(image.memoryUsage(), std::int64_t(sizeof image));
  EXPECT_EQ(image.xStep(), 1);
  image.setSize(0, 5);
  EXPECT_EQ(image.data(), nullptr);
  EXPECT_FLOAT_EQ(image.yStep(), 0.2f);
  image.setSize(-3, -3);
  EXPECT_EQ(image.area(), 0);

  image.setSize(4, 2);
  image.pixel(3, 1) = Byte4(1, 2, 3, 4);
  // Pixel (3, 1) of a 4 wide image is number 7, and so is (1, 3) of a 2 wide one.
  image.setSize(2, 4);  // the same pixels
  EXPECT_EQ(image.pixel(1, 3), Byte4(1, 2, 3, 4));
  const kr::Reference<Image> copy(image.clone());
  EXPECT_EQ(static_cast<TypedImage<Byte4>&>(*copy).pixel(1, 3), Byte4(1, 2, 3, 4));

  TypedImage<FloatPixel4<float>> wide(2, 2);
  constexpr int kMost = std::numeric_limits<int>::max();
  // Nearly 2^62 pixels of 16 bytes overflow a 64-bit size; the image must end up empty, not with
  // its old size.
  EXPECT_THROW(wide.setSize(kMost, kMost), std::bad_alloc);
  EXPECT_EQ(wide.area(), 0);
}

TEST(Image, OutsidePixelsStayWithTheirOwner) {
  float pixels[6] = {1, 2, 3, 4, 5, 6};
  TypedImage<float> image;
  image.bind(pixels, 3, 2, false);
  EXPECT_EQ(image.pixel(2, 1), 6);
  image.setSize(3, 2);
  EXPECT_NE(image.pixels(), pixels);
}

TEST(Image, Coordinates) {
  TypedImage<unsigned char> image(10, 10);
  const struct {
    bool wrap;
    int from, to;
  } cases[] = {{true, -1, 9},  {true, 10, 0},  {true, 23, 3}, {true, -20, 0},
               {false, -4, 0}, {false, 12, 9}, {false, 5, 5}};
  for (const auto& c : cases) {
    // The other axis gets the opposite setting, so mixing the two up would show.
    image.setWrap(c.wrap, !c.wrap);
    int x = c.from, y = 0;
    image.frame(x, y);
    EXPECT_EQ(x, c.to);
  }
  int x, y;
  image.indexToPixel(25, x, y);
  EXPECT_EQ(x, 5);
  EXPECT_EQ(y, 2);
  image.setSize(256, 256);
  image.coordToPixel(1, 0, x, y);
  EXPECT_EQ(x, 255);
  float u, v;
  image.pixelToCoord(0, 0, u, v);
  // Half of a pixel's width, 0.5 / 256, as coordinates name pixel centres.
  EXPECT_FLOAT_EQ(u, 1 / 512.0f);
}

TEST(Image, CreatesAndFillsEveryPlainType) {
  for (int type = kPixelUChar; type <= kPixelDouble3; ++type) {
    const kr::Reference<Image> image(imageCreateByType(PixelTypeId(type)));
    ASSERT_EQ(image->pixelTypeId(), type);
    image->setSize(1, 1);
    fillWhite(*image);
    const auto* bytes = static_cast<const unsigned char*>(image->data());
    // White floats have zero bytes too, so one byte other than zero is enough.
    EXPECT_TRUE(std::any_of(bytes, bytes + image->sizeofPixel(), [](int b) { return b != 0; }));
    fillBlack(*image);
    EXPECT_TRUE(std::all_of(bytes, bytes + image->sizeofPixel(), [](int b) { return b == 0; }));
  }
  EXPECT_EQ(imageCreateByType(kPixelSH10), nullptr);

  TypedImage<unsigned char> large(3001, 2001);
  fillWhite(large);
  fillBlackLater(large);
  EXPECT_EQ(std::count(large.pixels(), large.pixels() + large.area(), 0), large.area());
}

}  // namespace
}  // namespace krImage
