#include "modeldefn/curvenet/surfacing/TrianglePatch.h"

#include "modeldefn/curvenet/surfacing/EdgeStrip.h"
#include "modeldefn/curvenet/surfacing/FaceSides.h"
#include "modeldefn/surfalign/rows/ControlPointRows.h"

// A bilinearly blended Coons patch gets its second rows bent to the normals, and is then blended
// anew, bicubically, so that they act on all of it.

namespace krModeling::surfacing {

using namespace nqv;

namespace {

// A cubic through the curve at the tenths of its length and at the fractions a and b, which
// displace a tenth next to them. It runs evenly: sides that don't would fold the patch.
OwnedSpline resampleHermite(const nq_spline* curve, double a, double b) {
  constexpr double kLeastSpan = 0.001;
  std::vector<double> parameters{0, 1};
  const auto add = [&](double t) {
    if (std::ranges::none_of(parameters, [&](double s) { return std::abs(s - t) < kLeastSpan; }))
      parameters.push_back(t);
  };
  add(a);
  add(b);
  std::ranges::for_each(Interval().divide(10), add);
  std::ranges::sort(parameters);

  std::vector<CurvePoint> samples;
  const double length = lengthOf(curve);
  for (double fraction : parameters) {
    double t = fraction;
    nq_crvp_fs_bs(curve, fraction * length, 0, nullptr, &t);
    const auto [point, derivative] = evaluate(curve, t);
    samples.push_back({point, length * unit(derivative)});
  }
  return hermiteSpline(parameters, samples);
}

// Cubic from one of the two sides that run in a direction to the other, with the patch's
// derivatives across them.
OwnedSurface hermiteLoft(const nq_surface* patch, int direction) {
  const OwnedSpline along(zs_get_CV_row_from_srf(patch, direction, 0)), cubic = uniformSpline(3, 1);
  OwnedSurface loft(direction == 0 ? nq_bld_srf_uv_bs(3, along, cubic)
                                   : nq_bld_srf_uv_bs(3, cubic, along));
  const ControlNet from(patch), to(loft);
  for (int side : {direction, oppositeSide(direction)}) {
    const double stretch = rowSpacing(loft, side) / rowSpacing(patch, side);
    for (int k = 0; k < from.count(direction); ++k) {
      const Vec point(from.inRow(side, 0, k)), second(from.inRow(side, 1, k));
      store(point, to.inRow(side, 0, k));
      store(point + stretch * (second - point), to.inRow(side, 1, k));
    }
  }
  return loft;
}

bool constrainNormal(nq_surface* patch, int side, const TriangleSide& wanted) {
  const OwnedSurface strip = ExtractEdgeStrip(patch, side);
  if (!strip) return false;
  AlignStripToNormal(strip, wanted.t, wanted.normal);
  StoreEdgeStrip(patch, strip, side);
  return true;
}

}  // namespace

OwnedSurface trianglePatch(const TriangleSide& base, const TriangleSide& left,
                           const TriangleSide& right) {
  const Vec apex = pointAt(left.curve, 1);
  OwnedSurface patch;
  NQI_createBoundarySurface(resampleHermite(base.curve, base.t, base.t),
                            resampleHermite(right.curve, left.t, right.t), bezierOf({apex, apex}),
                            resampleHermite(left.curve, left.t, right.t), 0, 0, patch.address());
  if (!patch || !constrainNormal(patch, 3, left) || !constrainNormal(patch, 1, right) ||
      !constrainNormal(patch, 0, base))
    return {};
  return RebuildCoonsPatch(patch);
}

OwnedSurface RebuildCoonsPatch(const nq_surface* patch) {
  return booleanSum(hermiteLoft(patch, 1), hermiteLoft(patch, 0), cornerHermitePatch(patch));
}

}  // namespace krModeling::surfacing
