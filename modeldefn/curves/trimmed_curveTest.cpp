#include <gtest/gtest.h>

#include "modelbase/model/TestOutput.h"
#include "modeldefn/curves/TestCurves.h"
#include "modeldefn/curves/conic.h"
#include "modeldefn/curves/curve_fitter.h"
#include "modeldefn/curves/trimmed_curve.h"

namespace krModelDefn {
namespace {

TEST(trimmed_curve, TrimsAreBroughtIntoOrder) {
  const kr::Reference<curve> round = new circle(slantedPlacement(), 2), open = openSpline();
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

}  // namespace
}  // namespace krModelDefn
