#include "modeldefn/curvenet/surfacing/CurveGraph.h"

#include <unordered_set>

namespace krModeling::surfacing {
namespace {

using namespace nqv;

FaceLoop turned(FaceLoop chain) {
  std::ranges::reverse(chain);
  for (LoopEdge& edge : chain) edge.reversed = !edge.reversed;
  return chain;
}

FaceLoop extended(FaceLoop chain) {
  while (chain.back().end()->refs.size() == 2 && chain.back().end() != chain.front().start()) {
    const CNetCrvTopo::Vertex* joint = chain.back().end();
    CNetCrvTopo::Curve* next = joint->refs[joint->refs[0]->curve == chain.back().curve]->curve;
    chain.push_back({next, next->refs[0]->vertex != joint});
  }
  return chain;
}

CurvePoint pointAt(const LoopEdge& piece, double share) {
  const nq_spline* spline = piece.curve->spline.get();
  CurvePoint p = evaluate(spline, domainOf(spline).at(piece.reversed ? 1 - share : share));
  if (piece.reversed) p.derivative = -p.derivative;
  return p;
}

// Roots of lengths add up, so a way of many short curves is longer than one of a few long ones.
void measure(GraphEdge& edge) {
  const std::vector<Vec>& points = edge.points;
  double length = 0;
  for (size_t i = 1; i < points.size(); ++i) length += distance(points[i - 1], points[i]);
  edge.weight = std::sqrt(length);
  double rest = length / 2;
  for (size_t i = 1; i < points.size() && rest >= 0; ++i) {
    const double step = distance(points[i - 1], points[i]);
    if (rest <= step) edge.middle = mix(points[i - 1], points[i], rest / step);
    rest -= step;
  }
}

// The chain through a curve, in its direction.
GraphEdge edgeThrough(CNetCrvTopo::Curve* curve) {
  constexpr double kNearlyStraight = 0.9;  // cosine of 26 degrees: smaller bends are no corners
  GraphEdge edge{};
  edge.curves = turned(extended(turned(extended({{curve, false}}))));
  edge.from = edge.curves.front().start()->id;
  edge.to = edge.curves.back().end()->id;
  edge.direction = unit(pointAt(edge.curves.front(), 0).derivative);
  Vec last = edge.direction;
  for (const LoopEdge& piece : edge.curves) {
    edge.corners += last * unit(pointAt(piece, 0).derivative) < kNearlyStraight;
    last = unit(pointAt(piece, 1).derivative);
    if (!edge.points.empty()) edge.points.pop_back();
    for (double share : {0.0, 0.25, 0.5, 0.75, 1.0})
      edge.points.push_back(pointAt(piece, share).point);
  }
  measure(edge);
  return edge;
}

GraphEdge turned(GraphEdge edge) {
  std::swap(edge.from, edge.to);
  edge.curves = turned(std::move(edge.curves));
  std::ranges::reverse(edge.points);
  edge.direction = unit(pointAt(edge.curves.front(), 0).derivative);
  return edge;
}

// Whether a flap is drawn on an edge, as on the rim of an open carton.
bool hasFlap(const CurveGraph& graph, const GraphEdge& edge) {
  const std::vector<int>& leaving = graph.leaving[edge.from];
  return edge.corners == 0 && leaving.size() > 3 && graph.leaving[edge.to].size() > 3 &&
         std::ranges::any_of(leaving, [&](int other) {
           return graph.edges[other].to == edge.to && graph.edges[other].corners > 0;
         });
}

}  // namespace

CurveGraph::CurveGraph(const CNetCrvTopo::Topology& segments) {
  constexpr double kWithFlap = 3;  // so the walls come before the opening between the flaps
  for (const CNetCrvTopo::Vertex* vertex : segments.getVertices()) leaving.resize(vertex->id + 1);
  edges.reserve(2 * segments.getCurves().size());
  std::unordered_set<const CNetCrvTopo::Curve*> added;
  for (CNetCrvTopo::Curve* curve : segments.getCurves()) {
    const bool isClosed = curve->refs[0]->vertex == curve->refs[1]->vertex;  // it has no sides
    if (isClosed || added.contains(curve)) continue;
    GraphEdge edge = edgeThrough(curve);
    for (const LoopEdge& piece : edge.curves) added.insert(piece.curve);
    leaving[edge.from].push_back(int(edges.size()));
    leaving[edge.to].push_back(int(edges.size()) + 1);
    edges.push_back(edge);
    edges.push_back(turned(std::move(edge)));
  }
  for (GraphEdge& edge : edges)
    if (hasFlap(*this, edge)) edge.weight *= kWithFlap;
}

Vec CurveGraph::normalOf(const GraphLoop& loop) const {
  const Vec origin = edges[loop[0]].points[0];
  Vec normal;
  for (int edge : loop) {
    const std::vector<Vec>& points = edges[edge].points;
    for (size_t k = 1; k < points.size(); ++k)
      normal += cross(points[k - 1] - origin, points[k] - origin);
  }
  return unit(normal);
}

}  // namespace krModeling::surfacing
