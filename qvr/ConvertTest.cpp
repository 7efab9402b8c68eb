#include <gtest/gtest.h>

#include "qvr/Convert.h"

namespace krQVR {
namespace {

TEST(Convert, MatricesMovePointsAlikeOnBothSides) {
  const double numbers[12] = {1, 2, 3, 4, 5, 6, 7, 8, 10, -1, -2, -3};
  const krLinear::AffineMatrix affine(numbers);
  SharedMatrix shared;
  Assign(affine, shared);
  krLinear::Point moved;
  Convert(transformPoint(vec3<float>{1, 2, 3}, shared.mMatrix.mMatrix), moved);
  EXPECT_EQ(moved, krLinear::Point(1, 2, 3) * affine);

  shared.M14(5);  // an affine matrix has no place for it
  krLinear::AffineMatrix back;
  Convert(shared, back);
  EXPECT_EQ(back, affine);

  zbq::Mat3f linear;
  Assign(affine, linear);
  krLinear::ProjMatrix widened;
  Convert(linear, widened);
  const double expected[16] = {1, 2, 3, 0, 4, 5, 6, 0, 7, 8, 10, 0, 0, 0, 0, 1};
  EXPECT_TRUE(std::equal(expected, expected + 16, widened.data()));
}

TEST(Convert, BoxesAreRoundedAndLoseTheirSphere) {
  krLinear::Range2d rectangle;
  rectangle.min = {0.1, 2};
  rectangle.max = {3, 4};
  SBox3 box;
  box.mRadius = 7;
  Assign(rectangle, box);
  EXPECT_EQ(box.mRadius, -1);
  krLinear::Range3d range;
  Convert(box, range);
  EXPECT_EQ(range.min, krLinear::Point(0.1f, 2, 0));
  EXPECT_EQ(range.max, krLinear::Point(3, 4, 0));
}

}  // namespace
}  // namespace krQVR
