/*
 * Checks the modes against the splines themselves, and the range of control points at chosen
 * parameters.
 */
#include "modeldefn/surfalign/TestShapes.h"
#include "modeldefn/surfalign/rows/BasisModes.h"

namespace surfalign::test {
namespace {

TEST(BasisModes, AreThePeaksOfTheFunctions) {
  for (const shapes::Layout& layout : shapes::layouts()) {
    SCOPED_TRACE(shapes::name(layout));
    const shapes::Spline spline = shapes::spline(layout);
    const BasisModes modes(spline);
    for (int k = 0; k < modes.size(); ++k) {
      // With one control point at x = 1 and the others at 0, the x of the curve is basis function
      // k itself.
      std::vector<Vec> polygon(modes.size());
      polygon[k].x = 1;
      setControlPoints(spline, polygon);
      EXPECT_NEAR(pointAt(spline, modes.parameter(k)).x, modes.value(k), 1e-12);
      EXPECT_NEAR(modes.pointAt(k, polygon).x, modes.value(k), 1e-12);
      // Modes are picked from samples, so the true peak may be a little higher.
      EXPECT_LT(largestAlong([&](double f) { return at(spline, f).x; }), modes.value(k) + 0.06);
    }
  }
}

TEST(BasisModes, RangeOfControlPointsAtAParameter) {
  const OwnedSurface surface = surfaceLike(hill, 3, 4, 2);
  // 0.25 + 1e-10 is taken as the knot, where function 0 has ended; -5 and 7 go to the ends.
  const struct {
    double t;
    int first, last;
  } cases[] = {{0.1, 0, 3}, {0.25 + 1e-10, 1, 3}, {-5, 0, 0}, {7, 6, 6}, {NAN, -1, -1}};
  for (const auto& c : cases) {
    int first, last;
    EXPECT_EQ(nq_srf_CV_range_for_u(c.t, surface, &first, &last), c.first < 0 ? -1 : 0);
    EXPECT_EQ(std::pair(first, last), std::pair(c.first, c.last)) << c.t;
  }
}

}  // namespace
}  // namespace surfalign::test
