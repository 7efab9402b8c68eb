#include "modeldefn/toponet/shape/ChainCurves.h"

#include "modeldefn/toponet/curves/EdgeCurves.h"
#include "modeldefn/toponet/curves/KernelCurves.h"

namespace krModeling::CNetTopo {
namespace {

SplineRef firstCurveOf(const EdgeChain& chain) {
  return chain.numEdges() ? chain.firstEdge().curve() : nullptr;
}

Edge nextOnCurve(Vertex vertex, const SplineRef& curve, const kr::set<Edge>& taken) {
  for (Coedge coedge : coedgesOf(vertex))
    if (coedge.edge().curve() == curve && !taken.contains(coedge.edge())) return coedge.edge();
  return {};
}

}  // namespace

bool curveReversed(const EdgeChain& chain) {
  return chain.numEdges() && curveReversed(chain.front());
}

double startParam(const EdgeLink& link) {
  return curveReversed(link) ? link.edge.t1() : link.edge.t0();
}

double endParam(const EdgeLink& link) {
  return curveReversed(link) ? link.edge.t0() : link.edge.t1();
}

bool sharingSingleCurve(const EdgeChain& chain) {
  const SplineRef curve = firstCurveOf(chain);
  return std::ranges::all_of(
      chain.edges(), [&](const EdgeLink& link) { return curve && link.edge.curve() == curve; });
}

bool isParamDisjoint(const EdgeChain& chain) {
  const SplineRef curve = firstCurveOf(chain);
  if (!curve) return false;
  krLinear::Range1d ahead = domainOf(*curve);
  (curveReversed(chain) ? ahead.max : ahead.min) = startParam(chain.front());
  return std::ranges::any_of(chain.edges(), [&](const EdgeLink& link) {
    return !ahead.contains(link.edge.t0()) || !ahead.contains(link.edge.t1());
  });
}

SplineRef computeTrimmedCurve(const EdgeChain& chain, bool& shifted, double& start,
                              double& period) {
  shifted = false;
  SplineRef curve = firstCurveOf(chain);
  if (!curve) return {};
  if (chain.isClosed()) return new krNQ::nqCompactSpline(*curve);
  if (curve->form != kOpen && curve->form != kPeriodic) return {};

  double from = startParam(chain.front()), to = endParam(chain.back());
  if (curveReversed(chain)) std::swap(from, to);
  shifted = curve->form == kPeriodic && isParamDisjoint(chain);
  if (shifted) {
    start = from;
    period = domainOf(*curve).size();
    to += period;
    curve = startedAt(curve, start);
  }
  const SplineRef piece = new krNQ::nqCompactSpline(*curve);
  return krNQ::trim(*piece, std::min(from, to), std::max(from, to)) ? piece : nullptr;
}

SplineRef computeTrimmedCurve(const EdgeChain& chain) {
  bool shifted;
  double start, period;
  return computeTrimmedCurve(chain, shifted, start, period);
}

void updateVerticesFromCurve(const Tolerances& tolerances, Topology& topology,
                             const EdgeChain& chain) {
  for (const EdgeLink& link : chain.edges()) {
    krLinear::Point start, end;
    if (!link.edge.computeEndPoints(start, end)) continue;
    if (curveReversed(link)) std::swap(start, end);
    setPositionTolerance(tolerances, topology, link.v1(), start);
    if (&link == &chain.back() && !chain.isClosed())
      setPositionTolerance(tolerances, topology, link.v2(), end);
  }
}

bool buildFrom(EdgeChain& chain, Edge edge) {
  chain.clear();
  if (!edge || !edge.curve()) return false;
  chain.append(edge, false);
  kr::set<Edge> taken{edge};
  while (const Edge next = nextOnCurve(chain.front().v1(), edge.curve(), taken)) {
    if (!chain.prepend(next, next.v2() != chain.front().v1())) break;  // it is closed
    taken.insert(next);
  }
  while (const Edge next = nextOnCurve(chain.back().v2(), edge.curve(), taken)) {
    if (!chain.append(next, next.v1() != chain.back().v2())) break;
    taken.insert(next);
  }
  chain.computeVertexList();
  return true;
}

bool buildChainsFrom(kr::vector<EdgeChain>& chains, const kr::set<Edge>& edges) {
  chains.clear();
  kr::set<Edge> done;
  for (Edge edge : edges) {
    if (done.contains(edge)) continue;
    if (!buildFrom(*chains.appendAndReturnPtr(), edge)) {
      chains.clear();
      return false;
    }
    for (const EdgeLink& link : chains.back().edges()) done.insert(link.edge);
  }
  return true;
}

}  // namespace krModeling::CNetTopo
