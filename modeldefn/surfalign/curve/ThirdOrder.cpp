#include "modeldefn/surfalign/curve/ThirdOrder.h"

#include "modeldefn/surfalign/rows/MasterPoint.h"

// The slave's derivatives become those of the master under a cubic change of parameter. Each of its
// three coefficients slides one control point along the tangent, and is chosen so that it does not.

using namespace surfalign;

namespace {

Derivatives derivativesAt(const nq_ob* curve, double t) {
  double d[4][3] = {};
  double* const rows[] = {d[1], d[2], d[3]};
  nq_eval1_n(t, curve, 1, 3, d[0], rows);
  return {Vec(d[0]), Vec(d[1]), Vec(d[2]), Vec(d[3])};
}

Column nearestContact(const Derivatives& M, const EndFactors& k, const Column& column) {
  Derivatives d{M[0]};
  const auto rateFor = [&](int depth, double factor) {
    return (column[depth] - k.pointsFor(d)[depth]) * M[1] / (M[1] * M[1] * factor);
  };
  const double first = rateFor(1, k.k11);
  d[1] = first * M[1];
  d[2] = first * first * M[2];
  const double second = rateFor(2, k.k22);
  d[2] += second * M[1];
  d[3] = 3 * first * second * M[2] + first * first * first * M[3];
  d[3] += rateFor(3, k.k33) * M[1];
  return k.pointsFor(d);
}

}  // namespace

int zs_crv_align_crv_or_srf_G3(nq_spline* slave, int end, const nq_ob* masterCrv, double t,
                               const nq_surface* masterSrf, const double* uv, const double* duv,
                               const double* d2uv, const double* d3uv, int mode, const double* N) {
  if (!isSound(slave) || slave->dim != 3 || slave->deg < 3) return -1;
  if (masterCrv ? !std::isfinite(t) : !masterSrf || !uv || !duv) return -1;
  Derivatives master =
      masterCrv ? derivativesAt(masterCrv, t)
                : pathOn(masterSrf, {placeOr0(uv), placeOr0(duv), placeOr0(d2uv), placeOr0(d3uv)});
  if (unit(master[1]) == Vec()) return -1;

  Vec side;  // across the plane
  if (mode == kFollowInPlane || mode == kKeepOffPlane) {
    side = unit(cross(master[1], vectorOr0(N)));
    if (side == Vec()) return -1;
    for (int order = 1; order <= 3; ++order) master[order] = across(master[order], side);
  }

  CurveEnd working(slave, end);
  const Column before = firstColumnOf(working.curve());
  Column column = nearestContact(master, EndFactors(working.curve()), before);
  for (int depth = 1; mode == kKeepOffPlane && depth <= 3; ++depth)
    column[depth] += ((before[depth] - master[0]) * side) * side;
  if (!std::ranges::all_of(column, isFinite)) return -1;
  working.setPoints(column, 3);
  working.writeTo(slave);
  return 0;
}
