/*
 * Makes space curves from parameter curves, either by fitting through a surface's evaluation or,
 * for a B-spline patch, by asking the kernel. The second way first looks for a coordinate that
 * stays fixed: then the image is a piece of an isoparametric curve, cut out and turned to the
 * right direction, and otherwise the kernel approximates it. Either result is finally moved onto
 * the interval of the parameter curve.
 */
#include "modeldefn/fit/pcurve_spline.h"

#include "krNQ/Owned.h"
#include "krNQ/functions.h"
#include "modeldefn/curves/knots.h"
#include "modeldefn/surfaces/surface.h"
#include "nq/nq_curve.h"

namespace krModelDefn {

using krLinear::Point;
using krLinear::Vector;
using krNQ::nqCompactSpline;
using krNQ::nqCompactSurface;
using krNQ::NQSharedHandle;

namespace {

constexpr double kSameParameter = 1e-6;  // what files keep of a parameter

// Moves t into the domain, and onto a knot that is near.
double snapped(double t, const nqCompactSurface& patch, int coordinate) {
  const double* knots = coordinate ? patch.knotsV : patch.knotsU;
  const int spans = coordinate ? patch.nV : patch.nU;
  // With knots 0, 1, 2, a t of 2.3 becomes 2 and 1.0000004 becomes 1. Cutting just beside a knot
  // would leave a sliver of a span.
  return adjust_param_if_close_to_knot(knots, spans + 1, std::clamp(t, knots[0], knots[spans]),
                                       kSameParameter);
}

// The coordinate that stays while the other goes one way; -1 for none.
int fixedCoordinate(const nqCompactSpline& uv) {
  // The other coordinate must be monotonic, because a cut between the end values alone would lose
  // any way out and back.
  for (int fixed : {0, 1})
    if (krNQ::isSplineISO(uv, fixed, kSameParameter) && krNQ::isSplineMonotonic(uv, 1 - fixed))
      return fixed;
  return -1;
}

// Null if the running coordinate has no extent.
nq_spline* isoCurve(const nqCompactSpline& uv, int fixed, const nqCompactSurface& patch,
                    const nq_surface* kernelPatch) {
  Point start, end;
  krNQ::evaluateEndPoints(uv, start, end);
  const int running = 1 - fixed;
  const double from = snapped(start[running], patch, running),
               to = snapped(end[running], patch, running);
  const krNQ::OwnedSpline whole(
      nq_bs_srf_u_v(fixed, snapped(start[fixed], patch, fixed), kernelPatch, nullptr));
  // The cut needs rising bounds. A curve running from 0.8 to 0.2 is cut as 0.2 to 0.8 and then
  // reversed.
  nq_spline* part = nq_bs_trim(std::min(from, to), std::max(from, to), whole);
  if (part && to < from) nq_bs_dir_rev(part);
  return part;
}

nq_spline* generalImage(const nqCompactSpline& uv, const nq_surface* kernelPatch,
                        double tolerance) {
  const krNQ::OwnedCurve inPlane(nq_crv_bs(uv.toNQ()));
  int status = 0;
  const krNQ::OwnedCurve image(nq_crv_srf_xyz_uv(kernelPatch, inPlane, tolerance, &status));
  return nq_bs_from_bsl(nq_bs_crv(image));
}

}  // namespace

procedural_surface function_of(const surface& basis) {
  const auto function = [&basis](double u, double v, Point& p, Vector* su, Vector* sv) {
    // The surface is held by reference and must outlive the returned function. A null su asks for
    // the point alone.
    su ? basis.eval(u, v, p, *su, *sv) : basis.eval(u, v, p);
  };
  return {function, basis.uDomain(), basis.vDomain()};
}

NQSharedHandle<nq_spline> fit_pcurve_spline(const nqCompactSpline& uv, const surface* basis,
                                            double tolerance) {
  return basis ? fit_image(uv, function_of(*basis), tolerance).spline.toNQ() : nullptr;
}

NQSharedHandle<nq_spline> pcurve_to_3d_spline(const nqCompactSpline& uv,
                                              const nqCompactSurface& patch,
                                              const nq_surface* kernelPatch, double tolerance,
                                              bool* isIso, bool* isDegenerate) {
  const bool usable = uv.n && patch.nU && kernelPatch;
  const int fixed = usable ? fixedCoordinate(uv) : -1;
  NQSharedHandle<nq_spline> image;
  if (usable)
    image = fixed >= 0 ? isoCurve(uv, fixed, patch, kernelPatch)
                       : generalImage(uv, kernelPatch, tolerance);
  // Unusable input and a failed general image leave both flags false, so an empty result with
  // *isDegenerate set means an isoparametric curve without extent.
  if (isIso) *isIso = fixed >= 0 && image;
  if (isDegenerate) *isDegenerate = fixed >= 0 && !image;
  if (!image) return nullptr;
  // A linear change that matches the two ends. An isoparametric piece keeps its own pace in
  // between, whatever the pace of uv.
  nq_bs_chv_ln(image.get(), uv.knots[0], uv.knots[uv.n]);
  nq_set_form_bs(image.get());
  return image;
}

}  // namespace krModelDefn
