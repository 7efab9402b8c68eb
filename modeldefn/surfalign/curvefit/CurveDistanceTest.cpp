#include "modeldefn/surfalign/TestShapes.h"
#include "modeldefn/surfalign/curvefit/CurveDistance.h"

namespace surfalign::test {
namespace {

TEST(CurveDistance, AnOverhangShowsFromTheLongerCurveOnly) {
  const OwnedSurface flat = surfaceLike(plane), curved = surfaceLike(hill);
  const OwnedCurve longer = uvLine(0, 0.5, 1, 0.5), shorter = uvLine(0.1, 0.55, 0.97, 0.55);
  double t1 = -1, t2 = -1, P1[3], P2[3];
  const auto measure = [&](int mode) {
    return zs_measure_dist_COS_vs_COS(longer, flat, shorter, flat, mode, &t1, P1, &t2, P2);
  };
  EXPECT_EQ(measure(4), 0);
  EXPECT_EQ(zs_measure_dist_COS_vs_COS(shorter, curved, shorter, curved, 3, &t1, P1, &t2, P2), 0);
  EXPECT_EQ(t1, -1);
  EXPECT_NEAR(measure(2), 4, 1e-7);
  EXPECT_NEAR(P1[1], 40, 1e-9);
  EXPECT_NEAR(measure(3), std::hypot(10, 4), 1e-9);
  EXPECT_LT(distance(Vec(P2), {10, 44, 0}) + t1 + t2, 1e-9);
}

}  // namespace
}  // namespace surfalign::test
