/*
 * Times torus evaluation, nearest points and the projection of edges into (u, v) against Open
 * CASCADE, and prints how far the results are off. The main function fits a B-spline to the torus
 * and copies it, control point by control point, into a peer surface, so that both sides search
 * the same shape. Angles are in degrees, also in the peer's B-spline, which takes over our knots;
 * only the peer's own torus wants radians. Accuracy is measured in separate passes after the timed
 * ones, so it doesn't weigh on the times.
 */
#include <Extrema_ExtPS.hxx>
#include <Geom2d_Curve.hxx>
#include <GeomAdaptor_Surface.hxx>
#include <Geom_BSplineCurve.hxx>
#include <Geom_BSplineSurface.hxx>
#include <Geom_ToroidalSurface.hxx>
#include <ShapeConstruct_ProjectCurveOnSurface.hxx>
#include <random>

#include "krLinear/operations.h"
#include "modeldefn/fit/procedural_fit.h"
#include "modeldefn/fit/surface_curve_projector.h"
#include "modeldefn/surfaces/TestSurfaces.h"
#include "modeldefn/surfaces/toroidal_surface.h"
#include "tools/Compare.h"

// A torus is evaluated; points and edges are projected onto its B-spline.

namespace {

using namespace krModelDefn;
using krLinear::Point;
using krLinear::Vector;

// The tube stays 30 to 50 away from the axis, so the torus doesn't cut itself.
constexpr double kMajor = 40, kMinor = 10;

void compareEvaluation(const surface& ours) {
  constexpr int kCount = 20000;
  const Handle(Geom_Surface) peer = new Geom_ToroidalSurface(gp_Ax3(), kMajor, kMinor);
  bench::compare(
      "torus, point and derivatives", 1,
      [&] {
        // u takes 20000 steps of 0.018 degrees, up to 359.982, while v runs through the whole
        // degrees from 0 to 358 again and again. Passing su to keep gives the result a use,
        // without which the loop could be optimised away.
        Point p;
        Vector su, sv;
        for (int i = 0; i < kCount; ++i) ours.eval(i * 0.018, i % 359, p, su, sv), bench::keep(su);
      },
      [&] {
        gp_Pnt p;
        gp_Vec su, sv;
        // The same places as above, turned into radians inside the timed loop.
        for (int i = 0; i < kCount; ++i)
          peer->D1(i * 0.018 * kRadiansPerDegree, i % 359 * kRadiansPerDegree, p, su, sv),
              bench::keep(su);
      },
      30);
}

void comparePoints(const b_spline_surface& ours, const Handle(Geom_Surface) & peer) {
  // A fixed seed, so that runs can be compared with each other.
  std::mt19937 random(1);
  // At most 2 off a tube of radius 10: the points stay well away from the tube's centre line,
  // where the nearest point would not be unique.
  std::uniform_real_distribution<double> angle(0, 360), aside(-2, 2);
  std::vector<Point> points(200);
  for (Point& p : points) {
    const double u = angle(random), v = angle(random);
    p = ours.evalPoint(u, v) + ours.evalNormal(u, v) * aside(random);
  }
  const auto projector = createSurfacePointProjector(&ours);
  const GeomAdaptor_Surface adaptor(peer);
  Extrema_ExtPS search;
  // Done once and outside the timing, like the making of our projector, so that only the searches
  // count. The range is in degrees because the peer has our knots.
  search.Initialize(adaptor, 0, 360, 0, 360, 1e-9, 1e-9);
  double u, v;
  bench::compare(
      "nearest point, projector kept", 0.03,
      [&] {
        for (const Point& p : points) bench::keep(projector->project(p, u, v));
      },
      [&] {
        for (const Point& p : points) search.Perform(gp_Pnt(p.x, p.y, p.z));
      });

  double error = 0;
  for (const Point& p : points) {
    projector->project(p, u, v);
    // The distance from the ring of radius 40, less the tube's radius. For (52, 0, 0) this is 52 -
    // 40 = 12, then 12 - 10 = 2. Our distance is taken to the fitted patch, so the error includes
    // that of the fit.
    const double exact = std::abs(std::hypot(std::hypot(p.x, p.y) - kMajor, p.z) - kMinor);
    error = std::max(error, std::abs(distance(p, ours.evalPoint(u, v)) - exact));
  }
  std::printf("  our distances are within %.1e of the exact ones\n", error);
}

// The curve must have no weights, since its control points are read as three numbers each.
Handle(Geom_Curve) peerOf(const b_spline_curve& polynomial) {
  const krNQ::nqCompactSpline& spline = polynomial.getSpline();
  TColgp_Array1OfPnt poles(0, spline.getNumCVs() - 1);
  for (int i = 0; i < spline.getNumCVs(); ++i)
    poles(i) = gp_Pnt(spline.cvs[3 * i], spline.cvs[3 * i + 1], spline.cvs[3 * i + 2]);
  kr::vector<int> multiplicities;
  kr::vector<double> knots;
  polynomial.getKnots(multiplicities, knots);
  // The arrays only wrap the memory of the two vectors and count from 1; the new curve makes its
  // own copy. Each knot is given once, with its multiplicity: a cubic of one span has the knots 0
  // and 1, four times each, for its 4 control points.
  return new Geom_BSplineCurve(poles, TColStd_Array1OfReal(knots[0], 1, knots.size()),
                               TColStd_Array1OfInteger(multiplicities[0], 1, knots.size()),
                               spline.deg);
}

// The surface must be rational, since the fourth number of each control point is read as its
// weight.
Handle(Geom_Surface) peerOf(const b_spline_surface& rational) {
  const krNQ::nqCompactSurface& net = rational.getSurface();
  TColgp_Array2OfPnt poles(0, net.getNumUCVs() - 1, 0, net.getNumVCVs() - 1);
  TColStd_Array2OfReal weights(0, net.getNumUCVs() - 1, 0, net.getNumVCVs() - 1);
  for (int i = 0; i < net.getNumUCVs(); ++i)
    for (int j = 0; j < net.getNumVCVs(); ++j) {
      // The strides give the place of a control point in the net. Its coordinates are stored
      // without the weight multiplied in, which is also how the peer wants them.
      const double* cv = net.cvs + i * net.strideU + j * net.strideV;
      poles(i, j) = gp_Pnt(cv[0], cv[1], cv[2]);
      weights(i, j) = cv[3];
    }
  kr::vector<int> timesU, timesV;
  kr::vector<double> u, v;
  rational.getUKnots(timesU, u);
  rational.getVKnots(timesV, v);
  return new Geom_BSplineSurface(
      poles, weights, TColStd_Array1OfReal(u[0], 1, u.size()),
      TColStd_Array1OfReal(v[0], 1, v.size()), TColStd_Array1OfInteger(timesU[0], 1, u.size()),
      TColStd_Array1OfInteger(timesV[0], 1, v.size()), net.degU, net.degV);
}

// Edges that run aslant over the torus.
void compareEdges(const surface& torus, const b_spline_surface& ours,
                  const Handle(Geom_Surface) & peer) {
  constexpr double kTolerance = 1e-3;
  std::vector<kr::Reference<b_spline_curve>> edges;
  std::vector<Handle(Geom_Curve)> peerEdges;
  for (int i = 0; i < 20; ++i) {
    const curve_function aslant = [&](double t, Point& p, Vector* d1) {
      Vector su, sv;
      // Over the 20 edges u stays within 5 and 321 and v within 43 and 330, so no edge crosses the
      // seam at 0 and 360.
      torus.eval(5 + 14 * i + 50 * t, 290 - 13 * i + 40 * t, p, su, sv);
      // The chain rule: u grows by 50 and v by 40 while t goes from 0 to 1.
      if (d1) *d1 = su * 50 + sv * 40;
    };
    // Ten times as close as the projection has to be, so that the edge's own distance from the
    // torus uses up little of the tolerance.
    const auto spline = fit_function(aslant, {0, 1}, 3, kTolerance / 10).spline;
    edges.push_back(create_b_spline_curve(spline, GeneralSpline, false));
    // Made from our spline and not from the function, so that both sides project the same edge.
    peerEdges.push_back(peerOf(*edges.back()));
  }
  const auto table = tableWithTolerance(kTolerance);
  const auto projector = createSurfaceCurveProjector(&ours, surface_fitter(table.get()));
  projector->setFitTolerance(kTolerance);
  ShapeConstruct_ProjectCurveOnSurface peerProjector;
  peerProjector.Init(peer, kTolerance);
  bool missed;
  Handle(Geom2d_Curve) peerUV;
  bench::compare(
      "an edge into (u, v) within 0.001", 0.2,
      [&] {
        for (const auto& edge : edges)
          bench::keep(projector->project(edge.get(), nullptr, nullptr, false, missed));
      },
      [&] {
        for (auto& edge : peerEdges) peerProjector.Perform(edge, 0, 1, peerUV);
      });

  double error = 0, peerError = 0;
  for (size_t i = 0; i < edges.size(); ++i) {
    const auto uv = projector->project(edges[i].get(), nullptr, nullptr, false, missed);
    peerProjector.Perform(peerEdges[i], 0, 1, peerUV);
    for (double t = 0; t < 1; t += 0.003) {
      // The edge and its image are compared at the same t, so a point that slips along the edge
      // counts as an error too.
      const Point p = edges[i]->evalPoint(t), at = uv->evalPoint(t);
      error = std::max(error, distance(p, ours.evalPoint(at.x, at.y)));
      // The peer's (u, v) are evaluated on our patch, which has the same parameters.
      peerError = std::max(peerError,
                           distance(p, ours.evalPoint(peerUV->Value(t).X(), peerUV->Value(t).Y())));
    }
  }
  std::printf("  ours stray %.1e, the peer's %.1e\n", error, peerError);
}

}  // namespace

int main() {
  const kr::Reference torus =
      new toroidal_surface(uprightAt(0, 0, 0), kMajor, kMinor, false, false);
  const kr::Reference table = new tolerance_table;
  surface_fitter fitter(table.get());
  fitter.fitSurface(torus.get());
  // The patch belongs to the fitter, which therefore has to live until the comparisons are over.
  const b_spline_surface& patch = *fitter.getSurface(0);
  const Handle(Geom_Surface) peer = peerOf(patch);
  compareEvaluation(*torus);
  comparePoints(patch, peer);
  compareEdges(*torus, patch, peer);
}
