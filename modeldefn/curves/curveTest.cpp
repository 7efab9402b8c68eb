#include <gtest/gtest.h>

#include "krLinear/operations.h"
#include "modelbase/entity/TestEntities.h"
#include "modeldefn/curves/TestCurves.h"
#include "modeldefn/curves/composite_curve.h"
#include "modeldefn/curves/conic.h"
#include "modeldefn/curves/curve_fitter.h"
#include "modeldefn/curves/curve_replica.h"
#include "modeldefn/curves/offset_curve.h"
#include "modeldefn/curves/polyline.h"
#include "modeldefn/curves/reparametrised_curve.h"
#include "modeldefn/curves/surface_curve.h"
#include "modeldefn/curves/trimmed_curve.h"
#include "modeldefn/fit/point_projector.h"
#include "modeldefn/items/affine_transformation_operator.h"
#include "modeldefn/items/cartesian_transformation_operator.h"
#include "modeldefn/items/derived_points.h"

// What holds for every class of curve, also trimmed across a seam, reversed, mirrored and offset.

namespace krModelDefn {
namespace {

using krLinear::AffineMatrix;
using krLinear::Point;
using krLinear::Vector;

using Curve = kr::Reference<curve>;

Curve trimmed(const Curve& basis, double from, double to, bool sense = true) {
  return new trimmed_curve(basis, from, to, sense);
}
Curve aCircle() { return new circle(slantedPlacement(), 7); }
Curve anEllipse() { return new ellipse(slantedPlacement(), 10, 3); }
Curve aHyperbola() { return new hyperbola(slantedPlacement(), 2, 3); }
Curve aPolyline() { return new polyline({0, 0, 0}, {4, 0, 1}, {4, 5, 1}, {0, 6, 3}, 3); }
Curve flatEllipse(double x, double y, double a, double b) {
  return new ellipse(new axis2_placement_2d(new cartesian_point(x, y)), a, b);
}
Curve flatLine(const Point& origin, double dx, double dy) {
  return new line(new cartesian_point(origin.x, origin.y), new vector(new direction(dx, dy), 1.0));
}

// A half circle, a straight segment that is stored backward, and one with a length of its own.
Curve closedChain() {
  const Curve arc = trimmed(new circle(create_axis2_placement_3d_at_origin(), 5), 0, 180);
  return new composite_curve(
      {new reparametrised_composite_curve_segment(arc, true, Continuous, 2),
       new composite_curve_segment(new polyline({0, -6, 1}, {-5, 0, 0}, 3), false, Continuous),
       new reparametrised_composite_curve_segment(new polyline({5, 0, 0}, {0, -6, 1}, 3), false,
                                                  Continuous, 3)},
      false);
}

Curve mapped(const Curve& basis, double a, double b, double c, double d, bool reversed) {
  const kr::Reference result = new reparametrised_curve(basis);
  result->mapDomain(a, b, c, d);
  result->reverse(reversed);
  return result;
}

Curve mirrored(const Curve& parent, double scale) {
  const kr::Reference mirror = new cartesian_transformation_operator_3d(
      new cartesian_point(1, 2, 3), new direction(1, 0, 0), new direction(0, -1, 0));
  mirror->setScale(scale);
  return new curve_replica(parent, mirror);
}

kr::Reference<pcurve> helix() {
  return new pcurve(new TestCylinder(4), trimmed(flatLine({-500, 0, 0}, 360, 2), 0, 3));
}

struct Case {
  const char* name;
  Curve (*make)();
};

const Case kCases[] = {
    {"line",
     [] {
       return trimmed(lineThrough({1, 2, 3}, {2, 0, 1}), 3, -1);
     }},
    {"circle", aCircle},
    {"circleAcrossSeam", [] { return trimmed(aCircle(), 300, 60); }},
    {"circleReversed", [] { return trimmed(aCircle(), 20, 100, false); }},
    {"circleNearlyFull", [] { return trimmed(aCircle(), 10, 369.9999); }},
    {"circleTurnsAway", [] { return trimmed(aCircle(), 1100, 50); }},
    {"circleByPoints",
     []() -> Curve {
       return new trimmed_curve(aCircle(), new cartesian_point(aCircle()->evalPoint(200)),
                                new cartesian_point(aCircle()->evalPoint(30)), true);
     }},
    {"circleTrimmedTwice", [] { return trimmed(createCircle(slantedPlacement(), 7), 20, 250); }},
    {"ellipse", anEllipse},
    {"flatEllipseAcrossSeam", [] { return trimmed(flatEllipse(1, 2, 3, 8), 50, 250, false); }},
    {"hyperbola", [] { return trimmed(aHyperbola(), -2, 1); }},
    {"hyperbolaTrimmedTwice", [] { return trimmed(trimmed(aHyperbola(), -2, 2), 3.5, 1); }},
    {"parabola", [] { return trimmed(new parabola(slantedPlacement(), 0.8), -1, 3); }},
    {"polyline", aPolyline},
    {"polylineTrimmed", [] { return trimmed(aPolyline(), 2.5, 0.4); }},
    {"spline", []() -> Curve { return openSpline(); }},
    {"splineReversed", [] { return trimmed(openSpline(), 2.6, 0.3); }},
    {"periodicSpline", []() -> Curve { return periodicSpline(); }},
    {"splineAcrossSeam", [] { return trimmed(periodicSpline(), 7, 4.2); }},
    {"splineBackAcrossSeam", [] { return trimmed(periodicSpline(), 4.2, 7, false); }},
    {"chain", closedChain},
    {"chainAcrossSeam", [] { return trimmed(closedChain(), 4, 1.3); }},
    {"chainBackAcrossSeam", [] { return trimmed(closedChain(), 0.3, 2.4, false); }},
    {"mappedChain", [] { return mapped(closedChain(), 0, 6, 10, 20, true); }},
    {"mappedCircleAcrossSeam",
     [] { return trimmed(mapped(aCircle(), 0, 360, -1, 1, true), 0.6, -0.7); }},
    {"mirroredCircle", [] { return mirrored(aCircle(), 30); }},
    {"flatEllipseLifted", [] { return mirrored(flatEllipse(1, 2, 3, 8), 1); }},
    {"mirroredLine",
     [] {
       return trimmed(mirrored(lineThrough({1, 2, 3}, {2, 0, 1}), 0.1), -1, 2);
     }},
    {"mirroredSplineAcrossSeam", [] { return trimmed(mirrored(periodicSpline(), 2), 7, 4); }},
    {"shearedSpline",
     []() -> Curve {
       const double shear[] = {1, 0.5, 0, 0, 9, 0, 0, 1, 1, 5, 5, 5};
       return new curve_replica(openSpline(),
                                new affine_transformation_operator_3d(AffineMatrix(shear)));
     }},
    {"offset2d",
     []() -> Curve { return new offset_curve_2d(flatEllipse(1, 2, 10, 6), 1.5, false); }},
    {"offset3dSlanted",
     []() -> Curve {
       return new offset_curve_3d(openSpline(), 0.3, {1, 0.5, 2}, false);
     }},
    {"offsetWithoutHandles",
     []() -> Curve {
       return new offset_curve_2d(
           create_quasi_uniform_b_spline_curve(
               controlPointsOf({{0, 0, 0}, {0, 0, 0}, {8, 4, 0}, {8, 4, 0}}, 2), 3, false, false),
           1.5, false);
     }},
    {"offsetAroundVertex",
     [] {
       return trimmed(
           new offset_curve_3d(new parabola(slantedPlacement(), 0.8), -0.4, {1, 0.5, 2}, false), -1,
           2);
     }},
    {"offsetAcrossSeam",
     [] {
       return trimmed(new offset_curve_3d(periodicSpline(), -1.0, {0, 0, 1}, false), 7.5, 5);
     }},
    {"mirroredOffset",
     [] {
       return mirrored(new offset_curve_3d(anEllipse(), 0.5, {1, 2, 2}, false), 20);
     }},
    {"helix", []() -> Curve { return helix(); }},
    {"loopOverSeamOfCone",
     []() -> Curve { return new pcurve(conePatch(9, 4), flatEllipse(0.1, 0.5, 0.6, 0.3)); }},
    {"loopOnCylinderAcrossSeam",
     [] { return trimmed(new pcurve(new TestCylinder(40), flatEllipse(350, 0, 30, 9)), 250, 40); }},
    {"boundedPcurve",
     []() -> Curve {
       return new bounded_pcurve(conePatch(9, 4),
                                 new polyline({0.5, 0.1, 0}, {2.7, 0.4, 0}, {1, 0.9, 0}, 2));
     }},
    {"surfaceCurveByPcurve",
     []() -> Curve { return new surface_curve(aCircle(), nullptr, helix(), PcurveS2); }},
    {"surfaceCurveOnCircle",
     [] { return trimmed(new surface_curve(aCircle(), helix(), nullptr, Curve3d), 340, 70); }},
    {"surfaceCurveOnLine",
     [] {
       return trimmed(
           new surface_curve(lineThrough({4, 0, 0}, {0, 0, 1}), helix(), nullptr, Curve3d), 1, 5);
     }},
};

// At no simple fractions, so that none falls on a corner.
std::vector<double> samplesOf(const curve& sampled, int count) {
  std::vector<double> parameters;
  for (int i = 0; i < count; ++i)
    parameters.push_back(sampled.domain().min() + sampled.domain().size() * (i + 0.3719) / count);
  return parameters;
}

// The distance of p from the whole of a curve, without its own projection: by samples, then by
// narrowing down around the nearest.
class DistanceFrom {
 public:
  explicit DistanceFrom(const curve& target)
      : m_curve(target), m_parameters(samplesOf(target, kSamples)) {
    for (double t : m_parameters) m_points.push_back(target.evalPoint(t));
  }

