/*
 * Checks when positions, directions and curvatures count as matching, first with
 * default-constructed tolerances and then with the shared ones for unit length, using values just
 * inside and just outside each limit.
 */
#include <gtest/gtest.h>

#include <numbers>

#include "modeldefn/curvenet/editing/Tolerances.h"

namespace krModeling {
namespace {

using krLinear::Vector;

Vector turned(double degrees) {
  const double angle = degrees * std::numbers::pi / 180;
  return {std::cos(angle), std::sin(angle), 0};
}

TEST(Tolerances, ANewObjectAcceptsNothing) {
  const Tolerances none;
  EXPECT_FALSE(none.isG0({1, 2, 3}, {1, 2, 3}));
  for (int i = 1; i < 50; ++i) EXPECT_FALSE(none.isG1(turned(i), 0.3 * turned(i)));
  EXPECT_FALSE(none.isG2(1, 1));
}

TEST(Tolerances, PositionsAndDirections) {
  const Tolerances& tol = Tolerances::defaultUnitLength();
  // These points are about 0.00156 apart, yet 0.0011 along one axis fails below: the limit holds
  // for each coordinate, not for the distance.
  EXPECT_TRUE(tol.isG0({}, {0.0009, 0.0009, 0.0009}));
  EXPECT_FALSE(tol.isG0({}, {0, 0.0011, 0}));
  EXPECT_TRUE(tol.isG1(turned(0), 5 * turned(0.09)));
  EXPECT_TRUE(tol.isG1(turned(0), turned(180)));
  EXPECT_FALSE(tol.isG1(turned(0), turned(0.11)));
  EXPECT_FALSE(tol.isG1(turned(0), {}));
  // The limits are the cosine and the sine of 0.1 degrees.
  EXPECT_NEAR(tol.parallelTol(), turned(0.1).x, 1e-15);
  EXPECT_NEAR(tol.perpendicularTol(), turned(0.1).y, 1e-15);
}

TEST(Tolerances, CurvatureDoesNotDependOnSpeed) {
  const Tolerances& tol = Tolerances::defaultUnitLength();
  const Vector along{1, 0, 0}, bend{0, 0.5, 0};
  // Three times the speed makes the second derivative nine times as large, and a part along the
  // tangent adds no curvature.
  EXPECT_TRUE(tol.isG2({}, along, bend, {}, 3 * along, 9 * bend + along));
  EXPECT_FALSE(tol.isG2({}, along, bend, {}, 3 * along, bend));
  EXPECT_FALSE(tol.isG2({}, along, bend, {}, along, 1.06 * bend));
  EXPECT_FALSE(tol.isG2({}, along, bend, {0, 0, 1}, along, bend));
}

}  // namespace
}  // namespace krModeling
