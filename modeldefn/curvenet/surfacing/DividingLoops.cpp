#include "modeldefn/curvenet/surfacing/DividingLoops.h"

#include <bit>
#include <map>
#include <queue>

namespace krModeling::surfacing {
namespace {

using namespace nqv;

// The parts of the network that hang on a loop. Each edge that leaves the loop, a strand, is one at
// first.
class Parts {
 public:
  Parts(const GraphLoop& loop, const CurveGraph& graph) : m_loop(loop), m_edges(graph.edges) {}

  void add(int edge, int corner) {
    m_strands.push_back({edge, corner, m_count++, Corners(1) << corner});
  }
  int count() const { return m_count; }
  bool unite(int strand, int other);  // false when they were
  bool areCrossed() const;
  bool areOpposite() const;

 private:
  using Corners = unsigned;  // a bit for each
  struct Strand {
    int edge, corner;
    int next;         // towards the strand that stands for the part
    Corners corners;  // of the part, if it is that one
  };

  int partOf(int strand) const;
  void count(Corners corners, int change);
  bool cross(Corners a, Corners b) const;
  bool areOpposite(int i, int j) const;

  const GraphLoop& m_loop;
  const std::vector<GraphEdge>& m_edges;
  std::vector<Strand> m_strands;
  int m_count = 0;
  std::map<Corners, int> m_wide;  // how many parts hang on these corners, if on several
};

int Parts::partOf(int strand) const {
  while (m_strands[strand].next != strand) strand = m_strands[strand].next;
  return strand;
}

void Parts::count(Corners corners, int change) {
  if (std::popcount(corners) > 1 && (m_wide[corners] += change) == 0) m_wide.erase(corners);
}

bool Parts::unite(int strand, int other) {
  const int a = partOf(strand), b = partOf(other);
  if (a == b) return false;
  Corners& corners = m_strands[a].corners;
  count(corners, -1);
  count(m_strands[b].corners, -1);
  count(corners |= m_strands[b].corners, 1);
  m_strands[b].next = a;
  --m_count;
  return true;
}

bool Parts::areCrossed() const {
  for (auto a = m_wide.begin(); a != m_wide.end(); ++a) {
    if (a->second > 1 && std::popcount(a->first) > 2) return true;
    if (std::any_of(m_wide.begin(), a, [&](const auto& b) { return cross(a->first, b.first); }))
      return true;
  }
  return false;
}

// Beside each other on one side of the loop, all corners of one part lie between two neighbouring
// ones of the other part.
bool Parts::cross(Corners a, Corners b) const {
  const int count = int(m_loop.size());
  for (int from = 0; from < count; ++from) {
    const Corners start = Corners(1) << from;
    if (!(a & start)) continue;
    Corners between = start;
    for (int to = from + 1; !(between & a & ~start); ++to) between |= Corners(1) << to % count;
    if (!(b & ~between)) return false;
  }
  return true;
}

// Neighbouring corners tell nothing, as a flap may stand on the edge between them.
bool Parts::areOpposite() const {
  const int count = int(m_loop.size());
  if (count == 2) return areOpposite(0, 1);
  for (int i = 0; i < count; ++i)
    for (int j = i + 2; j < std::min(count, i + count - 1); ++j)
      if (areOpposite(i, j)) return true;
  return false;
}

// Parts that hang on the same two corners can lie on either side. They do if the loop's face is
// between them, seen along the line through both corners.
bool Parts::areOpposite(int i, int j) const {
  constexpr double kClearly = 0.3;  // sine to the face
  const Vec axis = unit(m_edges[m_loop[j]].points[0] - m_edges[m_loop[i]].points[0]);
  const auto aside = [&](int edge) {
    return across(unit(m_edges[edge].middle - m_edges[edge].points[0]), axis);
  };
  const Vec ahead = aside(m_loop[i]) + aside(opposite(previous(m_loop, j)));
  const Vec behind = aside(m_loop[j]) + aside(opposite(previous(m_loop, i)));
  const Vec centre = (ahead + behind) / 4, normal = unit(nqv::cross(axis, ahead - behind));

  const Corners both = Corners(1) << i | Corners(1) << j;
  std::map<int, Vec> parts;
  for (const Strand& strand : m_strands) {
    const int part = partOf(strand.next);
    if ((strand.corner == i || strand.corner == j) && (m_strands[part].corners & both) == both)
      parts[part] += aside(strand.edge) - centre;
  }
  bool isOn[2] = {};  // either side
  for (const auto& [part, sum] : parts)
    if (std::abs(sum * normal) > kClearly * sum.length()) isOn[sum * normal > 0] = true;
  return isOn[0] && isOn[1];
}

}  // namespace

bool DividingLoops::isWall(const GraphLoop& loop) const {
  constexpr double kOutOfPlane = 0.2;  // sine of 12 degrees: panels of a bent crate turn less
  const Vec normal = m_graph.normalOf(loop);
  return loop.size() > 2 && std::ranges::all_of(loop, [&](int side) {
           bool isOn[2] = {};
           for (int edge : m_graph.leaving[m_graph.edges[side].from])
             if (const double up = m_graph.edges[edge].direction * normal;
                 std::abs(up) > kOutOfPlane)
               isOn[up > 0] = true;
           return isOn[0] && isOn[1];
         });
}

// The parts are followed from the loop until they meet, the nearest first: round a hole in a body
// those of a ring meet as well, but later, and those of a face may cross for a moment.
bool DividingLoops::contain(const GraphLoop& loop) {
  if (m_withWalls && isWall(loop)) return true;
  struct Reached {
    double distance;
    int edge, strand;
    auto operator<=>(const Reached&) const = default;
  };
  std::priority_queue<Reached, std::vector<Reached>, std::greater<>> queue;
  const std::vector<GraphEdge>& edges = m_graph.edges;
  Parts parts(loop, m_graph);
  const int search = ++m_searchCount;
  for (size_t i = 0; i < loop.size(); ++i) {
    const int vertex = edges[loop[i]].from;
    m_marks[vertex] = {search, -1, 0};
    for (int edge : m_graph.leaving[vertex]) {
      if (edge == loop[i] || edge == opposite(previous(loop, i))) continue;
      m_strands[edge] = parts.count();
      queue.push({edges[edge].weight, edge, parts.count()});
      parts.add(edge, int(i));
    }
  }
  double crossedSince = HUGE_VAL;
  while (parts.count() > 1 && !queue.empty()) {
    const Reached next = queue.top();
    queue.pop();
    if (next.distance > m_moment * crossedSince) return true;
    const int vertex = edges[next.edge].to;
    Mark& mark = m_marks[vertex];
    if (mark.search != search) {
      mark = {search, next.strand, next.distance};
      for (int edge : m_graph.leaving[vertex]) {
        if (edge == opposite(next.edge)) continue;
        const Mark& end = m_marks[edges[edge].to];
        const double there = next.distance + edges[edge].weight;
        queue.push({end.search == search ? (there + end.distance) / 2 : there, edge, next.strand});
      }
    } else if (parts.unite(next.strand,
                           mark.strand < 0 ? m_strands[opposite(next.edge)] : mark.strand)) {
      if (!parts.areCrossed())
        crossedSince = HUGE_VAL;
      else if (crossedSince == HUGE_VAL)
        crossedSince = next.distance;
      if (crossedSince == HUGE_VAL && parts.count() == 2 && !parts.areOpposite()) return false;
    }
  }
  return parts.count() > 1 && (parts.areCrossed() || parts.areOpposite());
}

}  // namespace krModeling::surfacing
