#include "modeldefn/toponet/shape/ChainFitting.h"

#include <numeric>
#include <ranges>

#include "krLinear/operations.h"
#include "modeldefn/curvenet/utilities/BlendCurve.h"
#include "modeldefn/curvenet/utilities/CurveSystem.h"
#include "modeldefn/toponet/curves/EdgeCurves.h"
#include "modeldefn/toponet/curves/KernelCurves.h"

namespace krModeling::CNetTopo {
namespace {

using krLinear::Point, krLinear::Vector;

constexpr int kDegree = 3;

// A place along a chain: one of its vertices, or another that the curve is to pass.
struct Station {
  Point point;
  Vector tangent = {};  // zero: free
  bool isVertex = true;
  bool isPassed = true;  // else the vertex moves onto the curve
};
using Stations = std::vector<Station>;

struct CurveThroughPoints {
  SplineRef curve;              // may be null
  std::vector<double> at = {};  // its parameters at the points
};

// The point at a share of the link's range, with the derivative along the chain.
Station stationOf(const EdgeLink& link, double share) {
  const SplineRef curve = link.edge.computeTrimmedCurve();
  const bool reversed = curveReversed(link);
  const auto [first, last] = domainOf(*curve);
  const double t = std::lerp(first, last, reversed ? 1 - share : share);
  return {pointAt(*curve, t), derivativeAt(*curve, t) * (reversed ? -1 : 1)};
}

Station middleOf(const EdgeLink& link) {
  Station middle = stationOf(link, 0.5);
  middle.isVertex = false;
  return middle;
}

bool hasCurves(const EdgeChain& chain) {
  return chain.numEdges() && std::ranges::all_of(chain.edges(), [](const EdgeLink& link) {
           return bool(link.edge.curve());
         });
}

// ---- Curves through points

// Knots as far apart as the points, or as that to some power.
std::vector<double> knotsAt(const Stations& stations, double power) {
  constexpr double kLeastGap = 0.001;  // of the mean, between points that coincide
  std::vector<double> gaps, knots{0};
  for (size_t i = 1; i < stations.size(); ++i)
    gaps.push_back(std::pow(distance(stations[i - 1].point, stations[i].point), power));
  const double mean = std::accumulate(gaps.begin(), gaps.end(), 0.0) / gaps.size();
  for (double gap : gaps) knots.push_back(knots.back() + std::max(gap, kLeastGap * mean));
  return knots;
}

// The cubic with a knot at each point whose second derivative keeps its value along the first and
// the last span. So the points alone decide, at any size: the parabola of three, the line of two.
CurveThroughPoints openCurve(const Stations& stations) {
  const std::vector<double> at = knotsAt(stations, 1);
  const int last = int(at.size()) - 1;
  if (!(at.back() > NQ_tol_knot)) return {};
  std::vector<double> clamped(kDegree - 1, at.front());
  clamped.insert(clamped.end(), at.begin(), at.end());
  clamped.insert(clamped.end(), kDegree - 1, at.back());
  const krNQ::OwnedSpline spline(nq_bs_array(kDegree, last, clamped.data(), 3));
  CurveSystem system(spline);
  for (int i = 0; i <= last; ++i) system.require(at[i], 0, stations[i].point.asVector());
  system.requireEqual(at[0], at[1], 2);
  if (last > 1)
    system.requireEqual(at[last - 1], at[last], 2);
  else
    system.require(at[0], 2, Vector::zero);
  return system.solve() ? CurveThroughPoints{compactSpline(spline.get()), at}
                        : CurveThroughPoints{};
}

// Without tangents at its ends the curve has some freedom left, which goes to its fairness.
CurveThroughPoints openCurveWithTangents(const Stations& stations) {
  Blend_Geom_Curve blend;
  blend.degree = kDegree;
  blend.allocPoints(int(stations.size()));
  BlendPoint* record = blend.points;
  for (const Station& station : stations) {
    std::copy_n(coordinates(station.point), 3, record->position);
    std::copy_n(coordinates(station.tangent), 3, record->tangent);
    if (station.tangent != Vector::zero) record->tangentMode = BlendPoint::kTangentVector;
    record = record->next;
  }
  CurveThroughPoints result{compactSpline(krNQ::OwnedSpline(blend.calculate()).get())};
  for (record = blend.points; record; record = record->next) result.at.push_back(record->param);
  return result;
}

// The integral of the squared curvature along the curve.
double bendingOf(const krNQ::nqCompactSpline& curve) {
  constexpr int kSamples = 6;  // in each span
  const krNQ::OwnedSpline spline(curve.toNQ());
  double sum = 0;
  nq_haze samples;
  nq_haze_bs_init(spline, kSamples, 1, &samples);
  for (double t, share; nq_haze_bs(&samples, &t, &share);) {
    Point p;
    Vector first, second;
    krNQ::evaluate(curve, t, p, first, second);
    sum += share * cross(first, second).length2() / std::pow(first.length(), 5);
  }
  return sum;
}

// The first station comes again as the last. Knots by the chords suit round outlines, by their
// roots slots and others whose points lie far apart on straight sides: what bends less is taken.
CurveThroughPoints periodicCurve(const Stations& stations) {
  constexpr int kOwnParameters = 3;
  CurveThroughPoints best;
  double leastBending = 0;
  if (stations.size() < 3) return best;
  for (double power : {1.0, 0.5}) {
    std::vector<double> at = knotsAt(stations, power);
    const double mean = at.back() / (at.size() - 1);
    const krNQ::Owned<nq_cpl> points(nq_bld_cpl(nullptr, nullptr, 0, 3));
    for (size_t i = 0; i < at.size(); ++i) {
      nq_cpl_app_pt(points, coordinates(stations[i].point));
      points->last->t = at[i] /= mean;
    }
    const SplineRef curve = compactSpline(
        krNQ::OwnedSpline(nq_bsp_cub_intp_cpl(points, kOwnParameters, nullptr)).get());
    if (!curve) continue;
    if (const double bending = bendingOf(*curve); !best.curve || bending < leastBending) {
      leastBending = bending;
      best = {curve, at};
    }
  }
  return best;
}

// ---- Edges on their curve

// Gives the tangents the speeds with which cubics follow arcs. Those grow without end towards a
// tangent against the chord, so that from a right angle on they stay.
void setArcSpeeds(Stations& stations) {
  for (size_t i = 0; i < stations.size(); ++i) {
    const Vector tangent = stations[i].tangent.normalized();
    double speed = 0;
    int sides = 0;
    for (size_t k : {i, i + 1}) {
      if (k == 0 || k == stations.size()) continue;
      const Vector chord = (stations[k].point - stations[k - 1].point).normalized();
      speed += 2 / (1 + std::max(tangent * chord, 0.0));
      ++sides;
    }
    stations[i].tangent = tangent * (speed / sides);
  }
}

double closestBetween(const SplineRef& curve, double from, double to, const Point& point) {
  constexpr double kLeastShare = 0.01;  // of the way, so that each edge has some length
  double t = from;
  krNQ::closestPoint(*trimmedCopy(curve, from, to), point, t);
  return std::clamp(t, std::lerp(from, to, kLeastShare), std::lerp(to, from, kLeastShare));
}

// Gives each edge what lies between its vertices.
void putOnCurve(Topology& topology, const EdgeChain& chain, const SplineRef& curve,
                const std::vector<double>& stops) {
  int i = 0;
  for (const EdgeLink& link : chain.edges()) {
    topology.setCurve(link.edge, curve, stops[i], stops[i + 1], link.reversed);
    ++i;
  }
}

// Sets a curve through the stations that it is to pass. Those of a closed chain end with the first
// one again.
void setCurveThrough(Topology& topology, const EdgeChain& chain, const Stations& stations,
                     bool useTangents) {
  Stations passed;
  std::ranges::copy_if(stations, std::back_inserter(passed), &Station::isPassed);
  const bool closed = chain.isClosed();
  if (closed && !passed.empty() && !stations.front().isPassed) passed.push_back(passed.front());
  if (useTangents && !closed) setArcSpeeds(passed);
  auto [curve, at] = closed        ? periodicCurve(passed)
                     : useTangents ? openCurveWithTangents(passed)
                                   : openCurve(passed);
  if (!curve) return;

  std::vector<double> stops;
  int next = 0;  // of the stations passed
  for (const Station& station : stations) {
    if (station.isPassed) ++next;
    if (!station.isVertex) continue;
    const int before = next > 0 ? next - 1 : int(at.size()) - 2;  // round the closed curve
    stops.push_back(station.isPassed
                        ? at[before]
                        : closestBetween(curve, at[before], at[before + 1], station.point));
  }
  if (closed) {  // no edge may pass the seam
    curve = startedAt(curve, stops.front());
    for (double& t : stops | std::views::drop(1))
      if (t <= stops.front()) t += at.back();
  }
  putOnCurve(topology, chain, curve, stops);
}

void setCurveTwoEdgeBezier(Topology& topology, const EdgeChain& chain) {
  const auto handleOf = [](const EdgeLink& link, const Station& end) {
    return end.tangent.normalized() *
           (2 * distance(link.v1().position(), link.v2().position()) / 3);
  };
  const Station start = stationOf(chain.front(), 0), end = stationOf(chain.back(), 1);
  const SplineRef curve = bezierCurve({start.point, start.point + handleOf(chain.front(), start),
                                       end.point - handleOf(chain.back(), end), end.point});
  putOnCurve(topology, chain, curve,
             {0, closestBetween(curve, 0, 1, chain.front().v2().position()), 1});
}

// Gives the edges shares of the curve's length like those they have of the chain's.
std::vector<double> stopsByLength(const EdgeChain& chain, const SplineRef& curve,
                                  double tolerance) {
  std::vector<double> lengths{0};  // up to each vertex
  for (const EdgeLink& link : chain.edges())
    lengths.push_back(lengths.back() +
                      nq_len_bs(kernelSpline(link.edge.computeTrimmedCurve()), tolerance, nullptr));
  const krNQ::OwnedSpline spline = kernelSpline(curve);
  std::vector<double> stops(lengths.size(), domainOf(*curve).max);
  stops.front() = domainOf(*curve).min;
  for (size_t i = 1; i + 1 < stops.size(); ++i)
    nq_crvp_fract_bs(spline, lengths[i] / lengths.back(), tolerance, nullptr, &stops[i], nullptr);
  return stops;
}

}  // namespace

void setCurvePolyline(Topology& topology, const EdgeChain& chain) {
  for (const EdgeLink& link : chain.edges()) setLineCurve(topology, link.edge);
}

void setCurveInterpolateVertices(Topology& topology, const EdgeChain& chain, bool) {
  if (!chain.numEdges()) return;
  Stations stations{{chain.front().v1().position()}};
  for (const EdgeLink& link : chain.edges()) stations.push_back({link.v2().position()});
  setCurveThrough(topology, chain, stations, false);
}

bool setCurveBlendTangent(const Tolerances& tolerances, Topology& topology, Edge from, Edge to,
                          const EdgeChain& chain) {
  constexpr double kSpeed = 1.61803399;  // of the blend at its ends; its chord has 1
  const Vertex a = commonVertex(from, chain.firstEdge()), b = commonVertex(to, chain.lastEdge());
  if (!a || !b || a == b || !from.curve() || !to.curve()) return false;
  if (chain.numEdges() > 1 && !hasCurves(chain)) return false;
  Stations ends{stationOf({from, a == from.v1()}, 1), stationOf({to, b != to.v1()}, 0)};
  for (Station& end : ends) end.tangent = end.tangent.normalized() * kSpeed;
  const SplineRef blend = openCurveWithTangents(ends).curve;
  if (!blend) return false;
  if (chain.numEdges() == 1) {
    setCurveWithEndPoints(topology, chain.firstEdge(), blend, a != chain.firstEdge().v1());
  } else {
    putOnCurve(topology, chain, blend, stopsByLength(chain, blend, tolerances.g0Tol()));
    updateVerticesFromCurve(tolerances, topology, chain);
  }
  return true;
}

void setCurveInterpolateSpecial(const Tolerances& tolerances, Topology& topology,
                                const EdgeChain& chain, const kr::set<Vertex>& fixed,
                                bool useTangents) {
  if (!hasCurves(chain)) return;
  const bool open = !chain.isClosed();
  if (open && fixed.isEmpty() && chain.numEdges() == 2) {
    setCurveTwoEdgeBezier(topology, chain);
    return updateVerticesFromCurve(tolerances, topology, chain);
  }
  const EdgeLink& first = chain.front();
  Stations stations{{first.v1().position(), stationOf(first, 0).tangent}};
  stations.back().isPassed = open || fixed.contains(first.v1());
  for (const EdgeLink& link : chain.edges()) {
    const bool isEnd = open && &link == &chain.back(),
               isPassed = isEnd || fixed.contains(link.v2());
    if (!isPassed && !stations.back().isPassed) stations.push_back(middleOf(link));
    const Vector tangent = isEnd ? stationOf(link, 1).tangent : Vector::zero;
    stations.push_back({link.v2().position(), tangent, true, isPassed});
  }
  setCurveThrough(topology, chain, stations, useTangents);
  updateVerticesFromCurve(tolerances, topology, chain);
}

void setCurveInterpolateEdgeMidpoints(const Tolerances& tolerances, Topology& topology,
                                      const EdgeChain& chain, bool useTangents) {
  if (!hasCurves(chain)) return;
  const bool open = !chain.isClosed();
  Stations stations{stationOf(chain.front(), 0)};
  stations.back().isPassed = open;
  for (const EdgeLink& link : chain.edges()) {
    const bool isFirst = &link == &chain.front(), isLast = &link == &chain.back();
    if (!open || (!isFirst && !isLast)) stations.push_back(middleOf(link));
    stations.push_back(stationOf(link, 1));
    stations.back().isPassed = open && isLast;
  }
  setCurveThrough(topology, chain, stations, useTangents);
  updateVerticesFromCurve(tolerances, topology, chain);
}

}  // namespace krModeling::CNetTopo
