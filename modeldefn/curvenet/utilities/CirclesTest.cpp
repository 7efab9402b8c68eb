#include "krLinear/operations.h"
#include "modeldefn/curvenet/TestEditing.h"
#include "modeldefn/curvenet/utilities/Circles.h"

namespace krModeling::test {
namespace {

using krLinear::Normal;
using krLinear::ParamPlane;

TEST(Circles, LieInTheirPlaneFromItsFirstAxisOn) {
  const ParamPlane plane({1, 2, 3}, {0, 0, -5}, {3, 4, 0}, true);
  const struct {
    krNQ::NQSharedHandle<nq_spline> curve;
    double angle;
  } cases[] = {{zsCurveCircle::makeCircle(2, plane), 2 * kPi},
               {zsCurveCircle::makeArc(2, 90, plane), kPi / 2},
               {zsCurveCircle::makeArc(2, -1, plane), 2 * kPi}};
  for (const auto& c : cases) {
    const auto miss = [&](double f) {
      const Point exact = plane.eval(0.4 * std::cos(c.angle * f), 0.4 * std::sin(c.angle * f));
      return distance(nqv::pointAt(c.curve.get(), f), exact.asVector());
    };
    const auto offCircle = [&](double f) {
      return std::abs(distance(at(c.curve.get(), f), plane.origin.asVector()) - 2);
    };
    EXPECT_LT(miss(0) + miss(1), 1e-9);
    EXPECT_LT(miss(0.25), 0.3);
    EXPECT_LT(largestAlong(offCircle), 1e-3);
  }
  EXPECT_EQ(cases[0].curve->form, 2);
  EXPECT_FALSE(zsCurveCircle::makeCircle(2, {}));
}

TEST(Circles, CentreIsFoundAtAnySize) {
  ParamPlane plane;
  double radius;
  for (double size : {1e-7, 0.1, 1e5}) {
    const Vector tangent = size * Vector(std::sqrt(3), -1, 0);
    ASSERT_TRUE(getCircleCenterAndRadius({}, {size, 0, 0}, tangent, false, plane, radius));
    EXPECT_NEAR(radius / size, 1, 1e-12);
    EXPECT_LT(distance(plane.eval(1, 0), Point(size, 0, 0)), 1e-12 * size);
    EXPECT_LT(degreesBetween(plane.v, tangent), 1e-9);
  }
  EXPECT_FALSE(getCircleCenterAndRadius({}, {2, 0, 0}, {1, 0, 0}, true, plane, radius));
  EXPECT_EQ(plane.origin, Point(1, 0, 0));
}

TEST(Circles, ABiarcMeetsItsEndsWithoutACorner) {
  const Normal x = Normal::xAxis, y = Normal::yAxis;
  const struct {
    const char* name;
    Normal t0, t1;
  } cases[] = {{"straight", x, x},
               {"nearly straight", {1, 4e-4, 0}, {1, 3e-4, 0}},
               {"half circles", y, y},
               {"nearly equal tangents", {1, 1, 0}, {1, 1 + 1e-5, 0}},
               {"backwards", {-1, 1, 0}, {-1, 1, 0}},
               {"in space", {1, 2, 0}, {-1, 0, 3}}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    kr::Reference<nqCompactSpline> curve;
    ASSERT_TRUE(biarc({1, 1, 1}, c.t0, {5, 1, 1}, c.t1, curve));
    EXPECT_LT(distance(pointOf(*curve, 0), {1, 1, 1}) + distance(pointOf(*curve, 2), {5, 1, 1}),
              1e-9);
    EXPECT_LT(degreesBetween(slopeOf(*curve, 0), c.t0), 1e-5);
    EXPECT_LT(degreesBetween(slopeOf(*curve, 2), c.t1), 1e-5);
    for (int i = 1; i < curve->n; ++i) {
      const double t = curve->knots[i];
      EXPECT_LT(degreesBetween(slopeOf(*curve, t - 1e-8), slopeOf(*curve, t + 1e-8)), 1e-4);
    }
  }
  kr::Reference<nqCompactSpline> none;
  EXPECT_FALSE(biarc({}, x, {}, y, none));
  EXPECT_FALSE(biarc({}, -x, {1, 0, 0}, -x, none));
  EXPECT_FALSE(biarc({}, x, {1, 0, 0}, -x, none));
  EXPECT_FALSE(none);
}

// Arms of length 1: a quarter circle of radius 1, then an arc of radius 10.
TEST(Circles, ArcsOfDifferentRadiiStayRound) {
  const double angle = 2 * std::atan(0.1);
  const Vector small{0, 1, 0}, large{-9, 1, 0}, out{std::cos(angle), std::sin(angle), 0};
  kr::Reference<nqCompactSpline> curve;
  ASSERT_TRUE(biarc({}, Normal::xAxis, asPoint(large + 10 * out), {-out.y, out.x, 0}, curve));
  EXPECT_EQ(curve->n, 25);
  EXPECT_LT(largestAlong([&](double f) {
              const Vector p = pointOf(*curve, 2 * f);
              return std::abs(p.y < 1 ? distance(p, small) - 1 : distance(p, large) - 10);
            }),
            5e-6);
}

}  // namespace
}  // namespace krModeling::test
