/*
 * Checks both mask functions on images small enough to work out by hand, with fill() lending its
 * vectors' memory to the images so that the interpolated bytes come back in values.
 */
#include <gtest/gtest.h>

#include <vector>

#include "image/ImageMask.h"

namespace krImage {
namespace {

using Bytes = std::vector<unsigned char>;

Bytes fill(int width, Bytes mask, Bytes values) {
  const int height = int(mask.size()) / width;
  TypedImage<unsigned char> m, v;
  m.bind(mask.data(), width, height, false);
  v.bind(values.data(), width, height, false);
  imageInterpolate(m, v);
  return values;
}

TEST(ImageInterpolate, BetweenAndBeyondCoveredPixels) {
  // Between 10 and 20 the second pixel gets 10 + 10 / 4 + 0.4999 = 12.9999, cut to 12, so halves
  // go down.
  EXPECT_EQ(fill(5, {1, 0, 0, 0, 1}, {10, 0, 0, 0, 20}), (Bytes{10, 12, 15, 17, 20}));
  EXPECT_EQ(fill(4, {0, 1, 0, 0}, {0, 77, 0, 0}), Bytes(4, 77));
  EXPECT_EQ(fill(2, {0, 0, 0, 0}, {1, 2, 3, 4}), (Bytes{1, 2, 3, 4}));
  // The first pass reaches only the top row and the left column; the second fills the other four
  // pixels from them.
  EXPECT_EQ(fill(3, {1, 0, 0, 0, 0, 0, 0, 0, 0}, {9, 0, 0, 0, 0, 0, 0, 0, 0}), Bytes(9, 9));
}

TEST(MaskBoundaries, AlongPixelEdges) {
  TypedImage<unsigned char> mask(4, 4);
  // 128 counts as covered and 127 doesn't, so the pixel of 200 meets the square only at corner (2,
  // 2).
  Bytes pixels{255, 128, 0,   0,  //
               255, 255, 127, 0,  //
               0,   0,   200, 0,  //
               0,   0,   0,   0};
  std::copy(pixels.begin(), pixels.end(), mask.pixels());
  kr::list<Boundary3d> boundaries;
  computeMaskBoundaries(mask, boundaries);
  ASSERT_EQ(boundaries.size(), 2);  // the square, and the pixel that touches it by a corner
  const Boundary3d& square = boundaries.front();
  const kr::vector<float> points{0, 0, 0, 2, 0, 0, 2, 2, 0, 0, 2, 0, 0, 0, 0};
  const kr::vector<float> parameters{0, 0, 2, 0, 4, 0, 6, 0, 8, 0};
  EXPECT_EQ(square.points, points);
  EXPECT_EQ(square.parameters, parameters);
  EXPECT_EQ(boundaries.back().parameters.back(), 0);
  EXPECT_EQ(boundaries.back().points.size(), 15);

  fillBlack(mask);
  computeMaskBoundaries(mask, boundaries);
  EXPECT_TRUE(boundaries.isEmpty());
}

}  // namespace
}  // namespace krImage
