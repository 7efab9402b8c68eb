#include "modeldefn/toponet/curves/CoedgeChain.h"

#include "modeldefn/toponet/curves/EdgeCurves.h"
#include "modeldefn/toponet/curves/KernelCurves.h"

namespace krModeling::CNetTopo {
namespace {

double startOf(Coedge c) { return c.curveReversed() ? c.edge().t1() : c.edge().t0(); }
double endOf(Coedge c) { return c.curveReversed() ? c.edge().t0() : c.edge().t1(); }

int startIndex(const kr::vector<Coedge>& coedges) {
  const SplineRef curve = coedges[0].edge().curve();
  for (int i = 1; i < coedges.size(); ++i)
    if (coedges[i].edge().curve() != curve) return i;
  for (int i = 0; curve && i < coedges.size(); ++i) {
    const double entry = coedges[i].curveReversed() ? domainOf(*curve).max : domainOf(*curve).min;
    if (std::abs(startOf(coedges[i]) - entry) < krLinear::epsilonTol) return i;
  }
  return 0;
}

bool continues(Coedge before, Coedge coedge) {
  return coedge.edge().curve() && coedge.edge().curve() == before.edge().curve() &&
         coedge.reversed() == before.reversed() && endOf(before) == startOf(coedge);
}

}  // namespace

double CoedgeChain::t0() const { return size() ? startOf(m_coedges.front()) : 0; }
double CoedgeChain::t1() const { return size() ? endOf(m_coedges.back()) : 0; }

SplineRef CoedgeChain::computeTrimmedCurve() const {
  const SplineRef curve = size() ? m_coedges[0].edge().curve() : nullptr;
  if (!curve) return {};
  const SplineRef part = periodic()
                             ? new krNQ::nqCompactSpline(*curve)
                             : trimmedCopy(curve, std::min(t0(), t1()), std::max(t0(), t1()));
  if (curveReversed()) krNQ::reverse(*part);
  return part;
}

bool CoedgeChain::setCurveFromParamCurve(const Tolerances& tolerances, Topology& topology) const {
  const Face face = size() ? faceOf(m_coedges[0]) : Face();
  if (!face) return false;
  kr::vector<SplineRef> pieces;
  for (Coedge coedge : m_coedges) pieces.append(coedge.paramCurve());
  const SplineRef image =
      imageOnSurface(compactSpline(kernelCurve(pieces).get()), face.surface(), tolerances.g0Tol());
  if (!image) return false;
  if (curveReversed()) krNQ::reverse(*image);
  for (Coedge coedge : m_coedges)
    setCurveProjectVertices(topology, coedge.edge(), image, coedge.edge().reversed());
  return true;
}

void CoedgeChain::setParamCurve(Topology& topology, SplineRef uvCurve, SurfaceRef surface) const {
  if (size() == 1) return topology.setParamCurve(m_coedges[0], uvCurve);
  if (!uvCurve || !surface) return;
  double from = domainOf(*uvCurve).min;
  for (Coedge coedge : m_coedges) {
    const double to = coedge == m_coedges.back()
                          ? domainOf(*uvCurve).max
                          : paramAtPoint(*uvCurve, *surface, coedge.v2().position());
    topology.setParamCurve(coedge, trimmedCopy(uvCurve, std::min(from, to), std::max(from, to)));
    from = to;
  }
}

void createChains(Loop loop, kr::vector<CoedgeChain>& chains) {
  chains.clear();
  kr::vector<Coedge> coedges = coedgesOf(loop);
  if (coedges.isEmpty()) return;
  std::ranges::rotate(coedges, coedges.begin() + startIndex(coedges));
  for (int i = 0; i < coedges.size(); ++i) {
    if (i == 0 || !continues(coedges[i - 1], coedges[i])) chains.append(CoedgeChain());
    chains.back().append(coedges[i]);
  }
}

}  // namespace krModeling::CNetTopo
