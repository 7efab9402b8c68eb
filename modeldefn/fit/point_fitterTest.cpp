/*
 * Checks the curve and surface fitters and the intersection tracer on shapes whose true position
 * can be computed or asked for, such as circles, cone patches and a cylinder. Functions that want
 * an evaluator get their surface through a small adapter. Some tests measure the distance to the
 * nearest place on the fit, which ignores how the fit is parametrised; others compare both at
 * equal parameters, so the fit must keep those too. The tests share no state.
 */
#include <gtest/gtest.h>

#include "krLinear/operations.h"
#include "krNQ/functions.h"
#include "modeldefn/curves/TestCurves.h"
#include "modeldefn/curves/pcurve.h"
#include "modeldefn/fit/intersection_tracer.h"
#include "modeldefn/fit/surface_iso_eval.h"
#include "modeldefn/fit/surface_sampling.h"

namespace krModelDefn {
namespace {

using krLinear::Normal;
using krLinear::Point;
using krLinear::Point2;
using krLinear::Vector;
using krNQ::nqCompactSpline;
using krNQ::nqCompactSurface;

class EvaluatorOf : public surface_evaluator {
 public:
  explicit EvaluatorOf(kr::Reference<surface> source) : m_source(source) {}

  void eval(const Point2& uv, Point* p, Vector* su, Vector* sv, Vector* suu, Vector* svv,
            Vector* suv) const override {
    // The evaluator orders the second derivatives suu, svv, suv, the surface suu, suv, svv. All
    // have the same type, so swapping them would still compile.
    m_source->eval(uv.x, uv.y, *p, *su, *sv, *suu, *suv, *svv);
  }
  // The bool turns into 0 or 1, so a periodic surface is reported as merely closed.
  int uClosure() const override { return m_source->isUDomainClosed(); }
  int vClosure() const override { return m_source->isVDomainClosed(); }
  void getUDomain(parametric_domain& domain) const override { m_source->getUDomain(domain); }
  void getVDomain(parametric_domain& domain) const override { m_source->getVDomain(domain); }
  int dimension() const override { return 3; }

