/*
 * Turns a surface known only through an evaluator into splines: the image of a curve in its
 * parameter plane, or the two edges that span it as a ruled surface. For the image, the evaluator
 * is wrapped as a procedural surface and handed to the fitter. For the ruled surface, two opposite
 * edges are fitted, their shapes decide whether the other pair is wanted, and the kernel rules
 * between the final pair.
 */
#include "modeldefn/fit/curve_on_surface.h"

#include "krNQ/Owned.h"
#include "krNQ/functions.h"
#include "modeldefn/fit/procedural_fit.h"
#include "modeldefn/fit/surface_iso_eval.h"
#include "nq/nq_curve.h"
#include "nq/nq_surface.h"

namespace krModelDefn {

using krLinear::Point;
using krLinear::Vector;
using krNQ::nqCompactSpline;
using krNQ::nqCompactSurface;

namespace {

enum class shape { point, straight, general };

// The shape of a curve, told by its control polygon.
shape shapeOf(const nqCompactSpline& spline, double tolerance) {
  const auto cv = [&](int i) { return spline.cvs + size_t(i) * spline.cvSize; };
  const int last = spline.getNumCVs() - 1;
  double length = 0;
  for (int i = 0; i < last; ++i) length += nq_v_dist(cv(i), cv(i + 1), spline.dim);
  // What counts is the polygon's excess over its chord, not its offset. With a tolerance of 0.01,
  // corners (0, 0), (5, 0.1), (10, 0) measure 10.002 against 10 and are straight; with the middle
  // one at (5, 1) it is 10.198, so general.
  if (length - nq_v_dist(cv(0), cv(last), spline.dim) >= tolerance) return shape::general;
  return length < tolerance ? shape::point : shape::straight;
}

}  // namespace

nq_spline* fit_curve_on_surface(nq_spline* uv, const surface_evaluator& source, double tolerance,
                                int degree, int* error) {
  if (error) *error = 0;
  if (!uv || uv->dim != 2 || nq_get_form_bs(uv) < 0) return nullptr;
  procedural_surface basis;
  basis.function = [&](double u, double v, Point& p, Vector* su, Vector* sv) {
    const surface_values values(source, u, v);
    p = values.p;
    // Both derivatives are asked for together: only su is tested, so a caller that passes su must
    // pass sv as well.
    if (su) *su = values.su, *sv = values.sv;
  };
  source.getUDomain(basis.u);
  source.getVDomain(basis.v);
  procedural_fit fit = fit_image(nqCompactSpline(uv), basis, tolerance);
  if (error) *error = fit.spline.n ? fit.missedExtremes : fit.standsStill ? 8 : 2;
  krNQ::raiseDegree(fit.spline, degree);
  return fit.spline.toNQ();
}

bool extract_ruled_surface_basis(const surface_evaluator& source, double tolerance,
                                 nqCompactSpline& first, bool& firstIsPoint,
                                 nqCompactSpline& second, bool& secondIsPoint) {
  point_fitter_settings settings;
  settings.setFitTolerance(tolerance);
  // Each call overwrites first and second, and a failed one may already have replaced first. An
  // unbounded domain has no edges to fit.
  const auto fitEdges = [&](impl::surface_iso_eval::running running) {
    const parametric_domain across = impl::surface_iso_eval(source, running, 0).fixedDomain();
    return across.isBounded() &&
           sample_and_fit_spline_curve_to_points(
               impl::surface_iso_eval(source, running, across.min()), settings, first) &&
           sample_and_fit_spline_curve_to_points(
               impl::surface_iso_eval(source, running, across.max()), settings, second);
  };
  using enum impl::surface_iso_eval::running;

  // Rulings can't be closed. Where that doesn't decide, two straight edges are rulings.
  const bool uClosed = source.uClosure() != 0, vClosed = source.vClosure() != 0;
  if (!fitEdges(uClosed && !vClosed ? kAlongU : kAlongV)) return false;
  // Two straight edges along v are taken for rulings, so the pair along u replaces them. An edge
  // that is a point doesn't count as straight, and a surface closed one way only has been decided
  // above.
  const bool foundRulings = uClosed == vClosed && shapeOf(first, tolerance) == shape::straight &&
                            shapeOf(second, tolerance) == shape::straight;
  if (foundRulings && !fitEdges(kAlongU)) return false;
  // Measured only now, since the second fit may have exchanged both edges.
  firstIsPoint = shapeOf(first, tolerance) == shape::point;
  secondIsPoint = shapeOf(second, tolerance) == shape::point;
  return true;
}

bool fit_ruled_surface(const surface_evaluator& source, double tolerance,
                       nqCompactSurface& result) {
  nqCompactSpline first, second;
  bool firstIsPoint, secondIsPoint;
  if (!extract_ruled_surface_basis(source, tolerance, first, firstIsPoint, second, secondIsPoint))
    return false;
  const krNQ::OwnedSurface ruled(
      nq_srf_rule(krNQ::OwnedSpline(first.toNQ()), krNQ::OwnedSpline(second.toNQ()), 0, 1, 1));
  if (ruled) result.fromNQ(ruled);
  return ruled;
}

}  // namespace krModelDefn
