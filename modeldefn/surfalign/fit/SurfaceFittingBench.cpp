/*
 * Times the surface fit, the re-NURB and the six-sided blend against Open CASCADE, and a
 * least-squares curve fit on its own. In each comparison two lambdas do the same job and leave
 * their results in variables outside, from which the errors are then measured and printed below
 * the times. A time thus stands next to the accuracy it bought.
 */
#include <malloc.h>

#include <Adaptor3d_CurveOnSurface.hxx>
#include <Geom2dAdaptor_Curve.hxx>
#include <Geom2d_BezierCurve.hxx>
#include <GeomAPI_PointsToBSplineSurface.hxx>
#include <GeomAPI_ProjectPointOnSurf.hxx>
#include <GeomAdaptor_Curve.hxx>
#include <GeomAdaptor_Surface.hxx>
#include <GeomConvert_ApproxCurve.hxx>
#include <GeomPlate_BuildPlateSurface.hxx>
#include <GeomPlate_CurveConstraint.hxx>
#include <GeomPlate_MakeApprox.hxx>
#include <GeomPlate_Surface.hxx>
#include <Geom_BSplineCurve.hxx>
#include <Geom_BSplineSurface.hxx>
#include <Geom_BezierSurface.hxx>
#include <TColgp_Array1OfPnt2d.hxx>
#include <TColgp_Array2OfPnt.hxx>

#include "modeldefn/surfalign/curvefit/ReNurb.h"
#include "modeldefn/surfalign/fit/BlackBoxFit.h"
#include "modeldefn/surfalign/rows/PointFit.h"
#include "modeldefn/surfalign/vertexblend/TestHole.h"
#include "tools/Compare.h"

// The surface fit, the re-NURB of a curve and the six-sided blend against a general kernel, and the
// time of a plain least-squares fit.

using namespace surfalign;
using namespace surfalign::test;

