#include "modeldefn/fillet/TestFillets.h"
#include "modeldefn/fillet/sections/BezierTools.h"

namespace msf::test {
namespace {

// Halving the distance from a contact of third order divides the gap by 16.
TEST(BezierTools, G3ContactIsOfThirdOrder) {
  const Surface side = hill();
  const double uv[] = {0.4, 0.3};
  const SurfacePoint S = *evalSurface(side, uv, 1);
  const Vector T = unit(S.along(1, 2)), N = unit(cross(S.Su, S.Sv));
  for (int n : {4, 7}) {
    double cvs[24];
    for (int k = 0; k <= n; ++k)
      store(S.P + (k + 0.1 * k * k) * T + 0.001 * k * k * N, cvs + 3 * k);
    const double along = (pointOf(cvs, 3) - S.P) * T;
    ASSERT_EQ(zs_msf_set_Bez_G3(n, cvs, cvs + 3, cvs + 6, cvs + 9, side, uv, 1, 0), 1);
    EXPECT_NEAR((pointOf(cvs, 3) - S.P) * T, along, 1e-9);
    const auto gap = [&](double t) { return distanceTo(side, bezierAt(n, cvs, t)); };
    EXPECT_NEAR(gap(0.004) / gap(0.002), 16, 1) << n;

    ASSERT_EQ(zs_msf_set_Bez_G3(n, cvs, cvs + 3, cvs + 6, cvs + 9, side, uv, 1, 1), 1);
    EXPECT_TRUE(near(pointOf(cvs, 3), S.P + along * T));
    store(S.P + N, cvs + 3);
    EXPECT_EQ(zs_msf_set_Bez_G3(n, cvs, cvs + 3, cvs + 6, cvs + 9, side, uv, 1, 0), -1);
  }
}

TEST(BezierTools, ThirdPointGivesTheCurvature) {
  double cvs[] = {0, 0, 0, 2, 0, 0, 3, 1, 1, 4, 2, 2, 4, 4, 4};
  const auto curvature = [&] {
    const Vector D1 = bezierAt(4, cvs, 0, 1);
    return across(bezierAt(4, cvs, 0, 2), unit(D1)) / D1.length2();
  };
  const Triple N({0, 0, 1});
  EXPECT_EQ(zs_msf_set_Bez_P2_kN_kR(4, N, cvs, cvs + 3, cvs + 6, Triple({0.6, 0.8, 0}), 0.2, -0.3),
            1);
  EXPECT_TRUE(near(curvature(), {0, -0.3, 0.2}));
  EXPECT_EQ(zs_msf_set_Bez_P2_kN_kR(4, N, cvs, cvs + 3, cvs + 6, Triple({1, 0, 0}), 0.2, 0), 0);
  zs_msf_set_Bez_P2(4, N, cvs, cvs + 3, cvs + 6, 0.5);
  EXPECT_TRUE(near(curvature(), {0, 0, 0.5}));
}

TEST(BezierTools, InnerPointsAreSpacedEvenly) {
  const Triple N0({0, 1, 0}), N1({-1, 0, 0});
  double cubic[] = {0, 0, 0, 1, 0, 0, 6, 3, 0, 6, 6, 0};
  ASSERT_EQ(zs_msf_Bez_cubic_to_shoulder(N0, N1, cubic, cubic + 3, cubic + 6, cubic + 9), 0);
  for (int k : {1, 2})
    EXPECT_NEAR(distance(pointOf(cubic, k), pointOf(cubic, k + 1)), cubic[3], 1e-9);
  double parallel[] = {0, 0, 0, 1, 0, 0, 5, 6, 0, 6, 6, 0};
  EXPECT_EQ(
      zs_msf_Bez_cubic_to_shoulder(N0, N0, parallel, parallel + 3, parallel + 6, parallel + 9), -1);

  double q[] = {0, 0, 0, 1, 0, 0, 1.5, 0, 0, 6, 4.5, 0, 6, 5, 0, 6, 6, 0};
  ASSERT_EQ(zs_msf_Bez_smooth_inner_CV_pair(5, N0, q, q + 3, N1, q + 15, q + 12, q + 3, q + 6,
                                            q + 9, q + 12),
            0);
  EXPECT_NEAR(distance(pointOf(q, 2), pointOf(q, 3)), distance(pointOf(q, 1), pointOf(q, 2)), 1e-9);
}

}  // namespace
}  // namespace msf::test
