/*
 * Runs conversions, arithmetic, averages, copies, flips and alpha scaling on images that are
 * mostly a few pixels large, so that results can be worked out by hand. `make` builds inputs from
 * a list, and outputs are compared exactly, which also pins down rounding and clamping. Several
 * tests go on from the result of the step before, so their calls can't be reordered.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <limits>
#include <vector>

#include "image/ImageConvert.h"

namespace krImage {
namespace {

using Float3 = FloatPixel3<float>;
using Half4 = FloatPixel4<half>;

template <class T>
kr::Reference<TypedImage<T>> make(int x, int y, const std::vector<T>& pixels) {
  kr::Reference image(new TypedImage<T>(x, y));
  std::copy(pixels.begin(), pixels.end(), image->pixels());
  return image;
}

TEST(ImageConvert, FloatsToBytes) {
  // Products are cut, not rounded: 0.999 * 255 = 254.7 gives 254. NaN must end as 0.
  const auto from = make<float>(6, 1, {0.999f, 1, 0.5f, 1.5f, -1, std::nanf("")});
  TypedImage<unsigned char> to;
  imageConvert(*from, to);
  const std::vector<unsigned char> expected{254, 255, 127, 255, 0, 0};
  EXPECT_EQ(std::vector(to.pixels(), to.pixels() + 6), expected);

  kr::Reference<Image> image(make<Float3>(1, 1, {{1.2f, -0.1f, 0.5f}}).get());
  EXPECT_TRUE(convertToType(image, kPixelByte4));
  EXPECT_EQ(static_cast<TypedImage<Byte4>&>(*image).pixel(0, 0), Byte4(255, 0, 127, 255));
  EXPECT_FALSE(convertToType(image, kPixelFloat4));
  EXPECT_EQ(image->pixelTypeId(), kPixelByte4);
}

TEST(ImageArithmetic, DividesBytes) {
  const auto a = make<unsigned char>(4, 1, {100, 7, 9, 200});
  const auto b = make<unsigned char>(4, 1, {200, 0, 9, 100});
  // The second input is also the output, so a divisor must be read before its quotient replaces
  // it.
  imageDiv(*a, *b, *b);
  EXPECT_EQ(std::vector(b->pixels(), b->pixels() + 4),
            (std::vector<unsigned char>{128, 7, 255, 255}));
}

TEST(ImageArithmetic, LeavesWhatDoesNotFit) {
  const auto a = make<Float3>(1, 1, {Float3(1)}), b = make<Float3>(2, 1, {Float3(2), Float3(3)});
  TypedImage<Float3> out;
  TypedImage<FloatPixel4<float>> other;
  imageAdd(*a, *b, other);
  EXPECT_EQ(other.xSize(), 0);
  imageAdd(*a, *b, out);
  EXPECT_EQ(out.xSize(), 1);
  // `b` is wider than `a` and must keep its size here, or the pixel read next would be gone.
  imageAdd(*a, *b, *b);
  EXPECT_EQ(b->pixel(1, 0), Float3(3));
  imageMult(*b, *b, *b);
  EXPECT_EQ(b->pixel(1, 0), Float3(9));

  Float3 pixel(2);
  TypedImage<Float3> borrowed;
  borrowed.bind(&pixel, 1, 1, false);
  // The sum is read from the local variable, so it must be written into the bound memory, not into
  // a new buffer.
  imageAdd(borrowed, *a, borrowed);
  EXPECT_EQ(pixel, Float3(3));
}

TEST(ImageAverage, OfEachType) {
  const auto bytes = make<Byte4>(2, 1, {{0, 0, 0, 0}, {1, 3, 5, 255}});
  EXPECT_EQ(imageAverage(*bytes), FloatPixel4<float>(0, 1, 2, 127));
  const half infinite = half::posInf(), undefined = half::qNan(), two(2.f);
  const auto halves = make<Half4>(2, 1, {Half4(two), {infinite, half(4.f), undefined, half(0.f)}});
  EXPECT_EQ(imageAverage(*halves), FloatPixel4<float>(1.5f, 3, 1.5f, 1));
  // 2^24 pixels of 255 add up to 4278190080, more than a signed 32-bit sum can hold.
  TypedImage<Byte4> large(4096, 4096);
  fillWhite(large);
  EXPECT_EQ(imageAverage(large).r, 255);
}

TEST(ImageCopy, OnlyWhatLiesInside) {
  TypedImage<unsigned char> small(4, 4), large(16, 16);
  fillWhite(small);
  fillBlack(large);
  // 13 + 4 passes the edge at 16. Copying just the three columns that fit would lift the mean to
  // 12 * 255 / 256, about 11.
  imageCopyIn(small, large, 13, 0);
  imageCopyIn(small, large, std::numeric_limits<int>::max(), 0);
  EXPECT_EQ(imageAverage(large).r, 0);
  imageCopyIn(small, large, 12, 12);
  EXPECT_EQ(large.pixel(12, 12), 255);
  EXPECT_EQ(large.pixel(11, 12), 0);
  imageCopyOut(large, small, 10, 10);
  EXPECT_EQ(small.pixel(1, 1), 0);
  EXPECT_EQ(small.pixel(2, 2), 255);
}

TEST(ImageFlip, RowsAndColumns) {
  const auto image = make<unsigned char>(2, 3, {1, 2, 3, 4, 5, 6});
  imageFlipVertical(*image);
  EXPECT_EQ(std::vector(image->pixels(), image->pixels() + 6),
            (std::vector<unsigned char>{5, 6, 3, 4, 1, 2}));
  imageFlipHorizontal(*image);
  EXPECT_EQ(std::vector(image->pixels(), image->pixels() + 6),
            (std::vector<unsigned char>{6, 5, 4, 3, 2, 1}));
}

TEST(ImageAlpha, MultipliesAndDivides) {
  unsigned char pixels[8] = {200, 100, 10, 128, 200, 100, 10, 0};
  convert2PreMultipliedAlpha(pixels, 2, 1, 3);
  EXPECT_EQ(pixels[0], 200);
  convert2PreMultipliedAlpha(pixels, 2, 1, 4);
  EXPECT_EQ(pixels[0], 100);
  EXPECT_EQ(pixels[4], 0);
  // 200 * 128 / 255 was cut to 100, so the way back gives 100 * 255 / 128 = 199, not 200.
  convert2NonPreMultipliedAlpha(pixels, 2, 1, 4);
  EXPECT_EQ(pixels[0], 199);
  EXPECT_EQ(pixels[3], 128);
}

}  // namespace
}  // namespace krImage
