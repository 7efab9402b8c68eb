/*
 * Times our spline evaluation, nearest-point search and fitting against those of Open CASCADE.
 * Both sides work on the same cubic, built twice from one set of control points, or on the same
 * sampled points, so parameters and results can be compared directly. Accuracy is printed beside
 * the times and does not affect the exit code.
 */
#include <GeomAPI_PointsToBSpline.hxx>
#include <GeomAPI_ProjectPointOnCurve.hxx>
#include <Geom_BSplineCurve.hxx>
#include <TColgp_Array1OfPnt.hxx>
#include <random>

#include "krLinear/operations.h"
#include "modeldefn/curves/TestCurves.h"
#include "modeldefn/fit/point_fitter.h"
#include "modeldefn/fit/point_projector.h"
#include "tools/Compare.h"

// A cubic of 230 control points is evaluated and searched, and 1,000 points are fitted.

namespace {

using namespace krModelDefn;
using krLinear::Point;

constexpr int kControlPoints = 230, kSpans = kControlPoints - 3;

Point onCoil(double s) {
  return {30 * std::cos(20 * s) + 40 * s, 20 * std::sin(20 * s), 50 * s * s};
}
gp_Pnt toPeer(const Point& p) { return {p.x, p.y, p.z}; }

// Poles count from 1 and knots from 0. The end knots have multiplicity 4 and the 226 inner ones 1,
// which makes 234 = 230 + 3 + 1, as a clamped cubic needs.
Handle(Geom_BSplineCurve) peerCurve(const std::vector<Point>& positions) {
  TColgp_Array1OfPnt poles(1, kControlPoints);
  for (int i = 0; i < kControlPoints; ++i) poles(i + 1) = toPeer(positions[i]);
  TColStd_Array1OfReal knots(0, kSpans);
  TColStd_Array1OfInteger multiplicities(0, kSpans);
  for (int i = 0; i <= kSpans; ++i) knots(i) = i, multiplicities(i) = i % kSpans ? 1 : 4;
  return new Geom_BSplineCurve(poles, knots, multiplicities, 3);
}

void compareEvaluation(const curve& ours, const Geom_BSplineCurve& peer) {
  constexpr int kCount = 20000;
  // Steps of 227 / 20000, about 88 to a span; the end of the domain itself is not reached.
  const auto at = [](int i) { return double(i) * kSpans / kCount; };
  bench::compare(
      "point and tangent", 0.4,
      [&] {
        for (int i = 0; i < kCount; ++i) bench::keep(ours.evalTangent(at(i)));
      },
      [&] {
        gp_Pnt p;
        gp_Vec d1;
        for (int i = 0; i < kCount; ++i) peer.D1(at(i), p, d1), bench::keep(d1);
      });
}

void compareProjection(const curve& ours, const Handle(Geom_BSplineCurve) & peer) {
  std::mt19937 random(1);
  // The shares keep the points away from the ends of the coil, and each coordinate is moved by up
  // to 2. The fixed seed gives every run the same points.
  std::uniform_real_distribution<double> share(0.02, 0.98), aside(-2, 2);
  std::vector<Point> points(500);
  for (Point& p : points)
    p = onCoil(share(random)) + krLinear::Vector(aside(random), aside(random), aside(random));

  // Both projectors are set up outside the timed functions, so only the searches count.
  const auto projector = createCurvePointProjector(&ours);
  GeomAPI_ProjectPointOnCurve peerProjector;
  peerProjector.Init(peer, 0, kSpans);
  bench::compare(
      "nearest point, projector kept", 0.1,
      [&] {
        for (const Point& p : points) bench::keep(projector->project(p));
      },
      [&] {
        for (const Point& p : points) peerProjector.Perform(toPeer(p));
      });

  // Starting from 0, this shows only points where ours is farther away; being nearer does not
  // lower it.
  double excess = 0;
  for (const Point& p : points) {
    peerProjector.Perform(toPeer(p));
    // The peer finds only perpendicular feet, and LowerDistance throws when there are none, so
    // such points are left out.
    if (peerProjector.NbPoints())
      excess = std::max(excess, distance(p, ours.evalPoint(projector->project(p))) -
                                    peerProjector.LowerDistance());
  }
  std::printf("  our points are at most %.1e farther away\n", excess);
}

void compareFit() {
  constexpr int kCount = 1000;
  kr::vector<Point> points;
  kr::vector<double> parameters;
  TColgp_Array1OfPnt peerPoints(1, kCount);
  for (int i = 0; i < kCount; ++i) {
    // Runs from 0 to 1 inclusive. Our fit is given these parameters, while the peer works out its
    // own from the points.
    parameters.append(i / (kCount - 1.0));
    points.append(onCoil(parameters[i]));
    peerPoints(i + 1) = toPeer(points[i]);
  }
  point_fitter_settings settings;
  settings.setFitDerivatives(false);
  krNQ::nqCompactSpline fit;
  bool held = false;
  bench::compare(
      "1,000 points within 0.01", 0.1,
      [&] { held = fit_spline_curve_to_points(fit, points, parameters, {}, 0, 3, settings); },
      [&] {
        bench::keep(GeomAPI_PointsToBSpline(peerPoints, 3, 3, GeomAbs_C2, settings.tolerance));
      },
      2);
  std::printf("  %d spans, tolerance %s\n", fit.n, held ? "held" : "MISSED");
}

}  // namespace

int main() {
  std::vector<Point> positions;
  // Points of the coil serve as control points, so the curve runs close to the coil but not
  // through them.
  for (int i = 0; i < kControlPoints; ++i) positions.push_back(onCoil(i / (kControlPoints - 1.0)));
  const auto ours =
      create_quasi_uniform_b_spline_curve(controlPointsOf(positions), 3, false, false);
  const Handle(Geom_BSplineCurve) peer = peerCurve(positions);
  compareEvaluation(*ours, *peer);
  compareProjection(*ours, peer);
  compareFit();
}
