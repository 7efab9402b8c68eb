#include "modeldefn/toponet/shape/ChainFitting.h"

#include "krLinear/operations.h"
#include "modeldefn/curvenet/utilities/BlendCurve.h"
#include "modeldefn/curvenet/utilities/SplineFit.h"
#include "modeldefn/toponet/curves/EdgeCurves.h"
#include "modeldefn/toponet/curves/KernelCurves.h"

namespace krModeling::CNetTopo {
namespace {

using krLinear::Point, krLinear::Vector;

constexpr int kDegree = 3;

struct Station {
  Point point;
  Vector tangent;  // zero: free
};
using Stations = std::vector<Station>;

// At a share of the link's range, with the derivative along the chain.
Station stationOf(const EdgeLink& link, double share) {
  const SplineRef curve = link.edge.computeTrimmedCurve();
  const bool reversed = curveReversed(link);
  const auto [first, last] = domainOf(*curve);
  const double t = std::lerp(first, last, reversed ? 1 - share : share);
  return {pointAt(*curve, t), derivativeAt(*curve, t) * (reversed ? -1 : 1)};
}

bool hasCurves(const EdgeChain& chain) {
  return chain.numEdges() && std::ranges::all_of(chain.edges(), [](const EdgeLink& link) {
           return bool(link.edge.curve());
         });
}

SplineRef openCurveThrough(const Stations& stations, BlendPoint::TangentMode mode) {
  Blend_Geom_Curve blend;
  blend.degree = kDegree;
  blend.allocPoints(int(stations.size()));
  BlendPoint* record = blend.points;
  for (const Station& station : stations) {
    std::copy_n(coordinates(station.point), 3, record->position);
    std::copy_n(coordinates(station.tangent), 3, record->tangent);
    if (station.tangent != Vector::zero) record->tangentMode = mode;
    record = record->next;
  }
  return compactSpline(krNQ::OwnedSpline(blend.calculate()).get());
}

// Station k lies at parameter k. The points leave no freedom for tangents.
SplineRef periodicCurveThrough(const Stations& stations) {
  if (stations.size() < 2) return {};
  kr::vector<Point> points;
  for (const Station& station : stations) points.append(station.point);
  points.append(stations.front().point);
  const SplineRef curve = new krNQ::nqCompactSpline;
  return interpolatePoints(3, kDegree, kPeriodic, points, *curve) ? curve : nullptr;
}

void putOnCurve(Topology& topology, const EdgeChain& chain, const SplineRef& curve) {
  for (const EdgeLink& link : chain.edges())
    setCurveProjectVertices(topology, link.edge, curve, link.reversed);
}

void setCurveThroughPoints(const Tolerances& tolerances, Topology& topology, const EdgeChain& chain,
                           bool useTangents, const Stations& stations) {
  SplineRef curve = chain.isClosed()
                        ? periodicCurveThrough(stations)
                        : openCurveThrough(stations, useTangents ? BlendPoint::kTangentDirection
                                                                 : BlendPoint::kNoTangent);
  if (!curve) return;
  if (double t = 0; chain.isClosed()) {  // so that no edge passes the seam
    krNQ::closestPoint(*curve, chain.front().v1().position(), t);
    curve = startedAt(curve, t);
  }
  putOnCurve(topology, chain, curve);
  updateVerticesFromCurve(tolerances, topology, chain);
}

void setCurveTwoEdgeBezier(const Tolerances& tolerances, Topology& topology,
                           const EdgeChain& chain) {
  const auto handleOf = [](const EdgeLink& link, const Station& end) {
    return end.tangent.normalized() *
           (2 * distance(link.v1().position(), link.v2().position()) / 3);
  };
  const Station start = stationOf(chain.front(), 0), end = stationOf(chain.back(), 1);
  putOnCurve(topology, chain,
             bezierCurve({start.point, start.point + handleOf(chain.front(), start),
                          end.point - handleOf(chain.back(), end), end.point}));
  updateVerticesFromCurve(tolerances, topology, chain);
}

// Gives the edges shares of the curve's length like those they have of the chain's.
void shareOut(Topology& topology, const EdgeChain& chain, const SplineRef& curve,
              double tolerance) {
  std::vector<double> lengths{0};  // up to each vertex
  for (const EdgeLink& link : chain.edges())
    lengths.push_back(lengths.back() +
                      nq_len_bs(kernelSpline(link.edge.computeTrimmedCurve()), tolerance, nullptr));
  const krNQ::OwnedSpline spline = kernelSpline(curve);
  double from = domainOf(*curve).min;
  int i = 0;
  for (const EdgeLink& link : chain.edges()) {
    double to = domainOf(*curve).max;
    if (++i < chain.numEdges())
      nq_crvp_fract_bs(spline, lengths[i] / lengths.back(), tolerance, nullptr, &to, nullptr);
    topology.setCurve(link.edge, curve, from, to, link.reversed);
    from = to;
  }
}

}  // namespace

void setCurvePolyline(Topology& topology, const EdgeChain& chain) {
  for (const EdgeLink& link : chain.edges()) setLineCurve(topology, link.edge);
}

void setCurveInterpolateVertices(Topology& topology, const EdgeChain& chain, bool) {
  if (!chain.numEdges()) return;
  Stations stations;
  for (const EdgeLink& link : chain.edges()) stations.push_back({link.v1().position(), {}});
  if (!chain.isClosed()) {
    stations.push_back({chain.back().v2().position(), {}});
    return putOnCurve(topology, chain, openCurveThrough(stations, BlendPoint::kNoTangent));
  }
  const SplineRef curve = periodicCurveThrough(stations);
  if (!curve) return;
  int k = 0;
  for (const EdgeLink& link : chain.edges()) {
    topology.setCurve(link.edge, curve, k, k + 1, link.reversed);
    ++k;
  }
}

bool setCurveBlendTangent(const Tolerances& tolerances, Topology& topology, Edge from, Edge to,
                          const EdgeChain& chain) {
  constexpr double kSpeed = 1.61803399;  // of the blend at its ends, by that of the edges
  const Vertex a = commonVertex(from, chain.firstEdge()), b = commonVertex(to, chain.lastEdge());
  if (!a || !b || a == b || !from.curve() || !to.curve()) return false;
  if (chain.numEdges() > 1 && !hasCurves(chain)) return false;
  Stations ends{stationOf({from, a == from.v1()}, 1), stationOf({to, b != to.v1()}, 0)};
  for (Station& end : ends) end.tangent *= kSpeed;
  const SplineRef blend = openCurveThrough(ends, BlendPoint::kTangentVector);
  if (!blend) return false;
  if (chain.numEdges() == 1) {
    setCurveWithEndPoints(topology, chain.firstEdge(), blend, a != chain.firstEdge().v1());
  } else {
    shareOut(topology, chain, blend, tolerances.g0Tol());
    updateVerticesFromCurve(tolerances, topology, chain);
  }
  return true;
}

void setCurveInterpolateSpecial(const Tolerances& tolerances, Topology& topology,
                                const EdgeChain& chain, const kr::set<Vertex>& fixed,
                                bool useTangents) {
  if (!hasCurves(chain)) return;
  const bool open = !chain.isClosed();
  if (open && fixed.isEmpty() && chain.numEdges() == 2)
    return setCurveTwoEdgeBezier(tolerances, topology, chain);
  const Vertex first = chain.front().v1(), last = chain.back().v2();
  Stations stations;
  if (open) stations.push_back({first.position(), stationOf(chain.front(), 0).tangent});
  for (const EdgeLink& link : chain.edges()) {
    if (open && link.v2() == last)
      stations.push_back({last.position(), stationOf(link, 1).tangent});
    else if (fixed.contains(link.v2()))
      stations.push_back({link.v2().position(), {}});
    else if (!fixed.contains(link.v1()) && !(open && link.v1() == first))
      stations.push_back(stationOf(link, 0.5));
  }
  setCurveThroughPoints(tolerances, topology, chain, useTangents, stations);
}

void setCurveInterpolateEdgeMidpoints(const Tolerances& tolerances, Topology& topology,
                                      const EdgeChain& chain, bool useTangents) {
  if (!hasCurves(chain)) return;
  Stations stations;
  for (const EdgeLink& link : chain.edges()) stations.push_back(stationOf(link, 0.5));
  if (!chain.isClosed()) {
    if (stations.size() == 1) stations.emplace_back();
    stations.front() = stationOf(chain.front(), 0);
    stations.back() = stationOf(chain.back(), 1);
  }
  setCurveThroughPoints(tolerances, topology, chain, useTangents, stations);
}

}  // namespace krModeling::CNetTopo
