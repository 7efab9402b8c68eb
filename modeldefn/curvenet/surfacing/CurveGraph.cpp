#include "modeldefn/curvenet/surfacing/CurveGraph.h"

#include <numeric>
#include <ranges>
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

// Follows the way and carries the frame along.
void measure(GraphEdge& edge, GraphEdge& back) {
  constexpr double kNearlyStraight = 0.9;  // cosine of 26 degrees: smaller bends are no corners
  Vec last = edge.direction = unit(pointAt(edge.curves[0], 0).derivative);
  const Vec aside = std::abs(last.x) < 0.7 ? Vec(1, 0, 0) : Vec(0, 1, 0);
  edge.frame[0] = unit(cross(last, aside));
  edge.frame[1] = cross(last, edge.frame[0]);
  std::ranges::copy(edge.frame, back.frame);
  for (const LoopEdge& piece : edge.curves) {
    if (!edge.points.empty()) edge.points.pop_back();
    for (double share : {0.0, 0.25, 0.5, 0.75, 1.0}) {
      const CurvePoint p = pointAt(piece, share);
      const Vec next = unit(p.derivative);
      edge.points.push_back(p.point);
      const bool isCorner = share == 0 && last * next < kNearlyStraight;
      if (isCorner && ++edge.corners == 1) edge.beyond = back.asideOf(next);
      const double cosine = last * next;
      if (cosine > -0.999)  // else it turns back, which any axis does
        for (Vec& side : back.frame) side = side - side * next / (1 + cosine) * (last + next);
      if (isCorner) back.beyond = back.asideOf(-last);
      last = next;
    }
  }
  back.direction = -last;
}

}  // namespace

CurveGraph::CurveGraph(const CNetCrvTopo::Topology& segments) {
  for (const CNetCrvTopo::Vertex* vertex : segments.getVertices()) leaving.resize(vertex->id + 1);
  std::unordered_set<const CNetCrvTopo::Curve*> added;
  for (CNetCrvTopo::Curve* curve : segments.getCurves()) {
    const bool isClosed = curve->refs[0]->vertex == curve->refs[1]->vertex;  // it has no sides
    if (isClosed || added.contains(curve)) continue;
    GraphEdge edge{0, 0, turned(extended(turned(extended({{curve, false}}))))};
    edge.from = edge.curves.front().start()->id;
    edge.to = edge.curves.back().end()->id;
    GraphEdge back{edge.to, edge.from, turned(edge.curves)};
    measure(edge, back);
    back.points.assign(edge.points.rbegin(), edge.points.rend());
    back.corners = edge.corners;
    for (const LoopEdge& piece : edge.curves) added.insert(piece.curve);
    leaving[edge.from].push_back(int(edges.size()));
    leaving[edge.to].push_back(int(edges.size()) + 1);
    edges.push_back(std::move(edge));
    edges.push_back(std::move(back));
  }
  keepFirstBody();
}

// Bodies that touch at a vertex share no face. The edges of a body lie on loops that share edges.
void CurveGraph::keepFirstBody() {
  // A tree that goes deep first, so that all other edges lead to vertices above or below.
  std::vector<int> way(edges.size()), tree(leaving.size(), -1), depth(leaving.size()), vertices;
  std::iota(way.rbegin(), way.rend(), 0);
  while (!way.empty()) {
    const int edge = way.back(), vertex = edges[edge].to;
    way.pop_back();
    if (tree[vertex] >= 0) continue;
    tree[vertex] = edge;
    depth[vertex] = int(vertices.size());
    vertices.push_back(vertex);
    way.insert(way.end(), leaving[vertex].begin(), leaving[vertex].end());
  }
  std::vector<int> top = depth;  // that is reached from a vertex or from below it
  for (int vertex : vertices | std::views::reverse)
    for (int edge : leaving[vertex])
      if (edge != opposite(tree[vertex])) top[vertex] = std::min(top[vertex], top[edges[edge].to]);
  std::vector<int> body(leaving.size());  // of the tree's edge to a vertex
  for (int vertex : vertices) {
    const int above = edges[tree[vertex]].from;
    body[vertex] = top[vertex] < depth[above] ? body[above] : vertex;
  }
  constexpr int kNone = -1;  // of an edge that lies on no loop
  const auto bodyOf = [&](int edge) {
    const int from = edges[edge].from, to = edges[edge].to;
    if (from == to) return int(leaving.size()) + edge / 2;  // a body of its own
    const int lower = depth[from] > depth[to] ? from : to;
    return top[lower] < depth[lower] ? body[lower] : kNone;
  };
  int first = kNone;
  std::vector<GraphEdge> kept;
  for (int edge = 0; edge < int(edges.size()); ++edge) {
    if (first == kNone) first = bodyOf(edge);
    if (first != kNone && bodyOf(edge) == first) kept.push_back(edges[edge]);
  }
  edges = std::move(kept);
  for (std::vector<int>& out : leaving) out.clear();
  for (int edge = 0; edge < int(edges.size()); ++edge) leaving[edges[edge].from].push_back(edge);
}

Vec CurveGraph::areaOf(const GraphLoop& loop) const {
  const Vec origin = edges[loop[0]].points[0];
  Vec area;
  for (int edge : loop) {
    const std::vector<Vec>& points = edges[edge].points;
    for (size_t k = 1; k < points.size(); ++k)
      area += cross(points[k - 1] - origin, points[k] - origin);
  }
  return area;
}

int CurveGraph::sidesOf(const GraphLoop& loop) const {
  int sides = 0;
  for (int edge : loop) sides += 1 + edges[edge].corners;
  return sides;
}

// A side goes on where another panel ends on it.
int CurveGraph::cornersOf(const GraphLoop& loop) const {
  int corners = sidesOf(loop);
  for (size_t i = 0; i < loop.size(); ++i) {
    const Vec &back = edges[opposite(previous(loop, i))].direction, &on = edges[loop[i]].direction;
    corners -= back * on < 0 && cross(back, on).length() < kSideCorner;
  }
  return corners;
}

bool CurveGraph::areAllPanels(const std::vector<GraphLoop>& faces) const {
  return std::ranges::all_of(faces,
                             [&](const GraphLoop& face) { return isPanel(cornersOf(face)); });
}

size_t CurveGraph::unusedBy(const std::vector<GraphLoop>& faces) const {
  size_t count = edges.size();
  for (const GraphLoop& face : faces) count -= face.size();
  return count;
}

}  // namespace krModeling::surfacing