  double operator()(const Point& p) const {
    const auto nearest =
        std::ranges::min_element(m_points, {}, [&](const Point& q) { return distance2(p, q); });
    const parametric_domain domain = m_curve.domain();
    const double around = m_parameters[nearest - m_points.begin()], step = domain.size() / kSamples;
    double low = domain.clamp(around - step), high = domain.clamp(around + step);
    const auto at = [&](double t) { return distance(p, m_curve.evalPoint(t)); };
    for (int i = 0; i < 50; ++i) {
      const double a = std::lerp(low, high, 0.45), b = std::lerp(low, high, 0.55);
      at(a) < at(b) ? high = b : low = a;
    }
    return at(low);
  }

 private:
  static constexpr int kSamples = 500;
  const curve& m_curve;
  std::vector<double> m_parameters;
  std::vector<Point> m_points;
};

class everyCurve : public testing::TestWithParam<Case> {
 protected:
  const Curve c = GetParam().make();
};

TEST_P(everyCurve, DerivativesAgreeWithDifferences) {
  const double size = c->getParametricLength(), h = 1e-5 * size;
  for (double t : samplesOf(*c, 13)) {
    Point p, same;
    Vector d1, d2, sameD1;
    c->eval(t, p, d1, d2);
    c->eval(t, same, sameD1);
    EXPECT_LT(distance(p, same) + distance(p, c->evalPoint(t)) + (d1 - sameD1).length(), 1e-10)
        << t;
    EXPECT_LT(((c->evalPoint(t + h) - c->evalPoint(t - h)) / (2 * h) - d1).length(),
              1e-6 * d1.length())
        << t;
    EXPECT_LT(((c->evalTangent(t + h) - c->evalTangent(t - h)) / (2 * h) - d2).length(),
              1e-3 * (d2.length() + d1.length() / size))
        << t;
  }
}

TEST_P(everyCurve, ProjectingAPointGivesItBack) {
  const kr::Reference<curve_point_projector> projector = createCurvePointProjector(c.get());
  for (double t : samplesOf(*c, 23)) {
    EXPECT_NEAR(c->project(c->evalPoint(t)), t, 1e-7 * c->getParametricLength());
    EXPECT_NEAR(projector->project(c->evalPoint(t)), t, 1e-7 * c->getParametricLength());
  }
}

TEST_P(everyCurve, FitHoldsTheToleranceAndLeavesTheCurveAlone) {
  const parametric_domain domain = c->domain();
  const DistanceFrom fromCurve(*c);
  const std::string before = listingOf(*c);
  ChangeLog changes(*c);
  const struct {
    double tolerance;
    int degree;
    bool rational;
  } requests[] = {
      {1e-5, -1, true}, {1e-3, -1, false}, {1e-3, 5, true}, {1e-2, 2, false}, {0.1, 1, true}};
  for (const auto& request : requests) {
    SCOPED_TRACE(testing::Message()
                 << "degree " << request.degree << ", rational " << request.rational);
    const auto table = tableWithTolerance(request.tolerance);
    table->setAllowRationalCurves(request.rational);
    table->setAllowPeriodicCurves(request.rational);
    curve_fitter fitter(table.get());
    fitter.setDegree(request.degree);
    ASSERT_TRUE(fitter.fitCurve(c.get()));
    const kr::Reference<b_spline_curve> fit = fitter.getSingleCurve();
    const double allowed = fitter.isExact() ? 1e-8 : request.tolerance;

    EXPECT_EQ(fit->dim(), c->evalPoint(domain.mid()).z == 0 ? c->dim() : 3);
    EXPECT_TRUE(request.degree < 0 || fit->getDegree() == request.degree);
    EXPECT_TRUE(request.rational || (!fit->isRational() && !fit->isPeriodic()));
    EXPECT_NEAR(fit->domain().min(), domain.min(), 1e-9);
    EXPECT_NEAR(fit->domain().max(), domain.max(), 1e-9);
    for (double end : {domain.min(), domain.max()})
      EXPECT_LE(distance(fit->evalPoint(end), c->evalPoint(end)), allowed);
    double worst = 0;
    for (double t : samplesOf(*c, 41)) {
      const Point p = c->evalPoint(t);
      worst = std::max(
          {worst, fromCurve(fit->evalPoint(t)), distance(p, fit->evalPoint(fit->project(p)))});
    }
    EXPECT_LE(worst, allowed);
    reverse(fit.get());  // as callers may
  }
  EXPECT_EQ(changes.take(), "");
  EXPECT_EQ(listingOf(*c), before);
}

INSTANTIATE_TEST_SUITE_P(curves, everyCurve, testing::ValuesIn(kCases),
                         [](const auto& info) { return info.param.name; });

TEST(curve, WhatCannotBeFittedAddsNothing) {
  const Curve endless = lineThrough({}, {1, 0, 0});
  const std::pair<const char*, Curve> cases[] = {
      {"null", nullptr},
      {"line", endless},
      {"hyperbola", aHyperbola()},
      {"hyperbola beyond all numbers", trimmed(aHyperbola(), 0, 1000)},
      {"offset of a line", new offset_curve_3d(endless, 1.0, {0, 0, 1}, false)},
      {"offset around corners", new offset_curve_3d(aPolyline(), 1.0, {0, 0, 1}, false)},
      {"pcurve of a line", new pcurve(conePatch(1, 1), flatLine({}, 1, 0))},
      {"empty spline", new b_spline_curve},
      {"no points", new polyline({}, 3)},
      {"no segments", new composite_curve({nullptr}, false)},
      {"endless segment",
       new composite_curve({new composite_curve_segment(aPolyline(), true, Continuous),
                            new composite_curve_segment(endless, true, Continuous)},
                           false)},
      {"equal trims", trimmed(openSpline(), 1, 1)},
      {"trim that is no number", trimmed(periodicSpline(), 4, NAN)},
      {"a million turns", trimmed(periodicSpline(), 4, 5e6)},
      {"empty map", mapped(aCircle(), 1, 1, 0, 1, false)},
      {"no representation", new surface_curve(nullptr, nullptr, nullptr, PcurveS1)},
  };
  for (const auto& [name, bad] : cases) {
    curve_fitter fitter(tableWithTolerance(1e-3).get());
    EXPECT_FALSE(fitter.fitCurve(bad.get())) << name;
    EXPECT_EQ(fitter.getNumCurves(), 0) << name;
    if (bad) bad->evalPoint(bad->project({1, 2, 3}));
  }
  for (const Curve& needsTable : {aCircle(), anEllipse(), Curve(openSpline()), Curve(helix())})
    EXPECT_FALSE(curve_fitter(nullptr).fitCurve(needsTable.get()));
}

TEST(curve, OneThatGoesRoundEightTimesIsNoPoint) {
  const Curve wound = new pcurve(new TestCylinder(1), trimmed(flatLine({0, 0, 0}, 360, 0), 0, 8));
  const auto table = tableWithTolerance(0.01);
  curve_fitter fitter(table.get());
  ASSERT_TRUE(fitter.fitCurve(wound.get()));
  EXPECT_LT(distance(fitter.getSingleCurve()->evalPoint(2.5), Point(-1, 0, 0)), 0.01);
}

// Beside the patch its point slides along the edge.
TEST(curve, OneThatLeavesItsPatchTakesFewSpans) {
  const Curve leaving = new pcurve(conePatch(9, 4), new polyline({0.2, -0.4, 0}, {1.5, 0.7, 0}, 2));
  const auto table = tableWithTolerance(1e-6);
  curve_fitter fitter(table.get());
  ASSERT_TRUE(fitter.fitCurve(leaving.get()));
  const kr::Reference<b_spline_curve> fit = fitter.getSingleCurve();
  EXPECT_LT(fit->getSpline().n, 1000);
  for (double t : {0.0, 0.2, 0.36, 0.37, 0.9})
    EXPECT_LT(distance(fit->evalPoint(t), leaving->evalPoint(t)), 1e-6);
}

TEST(curve, AShortSpanIsKeptWhenTheToleranceIsFinerStill) {
  const Curve hooked =
      new pcurve(new TestCylinder(1), new polyline({0, 9e-6, 0}, {0, 0, 0}, {30, 0, 0}, 2));
  const auto table = tableWithTolerance(1e-6);
  curve_fitter fitter(table.get());
  ASSERT_TRUE(fitter.fitCurve(hooked.get()));
  EXPECT_LT(distance(fitter.getSingleCurve()->evalPoint(0), hooked->evalPoint(0)), 1e-6);
}

TEST(curve, AnOffsetThatShrinksToAPointIsFittedAsOne) {
  const Curve centre =
      new offset_curve_2d(new circle(create_axis2_placement_2d_at_origin(), 2), 2.0, false);
  const auto table = tableWithTolerance(0.01);
  curve_fitter fitter(table.get());
  ASSERT_TRUE(fitter.fitCurve(centre.get()));
  EXPECT_LT(distance(fitter.getSingleCurve()->evalPoint(100), Point()), 1e-12);
}

TEST(curve, ListenersSeeTheNewShapeOfASplineAndHearTheNextChange) {
  const auto spline = openSpline();
  const Curve fromStart = new line(new point_on_curve(spline, -9.0), new vector(Vector::zAxis));
  struct Listener {
    void hear(value_modification&) { seen.push_back(watched->evalPoint(0)); }
    const curve* watched;
    std::vector<Point> seen = {};
    krRTB::SignalClient client = {};
  } listener{fromStart.get()};
  fromStart->valueSignal.addCallback(new krRTB::MemberFunction(&listener, &Listener::hear),
                                     listener.client);
  const Point start = fromStart->evalPoint(0), end = spline->evalPoint(3);
  for (int i = 0; i < 2; ++i) reverse(spline.get());
  EXPECT_EQ(listener.seen, (std::vector{end, start}));
}

TEST(curve, ListenersSeeTheNewShapeAndHearTheNextChange) {
  const kr::Reference corner = new cartesian_point(0, 0, 0);
  const Curve cases[] = {
      new circle(new axis2_placement_3d(corner), 1),
      mirrored(mapped(new line(corner, new vector({1, 0, 0})), 0, 1, 0, 2, false), 1),
      new trimmed_curve(lineThrough({}, {0, 0, 1}), corner, new cartesian_point(0, 0, -9), true),
      new composite_curve(
          {new composite_curve_segment(new polyline({corner, new cartesian_point(1, 0, 0)}), true,
                                       Discontinuous)},
          false),
  };
  for (const Curve& watched : cases) {
    struct Listener {
      void hear(value_modification&) { heights.push_back(watched.evalPoint(0).z - base); }
      const curve& watched;
      double base;
      std::vector<double> heights = {};
    } listener{*watched, watched->evalPoint(0).z};
    krRTB::SignalClient client;
    watched->valueSignal.addCallback(new krRTB::MemberFunction(&listener, &Listener::hear), client);
    for (double z : {1, 2, 0}) corner->set(0, 0, z);
    EXPECT_EQ(listener.heights, (std::vector<double>{1, 2, 0})) << watched->getTypeName().asChar();
  }
}

TEST(curve, ConicsProjectPointsOnTheirAxesAndFarAway) {
  const auto frame = slantedPlacement();
  for (const Curve& c : {anEllipse(), Curve(new ellipse(frame, 1, 10)), aHyperbola(),
                         Curve(new parabola(frame, 0.8))}) {
    const Curve reachable = c->isBounded() ? c : trimmed(c, -15, 15);
    const DistanceFrom fromCurve(*reachable);
    for (const Point local :
         {Point(1, 0, 0), {30, 0, 1}, {0, 2, 0}, {0.5, -1e-9, 0}, {9, -4, 3}, {3, 40, 0}}) {
      const Point p = local * frame->evalMatrix().getMatrix();
      EXPECT_NEAR(distance(p, c->evalPoint(c->project(p))), fromCurve(p), 1e-7)
          << c->getTypeName().asChar() << local.x;
    }
  }
  EXPECT_NEAR(aHyperbola()->project(aHyperbola()->evalPoint(-16)), -16, 1e-9);
}

TEST(curve, AReplicaRefusesToCloseARing) {
  const kr::Reference move = new affine_transformation_operator_3d(AffineMatrix());
  const kr::Reference inner = new curve_replica(aCircle(), move),
                      outer = new curve_replica(inner, move);
  EXPECT_FALSE(acyclic_curve_replica(inner.get(), outer.get()));
  EXPECT_FALSE(inner->replaceParentCurve(outer));
  EXPECT_TRUE(outer->replaceParentCurve(aPolyline()));
  EXPECT_TRUE(inner->replaceParentCurve(outer));
}

}  // namespace
}  // namespace krModelDefn
