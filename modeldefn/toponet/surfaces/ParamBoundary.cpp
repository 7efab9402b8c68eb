#include "modeldefn/toponet/surfaces/ParamBoundary.h"

#include "modeldefn/toponet/curves/KernelCurves.h"

namespace krModeling::CNetTopo {
namespace {

SplineRef isoLine(const krNQ::nqCompactSurface& surface, int constant, bool atMax) {
  krLinear::Range2d ends = domainOf(surface);
  ends.min[constant] = ends.max[constant] = atMax ? ends.max[constant] : ends.min[constant];
  return compactSpline(
      krNQ::OwnedSpline(nq_bs_line_2pt(coordinates(ends.min), coordinates(ends.max), 2)).get());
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

ParamCurves collectParamCurves(Loop loop) {
  ParamCurves curves;
  for (Coedge coedge : coedgesOf(loop)) curves.append(coedge.paramCurve());
  return curves;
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
