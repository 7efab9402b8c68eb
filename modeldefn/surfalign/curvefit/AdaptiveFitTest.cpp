#include "modeldefn/surfalign/TestShapes.h"
#include "modeldefn/surfalign/curvefit/AdaptiveFit.h"
#include "modeldefn/surfalign/curvefit/EntityFit.h"

namespace surfalign::test {
namespace {

class AdaptiveFit : public testing::Test {
 protected:
  int fit(int useRange, Interval range, int mode, int start, int passes, nq_spline* bs = nullptr) {
    result.reset();
    return zs_fit_crvEntity(&entity, useRange, range.t0, range.t1, mode, start, 3, 4, bs, passes,
                            2e-3, 0.01, result.address(), &maxDist, &maxAngle);
  }
  double error(const Interval& range) const {
    return largestAlong(
        [&](double f) { return distanceTo(result, evaluate(entity, range.at(f)).point); });
  }

  OwnedSurface surface = surfaceLike(hill, 5, 1, 1);
  OwnedCurve uv{nq_crv_bs(shapes::bezier(2, {{0.1, 0.1}, {0.3, 0.4}, {0.9, 0.3}}).release())};
  zs_crvEntity entity = entityOf(uv, surface);
  OwnedSpline result;
  double maxDist, maxAngle;
};

TEST_F(AdaptiveFit, RefinesUntilTheToleranceIsMet) {
  for (int start : {kStartFromSpline, kStartWithEqualSpans, kStartSpacedLikeSpline}) {
    ASSERT_EQ(fit(true, {0.9, 0.1}, kFitByLength, start, 8, uniformSpline(3, 2)), 0);
    EXPECT_LT(error({0.9, 0.1}), 2.1e-3);
    EXPECT_EQ(domainOf(result).t0, -0.9);
    EXPECT_EQ(at(result, 0), evaluate(entity, 0.9).point);
    EXPECT_EQ(result->tag, 0);
  }
}

TEST_F(AdaptiveFit, ASinglePassFlowsWithTheSurface) {
  ASSERT_EQ(fit(false, {0, 0}, kFitByParameter, kStartWithEqualSpans, 1), 0);
  EXPECT_EQ(result->tag, kFlowsWithSurface);
  EXPECT_NEAR(at(result, 0.3).x, 10 + 80 * 0.3, 0.05);
  EXPECT_NEAR(maxDist, error({0, 1}), 0.1 * maxDist);
  EXPECT_EQ(entity.pcrv, uv.get());
}

TEST_F(AdaptiveFit, ReportsHowFarItSwingsOutAtACorner) {
  const OwnedSpline bent = uniformSpline(1, 2);
  setControlPoints(bent, std::array{Vec(0, 0, 0), Vec(50, 30, 0), Vec(100, 0, 0)});
  entity = entityOf(bent);
  ASSERT_EQ(fit(false, {}, kFitByParameter, kStartWithEqualSpans, 7), 0);
  EXPECT_GT(maxDist, 0.9 * gap(result, bent));
}

// Turned round, the shape lies across the curve, and points of both ends have their feet in one
// place.
TEST_F(AdaptiveFit, MorePassesNeverEndFartherOff) {
  const OwnedSpline wavy = uniformSpline(3, 6);
  std::vector<Vec> points;
  for (int k = 0; k < 9; ++k) points.push_back({10 * k / 8.0, std::sin(1.3 * k), 0});
  setControlPoints(wavy, points);
  entity = entityOf(wavy);
  double last = HUGE_VAL;
  for (int passes = 1; passes <= 8; ++passes) {
    const OwnedSpline shape(nq_bs_copy(wavy));
    ASSERT_EQ(fit(true, {1, 0}, kFitFromShape, kStartFromSpline, passes, shape), 0);
    const double off = std::max(gap(result, wavy), gap(wavy, result));
    EXPECT_LE(off, last + 1e-9) << passes;
    EXPECT_NEAR(maxDist, off, 0.1 * off) << passes;
    last = off;
  }
  EXPECT_LT(last, 2e-3);
}

TEST_F(AdaptiveFit, NoPassAndMissingStarts) {
  EXPECT_EQ(fit(false, {}, kFitByLength, kStartWithEqualSpans, 0), 0);
  EXPECT_FALSE(result);
  EXPECT_EQ(maxDist, -1);
  EXPECT_EQ(fit(false, {}, kFitFromShape, kStartWithEqualSpans, 1), -1);
  for (int start : {1, 3, 7}) EXPECT_EQ(fit(false, {}, kFitByLength, start, 1), -1);
}

}  // namespace
}  // namespace surfalign::test