namespace {

gp_Pnt peerPoint(const Vec& p) { return {p.x, p.y, p.z}; }

// How far points of a surface lie above or below the hill.
double offHill(const std::function<Vec(double, double)>& surface) {
  return largestOver([&](double u, double v) {
    // The two surfaces have different parameters, so a point is compared with the hill at its own
    // x and y: one at x = 50, y = 40 is held against hill(0.5, 0.5).
    const Vec P = surface(u, v);
    return std::abs(P.z - hill(P.x / 100, P.y / 80).z);
  });
}

// The peer chooses its knots, so work is equal in two ways: ours gets as many control points as the
// peer found to be needed, which makes the errors equal; or many more, but from the same samples.
void blackBox() {
  const auto evaluator = [](void*, double u, double v, double* P, double* Pu, double* Pv,
                            double* Puv) {
    store(hill(u, v), P);
    // Derivatives of (100 u, 80 v, 10 sin(3u) cos(2v)); they have to change together with the
    // hill. Each pointer may be null when that derivative is not wanted.
    if (Pu) store({100, 0, 30 * cos(3 * u) * cos(2 * v)}, Pu);
    if (Pv) store({0, 80, -20 * sin(3 * u) * sin(2 * v)}, Pv);
    if (Puv) store({0, 0, -60 * cos(3 * u) * sin(2 * v)}, Puv);
    return 0;
  };
  // A cubic has three more control points than spans: 10 and 7 spans make 13 x 10 points, 37 make
  // 40. The peer gets a square grid with peerSamples points on a side.
  const struct {
    const char* name;
    int spansU, spansV, peerSamples;
  } cases[] = {{"black-box fit, 13 x 10 points, equal error", 10, 7, 40},
               {"black-box fit, 40 x 40 points, equal samples", 37, 37, 112}};
  for (const auto& c : cases) {
    OwnedSurface ours;
    Handle(Geom_BSplineSurface) theirs;
    const auto fit = [&] {
      // Emptied first, so that a repeated run does not lose the surface of the run before.
      ours.reset();
      zs_fit_black_box_srf(nullptr, evaluator, nullptr, 3, 3, c.spansU, c.spansV, 0, kFitInterior,
                           1, 1e-4, kTenthOfADegree, nullptr, nullptr, nullptr, ours.address());
    };
    const auto peer = [&] {
      const int count = c.peerSamples;
      // The peer's arrays count from 1. The grid is filled inside the timed part, because our fit
      // also pays for its evaluations.
      TColgp_Array2OfPnt grid(1, count, 1, count);
      for (int i = 0; i < count; ++i)
        for (int j = 0; j < count; ++j)
          grid(i + 1, j + 1) = peerPoint(hill(i / (count - 1.0), j / (count - 1.0)));
      // Cubic in both directions, C2, to a tolerance of 1e-4; the peer picks the number of knots.
      theirs = GeomAPI_PointsToBSplineSurface(grid, 3, 3, GeomAbs_C2, 1e-4).Surface();
    };
    bench::compare(c.name, 0.3, fit, peer);
    const auto theirPoint = [&](double u, double v) {
      double u0, u1, v0, v1;
      // The peer's surface has its own domain, onto which the unit square is stretched.
      theirs->Bounds(u0, u1, v0, v1);
      return Vec(theirs->Value(std::lerp(u0, u1, u), std::lerp(v0, v1, v)).XYZ().GetData());
    };
    std::printf("  error %.1e; peer %.1e with %d x %d points\n",
                offHill([&](double u, double v) { return pointAt(ours, u, v); }),
                offHill(theirPoint), theirs->NbUPoles(), theirs->NbVPoles());
  }
}

void reNurb() {
  const OwnedSpline curve =
      curveLike([](double t) { return Vec(100 * t, 5 * sin(30 * t * t), 4 * sin(17 * t)); }, 5, 95);
  TColgp_Array1OfPnt points(1, 100);
  TColStd_Array1OfReal knots(1, 96);
  TColStd_Array1OfInteger copies(1, 96);
  for (int i = 0; const Vec& point : controlPoints(curve)) points(++i) = peerPoint(point);
  for (int i = 0; i < 96; ++i) {
    knots(i + 1) = i / 95.0;
    // The remainder is 0 only at the first and the last knot, which a quintic repeats six times.
    // 94 inner knots and 12 at the ends make 106, as 100 points of degree 5 require.
    copies(i + 1) = i % 95 ? 1 : 6;
  }
  const Handle(Geom_Curve) peerCurve = new Geom_BSplineCurve(points, knots, copies, 5);
  OwnedSpline ours;
  Handle(Geom_BSplineCurve) theirs;
  double distance, angle;
  bench::compare(
      "re-NURB of 100 points to a cubic", 0.5,
      [&] {
        ours.reset();
        // Degree 3 and 97 spans give 100 points again.
        zs_bs_reNURB(curve, kMatchParameter, kEqualSpans, 3, 97, nullptr, 10, 1e-3, 0.01,
                     ours.address(), &distance, &angle);
      },
      [&] { theirs = GeomConvert_ApproxCurve(peerCurve, 1e-3, GeomAbs_C1, 1000, 3).Curve(); });
  // Measured at equal parameters, so a shift along the curve counts as error too.
  const double theirError = largestAlong([&](double t) {
    return (Vec(theirs->Value(t).XYZ().GetData()) - pointAt(curve, t)).length();
  });
  std::printf("  error %.1e with %d points; peer %.1e with %d\n", gap(ours, curve),
              pointCount(ours), theirError, theirs->NbPoles());
}

void sixSided() {
  Hole hole(-0.01, 0.006);
  TColgp_Array2OfPnt net(1, 3, 1, 3);
  for (int i = 0; const Vec& point : ControlNet(hole.blend.adjSrf[0]).points()) {
    // The nine control points come row by row: number 5 goes to row 2, column 3.
    net(i / 3 + 1, i % 3 + 1) = peerPoint(point);
    ++i;
  }
  const Handle(GeomAdaptor_Surface) neighbour =
      new GeomAdaptor_Surface(new Geom_BezierSurface(net));
  Handle(Geom_BSplineSurface) theirs;
  const auto plate = [&] {
    GeomPlate_BuildPlateSurface builder;
    for (const nq_spline* side : hole.blend.bndCrv) {
      TColgp_Array1OfPnt2d uv(1, 2);
      for (int end : {0, 1})
        uv(end + 1) = {0.5 + at(side, end).x / 100, 0.5 + at(side, end).y / 100};
      const Handle(Adaptor3d_Curve) edge = new Adaptor3d_CurveOnSurface(
          new Geom2dAdaptor_Curve(new Geom2d_BezierCurve(uv)), neighbour);
      // Order 1 asks for tangency besides position, checked at 10 points to 0.01 in distance and
      // 0.005 in angle.
      builder.Add(new GeomPlate_CurveConstraint(edge, 1, 10, 0.01, 0.005));
    }
    builder.Perform();
    // The plate is not a spline, so its conversion is part of the peer's work and of its time.
    theirs = GeomPlate_MakeApprox(builder.Surface(), 0.01, 9, 8, 0.01, 0).Surface();
  };
  bench::compare(
      "six-sided blend", 0.2, [&] { hole.fill(); }, plate);
  // Between the fill and its neighbour, at a point of the first side.
  const auto ourTilt = [&](double t) {
    return sineOrUpright(normalAt(hole.patches[0], 1, t),
                         hole.normalAbove(at(hole.patches[0], 1, t)));
  };
  const auto theirTilt = [&](double t) {
    const Vec edge = at(hole.blend.bndCrv[0], t);
    // Where the edge lies in the peer's parameters is unknown, so the point is projected onto the
    // surface and the normal taken at its foot.
    GeomAPI_ProjectPointOnSurf foot(peerPoint(edge), theirs);
    double u, v;
    foot.LowerDistanceParameters(u, v);
    gp_Pnt P;
    gp_Vec Su, Sv;
    theirs->D1(u, v, P, Su, Sv);
    return sineOrUpright(unit(Vec(Su.Crossed(Sv).XYZ().GetData())), hole.normalAbove(edge));
  };
  std::printf("  tilt against the neighbour %.1e; peer %.1e\n", largestAlong(ourTilt),
              largestAlong(theirTilt));
}

void leastSquares() {
  // 9999 intervals have 10,000 ends.
  std::vector<double> parameters = Interval{}.divide(9999);
  std::vector<Vec> points;
  for (double t : parameters) points.push_back(wave(t));
  // 97 cubic spans, hence 100 control points.
  const OwnedSpline spline = uniformSpline(3, 97);
  double best = HUGE_VAL;
  for (int round = 0; round < 20; ++round) {
    const std::clock_t start = std::clock();
    fitToPoints(spline, points, parameters, {});
    // The shortest of the 20 rounds is the one least disturbed by other work. std::clock counts
    // processor time, here turned into milliseconds.
    best = std::min(best, 1e3 * (std::clock() - start) / CLOCKS_PER_SEC);
  }
  std::printf("%-44s %10.3f ms\n", "least squares, 10,000 samples, 100 points", best);
}

}  // namespace

int main() {
  // A heap that is given back after each fit would cost both sides more than the fits themselves.
  mallopt(M_TRIM_THRESHOLD, 1 << 30);
  mallopt(M_MMAP_THRESHOLD, 1 << 30);
  blackBox();
  reNurb();
  sixSided();
  leastSquares();
}
