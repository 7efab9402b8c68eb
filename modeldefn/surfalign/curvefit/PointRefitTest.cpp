/*
 * Dents one control point of a long curve and checks that each accepted form of the call brings
 * the curve back without touching points before the first that may move, and that bad index lists
 * give -1.
 */
#include "modeldefn/surfalign/TestShapes.h"
#include "modeldefn/surfalign/curvefit/PointRefit.h"

namespace surfalign::test {
namespace {

TEST(PointRefit, MendsADentOfALongCurveAndLeavesTheRest) {
  const OwnedSpline target = curveLike(wave, 3, 110), dented = curveLike(wave, 3, 110);
  std::vector<Vec> polygon = controlPoints(dented);
  polygon[105].z += 0.1;
  setControlPoints(dented, polygon);
  zs_crvEntity entity = entityOf(target);
  // Degree 3 with 110 spans has points 0 to 112, so 113 is one too many. A count of 1 reaches
  // three points back from 105, to 102.
  const struct {
    int count, indices[2], firstMoved;  // -1: refused
  } cases[] = {{-1, {105}, 105}, {1, {105}, 102}, {-2, {104, 105}, 104}, {0, {5}, -1},
               {1, {0}, -1},     {1, {113}, -1},  {2, {7, 7}, -1}};
  for (const auto& c : cases) {
    OwnedSpline result;
    double maxDist, maxAngle;
    ASSERT_EQ(zs_refit_crvEntity_CV_list(dented, c.count, c.indices, &entity, 0, 0,
                                         result.address(), &maxDist, &maxAngle),
              c.firstMoved < 0 ? -1 : 0);
    if (!result) continue;
    EXPECT_LT(gap(result, target), 0.003) << c.count;
    EXPECT_NEAR(maxDist, gap(result, target), 0.3 * maxDist);
    const std::vector<Vec> moved = controlPoints(result);
    // Compared exactly: points out of reach must be kept bit for bit.
    EXPECT_TRUE(std::equal(moved.begin(), moved.begin() + c.firstMoved, polygon.begin()));
    EXPECT_NE(moved[c.firstMoved], polygon[c.firstMoved]);
  }
}

}  // namespace
}  // namespace surfalign::test
