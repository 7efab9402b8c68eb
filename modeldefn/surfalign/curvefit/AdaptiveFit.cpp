#include "modeldefn/surfalign/curvefit/AdaptiveFit.h"

#include "modeldefn/surfalign/curvefit/EntityFit.h"
#include "modeldefn/surfalign/curvefit/ReNurb.h"
#include "modeldefn/surfalign/curvefit/SpanCheck.h"
#include "modeldefn/surfalign/fit/UvFlow.h"

using namespace surfalign;

namespace {

constexpr double kLeastFlowCosine = 0.5;  // a curve that strays by over 60 degrees does not flow
constexpr int kLeastAngleSteps = 20, kExtentSamples = 100;

// How fast the curve moves in space through its u and through its v, in x and y.
Vec speedsAt(const nq_spline* uv, const nq_surface* surface, double t) {
  const CurvePoint at = evaluate(uv, t);
  const SurfacePoint S = evaluate(surface, at.point.x, at.point.y, 1);
  return {std::abs(at.derivative.x) * S.Su.length(), std::abs(at.derivative.y) * S.Sv.length(), 0};
}

bool staysNear(int coordinate, const nq_spline* uv, const nq_surface* surface) {
  return std::ranges::all_of(
      Interval{}.divide(std::max(kLeastAngleSteps, 3 * pointCount(uv))),
      [&](double t) { return unit(speedsAt(uv, surface, t))[coordinate] >= kLeastFlowCosine; });
}

Vec zs_pcrv_uv_extent(const nq_spline* uv, const nq_surface* surface) {
  Vec sum;
  for (int i = 0; i < kExtentSamples; ++i) sum += speedsAt(uv, surface, (i + 0.5) / kExtentSamples);
  return sum / kExtentSamples;
}

// The stretch on [0, 1] with a parameter that follows u or v; null when it follows neither.
OwnedCurve zs_pcrv_to_iso_flow(const nq_curve* pcrv, const nq_surface* surface,
                               const Interval& range) {
  const OwnedCurve piece(
      nq_crv_trim(std::min(range.t0, range.t1), std::max(range.t0, range.t1), pcrv));
  if (!piece) return {};
  if (range.length() < 0) nq_crv_rev_dir(piece);
  OwnedSpline uv = asOneSpline(piece);
  int classes[2];
  zs_classify_bsuv_monouv(uv, &classes[0], &classes[1]);
  for (int k : {0, 1})
    if (classes[k] && !staysNear(k, uv, surface)) classes[k] = kNotMonotone;
  if (!classes[0] && !classes[1]) return {};
  int coordinate = classes[0] ? 0 : 1;
  if (classes[0] && classes[1]) {
    const Vec extent = zs_pcrv_uv_extent(uv, surface);
    coordinate = extent.x <= extent.y ? 1 : 0;
  }
  zs_bsuv_to_u_or_v_flow(uv.address(), coordinate, classes[coordinate] == kIsoLine);
  return OwnedCurve(nq_crv_bs(uv.release()));
}

OwnedSpline startShape(int startType, const nq_spline* bs, int degree, int spans,
                       const Interval& domain) {
  if (startType == kStartFromSpline) return OwnedSpline(nq_bs_copy(bs));
  OwnedSpline shape(zs_reNURB_knot_layout(copyOnUnitInterval(bs), startType == kStartWithEqualSpans,
                                          degree, spans));
  nq_bs_chv_ln(shape, domain.t0, domain.t1);
  return shape;
}

bool canStart(int startType, const nq_spline* bs) {
  if (startType == kStartFromSpline) return isSound(bs) && bs->dim == 3;
  return startType == kStartWithEqualSpans || (startType == kStartSpacedLikeSpline && isSound(bs));
}

}  // namespace

int zs_fit_crvEntity(zs_crvEntity* entity, int useRange, double t0, double t1, int mode,
                     int startType, int degree, int spans, nq_spline* bs, int passes,
                     double distTol, double angleTol, nq_spline** result, double* maxDist,
                     double* maxAngle) {
  if (!result || !maxDist || !maxAngle) return -1;
  *maxDist = *maxAngle = -1;
  *result = nullptr;
  if (mode == kFitFromShape) startType = kStartFromSpline;
  if (!isSound(entity) || !canStart(startType, bs) || std::isnan(distTol + angleTol) ||
      (useRange && !std::isfinite(t0 + t1)))
    return -1;

  const bool onSurface = entity->kind == zs_crvEntity::kOnSurface;
  if (onSurface) entity->refineSteps = kRefineSteps;
  zs_crvEntity curve = *entity;
  Interval range =
      useRange && std::abs(t1 - t0) >= NQ_tol_knot ? Interval{t0, t1} : domainOf(curve);
  OwnedCurve flow;
  if (onSurface && passes == 1 && mode == kFitByParameter && startType == kStartWithEqualSpans)
    flow = zs_pcrv_to_iso_flow(curve.pcrv, curve.srf, range);
  if (flow) {
    curve.pcrv = flow;
    range = {0, 1};
    mode = kFitWithDerivatives;
  }
  const Interval domain = range.length() > 0 ? range : Interval{-range.t0, -range.t1};
  nq_bs_chv_ln(bs, domain.t0, domain.t1);

  OwnedSpline shape = startShape(startType, bs, degree, spans, domain), best;
  for (int pass = 0; pass < passes; ++pass) {
    double distance, spanDistance, angle;
    OwnedSpline fitted(
        zs_fit_crvEntity_to_bs_struct(&curve, range.t0, range.t1, shape, mode, &distance));
    if (!fitted) return -1;
    fitted->tag = flow ? kFlowsWithSurface : 0;
    shape.reset();
    const bool within = zs_bs_span_refine(fitted, &curve, distTol, angleTol, &spanDistance, &angle,
                                          shape.address());
    distance = std::max(distance, spanDistance);  // short spans lie between the fit's samples
    // More knots don't always help: a fit that turns back on itself may swing out farther.
    if (!best || within || distance < *maxDist) {
      best = std::move(fitted);
      *maxDist = distance;
      *maxAngle = angle;
    }
    if (within || shape->n > kMostSpans) break;
  }
  *result = best.release();
  return 0;
}
