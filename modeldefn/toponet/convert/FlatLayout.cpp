#include "modeldefn/toponet/convert/FlatLayout.h"

#include "modeldefn/toponet/curves/KernelCurves.h"
#include "nq/nq_surface.h"

namespace krModeling::CNetTopo {
namespace {

SurfaceRef twiceRound(const SurfaceRef& surface, int dir) {
  krNQ::OwnedSurface first = kernelSurface(surface);
  if (dir == 1) nq_srf_trns(first);
  krNQ::OwnedSurface second(nq_srf_copy(first));
  if (nq_srf_mrg_u(first.address(), second.address()) != 0) return surface;
  if (dir == 1) nq_srf_trns(first);
  return compactSurface(first);
}

double lowestStart(const ParamCurves& curves, int dir) {
  double lowest = HUGE_VAL;
  for (const SplineRef& uv : curves)
    if (uv) lowest = std::min(lowest, uvAt(*uv, domainOf(*uv).min)[dir]);
  return lowest;
}

}  // namespace

FlatLayout::FlatLayout(Face face) : surface(face.surface()) {
  for (Loop loop : loopsOf(face)) loops.push_back(collectParamCurves(loop));
  const Loop outer = face.firstLoop();
  const Coedge beforeSeam = findSeamJump(outer);
  if (!beforeSeam || leadsAroundSurface(outer)) return;

  const int dir = seamJumpAfter(beforeSeam).x == 0;
  krLinear::Vector period;
  period[dir] = domainOf(*surface).size()[dir];
  surface = twiceRound(surface, dir);
  loops.clear();
  for (Loop loop : loopsOf(face)) {
    loops.push_back(unrolledParamCurves(loop));
    if (lowestStart(loops.back(), dir) < lowestStart(loops.front(), dir))
      for (SplineRef& uv : loops.back()) uv = translatedCopy(uv, period);
  }
}

}  // namespace krModeling::CNetTopo
