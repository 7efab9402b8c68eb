#include "modeldefn/curvenet/surfacing/BestFaces.h"

#include <numbers>

#include "modeldefn/curvenet/surfacing/FaceOrders.h"

// No measure fits all drawings: flaps want one that cares little for angles, lids one that cares
// much. So where faces are left that get no surface, others are tried, and the smallest faces win.

namespace krModeling::surfacing {
namespace {

using namespace nqv;

// Whether a curve leaves amid all others, as one within a building leaves from its wall.
bool isInner(const CurveGraph& graph, int edge) {
  constexpr double kAside = 0.3;                          // sine: others run along
  constexpr double kWide = 140 * std::numbers::pi / 180;  // walls may be bent
  std::vector<double> angles;
  for (int other : graph.leaving[graph.edges[edge].from])
    if (const Aside a = graph.edges[edge].asideOf(graph.edges[other].direction);
        a.length() > kAside)
      angles.push_back(std::atan2(a.y, a.x));
  if (angles.size() < 3) return false;
  std::ranges::sort(angles);
  double widest = angles[0] + 2 * std::numbers::pi - angles.back();
  for (size_t i = 1; i < angles.size(); ++i) widest = std::max(widest, angles[i] - angles[i - 1]);
  return widest < kWide;
}

CurveGraph withoutInner(CurveGraph graph) {
  std::vector<bool> isGone(graph.edges.size());
  for (int edge = 0; edge < int(isGone.size()); ++edge)
    if (isInner(graph, edge)) isGone[edge] = isGone[opposite(edge)] = true;
  for (std::vector<int>& leaving : graph.leaving)
    std::erase_if(leaving, [&](int edge) { return isGone[edge]; });
  return graph;
}

double volumeOf(const CurveGraph& graph, const std::vector<GraphLoop>& faces) {
  const Vec origin = graph.edges[0].points[0];
  double volume = 0;
  for (const GraphLoop& face : faces)
    volume += graph.areaOf(face) * (graph.edges[face[0]].points[0] - origin);
  return std::abs(volume);
}

}  // namespace

std::vector<GraphLoop> bestFacesOf(const CurveGraph& graph) {
  constexpr OrderMeasure kMeasures[] = {
      {}, {.turn = 0.15, .start = 0.3}, {.turn = 1.5, .start = 0.6}};
  const auto areAllPanels = [&](const std::vector<GraphLoop>& faces) {
    return std::ranges::all_of(faces, [&](const GraphLoop& face) {
      return graph.sidesOf(face) >= 3 && graph.sidesOf(face) <= 5;
    });
  };
  const auto unusedBy = [&](const std::vector<GraphLoop>& faces) {
    size_t count = graph.edges.size();
    for (const GraphLoop& face : faces) count -= face.size();
    return count;
  };
  std::vector<GraphLoop> best;
  for (const OrderMeasure& measure : kMeasures) {
    std::vector<GraphLoop> faces = facesOf(graph, measure);
    if (areAllPanels(faces) && unusedBy(faces) == 0) return faces;
    if (worthOf(graph, faces) > worthOf(graph, best) + 1e-6) best = std::move(faces);
  }
  // The curves between the rooms of a building are no sides of its outside.
  std::vector<GraphLoop> outside = facesOf(withoutInner(graph), {});
  const bool isBody = areAllPanels(outside) &&
                      (!areAllPanels(best) || unusedBy(outside) <= unusedBy(best)) &&
                      volumeOf(graph, outside) > 1.01 * volumeOf(graph, best);
  return isBody ? outside : best;
}

}  // namespace krModeling::surfacing
