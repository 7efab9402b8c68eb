#include "modeldefn/curvenet/surfacing/BodyOutside.h"

#include <numbers>

#include "modeldefn/curvenet/surfacing/FaceOrders.h"

namespace krModeling::surfacing {
namespace {

using namespace nqv;

// Whether an edge leaves amid all others, as one within a building leaves from its wall: seen along
// it, they lie all round.
bool isAmid(const CurveGraph& graph, int edge) {
  constexpr double kAside = 0.3;                          // sine; others run along with it
  constexpr double kWide = 140 * std::numbers::pi / 180;  // less than 180, as walls may be bent
  constexpr size_t kMany = 20;                            // no wall has so many, and it takes long
  const std::vector<int>& leaving = graph.leaving[graph.edges[edge].from];
  if (leaving.size() > kMany) return false;
  std::vector<double> angles;
  for (int other : leaving)
    if (const Aside a = graph.edges[edge].asideOf(graph.edges[other].direction);
        a.length() > kAside)
      angles.push_back(std::atan2(a.y, a.x));
  if (angles.size() < 3) return false;
  std::ranges::sort(angles);
  double widest = angles[0] + 2 * std::numbers::pi - angles.back();
  for (size_t i = 1; i < angles.size(); ++i) widest = std::max(widest, angles[i] - angles[i - 1]);
  return widest < kWide;
}

// At a vertex within a building, or in the corner of an L, all edges are amid the others. There the
// other ends tell.
std::vector<bool> innerEdges(const CurveGraph& graph) {
  std::vector<bool> isAmidOthers(graph.edges.size()), isInner(graph.edges.size());
  for (int edge = 0; edge < int(isInner.size()); ++edge) isAmidOthers[edge] = isAmid(graph, edge);
  const auto areAllAmid = [&](int vertex) {
    return std::ranges::all_of(graph.leaving[vertex], [&](int e) { return isAmidOthers[e]; });
  };
  for (int edge = 0; edge < int(isInner.size()); ++edge) {
    const bool isDeep = areAllAmid(graph.edges[edge].from);
    if (isDeep ? areAllAmid(graph.edges[edge].to) : isAmidOthers[edge])
      isInner[edge] = isInner[opposite(edge)] = true;
  }
  return isInner;
}

double volumeOf(const CurveGraph& graph, const std::vector<GraphLoop>& faces) {
  const Vec origin = graph.edges[0].points[0];
  double volume = 0;
  for (const GraphLoop& face : faces)
    volume += graph.areaOf(face) * (graph.edges[face[0]].points[0] - origin);
  return std::abs(volume);
}

}  // namespace

std::vector<GraphLoop> outsideOr(std::vector<GraphLoop> faces, const CurveGraph& graph) {
  constexpr double kLarger = 1.01;  // more than rounding
  const bool isBody = graph.areAllPanels(faces);
  const size_t unused = graph.unusedBy(faces);
  if (isBody && unused == 0) return faces;
  const std::vector<bool> isGone = innerEdges(graph);
  if (std::ranges::count(isGone, true) == 0) return faces;
  CurveGraph rest = graph;  // the search puts back those that divide a face of it
  for (std::vector<int>& leaving : rest.leaving)
    std::erase_if(leaving, [&](int edge) { return isGone[edge]; });
  std::vector<GraphLoop> outside = facesOf(rest);
  const bool isBetter = graph.areAllPanels(outside) &&
                        (!isBody || graph.unusedBy(outside) <= unused) &&
                        volumeOf(graph, outside) > kLarger * volumeOf(graph, faces);
  return isBetter ? outside : faces;
}

}  // namespace krModeling::surfacing
