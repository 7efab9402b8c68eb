/*
 * Checks blurring, resizing and remapping against values worked out by hand, a slow reference
 * kernel, or properties such as constant images staying constant. `blurLine` lays the same samples
 * along a row or a column, because the two axes are blurred by different code that has to agree.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <random>
#include <vector>

#include "image/ImageConvert.h"
#include "image/ImageFilter.h"

namespace krImage {
namespace {

using Float3 = FloatPixel3<float>;

template <class T>
std::vector<T> blurLine(std::vector<T> line, int radius, bool wrap = false, bool vertical = false) {
  const int n = int(line.size());
  // Wrapping is switched on just for the axis that the samples lie on; the other is one pixel
  // wide.
  TypedImage<T> image(vertical ? 1 : n, vertical ? n : 1), out;
  std::copy(line.begin(), line.end(), image.pixels());
  imageBlur(image, out, radius, wrap && !vertical, wrap && vertical);
  return {out.pixels(), out.pixels() + n};
}

TEST(ImageBlur, SmallKernels) {
  using Bytes = std::vector<unsigned char>;
  const Bytes line{0, 0, 255, 0, 0};
  EXPECT_EQ(blurLine(line, 0), line);
  // Radius 1 gives boxes reaching 0, 0, 1 and 1, eight samples in all. The centre counts in each
  // box: 4 * 255 / 8 is cut to 127; its neighbours count in two: 2 * 255 / 8 gives 63.
  EXPECT_EQ(blurLine(line, 1), (Bytes{0, 63, 127, 63, 0}));
  EXPECT_EQ(blurLine(line, 1, false, true), (Bytes{0, 63, 127, 63, 0}));
  EXPECT_EQ(blurLine(line, 1, true), (Bytes{0, 63, 127, 63, 0}));
}

TEST(ImageBlur, ConstantImagesStayAtEveryRadius) {
  // The largest radius reaches far beyond the line, so boxes are cut at both ends. Vertically,
  // radius 200 keeps 202 of the 300 rows at a time, while the largest keeps them all.
  for (const int radius : {1, 10, 31, 200, 1 << 30})
    for (const bool vertical : {false, true}) {
      EXPECT_EQ(blurLine(std::vector<unsigned char>(300, 77), radius, false, vertical),
                std::vector<unsigned char>(300, 77));
      EXPECT_EQ(blurLine(std::vector<unsigned char>(300, 77), radius, true, vertical),
                std::vector<unsigned char>(300, 77));
      // Sums of these pass the largest half, 65504, after seven samples, so they must be formed in
      // a wider type.
      const FloatPixel4<half> bright(half(10000.f));
      EXPECT_EQ(blurLine(std::vector(300, bright), radius, false, vertical),
                std::vector(300, bright));
    }
}

// The kernel by its definition: four boxes, each cut at the ends.
std::vector<double> slowBlur(const std::vector<float>& line, const int (&reach)[4]) {
  std::vector<double> result;
  const int n = int(line.size());
  for (int x = 0; x < n; ++x) {
    double sum = 0;
    // Counts samples once for each box that holds them. With reaches 1, 3, 4 and 5 the first pixel
    // has 2 + 4 + 5 + 6 = 17.
    int count = 0;
    for (const int r : reach)
      for (int i = std::max(0, x - r); i <= std::min(n - 1, x + r); ++i) sum += line[i], ++count;
    result.push_back(sum / count);
  }
  return result;
}

TEST(ImageBlur, AgreesWithTheBoxes) {
  std::mt19937 random(1);
  std::vector<float> line(100);
  for (float& value : line) value = float(random() % 1000) / 100;
  line[60] = 1e30f;  // must not spoil the rest of the line
  // The reaches for radius 10: 5.5 times 65, 122 and 176, each over 256 and rounded, then 5.5 cut
  // to 5.
  const std::vector<double> expected = slowBlur(line, {1, 3, 4, 5});
  for (const bool vertical : {false, true}) {
    const std::vector<float> blurred = blurLine(line, 10, false, vertical);
    // Compared as a ratio, since results near the huge sample are about 1e28 and the others below
    // 10.
    for (int i = 0; i < 100; ++i) EXPECT_NEAR(blurred[i] / expected[i], 1, 1e-5) << i;
  }
  line[60] = std::nanf("");
  // Pixel 65 is five away from the NaN, just inside the widest box; 66 is outside and must stay
  // finite.
  EXPECT_TRUE(std::isnan(blurLine(line, 10)[65]));
  EXPECT_FALSE(std::isnan(blurLine(line, 10)[66]));
}

// The cost must not grow with the radius: this would take minutes.
TEST(ImageBlur, ManyUndefinedSamples) {
  const std::vector<float> line(300000, std::nanf(""));
  EXPECT_TRUE(std::isnan(blurLine(line, 300000)[0]));
}

TEST(SuggestFilter, OnlyForShrinking) {
  TypedImage<unsigned char> image(1024, 512);
  // The stronger shrinking decides: 1024 / 256 = 4 against 512 / 256 = 2, plus 1.
  EXPECT_EQ(suggestFilterDiamater(image, 256, 256), 5);
  EXPECT_EQ(suggestFilterDiamater(image, 2048, 256), 0);
}

TEST(Resize, NearestAndBilinear) {
  TypedImage<float> image(2, 1);
  image.pixel(0, 0) = 0, image.pixel(1, 0) = 1;
  for (const bool wrap : {false, true}) {
    image.setWrap(wrap, false);
    const kr::Reference<Image> wide(resize(image, 4, 1, true));
    // Centres fall at 0.25, 0.75, 1.25 and 1.75 of the source. The last two blend pixel 1 with its
    // right neighbour: itself at a clamped edge, pixel 0 when wrapped.
    const float expected[4] = {0.25f, 0.75f, wrap ? 0.75f : 1, wrap ? 0.25f : 1};
    for (int i = 0; i < 4; ++i)
      EXPECT_NEAR(static_cast<TypedImage<float>&>(*wide).pixel(i, 0), expected[i], 1e-5);
  }
  TypedImage<Byte4> bytes(4, 4);
  for (int i = 0; i < 16; ++i) bytes.pixels()[i] = Byte4(i, i, i, i);
  const kr::Reference<Image> half(resize(bytes, 2, 2, false));
  for (int i = 0; i < 4; ++i)
    EXPECT_EQ(static_cast<TypedImage<Byte4>&>(*half).pixels()[i].r, (i & 1) * 2 + (i & 2) * 4);
  TypedImage<Byte4> opaque(7, 5);
  std::fill_n(opaque.pixels(), 35, Byte4(1, 100, 254, 255));
  const kr::Reference<Image> other(resize(opaque, 11, 3, true));
  for (int i = 0; i < 33; ++i)
    EXPECT_EQ(static_cast<TypedImage<Byte4>&>(*other).pixels()[i], Byte4(1, 100, 254, 255)) << i;
  EXPECT_EQ(resize(TypedImage<unsigned char>(4, 4), 2, 2, true), nullptr);
}

TEST(Resize, ChannelsStayApart) {
  constexpr int kWidth = 9, kHeight = 5;
  TypedImage<Float3> colors(kWidth, kHeight);
  TypedImage<float> channels[3] = {{kWidth, kHeight}, {kWidth, kHeight}, {kWidth, kHeight}};
  for (int i = 0; i < kWidth * kHeight; ++i) {
    // The channels differ in their values, so a mixed-up channel shows. Equality is exact: colours
    // and single floats must go through the same arithmetic.
    colors.pixels()[i] = Float3(float(i), float(i * i), float(-i));
    for (int c = 0; c < 3; ++c) channels[c].pixels()[i] = (&colors.pixels()[i].r)[c];
  }
  const kr::Reference<Image> resized(resize(colors, 14, 11, true));
  for (int c = 0; c < 3; ++c) {
    const kr::Reference<Image> alone(resize(channels[c], 14, 11, true));
    for (int i = 0; i < 14 * 11; ++i)
      EXPECT_EQ((&static_cast<TypedImage<Float3>&>(*resized).pixels()[i].r)[c],
                static_cast<TypedImage<float>&>(*alone).pixels()[i])
          << c << " " << i;
  }
}

TEST(Remap, ConstantLightHasNoSeams) {
  TypedImage<Float3>& cross = *new TypedImage<Float3>(96, 128);
  // Cells without a face stay black. Blending across a face's edge into one would darken the
  // result, which the check for 1 would catch.
  fillBlack(cross);
  const kr::Reference<EnvironmentMap> from(newEnvironmentMap(cross));
  TypedImage<Float3> face(32, 32);
  fillWhite(face);
  for (int i = 0; i < 6; ++i) static_cast<CrossMap&>(*from).pasteFace(face, i);

  const kr::Reference<EnvironmentMap> to(newEnvironmentMap(*new TypedImage<Float3>(200, 100)));
  remap(*from, *to);
  const auto& result = static_cast<TypedImage<Float3>&>(*to->image());
  for (int i = 0; i < result.area(); ++i) ASSERT_NEAR(result.pixels()[i].g, 1, 1e-5) << i;

  const kr::Reference<EnvironmentMap> other(newEnvironmentMap(*new TypedImage<float>(200, 100)));
  remap(*from, *other);  // of another type: nothing
}

}  // namespace
}  // namespace krImage
