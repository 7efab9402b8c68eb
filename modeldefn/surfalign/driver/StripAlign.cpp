/*
 * Lays a spline onto a master by way of the surface alignment. stripAlong builds a ruled strip
 * with the spline as its edge 0, the strip is aligned by position only, and its first row is then
 * taken out as the new spline. The input spline is copied first and stays as it is.
 */
#include "modeldefn/surfalign/driver/StripAlign.h"

#include "modeldefn/surfalign/driver/SurfaceAlign.h"
#include "modeldefn/surfalign/fit/BlackBoxFit.h"
#include "modeldefn/surfalign/rows/ControlPointRows.h"
#include "modeldefn/surfalign/rows/PointFit.h"
#include "modeldefn/surfalign/rows/TurnedSurface.h"

// The spline becomes the edge of a narrow strip that lies along the master, and that is aligned.

using namespace surfalign;

namespace {

constexpr int kSteps = 100;
constexpr double kWidthShare = 0.1;  // of the control polygon's length

OwnedSurface stripAlong(const nq_spline* slave, const nq_surface* master) {
  const OwnedSpline edge(nq_bs_copy(slave));
  if (!nq_q_bs_mek(edge)) nq_bs_mek(edge, 0);
  const double width = kWidthShare * polygonLength(controlPoints(edge));
  // A spline with 30 control points gets 100 steps, one with 80 gets 160.
  std::vector<double> parameters =
      domainOf(edge.get()).divide(std::max(kSteps, 2 * pointCount(edge)));
  std::vector<Vec> offsets;
  for (double t : parameters) {
    const CurvePoint at = evaluate(edge.get(), t);
    // Where no closest place is found, the normal at parameters (0, 0) is used instead.
    const Vec uv = closestPlace(master, at.point).value_or(Vec());
    // Square to both the master's normal and the spline, so the strip leaves the edge along the
    // master.
    offsets.push_back(width * unit(cross(normalAt(master, uv.x, uv.y), unit(at.derivative))));
  }
  const OwnedSpline side(nq_bs_copy(edge));
  // The copy is fitted to the offsets alone; adding the edge then turns it into the strip's other
  // side.
  fitToPoints(side, offsets, parameters, {});
  zs_bs_add_or_sub_bs(side, edge, 1);
  return OwnedSurface(nq_srf_rule(edge, side, 0, 1, 1));
}

}  // namespace

int zs_crv_align_srf_projNormal(const nq_spline* slave, const nq_ob* master, int smooth,
                                int careful, int fitCount, double distTol, nq_curve** contact,
                                nq_spline** aligned, double* maxDist) {
  if (contact) *contact = nullptr;
  if (aligned) *aligned = nullptr;
  if (!isSound(slave) || slave->dim != 3 || !isSound(surfaceOf(master)) || !aligned || smooth < 0 ||
      smooth > 1)
    return -1;
  const OwnedSurface strip = stripAlong(slave, surfaceOf(master));
  zs_alignSlider options;
  int ends[2] = {kFreeEnd, kFreeEnd};
  OwnedCurve found;
  // `smooth` goes in as the fraction: 0 gives a single pass, 1 gives the refitted pass full
  // weight.
  if (zs_srf_align_srf(master, strip, 0, 0, -1, careful, fitCount, distTol, kTenthOfADegree, ends,
                       kToNearest, 0, nullptr, 0, 0, nullptr, 0, 1, &options, smooth,
                       found.address(), maxDist, nullptr) != kAligned)
    return -1;
  *aligned = zs_get_CV_row_from_srf(strip, 0, 0);
  if (contact) *contact = found.release();
  return 0;
}
