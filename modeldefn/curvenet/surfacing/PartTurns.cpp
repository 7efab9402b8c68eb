#include "modeldefn/curvenet/surfacing/PartTurns.h"

#include <map>
#include <optional>
#include <ranges>
#include <set>

#include "modeldefn/curvenet/surfacing/SheetOutline.h"

namespace krModeling::surfacing {
namespace {

using namespace nqv;

GraphLoop joined(GraphLoop way, const GraphLoop& back) {
  way.insert(way.end(), back.begin(), back.end());
  return way;
}

GraphLoop between(const GraphLoop& loop, int from, int to) {
  if (from < to) return {loop.begin() + from, loop.begin() + to};
  return joined({loop.begin() + from, loop.end()}, {loop.begin(), loop.begin() + to});
}

// Two faces with two common vertices. These divide each into a way that stays and one along the
// part that is turned, which goes to the other face.
struct Turn {
  int faces[2];
  GraphLoop staying[2], turned[2];

  GraphLoop after(int i) const { return joined(staying[i], reversed(turned[1 - i])); }
  Turn back() const {
    return {
        {faces[0], faces[1]}, {staying[0], staying[1]}, {reversed(turned[1]), reversed(turned[0])}};
  }
  bool isEmpty() const {
    return turned[0] == reversed(turned[1]) || staying[0] == reversed(staying[1]);
  }
};

class PartTurner {
 public:
  PartTurner(const CurveGraph& graph, FaceSet& faces)
      : m_graph(graph),
        m_edges(graph.edges),
        m_faces(faces),
        m_outline(findOutline(graph, faces)) {}

  void run();

 private:
  int vertexAt(const GraphLoop& loop, int i) const { return m_edges[loop[i]].from; }
  Vec aside(const GraphLoop& way) const;
  int cornersOf(const GraphLoop& loop) const;
  bool isCut(const GraphLoop& loop) const;
  bool isPanel(const GraphLoop& loop) const;
  double worth(int face, const GraphLoop& way, const GraphLoop& back) const;
  double gainOf(const Turn& turn) const;

  std::set<int> facesAt(int face) const;
  std::vector<int> partOf(const Turn& turn) const;
  bool isPossible(const Turn& turn) const;
  std::optional<Turn> turnFor(int face, int other) const;
  void apply(const Turn& turn);
  void tryToOpen(int face, const std::vector<int>& others);

