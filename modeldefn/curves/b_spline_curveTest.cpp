/*
 * Checks the making, cutting and projecting of spline curves against results known by other means:
 * knot arrays and points written out, the uncut curve at the same parameter, or the kernel's own
 * closest point. The creators answer lists that don't fit with null, so those tests look only at
 * whether a curve came back. The tests share no state.
 */
#include <gtest/gtest.h>

#include <random>

#include "krLinear/operations.h"
#include "krNQ/functions.h"
#include "modelbase/entity/TestEntities.h"
#include "modeldefn/curves/TestCurves.h"
#include "modeldefn/curves/knots.h"
#include "modeldefn/curves/parameters.h"
#include "modeldefn/curves/splines.h"

namespace krModelDefn {
namespace {

using krLinear::Point;
using krLinear::Vector;
using krNQ::nqCompactSpline;

TEST(b_spline_curve, RegularKnotsAreMadeAndRecognised) {
  const struct {
    knot_type type;
    int degree;
    std::vector<double> knots;
  } cases[] = {
      {UniformKnots, 2, {0, 1, 2, 3, 4, 5, 6, 7}},
      {QuasiUniformKnots, 3, {0, 0, 0, 0, 1, 2, 3, 4, 4, 4, 4}},
      {PiecewiseBezierKnots, 3, {0, 0, 0, 0, 1, 1, 1, 2, 2, 2, 3, 3, 3, 3}},
      {PiecewiseBezierKnots, 1, {0, 0, 1, 2, 2}},
  };
  for (const auto& c : cases) {
    std::vector<double> knots(c.knots.size());
    const int spans = int(knots.size()) - 2 * c.degree - 1;
    create_knot_array(knots, c.type, c.degree);
    EXPECT_EQ(knots, c.knots);
    EXPECT_EQ(determine_knot_type(knots.data(), c.degree, spans), c.type);
    // Squaring keeps the order and the multiplicities but spoils the even steps, as 0, 1, 2, 3
    // become 0, 1, 4, 9, so spacing alone must rule out the regular types.
    for (double& knot : knots) knot *= knot;
    EXPECT_EQ(determine_knot_type(knots.data(), c.degree, spans), NonUniformKnots);
  }
}

TEST(b_spline_curve, ListsThatDoNotFitGiveNull) {
  const control_points four = controlPointsOf({{0, 0, 0}, {1, 1, 0}, {2, 0, 0}, {3, 1, 0}});
  control_points withNull = four, mixed = four;
  withNull[2] = nullptr;
  mixed[1] = new cartesian_point(1, 1);
  const auto make = [](const control_points& points, const kr::vector<double>& weights,
                       const kr::vector<int>& multiplicities, const kr::vector<double>& knots,
                       int degree) {
    return bool(create_b_spline_curve_with_knots(points, weights, multiplicities, knots, degree,
                                                 false, false));
  };
  // Four points of degree 2 need 4 + 2 + 1 = 7 knots, and 3 + 1 + 3 gives them. The refusals below
  // start from these lists.
  EXPECT_TRUE(make(four, {}, {3, 1, 3}, {0, 1, 5}, 2));
  EXPECT_FALSE(make(withNull, {}, {3, 1, 3}, {0, 1, 5}, 2));
  EXPECT_FALSE(make(mixed, {}, {3, 1, 3}, {0, 1, 5}, 2));
  EXPECT_FALSE(make(four, {1, 2, 1}, {3, 1, 3}, {0, 1, 5}, 2));
  EXPECT_FALSE(make(four, {1, 0, 1, 1}, {3, 1, 3}, {0, 1, 5}, 2));
  EXPECT_FALSE(make(four, {}, {3, 2, 3}, {0, 1, 5}, 2));
  // The sum is still 7, so only the sign of -5 can give this one away.
  EXPECT_FALSE(make(four, {}, {9, -5, 3}, {0, 1, 5}, 2));
  EXPECT_FALSE(make(four, {}, {3, 1, 3}, {0, 1}, 2));
  EXPECT_FALSE(make(four, {}, {3, 1, 3}, {0, 6, 5}, 2));
  // Comparisons with NAN are false, so a test for falling knots alone would let this through.
  EXPECT_FALSE(make(four, {}, {3, 1, 3}, {0, NAN, 5}, 2));
  // The 9 knots do suit four points of degree 4, but that degree needs at least five points.
  EXPECT_FALSE(make(four, {}, {5, 4}, {0, 1}, 4));
  EXPECT_FALSE(make({}, {}, {}, {}, 0));
  EXPECT_FALSE(create_bezier_b_spline_curve(four, 2, false, false));
  EXPECT_FALSE(create_b_spline_curve_from_power_basis(2, {0, 1, 0}, {0, 1}, 0, 1, false));
}

TEST(b_spline_curve, ClosureComesFromTheShape) {
  EXPECT_TRUE(periodicSpline()->isPeriodic());
  EXPECT_FALSE(openSpline()->isDomainClosed());
  // Equal weights cancel out, so the curve isn't rational. Its ends meet, which makes it form 1,
  // closed but not periodic.
  const auto loop = create_bezier_b_spline_curve(
      controlPointsOf({{0, 0, 0}, {3, 3, 0}, {-3, 3, 0}, {0, 0, 0}}, 2), {2, 2, 2, 2}, 3, false,
      false);
  EXPECT_EQ(loop->getSpline().form, 1);
  EXPECT_FALSE(loop->isRational());
}

TEST(b_spline_curve, FromPowersAndFromDerivatives) {
  // With u = (t - 10) / 2 the curve is x = 1 + 2u, y = 4u^2; t = 11 gives u = 0.5 and the point
  // (2, 1).
  const auto parabola =
      create_b_spline_curve_from_power_basis(2, {1, 2, 0}, {0, 0, 4}, 10, 12, false);
  EXPECT_LT(distance(parabola->evalPoint(11), Point(2, 1, 0)), 1e-12);

  const kr::vector<double> parameters{0, 1, 2.5, 3, 5};
  const kr::vector<Point> points{{0, 0, 0}, {1, 2, 0}, {3, 2, 1}, {3, 0, 1}, {0, 0, 0}};
  const kr::vector<Vector> tangents(5, Vector(0, 1, 1)), bends(5, Vector(2, 0, 0));
  for (int degree = 1; degree <= 6; ++degree)
    for (bool closed : {false, true}) {
      const auto c = create_b_spline_curve_interpolating_points_derivatives(
          degree, closed, 3, points, tangents, bends, parameters, false);
      ASSERT_TRUE(c) << degree << closed;
      for (int i = 0; i < 5; ++i) EXPECT_LT(distance(c->evalPoint(parameters[i]), points[i]), 1e-9);
      // Degrees 1 and 2 still pass through the points but are expected to miss the tangent at the
      // end.
      EXPECT_EQ(equivalent(c->evalTangent(5), tangents[4], 1e-9), degree >= 3) << degree;
    }
  EXPECT_TRUE(create_b_spline_curve_interpolating_points_derivatives(3, false, 3, points, {}, {},
                                                                     parameters, false));
  EXPECT_FALSE(create_b_spline_curve_interpolating_points_derivatives(3, false, 3, points, {}, {},
                                                                      {0, 1, 1, 3, 5}, false));
}

TEST(b_spline_curve, AClosedOneIsCutAndRotatedPastItsSeam) {
  const auto whole = periodicSpline();
  EXPECT_EQ(trim(whole.get(), whole->domain()), whole);
  EXPECT_FALSE(trim(openSpline().get(), {4, 5, false}));
  nqCompactSpline spline = whole->getSpline();
  bool rotated;
  rotateStartPointToParam(spline, 6.5, rotated);
  const struct {
    kr::Reference<b_spline_curve> part;
    double from, to;
  } cases[] = {{trim(whole.get(), {7, 9.5, false}), 7, 9.5},
               {trim(whole.get(), {-8, -4, false}), -8, -4},
               {create_b_spline_curve(spline, GeneralSpline, false), 6.5, 11.5}};
  for (const auto& [part, from, to] : cases) {
    EXPECT_NEAR(part->getParametricLength(), to - from, 1e-12);
    for (double t = from; t <= to; t += 0.25)
      EXPECT_LT(distance(part->evalPoint(t), whole->evalPoint(t)), 1e-12) << t;
  }
  // With a period of 10, 1000.5 and 1010.5 are the same place. The latter is nearer to 1008, 2.5
  // against 7.5, and is given though it lies past the domain.
  EXPECT_EQ(adjust_projection_in_closed_domain(1000.5, {1000, 1010, true}, 1008), 1010.5);
}

TEST(b_spline_curve, ProjectsLikeTheKernelAlsoAfterAChange) {
  std::mt19937 random(1);
  const auto anywhere = [&] { return Point(random() % 100, random() % 100, random() % 100); };
  // One curve takes all three splines, so a search tree left from the one before would show as a
  // wrong distance.
  b_spline_curve c;
  ChangeLog changes(c);
  for (int count : {4, 9, 60}) {
    std::vector<Point> positions(count);
    std::ranges::generate(positions, anywhere);
    c.replaceSpline(create_quasi_uniform_b_spline_curve(
                        controlPointsOf(positions, count == 9 ? 2 : 3), 3, false, false)
                        ->getSpline());
    for (int i = 0; i < 50; ++i) {
      const Point p = anywhere();
      double t;
      krNQ::closestPoint(c.getSpline(), p, t);
      // Distances are compared, not parameters, since two places on a curve can be equally near.
      EXPECT_NEAR(distance(p, c.evalPoint(c.project(p))), distance(p, c.evalPoint(t)), 1e-9);
    }
  }
  EXPECT_EQ(changes.take(), "v3 v3 v3");
}

TEST(b_spline_curve, CoplanarPoints) {
  EXPECT_EQ(coplanar({{0, 0, 0}, {1, 0, 0}, {2, 0, 0}, {3, 0, 0}}, 0.001), -1);
  const kr::vector<Point> nearly{{0, 0, 0}, {1, 0, 0}, {2, 0, 0}, {2, 1, 0}, {0, 1, 0.01}};
  // The last point is about 0.01 off the plane of the others: too far for 0.001, near enough for
  // 0.1.
  EXPECT_EQ(coplanar(nearly, 0.001), 0);
  EXPECT_EQ(coplanar(nearly, 0.1), 1);
}

}  // namespace
}  // namespace krModelDefn
