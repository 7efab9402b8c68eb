#include "modeldefn/surfalign/vertexblend/VertexBlend.h"

#include "modeldefn/nqvalues/UsualTolerance.h"
#include "modeldefn/surfalign/fit/BlackBoxFit.h"
#include "modeldefn/surfalign/rows/PointFit.h"
#include "modeldefn/surfalign/vertexblend/HexagonPatch.h"

// One smooth patch over a hexagon is cut from its centre to the middles of its sides, and a spline
// surface is fitted to each of the six quadrilaterals.

using namespace surfalign;

namespace {

constexpr int kDegree = 5;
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

// The derivative inwards at edge 1 or 2 of a template, a fraction of the way from the side's middle
// to the corner. By the hexagon's parameters the template's derivative counts 1.5 times at the
// middle, twice at the corner.
Vec inwardDerivative(const nq_surface* patch, int edge, double fraction) {
  const Interval u = domainOf(patch, 0), v = domainOf(patch, 1);
  const Vec outwards = edge == 1 ? u.length() * evaluate(patch, u.t1, v.at(fraction), 1).Su
                                 : v.length() * evaluate(patch, u.at(fraction), v.t1, 1).Sv;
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

// The hexagon's patch along the line from its centre to the middle of a side, as polynomials that
// the sub-patches on either side of the line can hold, so that they meet there without a crease.
// They have the twists of the corners: the side is at right angles to the line, so only at the
// centre does that take the second derivative.
struct Spoke {
  OwnedSpline line = uniformSpline(5, 1);
  OwnedSpline across = uniformSpline(4, 1);  // the derivative towards the next spoke

  Spoke(const HexagonPatch& hexagon, int side) {
    const Vec m = HexagonPatch::middleOfSide(side), n = leftOf(m);
    const auto derive = [&](double t, const Vec& a, const Vec& b) {
      return hexagon.evaluate({t * m.x, a.x, b.x, 0}, {t * m.y, a.y, b.y, 0});
    };
    const Jet<Vec> start = derive(0, m, n), middle = derive(0.5, m, n), end = derive(1, m, n);
    const Vec P1 = start.value + start.u / 5, P4 = end.value - end.u / 5;
    const Vec P2 = 2 * P1 - start.value + derive(0, m, m).uv / 20;
    const Vec P3 = (32 * middle.value - start.value - 5 * P1 - 10 * P2 - 5 * P4 - end.value) / 10;
    setControlPoints(line, std::array{start.value, P1, P2, P3, P4, end.value});
    const Vec D1 = start.v + start.uv / 4, D3 = end.v - end.uv / 4;
    const Vec D2 = (16 * middle.v - start.v - 4 * D1 - 4 * D3 - end.v) / 6;
    setControlPoints(across, std::array{start.v, D1, D2, D3, end.v});
  }

  static Vec leftOf(const Vec& m) { return {-m.y, m.x, 0}; }
};

struct zs_6Sided_patch_ctx {
  const HexagonPatch& hexagon;
  const std::vector<Spoke>& spokes;
  int side;

  // `way` leads across the spoke in the hexagon's plane.
  void evaluateSpoke(int k, double t, const Vec& way, double* P, double* along,
                     double* across) const {
    const Vec m = HexagonPatch::middleOfSide(k);
    const CurvePoint at = evaluate(spokes[k].line, t);
    store(at.point, P);
    store(at.derivative, along);
    store(way * m * at.derivative + way * Spoke::leftOf(m) * pointAt(spokes[k].across, t), across);
  }
};

int zs_6Sided_patch_eval_cb(void* data, double u, double v, double* P, double* Pu, double* Pv,
                            double* Puv) {
  const auto& context = *static_cast<const zs_6Sided_patch_ctx*>(data);
  const int side = context.side, next = sideAfter(side, 1);
  const Vec a = HexagonPatch::middleOfSide(side), b = HexagonPatch::middleOfSide(next);
  const Vec twist = HexagonPatch::endOfSide(side) - a - b;
  if (!Puv && u == 0) return context.evaluateSpoke(next, v, a + v * twist, P, Pv, Pu), 0;
  if (!Puv && v == 0) return context.evaluateSpoke(side, u, b + u * twist, P, Pu, Pv), 0;
  const auto coordinate = [&](int c) {
    return Jet<double>{u * a[c] + v * b[c] + u * v * twist[c], a[c] + v * twist[c],
                       b[c] + u * twist[c], twist[c]};
  };
  const Jet<Vec> point = context.hexagon.evaluate(coordinate(0), coordinate(1));
  store(point.value, P);
  store(point.u, Pu);
  store(point.v, Pv);
  store(point.uv, Puv);
  return 0;
}

// Null when the hexagon's patch has points that are none.
OwnedSurface zs_6Sided_fit_subpatch(zs_6Sided_patch_ctx context, const nq_surface* like) {
  OwnedSurface patch;
  const OwnedSpline u = like ? uniformSpline(like->degu, like->nsu) : uniformSpline(kDegree, 1);
  const OwnedSpline v = like ? uniformSpline(like->degv, like->nsv) : uniformSpline(kDegree, 1);
  const int fitted = zs_fit_black_box_srf(
      &context, zs_6Sided_patch_eval_cb, OwnedSurface(nq_bld_srf_uv_bs(3, u, v)), 0, 0, 0, 0,
      kSamplesPerDegree * std::max(u->deg, v->deg), kBlendInterior, 1, 10 * usualTolerance(),
      kTenthOfADegree, nullptr, nullptr, nullptr, patch.address());
  return fitted ? std::move(patch) : OwnedSurface();
}

}  // namespace

int zs_srf_6Sided_vertex_blend(zs_6Sided_blend* blend) {
  if (!blend) return -1;
  std::ranges::fill(blend->patch, nullptr);
  for (int i = 0; i < kSides; ++i)
    if (!isUsable(*blend, i)) return -1;
  const HexagonPatch hexagon = zs_6Sided_blend_setup(*blend);
  std::vector<Spoke> spokes;
  for (int i = 0; i < kSides; ++i) spokes.emplace_back(hexagon, i);
  OwnedSurface patches[kSides];
  for (int i = 0; i < kSides; ++i) {
    patches[i] = zs_6Sided_fit_subpatch({hexagon, spokes, i}, blend->tmplSrf[i]);
    if (!patches[i]) return -1;
  }
  for (int i = 0; i < kSides; ++i) blend->patch[i] = patches[i].release();
  return 0;
}
