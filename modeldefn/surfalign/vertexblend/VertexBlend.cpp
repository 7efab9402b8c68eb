#include "modeldefn/surfalign/vertexblend/VertexBlend.h"

#include "modeldefn/surfalign/fit/BlackBoxFit.h"
#include "modeldefn/surfalign/rows/PointFit.h"
#include "modeldefn/surfalign/vertexblend/HexagonPatch.h"

// One smooth patch over a hexagon is cut from its centre to the middles of its sides, and a spline
// surface is fitted to each of the six quadrilaterals.

using namespace surfalign;

namespace {

constexpr int kDegree = 5;
constexpr double kTolerance = 0.01;
// To a span. The hexagon's patch is smooth and dear, and more samples do not change the fit.
constexpr int kSamplesPerDegree = 2;
constexpr int kTemplateSteps = 10;  // samples along half a side

bool isUsable(const zs_6Sided_blend& blend, int i) {
  if (!isSound(blend.bndCrv[i]) || !isSound(blend.adjSrf[i])) return false;
  for (double end : {0, 1})
    if (unit(evaluate(blend.bndCrv[i], end).derivative) == Vec()) return false;
  return !blend.tmplSrf[0] ||
         (isSound(blend.tmplSrf[i]) && blend.splitT[i] > 0 && blend.splitT[i] < 1);
}

OwnedSpline linearFunction(const Vec& start, const Vec& end) {
  OwnedSpline function = uniformSpline(1, 1);
  setControlPoints(function, std::array{start, end});
  return function;
}

// The derivatives of the sides before and behind side i where they leave it.
std::array<Vec, 2> leavingSides(const zs_6Sided_blend& blend, int i) {
  return {-evaluate(blend.bndCrv[sideAfter(i, -1)], 1).derivative,
          evaluate(blend.bndCrv[sideAfter(i, 1)], 0).derivative};
}

void zs_6Sided_linear_cross_deriv(const zs_6Sided_blend& blend, int i, HexagonSide& side) {
  const auto [start, end] = leavingSides(blend, i);
  side.crossAtStart = linearFunction(start, start.length() * unit(end));
  side.crossAtEnd = linearFunction(end.length() * unit(start), end);
}

// Along edge 1 or 2 of a template, a fraction of the way from the side's middle to the corner. By
// the hexagon's parameters the template's derivative counts 1.5 times at the middle, twice at the
// corner.
Vec inwardDerivative(const nq_surface* patch, int edge, double fraction) {
  const Interval u = domainOf(patch, 0), v = domainOf(patch, 1);
  const Vec outwards = edge == 1 ? u.length() * evaluate(patch, u.t1, v.at(fraction), 1).u
                                 : v.length() * evaluate(patch, u.at(fraction), v.t1, 1).v;
  return -(1.5 + 0.5 * fraction) * outwards;
}

// The two templates' derivatives meet with a kink, which would run through the whole fill as a
// crease. One cubic is fitted to both.
void zs_6Sided_cross_deriv_from_patches(const zs_6Sided_blend& blend, int i, HexagonSide& side) {
  std::vector<Vec> samples;
  std::vector<double> parameters;
  for (int step = -kTemplateSteps; step <= kTemplateSteps; ++step) {
    const double fraction = std::abs(step) / double(kTemplateSteps);
    samples.push_back(step < 0 ? inwardDerivative(blend.tmplSrf[sideAfter(i, -1)], 2, fraction)
                               : inwardDerivative(blend.tmplSrf[i], 1, fraction));
    parameters.push_back(Interval{blend.splitT[i], step < 0 ? 0.0 : 1.0}.at(fraction));
  }
  const auto [start, end] = leavingSides(blend, i);
  samples.front() = start;
  samples.back() = end;
  side.crossAtStart = uniformSpline(3, 1);
  fitToPoints(side.crossAtStart, samples, parameters, {.hold = kHoldGivenEnds});
  side.crossAtEnd.reset(nq_bs_copy(side.crossAtStart));
}

HexagonPatch zs_6Sided_blend_setup(const zs_6Sided_blend& blend) {
  std::array<HexagonSide, kSides> sides;
  for (int i = 0; i < kSides; ++i) {
    sides[i].boundary = blend.bndCrv[i];
    sides[i].neighbour = blend.adjSrf[i];
    if (blend.tmplSrf[0])
      zs_6Sided_cross_deriv_from_patches(blend, i, sides[i]);
    else
      zs_6Sided_linear_cross_deriv(blend, i, sides[i]);
  }
  return HexagonPatch(std::move(sides));
}

struct zs_6Sided_patch_ctx {
  const HexagonPatch& hexagon;
  int side;
};

int zs_6Sided_patch_eval_cb(void* data, double u, double v, double* P, double* Pu, double* Pv,
                            double* Puv) {
  const auto& [hexagon, side] = *static_cast<const zs_6Sided_patch_ctx*>(data);
  const Vec a = HexagonPatch::middleOfSide(side),
            b = HexagonPatch::middleOfSide(sideAfter(side, 1));
  const Vec twist = HexagonPatch::endOfSide(side) - a - b;
  const auto coordinate = [&](int c) {
    return Jet<double>{u * a[c] + v * b[c] + u * v * twist[c], a[c] + v * twist[c],
                       b[c] + u * twist[c], twist[c]};
  };
  const Jet<Vec> point = hexagon.evaluate(coordinate(0), coordinate(1));
  store(point.value, P);
  store(point.u, Pu);
  store(point.v, Pv);
  store(point.uv, Puv);
  return 0;
}

// Null when the hexagon's patch has points that are none.
OwnedSurface zs_6Sided_fit_subpatch(const HexagonPatch& hexagon, int side, const nq_surface* like) {
  zs_6Sided_patch_ctx context{hexagon, side};
  OwnedSurface patch;
  const OwnedSpline u = like ? uniformSpline(like->degu, like->nsu) : uniformSpline(kDegree, 1);
  const OwnedSpline v = like ? uniformSpline(like->degv, like->nsv) : uniformSpline(kDegree, 1);
  const int fitted = zs_fit_black_box_srf(
      &context, zs_6Sided_patch_eval_cb, OwnedSurface(nq_bld_srf_uv_bs(3, u, v)), 0, 0, 0, 0,
      kSamplesPerDegree * std::max(u->deg, v->deg), kBlendInterior, 1, kTolerance, kTenthOfADegree,
      nullptr, nullptr, nullptr, patch.address());
  return fitted ? std::move(patch) : OwnedSurface();
}

}  // namespace

int zs_srf_6Sided_vertex_blend(zs_6Sided_blend* blend) {
  if (!blend) return -1;
  std::ranges::fill(blend->patch, nullptr);
  for (int i = 0; i < kSides; ++i)
    if (!isUsable(*blend, i)) return -1;
  const HexagonPatch hexagon = zs_6Sided_blend_setup(*blend);
  OwnedSurface patches[kSides];
  for (int i = 0; i < kSides; ++i) {
    patches[i] = zs_6Sided_fit_subpatch(hexagon, i, blend->tmplSrf[i]);
    if (!patches[i]) return -1;
  }
  for (int i = 0; i < kSides; ++i) blend->patch[i] = patches[i].release();
  return 0;
}
