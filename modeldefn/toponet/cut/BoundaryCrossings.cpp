// The curve is intersected with one edge after the other, in space. Near a vertex it hits several,
// so such hits are moved onto the vertex, and those at one place become one crossing. That lies on
// the curve where the nearest edge was hit, so that crossings beside a vertex keep their order.

#include "modeldefn/toponet/cut/BoundaryCrossings.h"

#include <numeric>
#include <set>

#include "krLinear/operations.h"
#include "modeldefn/nqvalues/UsualTolerance.h"
#include "modeldefn/toponet/convert/FaceRegion.h"
#include "modeldefn/toponet/curves/KernelCurves.h"
#include "modeldefn/toponet/curves/SplitEdge.h"
#include "nq/Ring.h"

namespace krModeling::CNetTopo {
namespace {

using Crossing = EdgeSplineIntersectionPoint;
using krLinear::Point, krLinear::Range1d;

// Parameters of the curve that differ by less mean one place. The kernel's refined hits are better.
double sameParameter(const Range1d& domain) {
  constexpr double kUsual = 1e-7;
  return kUsual * std::min(domain.size(), 1.0);
}

// The largest distance of the edge from the image of the coedge's parameter curve.
double gapOf(Coedge coedge, const krNQ::nqCompactSpline& edgeCurve) {
  constexpr int kFewestSteps = 8, kMostSteps = 64;
  const int steps = std::clamp(2 * edgeCurve.n, kFewestSteps, kMostSteps);
  const SplineRef uv = coedge.paramCurve();
  const SurfaceRef surface = faceOf(coedge).surface();
  double gap = 0;
  for (int i = 0; uv && surface && i <= steps; ++i) {
    const Range1d domain = domainOf(*uv);
    const Point image =
        pointAt(*surface, uvAt(*uv, std::lerp(domain.min, domain.max, double(i) / steps)));
    if (double t = 0; krNQ::closestPoint(edgeCurve, image, t) >= 0)
      gap = std::max(gap, distance(image, pointAt(edgeCurve, t)));
  }
  return gap;
}

// Moves t onto a knot close by, so that splitting there leaves no sliver of a span. On a path of
// lines by length and arcs by angle, parameters that differ as little can lie far apart.
double snappedToKnot(const krNQ::nqCompactSpline& curve, double t, double tolerance) {
  constexpr double kShare = 1e-6;  // of the domain
  const double nearest =
      *std::min_element(curve.knots, curve.knots + curve.n + 1,
                        [t](double a, double b) { return std::abs(a - t) < std::abs(b - t); });
  const bool isNear = std::abs(nearest - t) < kShare * domainOf(curve).size() &&
                      distance(pointAt(curve, nearest), pointAt(curve, t)) < tolerance;
  return isNear ? nearest : t;
}

std::set<double> hitsOn(const SplineRef& edgeCurve, nq_curve* other, double tolerance) {
  const krNQ::OwnedCurve curve = kernelCurve(edgeCurve);
  const krNQ::Owned<nq_ccxh> hits(nq_bld_ccxh_eps(other, curve, tolerance, 0));
  std::set<double> parameters;
  if (!curve || !hits) return parameters;
  nq_x_crv_crv_eps(hits);
  nq_clean_Hcc_eps1(hits);
  nq_clean_Hcc_eps2(hits);
  nq_improve_Hcc(hits);
  for (const nq_ccx* hit : nqi::Ring(hits->first))
    parameters.insert(snappedToKnot(*edgeCurve, hit->t2, tolerance));
  return parameters;
}

// A hit within the tolerance of an end is at that end, where the next edge is hit too.
Crossing crossingAt(Coedge coedge, const krNQ::nqCompactSpline& curve, double t, double tolerance) {
  const Edge edge = coedge.edge();
  Range1d ends = domainOf(curve);
  if (edge.periodic() && edge.t0() == edge.t1()) ends.set(edge.t0());
  const auto isAt = [&](double end) {
    return std::abs(t - end) < sameParameter(domainOf(curve)) ||
           distance(pointAt(curve, t), pointAt(curve, end)) < tolerance;
  };
  Crossing::Kind kind = Crossing::Interior;
  if (const bool atMin = isAt(ends.min); atMin || isAt(ends.max)) {
    kind = atMin != edge.reversed() ? Crossing::Start : Crossing::End;
    t = atMin ? ends.min : ends.max;
  }
  return {coedge.loop(), coedge, t, 0, kind, pointAt(curve, t)};
}

// Whether one edge leads past both, so that they can be one place. At a thin tip, two edges are
// near each other that have none of their ends there.
bool areOnOneEdge(const Crossing& a, const Crossing& b) {
  const auto vertexOf = [](const Crossing& crossing) {
    const Edge edge = crossing.coedge.edge();
    return crossing.isInterior() ? Vertex() : crossing.isStart() ? edge.v1() : edge.v2();
  };
  const Vertex v = vertexOf(a), w = vertexOf(b);
  if (v && w) return v == w;
  return a.coedge.edge() == b.coedge.edge() || (v && adjacent(b.coedge.edge(), v)) ||
         (w && adjacent(a.coedge.edge(), w));
}

bool areOnePlace(const Crossing& a, const Crossing& b, double tolerance) {
  return distance(a.point, b.point) < tolerance && areOnOneEdge(a, b);
}

bool isClosed(const krNQ::nqCompactSpline& curve, double largestGap = NQ_tol_dist) {
  constexpr double kLargestShare = 1e-3;  // of the curve: one shorter than the tolerance is open
  Point start, end;
  krNQ::evaluateEndPoints(curve, start, end);
  krLinear::Range3d box;
  curve.getBoundingBox(coordinates(box.min), coordinates(box.max));
  return distance(start, end) <= std::min(largestGap, kLargestShare * distance(box.min, box.max));
}

// A crossing's place on both curves.
struct Stop {
  int crossing;
  double t, uvT;
};

// A closed curve that begins at a crossing ends there too. Edges that only come near each other
// there have stops of their own.
std::vector<Stop> stopsOf(const Crossings& crossings, const CurveOnSurface& whole,
                          const krNQ::nqCompactSurface& surface, double tolerance) {
  const Range1d domain = domainOf(*whole.curve), uvDomain = domainOf(*whole.uv);
  constexpr double kSeamGap = 5;  // tolerances; pushed surfaces are that far open at their seams
  const bool closed = isClosed(*whole.curve, kSeamGap * tolerance);
  const auto lengthToEnd = [&domain](const Crossing& crossing) {
    return std::min(crossing.splineParam - domain.min, domain.max - crossing.splineParam);
  };
  const auto first = std::ranges::min_element(crossings, {}, lengthToEnd);
  std::vector<Point> points;
  for (const Crossing& crossing : crossings)
    points.push_back(pointAt(*whole.curve, crossing.splineParam));
  const std::vector<double> uvParams = paramsAtPoints(*whole.uv, surface, points);
  std::vector<Stop> stops;
  for (int i = 0; i < crossings.size(); ++i) {
    if (closed && distance(points[i], pointAt(*whole.curve, domain.min)) < tolerance &&
        areOnePlace(crossings[i], *first, tolerance)) {
      stops.push_back({i, domain.min, uvDomain.min});
      stops.push_back({i, domain.max, uvDomain.max});
    } else {
      stops.push_back({i, crossings[i].splineParam, uvParams[i]});
    }
  }
  std::ranges::sort(stops, {}, &Stop::t);
  return stops;
}

SplineRef acrossEnds(const SplineRef& closedCurve, double from, double to) {
  return trimmedCopy(startedAt(closedCurve, from), from, to + domainOf(*closedCurve).size());
}

}  // namespace

double crossingTolerance(Face face, const Tolerances& tolerances) {
  constexpr double kFinestShare = 1e-7;   // of the face; the kernel's curves are hardly better
  constexpr double kGapMargin = 3;        // samples miss the widest place
  constexpr double kLargestShare = 0.01;  // of the face; edges farther off don't belong to it
  // Of the coordinates. Sections are made 3,000 times as exact, which doubles still can tell.
  constexpr double kRounding = 2e-11;
  krLinear::Range3d box;
  double gap = 0;
  for (Coedge coedge : coedgesOf(face)) {
    const SplineRef curve = coedge.edge().computeTrimmedCurve();
    if (!curve) continue;
    krLinear::Range3d own;
    curve->getBoundingBox(coordinates(own.min), coordinates(own.max));
    box.unite(own);
    gap = std::max(gap, gapOf(coedge, *curve));
  }
  const double usual = nqv::usualTolerance(), small = 1000 * usual;
  const double size = box.isUnbounded() ? small : distance(box.min, box.max);
  const double fromOrigin = box.isUnbounded() ? 0 : distance(box.mid(), Point());
  return std::max({std::min(usual, tolerances.g0Tol()) * std::min(size / small, 1.0),
                   kFinestShare * size, std::min(kGapMargin * gap, kLargestShare * size),
                   kRounding * fromOrigin});
}

void intersectSplineWithFaceBoundaries(Face face, const nq_spline* spline, Crossings& points) {
  intersectSplineWithFaceBoundaries(face, spline, points, crossingTolerance(face));
}

void intersectSplineWithFaceBoundaries(Face face, const nq_spline* spline, Crossings& points,
                                       double tolerance) {
  const krNQ::OwnedCurve curve(spline ? nq_crv_bs(nq_bs_copy(spline)) : nullptr);
  for (Coedge coedge : coedgesOf(curve ? face : Face())) {
    const SplineRef edgeCurve = coedge.edge().computeTrimmedCurve();
    for (double t : hitsOn(edgeCurve, curve, tolerance)) {
      const Point hit = pointAt(*edgeCurve, t);
      Crossing crossing = crossingAt(coedge, *edgeCurve, t, tolerance);
      Point place;
      krNQ::closestPoint(spline, hit, crossing.splineParam);
      krNQ::evaluate(spline, crossing.splineParam, place);
      crossing.gap = distance(hit, place);
      points.append(crossing);
    }
  }
  std::ranges::stable_sort(points, {}, &Crossing::splineParam);
  Range1d domain;
  krNQ::domain(spline, domain);
  for (int i = points.size() - 1; i > 0; --i)
    if (points[i].splineParam - points[i - 1].splineParam < sameParameter(domain) ||
        areOnePlace(points[i], points[i - 1], tolerance))
      points.erase(points.begin() + i - (points[i].gap < points[i - 1].gap));
}

kr::vector<Vertex> splitEdgesAt(Topology& topology, const Crossings& crossings,
                                const std::vector<CurvePiece>& pieces) {
  kr::vector<Vertex> vertices(crossings.size());
  std::set<int> ends;
  for (const CurvePiece& piece : pieces) ends.insert({piece.from, piece.to});
  kr::map<Edge, kr::vector<Edge>> partsOf;
  for (int i : ends) {  // before splitting changes the edges' ends
    const Edge edge = crossings[i].coedge.edge();
    if (!crossings[i].isInterior()) vertices[i] = crossings[i].isStart() ? edge.v1() : edge.v2();
    partsOf[edge] = {edge};
  }
  for (int i : ends) {
    kr::vector<Edge>& parts = partsOf[crossings[i].coedge.edge()];
    for (int k = 0; k < parts.size() && !vertices[i]; ++k) {
      Edge newEdge;
      vertices[i] = splitEdge(topology, parts[k], newEdge, crossings[i].point);
      if (newEdge) parts.append(newEdge);
    }
  }
  return vertices;
}

std::vector<CurvePiece> piecesBetween(const Crossings& crossings, const CurveOnSurface& whole,
                                      const krNQ::nqCompactSurface& surface, double tolerance) {
  const std::vector<Stop> stops = stopsOf(crossings, whole, surface, tolerance);
  std::vector<CurvePiece> pieces;
  for (size_t i = 1; i < stops.size(); ++i) {
    const Stop &a = stops[i - 1], &b = stops[i];
    if (b.t - a.t >= sameParameter(domainOf(*whole.curve)) && b.uvT - a.uvT > NQ_tol_knot)
      pieces.push_back({{trimmedCopy(whole.curve, a.t, b.t), trimmedCopy(whole.uv, a.uvT, b.uvT)},
                        a.crossing,
                        b.crossing});
  }
  if (!stops.empty() && stops.front().t > domainOf(*whole.curve).min && isClosed(*whole.curve)) {
    const Stop &a = stops.back(), &b = stops.front();
    pieces.push_back({{acrossEnds(whole.curve, a.t, b.t), acrossEnds(whole.uv, a.uvT, b.uvT)},
                      a.crossing,
                      b.crossing});
  }
  return pieces;
}

// More than the middle is looked at, since crossings go unseen where an edge is far off its
// surface. A short piece may lead across a thin tip, where no place is farther from the edges.
bool runsInside(Face face, const CurveOnSurface& piece, double tolerance) {
  if (!piece.curve || !piece.uv) return false;
  constexpr double kShareClear = 0.25;  // of the way from the middle to an end
  const Range1d domain = domainOf(*piece.curve), uvDomain = domainOf(*piece.uv);
  const double reach = distance(pointAt(*piece.curve, domain.min),
                                pointAt(*piece.curve, std::midpoint(domain.min, domain.max)));
  const double margin = std::min(tolerance, kShareClear * reach);
  const FaceRegion region(face);
  const auto placeAt = [&](double share) {
    return region.locate(uvAt(*piece.uv, std::lerp(uvDomain.min, uvDomain.max, share)), margin);
  };
  return placeAt(0.5) == Place::kInside &&
         std::ranges::none_of(std::array{0.05, 0.2, 0.35, 0.65, 0.8, 0.95},
                              [&](double share) { return placeAt(share) == Place::kOutside; });
}

}  // namespace krModeling::CNetTopo
