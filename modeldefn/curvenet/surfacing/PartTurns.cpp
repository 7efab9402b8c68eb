#include "modeldefn/curvenet/surfacing/PartTurns.h"

#include <map>
#include <optional>
#include <ranges>
#include <set>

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
  std::vector<int> part = {};  // all faces of it

  GraphLoop after(int i) const { return joined(staying[i], reversed(turned[1 - i])); }
  Turn back() const {
    return {{faces[0], faces[1]},
            {staying[0], staying[1]},
            {reversed(turned[1]), reversed(turned[0])},
            part};
  }
  bool isEmpty() const {
    return turned[0] == reversed(turned[1]) || staying[0] == reversed(staying[1]);
  }
};

class PartTurner {
 public:
  PartTurner(const CurveGraph& graph, FaceSet& faces)
      : m_graph(graph), m_edges(graph.edges), m_faces(faces) {}

  void divideFaces();
  void openFaces();

 private:
  int vertexAt(const GraphLoop& loop, int i) const { return m_edges[loop[i]].from; }
  Vec offset(const GraphLoop& way) const;
  Vec aside(const GraphLoop& way) const;
  int cornersOf(const GraphLoop& loop) const;
  bool isCut(const GraphLoop& loop) const;
  bool isPanel(const GraphLoop& loop) const;
  bool isSimple(const GraphLoop& loop) const;
  double worth(const GraphLoop& loop) const;
  double gainOf(const Turn& turn) const;

  void divideBy(int edge);

  std::set<int> facesAt(int face) const;
  std::vector<int> partOf(const Turn& turn) const;
  bool isPossible(const Turn& turn) const;
  std::optional<Turn> turnFor(int face, int other) const;
  void apply(const Turn& turn);
  double open(int face, const std::vector<int>& others, double least);

  const CurveGraph& m_graph;
  const std::vector<GraphEdge>& m_edges;
  FaceSet& m_faces;
};

// How far a way lies beside the line between its ends, on average.
Vec PartTurner::offset(const GraphLoop& way) const {
  const Vec start = m_edges[way[0]].points[0];
  const Vec line = unit(m_edges[way.back()].points.back() - start);
  Vec sum;
  double length = 0;
  for (int edge : way) {
    const std::vector<Vec>& points = m_edges[edge].points;
    for (size_t k = 1; k < points.size(); ++k) {
      const double step = distance(points[k - 1], points[k]);
      sum += step * nqv::across(mix(points[k - 1], points[k], 0.5) - start, line);
      length += step;
    }
  }
  return length > 0 ? sum / length : sum;
}

// Where it lies, seen along that line: a unit vector, or 0 if it is straight.
Vec PartTurner::aside(const GraphLoop& way) const {
  constexpr double kStraight = 0.01;
  const double line = distance(m_edges[way[0]].points[0], m_edges[way.back()].points.back());
  const Vec middle = offset(way);
  return middle.length() > kStraight * line ? unit(middle) : Vec();
}

int PartTurner::cornersOf(const GraphLoop& loop) const {
  constexpr double kStraight = 0.985;  // cosine of 10 degrees, as for the sides of surfaces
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
  constexpr double kBeside = 0.5;  // cosine of 60 degrees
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
  return corners > 2 && corners < 6 && isSimple(loop) && !isCut(loop);
}

// Whether it passes no vertex twice.
bool PartTurner::isSimple(const GraphLoop& loop) const {
  std::set<int> vertices;
  return std::ranges::all_of(loop,
                             [&](int edge) { return vertices.insert(m_edges[edge].from).second; });
}

// Panels count most, and of as many those with few corners.
double PartTurner::worth(const GraphLoop& loop) const {
  constexpr double kCorner = 0.01;
  return isPanel(loop) ? 1 - kCorner * cornersOf(loop) : 0;
}

// Where both ways to turn a flap give as many panels, it belongs to the opening that it covers: the
// way round that lies where the flap leans, seen from the curve on which it stands.
double PartTurner::gainOf(const Turn& turn) const {
  constexpr double kLean = 0.001;
  const Vec a = offset(turn.turned[0]), b = offset(turn.turned[1]);
  const double most = std::max(a.length(), b.length());
  const Vec lean = most > 0 ? (b - a) / most : Vec();
  double gain = kLean * ((aside(turn.staying[0]) - aside(turn.staying[1])) * lean);
  for (int i : {0, 1})
    gain += worth(turn.after(i)) - worth(joined(turn.staying[i], turn.turned[i]));
  return gain;
}

std::vector<int> PartTurner::partOf(const Turn& turn) const {
  std::vector<int> part;
  std::vector<bool> seen(m_faces.loops.size() + 1);  // by face, from -1 on
  for (int face : {-1, turn.faces[0], turn.faces[1]}) seen[face + 1] = true;
  const auto addBeyond = [&](const GraphLoop& way) {
    for (int edge : way)
      if (const int face = m_faces.beyond(edge); !seen[face + 1])
        seen[face + 1] = true, part.push_back(face);
  };
  for (const GraphLoop& way : turn.turned) addBeyond(way);
  for (size_t i = 0; i < part.size(); ++i) addBeyond(m_faces.loops[part[i]]);
  return part;
}

