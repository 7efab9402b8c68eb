/*
 * Tests chains of straight segments and of curves on a cone: repairing directions and gaps,
 * fitting, hearing changes and finding the surface. The straight segments all have Continuous
 * transitions, so their chains count as closed until a repair finds a gap. Changes are compared as
 * text, with an entry for each one heard.
 */
#include <gtest/gtest.h>

#include "modelbase/entity/TestEntities.h"
#include "modelbase/model/TestOutput.h"
#include "modeldefn/curves/TestCurves.h"
#include "modeldefn/curves/composite_curve.h"
#include "modeldefn/curves/curve_fitter.h"
#include "modeldefn/curves/pcurve.h"
#include "modeldefn/curves/polyline.h"

namespace krModelDefn {
namespace {

using krLinear::Point;

kr::Reference<composite_curve_segment> straight(const Point& from, const Point& to) {
  return new composite_curve_segment(new polyline(from, to, 3), true, Continuous);
}

TEST(composite_curve, TurnsSegmentsThatRunAgainstTheChain) {
  const Point corners[] = {{0, 0, 0}, {4, 0, 0}, {4, 3, 0}, {0, 0, 0}};
  // Each bit turns one segment round, and the 8 values cover all combinations: 5 is binary 101, so
  // segments 0 and 2 run backward and 2 flips are expected.
  for (unsigned backward = 0; backward < 8; ++backward) {
    composite_curve chain({}, false);
    for (int i = 0; i < 3; ++i)
      chain.appendSegment(backward >> i & 1 ? straight(corners[i + 1], corners[i])
                                            : straight(corners[i], corners[i + 1]));
    EXPECT_EQ(chain.fixOrientationProblems(), std::popcount(backward));
    EXPECT_EQ(chain.fixTransitionCode(1e-9), 0);
  }
}

TEST(composite_curve, GapsOpenTheChainAndAreForcedShutInAFit) {
  composite_curve chain({straight({0, 0, 0}, {4, 0, 0}), straight({4, 0.02, 0}, {0, 0, 0})}, false);
  // The gap of 0.02 is within 0.1 but not within 0.001.
  EXPECT_EQ(chain.fixTransitionCode(0.1), 0);
  EXPECT_EQ(chain.fixTransitionCode(0.001), 1);
  EXPECT_FALSE(chain.isClosed());

  const TestOutput output;
  krOS::AppOutput::getInstance().setLevel(1);
  curve_fitter fitter(tableWithTolerance(0.001).get());
  ASSERT_TRUE(fitter.fitCurve(&chain));
  krOS::AppOutput::getInstance().setLevel(0);
  EXPECT_TRUE(output.has("containing 2 segments is out of tolerance"));
  // Parameter 1 is the joint, where both sides meet halfway across the gap from 0 to 0.02.
  EXPECT_EQ(fitter.getSingleCurve()->evalPoint(1), Point(4, 0.01, 0));
  EXPECT_FALSE(fitter.isExact());
}

TEST(composite_curve, HearsASegmentAsLongAsItStandsAnywhere) {
  const auto twice = straight({0, 0, 0}, {1, 0, 0}), between = straight({1, 0, 0}, {0, 0, 0});
  composite_curve chain({twice, twice}, false);
  chain.insertSegment(1, between);
  EXPECT_EQ(chain.getSegment(1), between.get());
  ChangeLog changes(chain);
  // `twice` stands at 0 and 2. After the first erasure it is still heard from its other place,
  // after the second no longer. setSameSense sends even an unchanged value, so the silence comes
  // from the segment being gone.
  for (const char* heard : {"v0 v00", "v0"}) {
    chain.eraseSegment(chain.getSegment(0) == twice.get() ? 0 : 1);
    twice->setSameSense(false);
    EXPECT_EQ(changes.take(), heard);
  }
}

TEST(composite_curve, ABoundaryFindsItsSurfaceThroughNestedChains) {
  const auto cone = conePatch(3, 0);
  const kr::Reference alongPole = new polyline({0, 1, 0}, {4, 1, 0}, 2),
                      alongRim = new polyline({0, 0, 0}, {4, 0, 0}, 2);
  const kr::Reference inner = new composite_curve_on_surface(
      {new composite_curve_segment(new bounded_pcurve(cone, alongPole), true, Continuous)}, false);
  const outer_boundary_curve boundary({new composite_curve_segment(inner, true, Continuous)},
                                      false);
  EXPECT_EQ(boundary.getSurface(), cone.get());
  EXPECT_TRUE(is_pcurve_singular(alongPole, cone));
  EXPECT_FALSE(is_pcurve_singular(alongRim, cone));
  // The boundary runs wholly along the singular pcurve, and its fit still has to succeed.
  EXPECT_TRUE(curve_fitter(tableWithTolerance(0.001).get()).fitCurve(&boundary));
}

}  // namespace
}  // namespace krModelDefn
