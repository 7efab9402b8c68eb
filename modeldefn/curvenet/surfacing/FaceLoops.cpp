#include "modeldefn/curvenet/surfacing/FaceLoops.h"

#include <set>

#include "modeldefn/curvenet/surfacing/BodyOutside.h"
#include "modeldefn/curvenet/surfacing/FaceOrders.h"
#include "modeldefn/curvenet/surfacing/SheetOutline.h"

namespace krModeling::surfacing {
namespace {

using namespace nqv;

// The faces that hang together with the first curve.
class FaceChoice {
 public:
  explicit FaceChoice(const CNetCrvTopo::Topology& segments);

  std::vector<FaceLoop> faces() const;

 private:
  void drop(int face);
  void dropOutlines();
  bool isTurned(int first) const;
  void keepPartOf(int face);

  const CurveGraph m_graph;
  const std::vector<GraphEdge>& m_edges = m_graph.edges;
  std::vector<GraphLoop> m_faces = outsideOr(facesOf(m_graph), m_graph);
  std::vector<int> m_faceOn = std::vector<int>(m_edges.size(), -1);  // by edge
  std::vector<GraphLoop> m_chosen;
};

FaceChoice::FaceChoice(const CNetCrvTopo::Topology& segments) : m_graph(segments) {
  for (int face = 0; face < int(m_faces.size()); ++face)
    for (int edge : m_faces[face]) m_faceOn[edge] = face;
  dropOutlines();
  for (int edge = 0; edge < int(m_edges.size()) && m_chosen.empty(); edge += 2) {
    const int own = m_faceOn[edge], beyond = m_faceOn[opposite(edge)];
    if (own < 0 && beyond < 0) continue;
    const bool isBack = own < 0 || (beyond >= 0 && isTurned(edge));
    keepPartOf(isBack ? beyond : own);
    if (!isBack) return;
    for (GraphLoop& face : m_chosen) {
      std::ranges::reverse(face);
      for (int& side : face) side = opposite(side);
    }
  }
}

void FaceChoice::drop(int face) {
  for (int edge : m_faces[face]) m_faceOn[edge] = -1;
}

// Also the way back round a single face.
void FaceChoice::dropOutlines() {
  const int outline = findOutline(m_graph, m_faces, m_faceOn);
  if (outline >= 0) drop(outline);
  for (int face = 0; face < int(m_faces.size()); ++face) {
    std::set<int> beyond;
    for (int edge : m_faces[face]) beyond.insert(m_faceOn[opposite(edge)]);
    if (beyond.size() == 1 && *beyond.begin() >= 0 && *beyond.begin() < face &&
        m_faces[*beyond.begin()].size() == m_faces[face].size())
      drop(face);
  }
}

// Of the two faces at the first curve the one with fewer sides runs with it, or else the one whose
// next curve was drawn first, or lies nearer if there are but two.
bool FaceChoice::isTurned(int first) const {
  const auto rankOf = [&](int edge, bool isForward) {
    const GraphLoop& loop = m_faces[m_faceOn[edge]];
    const size_t at = std::ranges::find(loop, edge) - loop.begin();
    const int next = isForward ? loop[(at + 1) % loop.size()] : previous(loop, at);
    const int sides = m_graph.sidesOf(loop);
    const auto middle = [&](int e) { return m_edges[e].points[m_edges[e].points.size() / 2]; };
    const double gap = sides == 2 ? distance(middle(next), middle(edge)) : 0;
    const FaceLoop& curves = m_edges[next].curves;
    return std::tuple(sides, gap, (isForward ? curves.front() : curves.back()).curve->id);
  };
  return rankOf(opposite(first), false) < rankOf(first, true);
}

void FaceChoice::keepPartOf(int face) {
  std::vector<bool> isKept(m_faces.size());
  isKept[face] = true;
  m_chosen.push_back(m_faces[face]);
  for (size_t i = 0; i < m_chosen.size(); ++i)
    for (int edge : GraphLoop(m_chosen[i]))
      if (const int beyond = m_faceOn[opposite(edge)]; beyond >= 0 && !isKept[beyond]) {
        isKept[beyond] = true;
        m_chosen.push_back(m_faces[beyond]);
      }
}

// Each starts with the curve of it that was drawn first.
std::vector<FaceLoop> FaceChoice::faces() const {
  std::vector<FaceLoop> faces;
  for (const GraphLoop& loop : m_chosen) {
    FaceLoop& face = faces.emplace_back();
    for (int edge : loop)
      face.insert(face.end(), m_edges[edge].curves.begin(), m_edges[edge].curves.end());
    std::ranges::rotate(
        face, std::ranges::min_element(face, {}, [](const LoopEdge& e) { return e.curve->id; }));
  }
  return faces;
}

}  // namespace

std::vector<FaceLoop> findFaceLoops(const CNetCrvTopo::Topology& segments) {
  return FaceChoice(segments).faces();
}

}  // namespace krModeling::surfacing