// Whether the part hangs on nothing else.
bool PartTurner::isPossible(const Turn& turn) const {
  return std::ranges::none_of(turn.staying, [&](const GraphLoop& way) {
    return std::ranges::any_of(way, [&](int edge) {
      return std::ranges::find(turn.part, m_faces.beyond(edge)) != turn.part.end();
    });
  });
}

// The best one that makes a panel of the first face.
std::optional<Turn> PartTurner::turnFor(int face, int other) const {
  const GraphLoop &loop = m_faces.loops[face], &beyond = m_faces.loops[other];
  std::vector<std::pair<int, int>> common;  // places of the same vertex
  for (int i = 0; i < int(loop.size()); ++i)
    for (int k = 0; k < int(beyond.size()); ++k)
      if (vertexAt(loop, i) == vertexAt(beyond, k)) common.push_back({i, k});
  std::optional<Turn> best;
  double most = -HUGE_VAL;
  for (const auto& [i, k] : common)
    for (const auto& [j, m] : common) {
      if (i == j) continue;
      Turn turn{{face, other},
                {between(loop, i, j), between(beyond, m, k)},
                {between(loop, j, i), between(beyond, k, m)}};
      if (turn.isEmpty() || !isPanel(turn.after(0)) || !isSimple(turn.after(1))) continue;
      const double gain = gainOf(turn);
      if (gain <= most) continue;
      turn.part = partOf(turn);
      if (isPossible(turn)) most = gain, best = turn;
    }
  return best;
}

void PartTurner::apply(const Turn& turn) {
  std::vector<int> faces = turn.part;
  std::vector<GraphLoop> loops;
  for (int face : faces) loops.push_back(reversed(m_faces.loops[face]));
  for (int i : {0, 1}) faces.push_back(turn.faces[i]), loops.push_back(turn.after(i));
  m_faces.replace(faces, loops);
}

// Turns parts at a face so that others become panels, all at once: one lid may cost several walls,
// those under the flaps round it. Turns them back if that gains less than the least.
double PartTurner::open(int face, const std::vector<int>& others, double least) {
  double gain = 0;
  std::vector<Turn> turns;
  for (int other : others)
    if (const std::optional<Turn> turn = turnFor(other, face)) {
      gain += gainOf(*turn);
      apply(*turn);
      turns.push_back(*turn);
    }
  if (gain < least)
    for (Turn& turn : turns | std::views::reverse) apply(turn.back());
  return gain;
}

// A curve that was left over divides the face through both its ends of which it makes most panels.
// Of as many, that is the one that runs on straight there.
void PartTurner::divideBy(int edge) {
  constexpr double kStraight = 0.001;
  double most = 0.5;  // half a panel
  int face = -1;
  GraphLoop halves[2];
  for (int out : m_graph.leaving[m_edges[edge].from]) {
    if (m_faces.on(out) < 0) continue;
    const GraphLoop& loop = m_faces.loops[m_faces.on(out)];
    const int start = int(std::ranges::find(loop, out) - loop.begin());
    for (int end = 0; end < int(loop.size()); ++end) {
      if (vertexAt(loop, end) != m_edges[edge].to) continue;
      const GraphLoop ways[2] = {between(loop, start, end), between(loop, end, start)};
      const GraphLoop one = joined(ways[0], {opposite(edge)}), other = joined(ways[1], {edge});
      const double gain = worth(one) + worth(other) - worth(joined(ways[0], ways[1])) -
                          kStraight * (aside(ways[0]) * aside(ways[1]));
      if (gain > most) most = gain, face = m_faces.on(out), halves[0] = one, halves[1] = other;
    }
  }
  if (face < 0) return;
  m_faces.replace({face}, {halves[0]});
  m_faces.add(halves[1]);
}

void PartTurner::divideFaces() {
  for (int edge = 0; edge < int(m_edges.size()); edge += 2)
    if (m_faces.on(edge) < 0 && m_faces.beyond(edge) < 0) divideBy(edge);
}

// Tries all faces that meet others which are no panels, and opens the one with most to gain first.
void PartTurner::openFaces() {
  constexpr double kClearly = 0.0002;    // a flap at 45 degrees fits either way
  constexpr size_t kMostSides = 30;      // longer ones are outlines and openings
  std::map<int, std::vector<int>> lost;  // faces at each
  for (int face = 0; face < int(m_faces.loops.size()); ++face)
    if (m_faces.loops[face].size() <= kMostSides && !isPanel(m_faces.loops[face]))
      for (int other : facesAt(face)) lost[other].push_back(face);
  std::multimap<double, int, std::greater<>> order;  // by gain
  for (const auto& [face, others] : lost) order.insert({open(face, others, HUGE_VAL), face});
  for (const auto& [gain, face] : order)
    if (gain > kClearly) open(face, lost[face], kClearly);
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

void turnParts(const CurveGraph& graph, FaceSet& faces) {
  PartTurner turner(graph, faces);
  turner.divideFaces();
  turner.openFaces();
}

}  // namespace krModeling::surfacing
