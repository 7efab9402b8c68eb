#include "modeldefn/toponet/surfaces/BoundarySurfaces.h"

#include <cstdio>

#include "krLinear/operations.h"
#include "modeldefn/curvenet/utilities/ControlPoints.h"
#include "modeldefn/toponet/curves/CoedgeChain.h"
#include "modeldefn/toponet/curves/KernelCurves.h"
#include "modeldefn/toponet/surfaces/ParamBoundary.h"
#include "nq/nq_surface.h"

namespace krModeling::CNetTopo {
namespace {

using krLinear::Vector;
using krNQ::nqCompactSurface, krNQ::OwnedSpline, krNQ::OwnedSurface;

bool fail(Topology& topology, Face face) {
  topology.setSurface(face, nullptr);
  return false;
}

// The sides of a ruled surface: up along its first curve, down along its second.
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

// A surface over three or four curves that run as in a loop. Of three, the first two meet in a
// pole.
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

double paramAfter(const krNQ::nqCompactSpline& closed, double turns) {
  const krLinear::Range1d domain = domainOf(closed);
  return std::lerp(domain.min, domain.max, turns - std::floor(turns));
}

// The ways from a closed curve's centre to places in even steps round it, relative to their size.
using Spokes = std::array<Vector, 64>;

Spokes spokesOf(const krNQ::nqCompactSpline& curve, double start, bool backwards) {
  Spokes spokes;
  Vector centre;
  for (size_t i = 0; i < spokes.size(); ++i) {
    const double way = double(i) / spokes.size();
    spokes[i] = pointAt(curve, paramAfter(curve, start + (backwards ? -way : way))).asVector();
    centre += spokes[i] / spokes.size();
  }
  double meanSquare = 0;
  for (Vector& spoke : spokes) {
    spoke -= centre;
    meanSquare += spoke.length2() / spokes.size();
  }
  for (Vector& spoke : spokes) spoke /= std::sqrt(meanSquare);
  return spokes;
}

// Tells by which part of a turn the second of two closed curves that run against each other must
// start later for the rulings to join what faces each other: all of them together are shortest once
// the curves have the same centre and size. None if that is as good.
double turnFacing(const krNQ::nqCompactSpline& first, const krNQ::nqCompactSpline& second) {
  constexpr int kTurns = 16;        // so many find the valley, halved steps its ground
  constexpr double kFinest = 1e-8;  // of a turn
  constexpr double kAsGood = 1e-8;  // what a turn by 0.006 degrees makes of two circles
  const Spokes wanted = spokesOf(first, 0, false);
  const auto misfit = [&](double turn) {
    double sum = 0;
    const Spokes spokes = spokesOf(second, turn, true);
    for (size_t i = 0; i < spokes.size(); ++i) sum += (spokes[i] - wanted[i]).length2();
    return sum / spokes.size();
  };
  const double own = misfit(0);
  double best = 0, least = own;
  const auto consider = [&](double turn) {
    if (const double found = misfit(turn); found < least) best = turn, least = found;
  };
  for (int i = 1; i < kTurns; ++i) consider(double(i) / kTurns);
  for (double step = 0.5 / kTurns; step > kFinest; step /= 2)
    for (const double turn : {best - step, best + step}) consider(turn);
  return least + kAsGood < own ? best - std::floor(best) : 0;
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
  const double turn = mayTurn ? turnFacing(*first, *second) : 0;
  const SurfaceRef surface =
      ruledBetween(first, turn ? startedAt(second, paramAfter(*second, turn)) : second);
  if (!surface) return fail(topology, face);
  const ParamCurves sides = ruledSidesOf(*surface);
  topology.setSurface(face, surface);
  topology.setFaceOrientation(face, computeFaceReversed(sides));
  topology.setParamCurve(a, sides[0]);
  // The second coedge begins where its curve does.
  topology.setParamCurve(b, turn ? startedAt(sides[1], paramAfter(*sides[1], -turn)) : sides[1]);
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
                        double radians, const Tolerances& tolerances, double reach) {
  const Coedge first = useOf(profile, face);
  if (!first || first.loop().size() > 4) return fail(topology, face);
  const SplineRef curve = first.computeTrimmedCurve();
  const double own = reachFrom(axis, curve);
  const double tolerance = tolerances.g0Tol() * (own < reach ? own / reach : 1);
  OwnedSurface revolved;  // the kernel turns left-handed
  const int status = NQI_createSurfaceRevolution(kernelSpline(curve), coordinates(axis.origin),
                                                 coordinates(axis.direction), 0, -radians,
                                                 tolerance, 3, 0, 1, revolved.address());
  const SurfaceRef surface = status == 0 ? compactSurface(revolved) : nullptr;
  if (!surface) {
    topology.setFaceOrientation(face, false);
    return fail(topology, face);
  }
  setSurfaceOnRim(topology, first, surface);
  return true;
}

double reachFrom(const krLinear::Line& axis, const SplineRef& profile) {
  double reach = 0;
  for (int i = 0; profile && i < profile->getNumCVs(); ++i)
    reach = std::max(reach, distance(controlPoint(*profile, i), axis));
  return reach;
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
