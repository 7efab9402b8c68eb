#include "modeldefn/toponet/surfaces/ParamBoundary.h"

#include "krLinear/operations.h"
#include "modeldefn/nqvalues/UsualTolerance.h"
#include "modeldefn/toponet/curves/KernelCurves.h"

namespace krModeling::CNetTopo {

using krLinear::Point2, krLinear::Vector2;

namespace {

SplineRef isoLine(const krNQ::nqCompactSurface& surface, int constant, bool atMax) {
  krLinear::Range2d ends = domainOf(surface);
  ends.min[constant] = ends.max[constant] = atMax ? ends.max[constant] : ends.min[constant];
  const SplineRef line = paramLine(ends.min, ends.max);
  if (line) krNQ::reparameterise(*line, ends.min[!constant], ends.max[!constant]);
  return line;
}

}  // namespace

SplineRef isoLineAtUMin(const krNQ::nqCompactSurface& surface) {
  return isoLine(surface, 0, false);
}
SplineRef isoLineAtUMax(const krNQ::nqCompactSurface& surface) { return isoLine(surface, 0, true); }
SplineRef isoLineAtVMin(const krNQ::nqCompactSurface& surface) {
  return isoLine(surface, 1, false);
}
SplineRef isoLineAtVMax(const krNQ::nqCompactSurface& surface) { return isoLine(surface, 1, true); }

ParamCurves rimOf(const krNQ::nqCompactSurface& surface) {
  return {isoLineAtVMin(surface), isoLineAtUMax(surface), reversedCopy(isoLineAtVMax(surface)),
          reversedCopy(isoLineAtUMin(surface))};
}

ParamCurves collectParamCurves(Loop loop) {
  ParamCurves curves;
  for (Coedge coedge : coedgesOf(loop)) curves.append(coedge.paramCurve());
  return curves;
}

bool hasParamCurves(Face face) {
  return std::ranges::all_of(coedgesOf(face), [](Coedge c) { return bool(c.paramCurve()); });
}

bool signedParamArea(const ParamCurves& curves, double& area) {
  constexpr double kAccuracy = 0.01;  // callers want the sign
  ParamCurves present;
  for (const SplineRef& curve : curves)
    if (curve) present.append(curve);
  area = 0;
  int status = 0;
  nq_signed_area_crv(kernelCurve(present), 0, kAccuracy, &area, &status);
  return status == 0;
}

bool computeFaceReversed(const ParamCurves& curves) {
  double area;
  return signedParamArea(curves, area) && !(area > 0);
}

double poleSizeOn(const krNQ::nqCompactSurface& surface) {
  krLinear::Range3d box;
  surface.getBoundingBox(coordinates(box.min), coordinates(box.max));
  return std::min(nqv::usualTolerance(), 1e-4 * distance(box.min, box.max));
}

krLinear::Vector periodsBetween(const Point2& from, const Point2& to,
                                const krNQ::nqCompactSurface& surface) {
  const Point2 period = domainOf(surface).size();
  const Vector2 way = to - from;
  return {period.x * std::round(way.x / period.x), period.y * std::round(way.y / period.y), 0};
}

Vector2 seamJumpAfter(Coedge coedge) {
  constexpr double kWhole = 0.99;  // of the domain; rounding and fitting take less
  const SurfaceRef surface = faceOf(coedge) ? faceOf(coedge).surface() : nullptr;
  if (!surface) return {};
  const SplineRef before = coedge.paramCurve(), after = coedge.nextLoopCoedge().paramCurve();
  if (!before || !after) return {};
  const Point2 from = uvAt(*before, domainOf(*before).max), to = uvAt(*after, domainOf(*after).min);
  const Point2 period = domainOf(*surface).size();
  Vector2 jump;
  for (int dir : {0, 1})
    if (std::abs(to[dir] - from[dir]) > kWhole * period[dir])
      jump[dir] = period[dir] * std::round((to[dir] - from[dir]) / period[dir]);
  if (jump == Vector2::zero) return {};
  const Point2 halfWay =
      from +
      Vector2(std::clamp(jump.x, -period.x, period.x), std::clamp(jump.y, -period.y, period.y)) / 2;
  const double across = distance(pointAt(*surface, from), pointAt(*surface, halfWay));
  return across < poleSizeOn(*surface) ? Vector2::zero : jump;
}

Coedge findSeamJump(Loop loop) {
  for (LoopCoedgeIterator it(loop); it.valid(); it.next())
    if (seamJumpAfter(it.coedge()) != Vector2::zero) return it.coedge();
  return {};
}

ParamCurves unrolledParamCurves(Loop loop) {
  ParamCurves curves = collectParamCurves(loop);
  kr::vector<Vector2> shifts;
  Vector2 shift, least;
  for (Coedge coedge : coedgesOf(loop)) {
    shifts.append(shift);
    least.set(std::min(least.x, shift.x), std::min(least.y, shift.y));
    shift -= seamJumpAfter(coedge);
  }
  for (int i = 0; i < curves.size(); ++i)
    if (const Vector2 by = shifts[i] - least; by != Vector2::zero)
      curves[i] = translatedCopy(curves[i], {by.x, by.y, 0});
  return curves;
}

bool leadsAroundSurface(Loop loop) {
  Vector2 sum;
  for (Coedge coedge : coedgesOf(loop)) sum += seamJumpAfter(coedge);
  return sum != Vector2::zero;
}

Loop largestParamLoop(Face face) {
  Loop largest = face ? face.firstLoop() : Loop();
  double largestSize = -1;
  for (Loop loop : loopsOf(face)) {
    krLinear::Range2d box;
    for (Coedge coedge : coedgesOf(loop)) box.unite(paramBBoxOf(coedge));
    const double size = box.isUnbounded() ? -1 : (box.max - box.min).length();
    if (size > largestSize) largest = loop, largestSize = size;
  }
  return largest;
}

}  // namespace krModeling::CNetTopo
