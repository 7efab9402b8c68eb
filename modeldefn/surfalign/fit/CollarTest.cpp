/*
 * Checks the collar on boundaries whose continuation is known in closed form. The fixture holds
 * points on half a great circle, whose position vectors also serve as normals, and builds collars
 * from them with varying continuity, limit and count. One test compares the results with a
 * cylinder and a sphere, one goes through limits and bad input, and the last makes its own wavy
 * rim to try the angle tolerance.
 */
#include "modeldefn/surfalign/TestShapes.h"
#include "modeldefn/surfalign/fit/Collar.h"

namespace surfalign::test {
namespace {

constexpr double kRadius = 50;

// Half the equator of a sphere, unevenly sampled.
class Collar : public testing::Test {
 protected:
  static constexpr int kCount = 120;

  Collar() {
    for (int i = 0; i < kCount; ++i) {
      // Runs from 0 to pi with growing steps: halfway through the points, at f = 0.5, the angle is
      // 0.375 pi and not 0.5 pi.
      const double f = i / (kCount - 1.0), angle = kPi * f * (0.5 + 0.5 * f);
      const Vec point = kRadius * Vec(std::cos(angle), std::sin(angle), 0);
      store(point, m_numbers[i][0]);
      store(point + Vec(0, 0, 7), m_numbers[i][1]);  // only its part across the normal counts
      points.push_back(m_numbers[i][0]);
      directions.push_back(m_numbers[i][1]);
    }
  }

  int build(int continuity, int spanLimit, int n = kCount) {
    // Negative, because curvature counts towards the normal and this one points outwards, away
    // from the centre.
    const std::vector<double> curvatures(kCount, -1 / kRadius);
    collar.reset();
    return zs_collar_srf(continuity, 3, 1e-3, 1e-3, 42, 1, spanLimit, 8, 0.02, n, points.data(),
                         points.data(), directions.data(), curvatures.data(), collar.address(),
                         &maxDist, &maxAngle, &carried);
  }

  std::vector<const double*> points, directions;
  OwnedSurface collar;
  double maxDist, maxAngle, carried;

 private:
  double m_numbers[kCount][2][3];
};

TEST_F(Collar, GoesOnAsACylinderOrASphere) {
  for (int continuity : {1, 2}) {
    ASSERT_EQ(build(continuity, 0), 1);
    EXPECT_EQ(carried, 42);
    // Half the circle is about 157.08 long, so a factor of 0.02 gives a height of 3.1416.
    EXPECT_NEAR(at(collar, 0.4, 1).z, 0.02 * kPi * kRadius, 1e-3);
    EXPECT_LT(largestOver([&](double u, double v) {
                // The two shapes can't be mistaken for each other: at the far edge a cylinder lies
                // about 0.099 outside the sphere, far more than the bound.
                const Vec P = at(collar, u, v);
                return std::abs((continuity == 2 ? P.length() : std::hypot(P.x, P.y)) - kRadius);
              }),
              1.3e-3);
  }
}

TEST_F(Collar, LimitsAndBadInput) {
  EXPECT_EQ(build(1, 3), 0);
  EXPECT_EQ(collar->nsu, 3);
  EXPECT_GT(maxDist, 1e-3);
  EXPECT_EQ(build(1, -1), -1);
  EXPECT_EQ(build(1, 0, 1), -1);
  // Two equal points leave a boundary without length. Only the pointer changes, in a fixture that
  // each test gets anew.
  points[1] = points[0];
  EXPECT_EQ(build(1, 0, 2), -1);
  EXPECT_FALSE(collar);
}

// An angle that was missed beside a longer span did not get better by halving its own span alone.
TEST_F(Collar, KeepsToTheAngleAlongAWavyRim) {
  double numbers[kCount][3][3];
  std::vector<const double*> rim, normals, across;
  for (int i = 0; i < kCount; ++i) {
    const double a = 3.0 * i / (kCount - 1), height = 5 * std::sin(2 * a);
    const Vec along =
        unit(Vec(-kRadius * std::sin(a), kRadius * std::cos(a), 10 * std::cos(2 * a)));
    // The local vector `across` hides the function, hence the namespace.
    const Vec normal = unit(nqv::across(Vec(std::cos(a), std::sin(a), 0), along));
    store({kRadius * std::cos(a), kRadius * std::sin(a), height}, numbers[i][0]);
    store(normal, numbers[i][1]);
    store(cross(normal, along), numbers[i][2]);
    rim.push_back(numbers[i][0]);
    normals.push_back(numbers[i][1]);
    across.push_back(numbers[i][2]);
  }
  // The distance tolerance of 0.05 is loose and stays, so that the tightening angle decides how
  // far the spans are halved.
  for (double tolerance : {1e-2, 3e-3, 1e-3}) {
    collar.reset();
    EXPECT_EQ(
        zs_collar_srf(1, 5, 0.05, tolerance, 0, 1, 0, 8, 0.02, kCount, rim.data(), normals.data(),
                      across.data(), nullptr, collar.address(), &maxDist, &maxAngle, &carried),
        1);
    EXPECT_LE(maxAngle, tolerance);
  }
}

}  // namespace
}  // namespace surfalign::test
