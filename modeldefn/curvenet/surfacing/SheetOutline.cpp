#include "modeldefn/curvenet/surfacing/SheetOutline.h"

#include <set>

namespace krModeling::surfacing {
namespace {

using namespace nqv;

class OutlineSearch {
 public:
  OutlineSearch(const CurveGraph& graph, const FaceSet& faces)
      : m_graph(graph), m_edges(graph.edges), m_faces(faces) {}

  int outline() const;

 private:
  double sizeOf(const GraphLoop& loop) const;
  bool isFlatCorner(int in, int out, const Vec& normal) const;
  bool liesOnOthers(const GraphLoop& loop) const;

  const CurveGraph& m_graph;
  const std::vector<GraphEdge>& m_edges;
  const FaceSet& m_faces;
};

// The longer the way round, and the more it turns, the larger. Length counts more, as the way round
// a balcony on a wall has many corners, too.
double OutlineSearch::sizeOf(const GraphLoop& loop) const {
  std::vector<Vec> points;
  for (int edge : loop)
    points.insert(points.end(), m_edges[edge].points.begin(), m_edges[edge].points.end() - 1);
  double length = 0, turns = 0;
  for (size_t k = 0; k < points.size(); ++k) {
    const Vec& p = points[(k + 1) % points.size()];
    const Vec a = p - points[k], b = points[(k + 2) % points.size()] - p;
    length += a.length();
    turns += std::atan2(cross(a, b).length(), a * b);
  }
  return length * std::sqrt(turns);
}

// Whether all other curves of a corner leave between its sides and within 6 degrees of their plane.
// Sides that run straight on tell none, but the loop does.
bool OutlineSearch::isFlatCorner(int in, int out, const Vec& normal) const {
  constexpr double kOutOfPlane = 0.1;  // sine
  constexpr double kStraight = 0.9;    // cosine of 26 degrees
  const Vec a = m_edges[opposite(in)].direction, b = m_edges[out].direction;
  const Vec up = a * b < -kStraight ? normal : unit(cross(b, a));
  return up * normal >= 0 && std::ranges::all_of(m_graph.leaving[m_edges[out].from], [&](int edge) {
           const Vec d = m_edges[edge].direction;
           return edge == opposite(in) || edge == out ||
                  (std::abs(d * up) < kOutOfPlane && cross(up, b) * d > kOutOfPlane &&
                   cross(a, up) * d > kOutOfPlane);
         });
}

// At its corners an outline lies in the planes of several faces. The two sides of a thin body, such
// as a kayak, share their corners with each other only. So the outline of a square with its
// diagonals is no face, but the base of a pyramid is one.
bool OutlineSearch::liesOnOthers(const GraphLoop& loop) const {
  constexpr double kBeside = 0.9;  // cosine: panels of a flat wall, which may meet at a bent curve
  const Vec normal = m_graph.normalOf(loop);
  std::set<int> others;
  for (size_t i = 0; i < loop.size(); ++i) {
    const int in = previous(loop, i), out = loop[i];
    const int before = m_faces.beyond(in), behind = m_faces.beyond(out);
    if (isFlatCorner(in, out, normal)) others.insert({before, behind});
    if (m_edges[out].corners > 0 && behind >= 0 &&
        normal * m_graph.normalOf(m_faces.loops[behind]) <= kBeside)
      others.insert(behind);
  }
  others.erase(-1);
  return others.size() > 1;
}

int OutlineSearch::outline() const {
  int outline = -1;
  double most = 0;
  for (int i = 0; i < int(m_faces.loops.size()); ++i)
    if (const double size = sizeOf(m_faces.loops[i]); size > most && liesOnOthers(m_faces.loops[i]))
      most = size, outline = i;
  return outline;
}

}  // namespace

int findOutline(const CurveGraph& graph, const FaceSet& faces) {
  return OutlineSearch(graph, faces).outline();
}

}  // namespace krModeling::surfacing
