/*
 * Fits splines to an arc, a bent curve and a single point, and checks their shape or the deviation
 * reported for them. The curve goes in as an entity, while a second spline supplies the degree and
 * knots. Each spline that comes back belongs to the test, so it goes straight into an OwnedSpline.
 */
#include "modeldefn/surfalign/TestShapes.h"
#include "modeldefn/surfalign/curvefit/EntityFit.h"

namespace surfalign::test {
namespace {

TEST(EntityFit, EveryModeFollowsAnArcBothWays) {
  const OwnedSpline circle = arc(50, 2), shape = curveLike(wave, 5, 2);
  const zs_crvEntity entity = entityOf(circle);
  const Interval domain = domainOf(circle);
  for (int mode = kFitByParameter; mode <= kFitWithDerivatives; ++mode)
    for (const Interval range :
         {Interval{domain.at(0.05), domain.at(0.45)}, Interval{domain.at(0.45), domain.at(0.05)}}) {
      SCOPED_TRACE(testing::Message() << mode << " from " << range.t0);
      double reported;
      const OwnedSpline fit(
          zs_fit_crvEntity_to_bs_struct(&entity, range.t0, range.t1, shape, mode, &reported));
      EXPECT_EQ(breaksOf(fit), breaksOf(shape));
      const double error =
          largestAlong([&](double f) { return std::abs(at(fit, f).length() - 50); });
      EXPECT_LT(error, 0.02);
      EXPECT_NEAR(reported, error, 0.2 * error);
      const CurvePoint end = evaluate(circle, range.t1), own = evaluate(fit, 1);
      EXPECT_LT(distance(own.point, end.point), 1e-12);
      // The fit runs over the domain of shape, which ends at 1, so by the chain rule its
      // derivative is the circle's times the length of the range. For the reversed range that
      // factor has to be negative, -0.4 of the domain.
      const Vec derivative = range.length() * end.derivative;
      if (mode == kFitWithDerivatives) {
        EXPECT_LT(distance(own.derivative, derivative), 1e-10);
      } else if (mode != kFitFromShape) {
        EXPECT_LT(distance(unit(own.derivative), unit(derivative)), 1e-3);
      }
    }
}

TEST(EntityFit, TurningDrawsPointsIntoABend) {
  // Two nearly straight arms meet in a bend: the slope goes from -0.71 to 0.71 between t = 0.47
  // and 0.53, while a span of like is 1/8 wide.
  const OwnedSpline bent =
      curveLike([](double t) { return Vec(100 * t, 100 * std::hypot(t - 0.5, 0.03), 0); }, 3, 60);
  const zs_crvEntity entity = entityOf(bent);
  double byLength, byTurning;
  const OwnedSpline like = uniformSpline(3, 8);
  OwnedSpline(zs_fit_crvEntity_to_bs_struct(&entity, 0, 1, like, kFitByLength, &byLength));
  OwnedSpline(
      zs_fit_crvEntity_to_bs_struct(&entity, 0, 1, like, kFitByLengthAndTurning, &byTurning));
  EXPECT_LT(byTurning, 0.5 * byLength);
}

TEST(EntityFit, APointGivesAPoint) {
  // A curve without length or direction, so fractions of the length and end tangents have nothing
  // to go by.
  const OwnedSpline point = curveLike([](double) { return Vec(1, 2, 3); }, 3, 2);
  const zs_crvEntity entity = entityOf(point);
  for (int mode = kFitByParameter; mode <= kFitWithDerivatives; ++mode) {
    const OwnedSpline fit(
        zs_fit_crvEntity_to_bs_struct(&entity, 0, 1, uniformSpline(3, 3), mode, nullptr));
    EXPECT_LT(distance(at(fit, 0.4), {1, 2, 3}), 1e-9) << mode;
  }
}

}  // namespace
}  // namespace surfalign::test