 private:
  kr::Reference<surface> m_source;
};

double distanceFrom(const nqCompactSpline& spline, const Point& p) {
  double t;
  Point foot;
  krNQ::closestPoint(spline, p, t);
  spline.eval(t, &foot.x);
  return distance(p, foot);
}

TEST(point_fitter, HoldsTheToleranceAtAnyScaleOrSaysNo) {
  for (double scale : {1e-2, 1.0, 1e4})
    for (int degree : {1, 2, 3, 5}) {
      kr::vector<Point> points;
      kr::vector<double> parameters;
      for (int i = 0; i <= 200; ++i) {
        const double s = i / 20.0;
        points.append(Point() + Vector(std::cos(s), std::sin(s), s * s / 30) * scale);
        parameters.append(s * scale);
      }
      point_fitter_settings settings;
      settings.setFitDegree(degree);
      // A chord over 0.4 of s bows about 0.4 * 0.4 / 8 = 0.02 off this curve, so straight spans
      // can skip many points at 2e-2. At 1e-4 a chord could only cover 0.028, less than the 0.05
      // between points.
      settings.setFitTolerance((degree == 1 ? 2e-2 : 1e-4) * scale);
      // Derivatives by the parameter s * scale, in which the scale cancels: (-sin s, cos s, s /
      // 15). For s = 10 the last is 2 / 3.
      const kr::vector<Vector> tangents{{0, 1, 0}, {-std::sin(10), std::cos(10), 2 / 3.0}};
      nqCompactSpline fit;
      ASSERT_TRUE(fit_spline_curve_to_points(fit, points, parameters, tangents, 0, 3, settings))
          << scale << " " << degree;
      EXPECT_EQ(fit.deg, degree);
      for (const Point& p : points) EXPECT_LE(distanceFrom(fit, p), settings.tolerance);
      if (scale != 1 || degree != 3) continue;
      // Far below the rounding of coordinates near 1, so no number of spans can hold it.
      settings.setFitTolerance(1e-18);
      EXPECT_FALSE(fit_spline_curve_to_points(fit, points, parameters, tangents, 0, 3, settings));
      // Now 200 parameters face 201 points. The default settings passed next have a tolerance of
      // 0.01, which is easy to hold, so only the unequal lists can cause the refusal.
      parameters.eraseBack();
      EXPECT_FALSE(fit_spline_curve_to_points(fit, points, parameters, tangents, 0, 3, {}));
    }
}

// Points on a circle of radius 10, with their distances along it as parameters.
struct ArcPoints {
  explicit ArcPoints(const std::vector<double>& steps) {
    for (double angle = 0; double step : steps) {
      // The step is added before the point is placed, so a list has to begin with 0 for its first
      // point to lie at angle 0.
      angle += step;
      points.append({10 * std::cos(angle), 10 * std::sin(angle), 0});
      parameters.append(10 * angle);
      tangents.append({-std::sin(angle), std::cos(angle), 0});
    }
  }
  double farthestOff(const nqCompactSpline& curve) const {
    double farthest = 0;
    for (double share = 0; share < 1; share += 0.005) {
      Point p;
      curve.eval(share * parameters.back(), &p.x);
      // Only the distance from the circle counts; a point shifted along the circle goes unnoticed.
      farthest = std::max(farthest, std::abs(p.asVector().length() - 10));
    }
    return farthest;
  }
  kr::vector<Point> points;
  kr::vector<double> parameters;
  kr::vector<Vector> tangents;
};

TEST(point_fitter, FewUnevenPointsStayCalmBetweenThem) {
  // Eleven points over 3.2 radians, with gaps from 0.05 to 0.7. Such gaps tempt a high degree to
  // swing out between the points, where the fit tolerance checks nothing; hence the separate limit
  // of 0.1, a hundredth of the radius.
  const ArcPoints arc({0, 0.1, 0.6, 0.1, 0.05, 0.7, 0.4, 0.05, 0.6, 0.1, 0.5});
  for (int degree = 2; degree <= 7; ++degree) {
    SCOPED_TRACE(degree);
    point_fitter_settings settings;
    settings.setFitDegree(degree);
    settings.setFitTolerance(1e-5);
    nqCompactSpline curve;
    EXPECT_TRUE(fit_spline_curve_to_points(curve, arc.points, arc.parameters, arc.tangents, 0, 3,
                                           settings));
    EXPECT_LT(arc.farthestOff(curve), 0.1);
    // Once with a tangent for each point, once with none, when the curve has to settle its
    // remaining freedom by itself. The size in the message, 11 or 0, tells which run failed.
    for (const kr::vector<Vector>& tangents : {arc.tangents, {}}) {
      EXPECT_TRUE(fit_interpolating_bspline(degree, false, 3, arc.points, tangents, {},
                                            arc.parameters, curve));
      EXPECT_LT(arc.farthestOff(curve), 0.1) << tangents.size();
    }
  }
}

TEST(point_fitter, APolylineRunsStraightOn) {
  // The 401 points go once around: the last lies 400 steps, a full turn, after the first.
  const ArcPoints arc(std::vector<double>(401, 2 * std::numbers::pi / 400));
  point_fitter_settings settings;
  settings.setFitDegree(1);
  settings.setFitTolerance(0.1);
  nqCompactSpline curve;
  ASSERT_TRUE(
      fit_spline_curve_to_points(curve, arc.points, arc.parameters, arc.tangents, 0, 3, settings));
  EXPECT_LT(arc.farthestOff(curve), settings.tolerance);
  // n is the index of the last control point, as the sum below reads up to i + 1 = n. With degree
  // 1 it is also the number of spans, so the fit may not simply join all 401 points.
  EXPECT_LE(curve.n, 32);
  double length = 0;
  for (int i = 0; i < curve.n; ++i)
    length += nq_v_dist(curve.cvs + i * curve.cvSize, curve.cvs + (i + 1) * curve.cvSize, 3);
  // Chords fall a little short of the circumference 20 pi, by about 0.2 for 22 spans. Spans that
  // double back could stay near the circle but would make the sum too long.
  EXPECT_NEAR(length, 20 * std::numbers::pi, 0.5);
}

TEST(point_fitter, SamplesAnEvaluatorEitherWay) {
  const auto cone = conePatch(9, 0);
  const EvaluatorOf source(cone);
  for (const auto& [rational, degree] : {std::pair(false, 3), {true, 3}, {false, 1}})
    for (double v : {0.2, 1.0}) {
      point_fitter_settings settings;
      settings.setRational(rational);
      settings.setFitDegree(degree);
      nqCompactSpline fit;
      ASSERT_TRUE(sample_and_fit_spline_curve_to_points(
          impl::surface_iso_eval(source, impl::surface_iso_eval::kAlongU, v), settings, fit));
      for (double u = 0; u < 4; u += 0.037)
        EXPECT_LE(distanceFrom(fit, cone->evalPoint(u, v)), settings.tolerance);
    }
}

TEST(point_fitter, CurveOnAnEvaluatedSurface) {
  const auto cone = conePatch(9, 0);
  const EvaluatorOf source(cone);
  const auto fitted = [&](const std::vector<Point>& corners, int dim, int& error) {
    const auto uv =
        create_quasi_uniform_b_spline_curve(controlPointsOf(corners, dim), 1, false, false);
    const krNQ::OwnedSpline image(
        fit_curve_on_surface(krNQ::OwnedSpline(uv->getSpline().toNQ()), source, 1e-4, 4, &error));
    return std::pair(uv, nqCompactSpline(image));
  };
  int error;
  EXPECT_EQ(fitted({{0, 0, 0}, {1, 1, 0}}, 3, error).second.n + error, 0);
  EXPECT_EQ(fitted({{0, 1, 0}, {3, 1, 0}}, 2, error).second.n, 0);
  EXPECT_EQ(error, 8);

  // The last span runs along the pole, which must not shift the first.
  const auto [uv, image] = fitted({{0.5, 0, 0}, {2, 0.3, 0}, {2.5, 1, 0}, {3.5, 1, 0}}, 2, error);
  // Four corners make three spans with parameters 0 to 3, and the image has to end at the same 3.
  EXPECT_EQ(std::tuple(error, image.deg, image.knots[image.n]), std::tuple(0, 4, 3.0));
  // Stays on the first span, comparing the image and the exact curve at the same t.
  for (double t = 0; t <= 1; t += 0.11) {
    Point p;
    image.eval(t, &p.x);
    EXPECT_LT(distance(p, pcurve(cone, uv).evalPoint(t)), 1e-4);
  }
}

TEST(point_fitter, SurfacesOfAnEvaluator) {
  const auto cone = conePatch(9, 0);
  const EvaluatorOf source(cone);
  point_fitter_settings settings;
  nqCompactSurface ruled, sampled;
  ASSERT_TRUE(fit_ruled_surface(source, settings.tolerance, ruled));
  ASSERT_TRUE(sample_and_fit_spline_surface_to_points(source, settings, sampled));
  for (const nqCompactSurface* fit : {&ruled, &sampled})
    for (double u = 0; u < 4; u += 0.037) {
      Point p;
      fit->eval(u, u / 9, &p.x);
      EXPECT_LT(distance(p, cone->evalPoint(u, u / 9)), settings.tolerance) << u;
    }
  // Nothing else in the settings changes, so the span count alone must turn the success above into
  // a refusal.
  settings.setDefaultSpan(2);
  EXPECT_FALSE(sample_and_fit_spline_surface_to_points(source, settings, sampled));

  // Only one of its edges is straight, and the rulings run along u.
  const auto parabola = [](double y, double height) {
    // The middle control point stands at twice the height because the curve only gets halfway to
    // it: (0 + 2 * 2h + 0) / 4 = h, at x = (0 + 2 * 4 + 8) / 4 = 4. Height 0 gives the straight
    // edge.
    return krNQ::OwnedSpline(
        create_quasi_uniform_b_spline_curve(
            controlPointsOf({{0, y, 0}, {4, y, 2 * height}, {8, y, 0}}), 2, false, false)
            ->getSpline()
            .toNQ());
  };
  const krNQ::OwnedSurface vault(nq_srf_rule(parabola(0, 0), parabola(5, 3), 0, 1, 1));
  nq_srf_trns(vault);
  const auto roof = create_b_spline_surface(nqCompactSurface(vault), RuledSurf, false);
  ASSERT_TRUE(fit_ruled_surface(EvaluatorOf(roof), 0.01, ruled));
  double start, end;
  ruled.getUDomain(start, end);
  Point top;
  // The result has its rulings along v, unlike the roof: the middle of u at v = 1 is the top of
  // the second parabola, (4, 5, 3).
  ruled.eval((start + end) / 2, 1, &top.x);
  EXPECT_LT(distance(top, Point(4, 5, 3)), 0.01);
  EXPECT_FALSE(fit_ruled_surface(EvaluatorOf(new TestCylinder(1)), 0.01, ruled));
}

TEST(intersection_tracer, FollowsTheCircleOfAConeAndACylinder) {
  const kr::Reference cylinder = new TestCylinder(4);
  const auto cone = conePatch(8, 0);
  surface_surface_intersection_tracer tracer(cylinder, cone, {0, 5}, {0, 0.5});
  Normal heading;
  tracer.getHeading(heading);
  EXPECT_TRUE(equivalent(heading, Vector::yAxis, 1e-12));
  tracer.flipHeading();

  constexpr int kSteps = 40;
  kr::vector<Point> points;
  // A full turn at radius 4 is 8 pi long, so each of the 40 moves covers 9 degrees. The heading
  // was flipped, so the cylinder's parameter falls from 0 to -351 and is not wrapped on the way.
  for (int i = 0; i < kSteps; ++i, tracer.moveBy(8 * std::numbers::pi / kSteps)) {
    Point2 a, b;
    tracer.getLocation(a, b);
    EXPECT_NEAR(a.x, -360.0 * i / kSteps, 1e-3);
    points.append(cylinder->evalPoint(a.x, a.y));
    EXPECT_LT(distance(points.back(), cone->evalPoint(b.x, b.y)), 1e-3);
  }
  // The loop stops one step before the start; repeating the first point closes the list.
  points.append(points.front());
  const auto cut = surfaceSurfaceIntersection(*cylinder, *cone, points, 0.01);
  ASSERT_TRUE(cut && cut->isDomainClosed());
  EXPECT_NEAR(distance(cut->evalPoint(0.77), Point(0, 0, 5)), 4, 1e-4);
  EXPECT_FALSE(surfaceSurfaceIntersection(*cylinder, *cone, {}, 0.01));

  surface_surface_intersection_tracer touching(cylinder, conePatch(4, 4), {0, 5}, {0, 0.5});
  touching.moveBy(1);
  Point2 a, b;
  touching.getLocation(a, b);
  // The step of 1 must leave the location at its start: a tracer that cannot go on stays put and
  // does not drift.
  EXPECT_EQ(a, Point2(0, 5));
}

}  // namespace
}  // namespace krModelDefn
