/*
 * Checks how trims are normalised, when points replace parameters, and that projection finds the
 * nearest point of the trimmed stretch. The first tests compare with values worked out by hand on
 * a circle, whose parameters have a period of 360, and on an open spline with the domain 0 to 3.
 * The last one compares with a dense sampling over many kinds of basis.
 */
#include <gtest/gtest.h>

#include <random>

#include "krLinear/operations.h"
#include "modelbase/model/TestOutput.h"
#include "modeldefn/curves/TestCurves.h"
#include "modeldefn/curves/conic.h"
#include "modeldefn/curves/curve_fitter.h"
#include "modeldefn/curves/trimmed_curve.h"
#include "modeldefn/fit/point_projector.h"

namespace krModelDefn {
namespace {

using krLinear::Point;

TEST(trimmed_curve, TrimsAreBroughtIntoOrder) {
  const kr::Reference<curve> round = new circle(slantedPlacement(), 2), open = openSpline();
  // From 60 to 300 against the sense of the circle means down through the seam, hence 420 to 300.
  // On the spline, 5 and 4 both lie past the end, and the whole curve is expected, backwards.
  const struct {
    kr::Reference<curve> basis;
    double t1, t2;
    bool sense;
    double p1, p2;
    bool senseInUse;
  } cases[] = {
      {round, 300, 60, true, 300, 420, true}, {round, 60, 300, false, 420, 300, false},
      {round, 360, 90, true, 0, 90, true},    {round, -90, 0, true, 270, 360, true},
      {open, 3, 1, true, 3, 1, false},        {open, -1, 2, true, 0, 2, true},
      {open, 5, 4, true, 3, 0, false},
  };
  for (const auto& c : cases) {
    const trimmed_curve part(c.basis, c.t1, c.t2, c.sense);
    EXPECT_EQ(std::tuple(part.evalParam1(), part.evalParam2(), part.getSenseAgreement()),
              std::tuple(c.p1, c.p2, c.senseInUse));
  }
}

TEST(trimmed_curve, EqualPointsGoAllTheWayRound) {
  const kr::Reference round = new circle(create_axis2_placement_3d_at_origin(), 2);
  // The second point lies about 3e-13 degrees short of the seam. It must still give a full turn,
  // not an arc of that length.
  const kr::Reference onSeam = new cartesian_point(2, 0, 0),
                      justBefore = new cartesian_point(2, -1e-14, 0);
  for (const auto& start : {onSeam, justBefore}) {
    const trimmed_curve whole(round, start, onSeam, true);
    curve_fitter fitter(tableWithTolerance(1e-3).get());
    ASSERT_TRUE(fitter.fitCurve(&whole));
    EXPECT_EQ(fitter.getNumCurves(), 1);
    EXPECT_NEAR(fitter.getCurve(0)->getParametricLength(), 360, 1e-9);
    EXPECT_TRUE(fitter.getCurve(0)->isDomainClosed());
  }
}

TEST(trimmed_curve, PointsTakeOverFromAParameterOutsideTheBasis) {
  const TestOutput output;
  const auto basis = openSpline();
  const trimmed_curve part(basis, new cartesian_point(basis->evalPoint(0.5)),
                           new parameter_value(1), new cartesian_point(basis->evalPoint(2)),
                           new parameter_value(7), true, Parameter);
  // The first parameter, 1, is valid and is read before 7 fails. Getting 0.5 shows that the first
  // trim was computed again from its point.
  EXPECT_NEAR(part.evalParam1(), 0.5, 1e-9);
  EXPECT_EQ(part.getMasterRepresentation(), Cartesian);
  EXPECT_TRUE(output.has("Parameter value: 7.000000\n  curve domain: (0, 3)."));
}

TEST(trimmed_curve, APointBesideTheArcGoesToTheNearerEnd) {
  const kr::Reference round = new circle(slantedPlacement(), 2);
  const trimmed_curve arc(round, 0, 120, true);
  EXPECT_EQ(arc.project(round->evalPoint(359.9)), 0);
  EXPECT_EQ(arc.project(round->evalPoint(200)), 120);
}

// Where the basis has its foot outside the trims, there may be another valley between them.
TEST(trimmed_curve, FindsTheNearestPointBetweenItsTrims) {
  const kr::Reference<curve> corners = create_quasi_uniform_b_spline_curve(
      controlPointsOf({{0, 0, 0}, {0, 9, 0}, {5, 9, 0}, {5, 0, 0}, {1, -1, 0}}), 1, false, false);
  // The trims keep the sides on x = 0 and y = 9. The foot on the whole polyline is on its last
  // side, about 1.14 away, and the end of the trims is (5, 9), yet the answer is (0, 0.3) at a
  // distance of 1.5.
  const trimmed_curve twoSides(corners, 0, 2, true);
  EXPECT_LT(distance(twoSides.evalPoint(twoSides.project({1.5, 0.3, 0})), {0, 0.3, 0}), 1e-9);

  // The fixed seed makes each run use the same trims and points.
  std::mt19937 random(1);
  const auto upTo = [&](double greatest) { return greatest * random() / std::mt19937::max(); };
  const kr::Reference<curve> bases[] = {
      corners,
      openSpline(),
      periodicSpline(),
      new ellipse(slantedPlacement(), 9, 2),
      new circle(slantedPlacement(), 5),
      new trimmed_curve(new parabola(slantedPlacement(), 2), -3, 3, true),
      new trimmed_curve(new hyperbola(slantedPlacement(), 3, 2), -2, 2, true)};
  for (const auto& basis : bases)
    for (int i = 0; i < 100; ++i) {
      const parametric_domain whole = basis->domain();
      const double from = whole.min() + upTo(whole.size()), to = whole.min() + upTo(whole.size());
      const kr::Reference part = new trimmed_curve(basis, from, to, i % 2);
      const Point p(upTo(20) - 5, upTo(20) - 10, upTo(4));
      double nearest = HUGE_VAL;
      for (int k = 0; k <= 2000; ++k)
        nearest =
            std::min(nearest, distance(p, part->evalPoint(part->getParametricLength() * k / 2000)));
      // The projection may beat the samples, but must not be farther away than the best of them.
      EXPECT_LT(distance(p, part->evalPoint(part->project(p))), nearest + 1e-9)
          << basis->getTypeName().asChar() << i;
      EXPECT_EQ(part->createPointProjector()->project(p), part->project(p));
    }
}

}  // namespace
}  // namespace krModelDefn
