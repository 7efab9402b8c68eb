/*
 * Groups the coedges of a loop into runs along one curve and treats such a run as a single side.
 * createChains turns the loop so that no run is cut at its start, then begins a new chain wherever
 * the curve or its direction changes or the parameters don't meet. A chain stores coedges only and
 * reads curves and parameters from their edges when asked. Its setters work the other way, giving
 * one curve to all edges or cutting a parameter curve into a piece for each coedge.
 */
#include "modeldefn/toponet/curves/CoedgeChain.h"

#include "modeldefn/toponet/curves/EdgeCurves.h"
#include "modeldefn/toponet/curves/KernelCurves.h"

namespace krModeling::CNetTopo {
namespace {

// An edge stores its range in the curve's direction. On a range from 2 to 5, a coedge against the
// curve starts at 5 and ends at 2.
double startOf(Coedge c) { return c.curveReversed() ? c.edge().t1() : c.edge().t0(); }
double endOf(Coedge c) { return c.curveReversed() ? c.edge().t0() : c.edge().t1(); }

bool isAt(double t, double place) { return std::abs(t - place) < krLinear::epsilonTol; }
// Whether the coedge starts where its curve does, seen in its direction.
bool startsWithCurve(Coedge c) {
  const krLinear::Range1d domain = domainOf(*c.edge().curve());
  return isAt(startOf(c), c.curveReversed() ? domain.max : domain.min);
}
bool endsWithCurve(Coedge c) {
  const krLinear::Range1d domain = domainOf(*c.edge().curve());
  return isAt(endOf(c), c.curveReversed() ? domain.min : domain.max);
}

// For curves A A B A it gives 2, so that the last A comes to stand before the first two. The
// caller makes sure that there is a coedge.
int startIndex(const kr::vector<Coedge>& coedges) {
  const SplineRef curve = coedges[0].edge().curve();
  for (int i = 1; i < coedges.size(); ++i)
    if (coedges[i].edge().curve() != curve) return i;
  for (int i = 0; curve && i < coedges.size(); ++i)
    if (startsWithCurve(coedges[i])) return i;
  return 0;
}

// Whether the coedge goes on along the same curve in the same direction, be it across the seam.
bool continues(Coedge before, Coedge coedge) {
  const SplineRef curve = coedge.edge().curve();
  if (!curve || curve != before.edge().curve() || coedge.curveReversed() != before.curveReversed())
    return false;
  // Pieces of one curve meet at the very same parameter. At the seam the numbers differ: on a
  // closed curve over 0 to 1, one coedge ends at 1 and the next starts at 0.
  return endOf(before) == startOf(coedge) ||
         (curve->form != kOpen && endsWithCurve(before) && startsWithCurve(coedge));
}

}  // namespace

double CoedgeChain::t0() const { return size() ? startOf(m_coedges.front()) : 0; }
double CoedgeChain::t1() const { return size() ? endOf(m_coedges.back()) : 0; }

SplineRef CoedgeChain::computeTrimmedCurve() const {
  const SplineRef curve = size() ? m_coedges[0].edge().curve() : nullptr;
  if (!curve) return {};
  double from = t0(), to = t1();
  // From here on the range is in the curve's direction, whichever way the chain runs.
  if (curveReversed()) std::swap(from, to);
  const bool crossesSeam = size() > 1 && from >= to;
  // On a domain from 0 to 1, a chain from 0.75 to 0.25 becomes 0.75 to 1.25, which is unbroken
  // once the curve is started at 0.75.
  if (crossesSeam) to += domainOf(*curve).size();
  const SplineRef whole = crossesSeam ? startedAt(curve, from) : curve;
  const SplineRef part =
      periodic() ? new krNQ::nqCompactSpline(*whole) : trimmedCopy(whole, from, to);
  // Works in place, which is why the part has to be a copy: the edges still use the curve itself.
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
  // Leaves before the first edge is touched, so a failure changes nothing.
  if (!image) return false;
  // The image runs along the chain. Turned to the old curve's direction, it fits the edges' own
  // flags below.
  if (curveReversed()) krNQ::reverse(*image);
  for (Coedge coedge : m_coedges)
    setCurveProjectVertices(topology, coedge.edge(), image, coedge.edge().reversed());
  return true;
}

void CoedgeChain::setParamCurve(Topology& topology, SplineRef uvCurve, SurfaceRef surface) const {
  // A single coedge takes the curve whole, so no surface is needed to find where to cut.
  if (size() == 1) return topology.setParamCurve(m_coedges[0], uvCurve);
  if (!uvCurve || !surface) return;
  double from = domainOf(*uvCurve).min;
  for (Coedge coedge : m_coedges) {
    // The last piece goes to the end of the domain without a search, as on a closed chain the last
    // point is also the first.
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
  // startIndex reads the first coedge, so an empty loop has to stop here.
  if (coedges.isEmpty()) return;
  std::ranges::rotate(coedges, coedges.begin() + startIndex(coedges));
  for (int i = 0; i < coedges.size(); ++i) {
    if (i == 0 || !continues(coedges[i - 1], coedges[i])) chains.append(CoedgeChain());
    chains.back().append(coedges[i]);
  }
}

}  // namespace krModeling::CNetTopo
