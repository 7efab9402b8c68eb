#include <gtest/gtest.h>

#include "krLinear/operations.h"
#include "modeldefn/curves/TestCurves.h"
#include "modeldefn/curves/conic.h"
#include "modeldefn/curves/curve_fitter.h"
#include "modeldefn/curves/pcurve.h"
#include "modeldefn/curves/polyline.h"
#include "modeldefn/curves/trimmed_curve.h"
#include "modeldefn/fit/pcurve_spline.h"
#include "modeldefn/fit/surface_curve_projector.h"

namespace krModelDefn {
namespace {

using krLinear::Point;
using krLinear::Point2;
using krLinear::Vector;

TEST(surface_curve_projector, PlacesThePatchAroundTheEdges) {
  const kr::Reference cylinder = new TestCylinder(20);
  const auto table = tableWithTolerance(1e-5);
  table->setTrimFit(1e-3);
  const struct {
    Point from, to;
    double uMin, vMin, vMax;
  } cases[] = {
      {{-45, 10, 0}, {45, 20, 0}, -180, -4.6, 34.6},  // over the seam, which moves away
      {{0, 7, 0}, {360, 7, 0}, 0, 6, 8},              // all round at one height
  };
  for (const auto& c : cases) {
    const kr::Reference edge = new bounded_pcurve(cylinder, new polyline(c.from, c.to, 2));
    const auto projector = createSurfaceCurveProjector(cylinder.get(), surface_fitter(table.get()));
    projector->preProject(edge.get());
    const b_spline_surface* patch = projector->getSurface();
    ASSERT_TRUE(patch);
    EXPECT_NEAR(std::remainder(patch->uDomain().min() - c.uMin, 360), 0, 1e-6);
    EXPECT_NEAR(patch->vDomain().min(), c.vMin, 1e-6);
    EXPECT_NEAR(patch->vDomain().max(), c.vMax, 1e-6);

    curve_fitter fitter(table.get());
    ASSERT_TRUE(fitter.fitCurve(edge.get()));
    bool missed = true;
    const auto uv = projector->project(fitter.getCurve(0), nullptr, nullptr, false, missed);
    ASSERT_TRUE(uv && !missed);
    EXPECT_NEAR(uv->evalPoint(1).x - uv->evalPoint(0).x, c.to.x - c.from.x, 1);
    for (double t = 0; t <= 1; t += 0.013) {
      const Point at = uv->evalPoint(t);
      EXPECT_LT(distance(patch->evalPoint(at.x, at.y), edge->evalPoint(t)), 6e-4) << t;
    }
  }
}

TEST(surface_curve_projector, GivesNullWithoutAPatch) {
  const auto projector = createSurfaceCurveProjector(new TestCylinder(1),
                                                     surface_fitter(tableWithTolerance(0.1).get()));
  bool missed;
  EXPECT_FALSE(projector->project(openSpline().get(), nullptr, nullptr, false, missed));
  EXPECT_FALSE(projector->getSurface());
  projector->preProjectVertexLoop({1, 0, 0});
}

TEST(point_projector, TheApproximationGrowsAndTheFootIsExact) {
  const kr::Reference cylinder = new TestCylinder(2);
  procedural_surface_point_projector projector(cylinder.get());
  for (const Point p : {Point(3, 1, 4), {-50, 20, -12345}, {0.3, -0.1, 9.5}}) {
    Point2 found, expected;
    ASSERT_TRUE(projector.project(p, found.x, found.y));
    cylinder->project(p, expected.x, expected.y);
    EXPECT_LT(distance(found, expected), 1e-5);
  }
}

TEST(point_projector, NewtonStepsCrossASeamAndStopAtABound) {
  const auto wall = conePatch(5, 5);
  double u, v;
  ASSERT_TRUE(makeNewtonFirstOrderSurfacePointProjector(wall.get(), 3.9, 0.9)
                  ->project(wall->evalPoint(0.2, 1) + Vector(0, 0, 2), u, v));
  EXPECT_LT(distance(Point2(u, v), Point2(0.2, 1)), 1e-9);
}

TEST(pcurve_spline, IsoCurvesAreExactAndOthersWithinTolerance) {
  const auto cone = conePatch(9, 4);
  const krNQ::OwnedSurface kernelCone(cone->getSurface().toNQ());
  const struct {
    Point from, to;
    bool iso, degenerate;
  } cases[] = {{{1.5, 0.9, 0}, {1.5, 0.2, 0}, true, false},
               {{0.3, 1, 0}, {4, 1, 0}, true, false},
               {{0.3, 0, 0}, {3, 1, 0}, false, false},
               {{1, 1 - 1e-7, 0}, {1, 2, 0}, false, true}};
  for (const auto& c : cases) {
    const auto uv =
        create_bezier_b_spline_curve(controlPointsOf({c.from, c.to}, 2), 1, false, false);
    bool iso, degenerate;
    const auto image = pcurve_to_3d_spline(uv->getSpline(), cone->getSurface(), kernelCone, 1e-4,
                                           &iso, &degenerate);
    EXPECT_EQ(std::tuple(iso, degenerate, bool(image)),
              std::tuple(c.iso, c.degenerate, !c.degenerate));
    if (!image) continue;
    const auto sampled = fit_pcurve_spline(uv->getSpline(), cone.get(), 1e-4);
    for (double t = 0; t <= 1; t += 0.07) {
      Point p, q;
      krNQ::evaluate(image.get(), t, p);
      krNQ::evaluate(sampled.get(), t, q);
      EXPECT_LT(distance(p, pcurve(cone, uv).evalPoint(t)), iso ? 1e-12 : 1e-4);
      EXPECT_LT(distance(q, pcurve(cone, uv).evalPoint(t)), 1e-4);
    }
  }
}

// A periodic cubic on the upper rim of conePatch(1, 5).
kr::Reference<b_spline_curve> smoothRing() {
  constexpr int kSpans = 64;
  const double step = 2 * std::numbers::pi / kSpans, reach = 5 * 3 / (2 + std::cos(step));
  std::vector<krLinear::Point> points;
  for (int i = -1; i < kSpans + 2; ++i)
    points.emplace_back(reach * std::cos(i % kSpans * step), reach * std::sin(i % kSpans * step),
                        10);
  return create_uniform_b_spline_curve(controlPointsOf(points), 3, true, false);
}

// From half a turn away the nearest point lies downhill along the ruling, not round the ring.
TEST(surface_curve_projector, FollowsARingWithoutBreaks) {
  const auto ring = smoothRing();
  const kr::Reference<b_spline_surface> cone = conePatch(1, 5);
  surface_curve_projector projector(cone.get(), surface_fitter(tableWithTolerance(1e-3).get()));
  const double start[] = {0, 1}, end[] = {4, 1};
  bool missed = true;
  const auto uv = projector.project(ring.get(), start, end, false, missed);
  EXPECT_FALSE(missed);
  const krLinear::Point middle = uv->evalPoint(uv->domain().mid());
  EXPECT_NEAR(middle.x, 2, 1e-2);
  EXPECT_NEAR(middle.y, 1, 1e-2);
}

TEST(surface_curve_projector, IgnoresTheSpeedOfAnEndThatWasMovedOverATinySpan) {
  const auto ring = smoothRing();
  const double start = ring->domain().min(), end = start + 10 + 1e-7;
  krNQ::nqCompactSpline arc = trim(ring.get(), {start, end, false})->getSpline();
  arc.cvs[(arc.getNumCVs() - 1) * arc.cvSize] += 1e-4;
  const kr::Reference<b_spline_surface> cone = conePatch(1, 5);
  surface_curve_projector projector(cone.get(), surface_fitter(tableWithTolerance(1e-3).get()));
  projector.setFitTolerance(1e-3);
  bool missed = true;
  const auto uv = projector.project(create_b_spline_curve(arc, UnspecifiedSplineForm, false).get(),
                                    nullptr, nullptr, false, missed);
  EXPECT_LT(uv->evalTangent(end).length(), 1);
}

}  // namespace
}  // namespace krModelDefn
