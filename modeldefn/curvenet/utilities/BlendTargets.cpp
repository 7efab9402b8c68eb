#include "modeldefn/curvenet/utilities/BlendTargets.h"

#include "modeldefn/nqvalues/Geometry.h"

// A curve on a surface is differentiated by putting the Taylor series of u and v into that of the
// surface, which is Faà di Bruno's formula without its tables.

namespace krModeling::blend {
namespace {

using nqv::store;
using nqv::unit;
using nqv::Vec;

constexpr int kTerms = BlendPoint::kHighestOrder + 1;
constexpr double kFactorial[kTerms] = {1, 1, 2, 6, 24, 120};
constexpr double kNothing = 1e-10;  // as a speed or a cosine
using Series = std::array<double, kTerms>;

Series product(const Series& a, const Series& b) {
  Series result{};
  for (int i = 0; i < kTerms; ++i)
    for (int j = 0; i + j < kTerms; ++j) result[i + j] += a[i] * b[j];
  return result;
}

// The derivatives of the surface curve that leaves the place of the partials by the series du and
// dv.
Derivatives compose(const nq_D2& partials, const Series& du, const Series& dv, int order) {
  Derivatives result;
  Series powerOfU{1};
  for (int i = 0; i <= order; ++i, powerOfU = product(powerOfU, du)) {
    Series power = powerOfU;
    for (int j = 0; i + j <= order; ++j, power = product(power, dv))
      for (int k = i + j; k <= order; ++k)
        result[k] +=
            Vec(partials.d[i][j]) * (power[k] * kFactorial[k] / (kFactorial[i] * kFactorial[j]));
  }
  return result;
}

nq_D2 partialsAt(const BlendPoint& point, double u, double v) {
  nq_D2 partials{};
  nq_eval_bisp(u, v, point.order, point.order, point.surface, &partials);
  return partials;
}

Derivatives alongCurve(const BlendPoint& point, const nq_spline* curve) {
  const nqv::OwnedSpline line =
      curve->dim <= 3 ? nqv::lineFromStandstill(curve, point.curveParam) : nqv::OwnedSpline();
  return derivativesOf(line ? line.get() : curve, point.curveParam, point.order);
}

Derivatives alongUvCurve(BlendPoint& point) {
  const Derivatives uv = alongCurve(point, point.uvCurve);
  point.uv[0] = uv[0].x, point.uv[1] = uv[0].y;
  Series du{}, dv{};
  for (int k = 1; k <= point.order; ++k)
    du[k] = uv[k].x / kFactorial[k], dv[k] = uv[k].y / kFactorial[k];
  return compose(partialsAt(point, uv[0].x, uv[0].y), du, dv, point.order);
}

// All zero when there is no such curve.
Derivatives alongSurface(const BlendPoint& point, const Vec& direction) {
  const nq_D2 partials = partialsAt(point, point.u, point.v);
  const Vec su(partials.d[1][0]), sv(partials.d[0][1]), along = unit(direction);
  Series du{}, dv{};
  if (!nq_slv_2x2(su * su, su * sv, su * sv, sv * sv, along * su, along * sv, &du[1], &dv[1]))
    return {};
  if (point.surfaceMode == BlendPoint::kParameterLine)
    return compose(partials, du, dv, point.order);

  Vec aside;
  if (point.surfaceMode == BlendPoint::kGeodesic) aside = unit(cross(unit(cross(su, sv)), along));
  if (point.surfaceMode == BlendPoint::kPlaneSection) aside = unit(Vec(point.planeNormal));
  if (aside == Vec::zero || std::abs(aside * along) > kNothing) return {};
  // Each further term takes back what the lower ones give along the curve and to its side.
  for (int k = 2; k <= point.order; ++k) {
    const Vec rest = compose(partials, du, dv, k)[k] / kFactorial[k];
    if (!nq_slv_2x2(along * su, along * sv, aside * su, aside * sv, -(along * rest),
                    -(aside * rest), &du[k], &dv[k]))
      return {};
  }
  return compose(partials, du, dv, point.order);
}

void storeAtUnitSpeed(BlendPoint& point, const Derivatives& derivatives) {
  constexpr double kLargestFactor = 1e30;
  const double speed = derivatives[1].length();
  if (!(speed >= kNothing)) point.order = 0;
  double factor = 1;
  for (int k = 0; k <= point.order; ++k, factor /= speed) {
    if (factor > kLargestFactor || factor < 1 / kLargestFactor)
      point.order = k - 1;
    else
      store(derivatives[k] * factor, point.targetDerivs[k]);
  }
  if (point.order > 0)
    nq_V_basis_3d(point.targetDerivs[1], point.targetNormals[0], point.targetNormals[1]);
}

}  // namespace

Derivatives derivativesOf(const nq_spline* curve, double t, int order) {
  double d[kTerms][3] = {};
  double* const rows[] = {d[1], d[2], d[3], d[4], d[5]};
  if (curve->dim <= 3) nq_eval1_n(t, curve, 1, order, d[0], rows);
  Derivatives result;
  for (int k = 0; k <= order; ++k) result[k] = Vec(d[k]);
  return result;
}

void findTargets(BlendPoint& point) {
  if (!point.surface) return storeAtUnitSpeed(point, alongCurve(point, point.curve));
  store(nqv::normalAt(point.surface, point.u, point.v), point.surfaceNormal);
  if (point.uvCurve)
    storeAtUnitSpeed(point, alongUvCurve(point));
  else if (!choosesDirection(point))
    findTargetsOnSurface(point, Vec(point.tangent));
}

void findTargetsOnSurface(BlendPoint& point, const Vec& direction) {
  storeAtUnitSpeed(point, alongSurface(point, direction));
}

}  // namespace krModeling::blend
