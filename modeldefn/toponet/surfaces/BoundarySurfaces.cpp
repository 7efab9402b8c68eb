#include "modeldefn/toponet/surfaces/BoundarySurfaces.h"

#include <cstdio>

#include "krLinear/operations.h"
#include "modeldefn/toponet/curves/CoedgeChain.h"
#include "modeldefn/toponet/curves/KernelCurves.h"
#include "modeldefn/toponet/surfaces/ParamBoundary.h"
#include "nq/nq_surface.h"

namespace krModeling::CNetTopo {
namespace {

using krLinear::Point;
using krNQ::nqCompactSurface, krNQ::OwnedSpline, krNQ::OwnedSurface;

bool fail(Topology& topology, Face face) {
  topology.setSurface(face, nullptr);
  return false;
}

// Of a ruled surface: up along its first curve, down along its second.
ParamCurves ruledSidesOf(const nqCompactSurface& s) {
  return {isoLineAtUMin(s), reversedCopy(isoLineAtUMax(s))};
}

// The curves run as in a loop, that is against each other.
SurfaceRef ruledBetween(const SplineRef& a, const SplineRef& b) {
  const OwnedSurface ruled(nq_srf_rule(kernelSpline(a), kernelSpline(reversedCopy(b)), 0, 1, 0));
  if (!ruled) return {};
  nq_set_formuv(ruled);
  nq_set_poleuv(ruled);
  return compactSurface(ruled);
}

// Of three or four curves that run as in a loop. Of three, the first two meet in a pole.
SurfaceRef coonsOver(const kr::vector<SplineRef>& sides) {
  const int n = sides.size();
  OwnedSpline curves[4];
  for (int i = 0; i < n; ++i) {
    curves[i] = kernelSpline(i >= n - 2 ? reversedCopy(sides[i]) : sides[i]);
    if (!curves[i]) return {};
  }
  OwnedSurface coons;
  if (NQI_createBoundarySurface(curves[0], curves[1], curves[2], curves[3], 0, 0, coons.address()))
    return {};
  return compactSurface(coons);
}

// Gives the curves out along the loop, from `first` on.
void store(Topology& topology, Coedge first, const SurfaceRef& surface, const ParamCurves& curves) {
  topology.setSurface(faceOf(first), surface);
  topology.setFaceOrientation(faceOf(first), computeFaceReversed(curves));
  Coedge coedge = first;
  for (int i = 0; i < first.loop().size(); ++i, coedge = coedge.nextLoopCoedge())
    topology.setParamCurve(coedge, curves[i]);
}

kr::vector<CoedgeChain> sidesOf(Loop loop) {
  kr::vector<CoedgeChain> chains;
  createChains(loop, chains);
  if (chains.size() != 1) return chains;
  chains.clear();
  for (Coedge coedge : coedgesOf(loop)) chains.appendAndReturnPtr()->append(coedge);
  return chains;
}

Point centreOf(const krNQ::nqCompactSpline& curve) {
  constexpr int kSamples = 64;
  const krLinear::Range1d domain = domainOf(curve);
  krLinear::Vector sum;
  for (int i = 0; i < kSamples; ++i)
    sum += pointAt(curve, std::lerp(domain.min, domain.max, double(i) / kSamples)).asVector();
  return Point() + sum / kSamples;
}

// Where the second of two closed curves is nearest to the first one's start, once their centres lie
// on each other. Its own start, if that is as near.
double paramFacingStart(const krNQ::nqCompactSpline& first, const krNQ::nqCompactSpline& second) {
  const Point target = pointAt(first, domainOf(first).min) + (centreOf(second) - centreOf(first));
  const double start = domainOf(second).min;
  double t = start;
  if (krNQ::closestPoint(second, target, t) < 0) return start;
  const bool isBetter = distance(pointAt(second, t), target) + 10 * NQ_tol_dist <
                        distance(pointAt(second, start), target);
  return isBetter ? t : start;
}

// The edge's first use in the face's first loop.
Coedge useOf(Edge edge, Face face) {
  for (Coedge coedge : coedgesOf(face ? face.firstLoop() : Loop()))
    if (coedge.edge() == edge) return coedge;
  return {};
}

}  // namespace

bool setRuledSurface(Topology& topology, Face face) {
  const kr::vector<Loop> loops = loopsOf(face);
  if (loops.size() != 2) return fail(topology, face);
  const Coedge a = loops[0].firstCoedge(), b = loops[1].firstCoedge();
  const SplineRef first = a.computeTrimmedCurve(), second = b.computeTrimmedCurve();
  const bool mayTurn = a.periodic() && b.periodic() && first && second;
  const double facing = mayTurn ? paramFacingStart(*first, *second) : 0;
  const SurfaceRef surface = ruledBetween(first, mayTurn ? startedAt(second, facing) : second);
  if (!surface) return fail(topology, face);
  const ParamCurves sides = ruledSidesOf(*surface);
  topology.setSurface(face, surface);
  topology.setFaceOrientation(face, computeFaceReversed(sides));
  topology.setParamCurve(a, sides[0]);
  SplineRef line = sides[1];
  if (mayTurn)  // its coedge begins where its curve does
    line = startedAt(line, paramAtPoint(*line, *surface, pointAt(*second, domainOf(*second).min)));
  topology.setParamCurve(b, line);
  return true;
}

bool setRuledSurface(Topology& topology, Face face, Edge edge) {
  const Coedge side = useOf(edge, face);
  if (!side || side.loop().size() != 4) return false;
  const Coedge opposite = side.nextLoopCoedge().nextLoopCoedge();
  const SurfaceRef s = ruledBetween(side.computeTrimmedCurve(), opposite.computeTrimmedCurve());
  if (!s) return false;
  const ParamCurves sides = ruledSidesOf(*s);
  store(topology, side, s,
        {sides[0], isoLineAtVMax(*s), sides[1], reversedCopy(isoLineAtVMin(*s))});
  return true;
}

bool setBoundarySurface(Topology& topology, Face face) {
  const kr::vector<CoedgeChain> chains = sidesOf(face ? face.firstLoop() : Loop());
  const int n = chains.size();
  if (n < 2 || n > 4) return fail(topology, face);
  kr::vector<SplineRef> curves;
  for (const CoedgeChain& chain : chains) curves.append(chain.computeTrimmedCurve());
  const SurfaceRef surface = n == 2 ? ruledBetween(curves[0], curves[1]) : coonsOver(curves);
  if (!surface) return fail(topology, face);

  ParamCurves rim = n == 2 ? ruledSidesOf(*surface) : rimOf(*surface);
  if (n == 3) rim.erase(rim.begin() + 1);
  topology.setSurface(face, surface);
  topology.setFaceOrientation(face, computeFaceReversed(rim));
  for (int i = 0; i < n; ++i) chains[i].setParamCurve(topology, rim[i], surface);
  return true;
}

bool setRevolvedSurface(Topology& topology, Edge profile, Face face, const krLinear::Line& axis,
                        double radians, const Tolerances& tolerances) {
  const Coedge first = useOf(profile, face);
  if (!first || first.loop().size() > 4) return fail(topology, face);
  OwnedSurface revolved;  // the kernel turns left-handed
  const int status = NQI_createSurfaceRevolution(
      kernelSpline(first.computeTrimmedCurve()), coordinates(axis.origin),
      coordinates(axis.direction), 0, -radians, tolerances.g0Tol(), 3, 0, 1, revolved.address());
  const SurfaceRef surface = status == 0 ? compactSurface(revolved) : nullptr;
  if (!surface) {
    topology.setFaceOrientation(face, false);
    return fail(topology, face);
  }
  setSurfaceOnRim(topology, first, surface);
  return true;
}

void setSurfaceOnRim(Topology& topology, Coedge first, const SurfaceRef& surface) {
  store(topology, first, surface, rimOf(*surface));
}

void writeTrimmedBoundaryEdges(std::span<const krNQ::NQSharedHandle<nq_spline>> curves) {
  std::FILE* file = std::fopen("trimmedBoundaryEdges.nq", "wb");
  if (!file) return;
  for (const auto& curve : curves) nq_write(curve.get(), file);
  std::fclose(file);
}

}  // namespace krModeling::CNetTopo