  const CurveGraph& m_graph;
  const std::vector<GraphEdge>& m_edges;
  FaceSet& m_faces;
  const int m_outline;
};

// Where a way lies, seen along the line between its ends: a unit vector, or 0 if it is straight.
Vec PartTurner::aside(const GraphLoop& way) const {
  constexpr double kStraight = 0.01;
  const Vec start = m_edges[way[0]].points[0], line = m_edges[way.back()].points.back() - start;
  Vec sum;
  double length = 0;
  for (int edge : way) {
    const std::vector<Vec>& points = m_edges[edge].points;
    for (size_t k = 1; k < points.size(); ++k) {
      const double step = distance(points[k - 1], points[k]);
      sum += step * nqv::across(mix(points[k - 1], points[k], 0.5) - start, unit(line));
      length += step;
    }
  }
  return sum.length() > kStraight * length * line.length() ? unit(sum) : Vec();
}

int PartTurner::cornersOf(const GraphLoop& loop) const {
  constexpr double kStraight = 0.98;  // cosine of 11 degrees
  int corners = 0;
  for (size_t i = 0; i < loop.size(); ++i) {
    const Vec back = m_edges[opposite(previous(loop, i))].direction;
    corners += m_edges[loop[i]].corners + (-back * m_edges[loop[i]].direction < kStraight);
  }
  return corners;
}

// Whether another curve is drawn across a loop: both ways round lie on different sides of it. One
// that runs beside a side, as round a flap, is drawn on that side only.
bool PartTurner::isCut(const GraphLoop& loop) const {
  constexpr double kBeside = 0.5;  // cosine
  std::map<int, int> places;       // by vertex
  for (int i = 0; i < int(loop.size()); ++i) places[vertexAt(loop, i)] = i;
  for (const auto& [vertex, from] : places)
    for (int edge : m_graph.leaving[vertex]) {
      const auto to = places.find(m_edges[edge].to);
      if (to == places.end() || to->second <= from) continue;
      const GraphLoop ways[2] = {between(loop, from, to->second), between(loop, to->second, from)};
      const bool isBesideSide = std::ranges::any_of(ways, [&](const GraphLoop& way) {
        return way.size() == 1 && (way[0] / 2 == edge / 2 || m_edges[way[0]].corners == 0);
      });
      if (!isBesideSide && aside(ways[0]) * aside(ways[1]) < kBeside) return true;
    }
  return false;
}

// Other faces get no surface.
bool PartTurner::isPanel(const GraphLoop& loop) const {
  const int corners = cornersOf(loop);
  return corners > 2 && corners < 6 && !isCut(loop);
}

// Panels count most, and of as many those with few corners. Where both ways to turn a flap give as
// many, it belongs to the opening that it covers: the ways round that lie on one side.
double PartTurner::worth(int face, const GraphLoop& way, const GraphLoop& back) const {
  constexpr double kCorner = 0.01, kSameSide = 0.001;
  const GraphLoop loop = joined(way, back);
  const double panel = face != m_outline && isPanel(loop) ? 1 - kCorner * cornersOf(loop) : 0;
  return panel + kSameSide * (aside(way) * aside(back));
}

double PartTurner::gainOf(const Turn& turn) const {
  double gain = 0;
  for (int i : {0, 1})
    gain += worth(turn.faces[i], turn.staying[i], reversed(turn.turned[1 - i])) -
            worth(turn.faces[i], turn.staying[i], turn.turned[i]);
  return gain;
}

// All faces of the part that is turned.
std::vector<int> PartTurner::partOf(const Turn& turn) const {
  std::vector<int> part;
  std::set<int> seen{-1, turn.faces[0], turn.faces[1]};
  const auto addBeyond = [&](const GraphLoop& way) {
    for (int edge : way)
      if (const int face = m_faces.beyond(edge); seen.insert(face).second) part.push_back(face);
  };
  for (const GraphLoop& way : turn.turned) addBeyond(way);
  for (size_t i = 0; i < part.size(); ++i) addBeyond(m_faces.loops[part[i]]);
  return part;
}

// Whether the part hangs on nothing else.
bool PartTurner::isPossible(const Turn& turn) const {
  const std::vector<int> part = partOf(turn);
  return std::ranges::none_of(turn.staying, [&](const GraphLoop& way) {
    return std::ranges::any_of(
        way, [&](int edge) { return std::ranges::find(part, m_faces.beyond(edge)) != part.end(); });
  });
}

// One that makes a panel of the first face.
std::optional<Turn> PartTurner::turnFor(int face, int other) const {
  const GraphLoop &loop = m_faces.loops[face], &beyond = m_faces.loops[other];
  std::vector<std::pair<int, int>> common;  // places of the same vertex
  for (int i = 0; i < int(loop.size()); ++i)
    for (int k = 0; k < int(beyond.size()); ++k)
      if (vertexAt(loop, i) == vertexAt(beyond, k)) common.push_back({i, k});
  for (const auto& [i, k] : common)
    for (const auto& [j, m] : common) {
      if (i == j) continue;
      const Turn turn{{face, other},
                      {between(loop, i, j), between(beyond, m, k)},
                      {between(loop, j, i), between(beyond, k, m)}};
      if (!turn.isEmpty() && isPanel(turn.after(0)) && isPossible(turn)) return turn;
    }
  return std::nullopt;
}

void PartTurner::apply(const Turn& turn) {
  std::vector<int> faces = partOf(turn);
  std::vector<GraphLoop> loops;
  for (int face : faces) loops.push_back(reversed(m_faces.loops[face]));
  for (int i : {0, 1}) faces.push_back(turn.faces[i]), loops.push_back(turn.after(i));
  m_faces.replace(faces, loops);
}

// All at once, as one lid may cost several walls: those under the flaps round it.
void PartTurner::tryToOpen(int face, const std::vector<int>& others) {
  constexpr double kClearly = 0.0005;  // else the search knew better: it weighs lengths
  double gain = 0;
  std::vector<Turn> turns;
  for (int other : others)
    if (const std::optional<Turn> turn = turnFor(other, face)) {
      gain += gainOf(*turn);
      apply(*turn);
      turns.push_back(*turn);
    }
  if (gain > kClearly) return;
  for (Turn& turn : turns | std::views::reverse) apply(turn.back());
}

// Tries each face that meets others which are no panels.
void PartTurner::run() {
  std::map<int, std::vector<int>> lost;  // faces at each
  for (int face = 0; face < int(m_faces.loops.size()); ++face)
    if (face != m_outline && !isPanel(m_faces.loops[face]))
      for (int other : facesAt(face)) lost[other].push_back(face);
  for (const auto& [face, others] : lost) tryToOpen(face, others);
}

// Those that have several vertices in common with one.
std::set<int> PartTurner::facesAt(int face) const {
  std::set<int> once, several;
  for (int side : m_faces.loops[face])
    for (int edge : m_graph.leaving[m_edges[side].from])
      if (const int other = m_faces.on(edge);
          other >= 0 && other != face && !once.insert(other).second)
        several.insert(other);
  return several;
}

}  // namespace

void turnParts(const CurveGraph& graph, FaceSet& faces) { PartTurner(graph, faces).run(); }

}  // namespace krModeling::surfacing
