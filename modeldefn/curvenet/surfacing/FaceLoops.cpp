#include "modeldefn/curvenet/surfacing/FaceLoops.h"

#include <bit>
#include <map>
#include <numbers>
#include <queue>
#include <set>
#include <unordered_set>

#include "modeldefn/curvenet/surfacing/SplineTools.h"

// A face is a short loop that has the rest of the network on one side. So all loops grow side by
// side, and the shortest is closed first, unless parts of the network hang on both of its sides.
// Each direction of a curve serves one face, and every face that is found starts its curves the
// other way round. In the end the faces close the network. Where that is a sheet, one of them is
// its outline and is dropped.

namespace krModeling::surfacing {
namespace {

using namespace nqv;

constexpr double kNearlyStraight = 0.9;  // cosine of 26 degrees: smaller bends are no corners

// A chain of curves between two vertices where more than two meet, in one direction. Edges 2 k and
// 2 k + 1 are the same chain forwards and backwards.
struct Edge {
  int from, to;  // vertex ids
  FaceLoop curves;
  std::vector<Vec> points;  // along the way, with both ends
  Vec direction;            // unit, at the start
  Vec middle;
  double length = 0;
  bool hasCorner = false;    // on its way
  int face = -1, next = -1;  // the loop that it serves, and the edge behind it there
  int strand = -1;           // its number among those that leave the loop being looked at
};
using Loop = std::vector<int>;  // edges

int opposite(int edge) { return edge ^ 1; }

FaceLoop turned(FaceLoop chain) {
  std::ranges::reverse(chain);
  for (LoopEdge& edge : chain) edge.reversed = !edge.reversed;
  return chain;
}

// The parts of the network that hang on a loop. Each edge that leaves the loop is one at first.
class Parts {
 public:
  Parts(const Loop& loop, const std::vector<Edge>& edges) : m_loop(loop), m_edges(edges) {}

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

  const Loop& m_loop;
  const std::vector<Edge>& m_edges;
  std::vector<Strand> m_strands;  // by rising corner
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
  count(corners, -1), count(m_strands[b].corners, -1);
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
    if (!(a >> from & 1)) continue;
    Corners between = 1 << from;
    for (int to = from + 1; !(between & a & ~(1 << from)); ++to) between |= 1 << to % count;
    if (!(b & ~between)) return false;
  }
  return true;
}

bool Parts::areOpposite() const {
  for (int j = 1; j < int(m_loop.size()); ++j)
    for (int i = 0; i < j; ++i)
      if (areOpposite(i, j)) return true;
  return false;
}

// Parts that hang on the same two corners can lie on either side. They do if the loop's face is
// between them, seen along the line through both corners.
bool Parts::areOpposite(int i, int j) const {
  constexpr double kClearly = 0.3;  // sine to the face
  const int count = int(m_loop.size());
  const auto before = [&](int k) { return opposite(m_loop[(k + count - 1) % count]); };
  const auto start = [&](int edge) { return m_edges[edge].points[0]; };
  const Vec axis = unit(start(m_loop[j]) - start(m_loop[i]));
  const auto aside = [&](int edge) {
    return across(unit(m_edges[edge].middle - start(edge)), axis);
  };
  const Vec ahead = aside(m_loop[i]) + aside(before(j)),
            behind = aside(m_loop[j]) + aside(before(i));
  const Vec centre = (ahead + behind) / 4, normal = unit(nqv::cross(axis, ahead - behind));
  const Corners both = 1 << i | 1 << j;
  std::map<int, Vec> parts;
  for (const Strand& strand : m_strands)
    if (strand.corner == i || strand.corner == j) {
      const int part = partOf(int(&strand - m_strands.data()));
      if ((m_strands[part].corners & both) == both) parts[part] += aside(strand.edge) - centre;
    }
  bool isOn[2] = {};  // either side
  for (const auto& [part, sum] : parts)
    if (std::abs(sum * normal) > kClearly * sum.length()) isOn[sum * normal > 0] = true;
  return isOn[0] && isOn[1];
}

class LoopSearch {
 public:
  explicit LoopSearch(const CNetCrvTopo::Topology& topology);

  std::vector<FaceLoop> faces() const;

 private:
  struct Path {
    int edge, before;  // the path that it continues, or -1
    double length;
  };
  struct Queued {
    double length;  // at least, of a loop that begins so
    int path;
    auto operator<=>(const Queued&) const = default;
  };
  struct Mark {  // of a vertex that was reached from a loop
    int search = 0, strand = 0;
    double distance = 0;
  };

  void addChain(CNetCrvTopo::Curve* curve);
  bool isFree(int in, int out) const;
  Loop edgesOf(int path) const;
  void push(int edge, int before);
  void spread();
  void accept(const Loop& loop);
  bool closeLongLoop();
  Loop shortestThrough(int first, double most) const;
  bool dividesTheNetwork(const Loop& loop);
  bool missesANearerCurve(const Loop& loop);
  bool isLeaf(int a, int b);
  bool isFlatCorner(int in, int out, const Vec& normal) const;
  Vec normalOf(const Loop& loop) const;
  void dropOutline();

  std::vector<Edge> m_edges;
  std::vector<std::vector<int>> m_leaving;  // by vertex id
  std::vector<Loop> m_loops;
  std::vector<Path> m_paths;
  std::priority_queue<Queued, std::vector<Queued>, std::greater<>> m_queue;
  std::vector<Mark> m_marks;  // by vertex id
  int m_searchCount = 0;
};

LoopSearch::LoopSearch(const CNetCrvTopo::Topology& topology) {
  for (const CNetCrvTopo::Vertex* vertex : topology.getVertices()) m_leaving.resize(vertex->id + 1);
  m_marks.resize(m_leaving.size());
  std::unordered_set<const CNetCrvTopo::Curve*> added;
  for (CNetCrvTopo::Curve* curve : topology.getCurves()) {
    const bool isClosed = curve->refs[0]->vertex == curve->refs[1]->vertex;  // it has no sides
    if (isClosed || added.contains(curve)) continue;
    addChain(curve);
    for (const LoopEdge& piece : m_edges.back().curves) added.insert(piece.curve);
  }
  // The first curve that has a face decides which part of the network is built.
  for (int seed = 0; m_loops.empty() && seed < int(m_edges.size()); seed += 2) {
    push(seed, -1);
    do spread();
    while (closeLongLoop());
  }
  dropOutline();
}

// The chain through a curve, in its direction.
void LoopSearch::addChain(CNetCrvTopo::Curve* curve) {
  const auto extend = [](FaceLoop chain) {
    while (chain.back().end()->refs.size() == 2 && chain.back().end() != chain.front().start()) {
      const CNetCrvTopo::Vertex* joint = chain.back().end();
      CNetCrvTopo::Curve* next = joint->refs[joint->refs[0]->curve == chain.back().curve]->curve;
      chain.push_back({next, next->refs[0]->vertex != joint});
    }
    return chain;
  };
  Edge edge{};
  edge.curves = turned(extend(turned(extend({{curve, false}}))));
  edge.from = edge.curves.front().start()->id;
  edge.to = edge.curves.back().end()->id;
  Vec last;  // direction
  for (const LoopEdge& piece : edge.curves) {
    const nq_spline* spline = piece.curve->spline.get();
    const auto at = [&](double share) {
      CurvePoint p = evaluate(spline, domainOf(spline).at(piece.reversed ? 1 - share : share));
      if (piece.reversed) p.derivative = -p.derivative;
      return p;
    };
    const Vec first = unit(at(0).derivative);
    if (edge.points.empty())
      edge.direction = first;
    else
      edge.hasCorner |= last * first < kNearlyStraight, edge.points.pop_back();
    for (double share : {0.0, 0.25, 0.5, 0.75, 1.0}) edge.points.push_back(at(share).point);
    last = unit(at(1).derivative);
  }
  for (size_t i = 1; i < edge.points.size(); ++i)
    edge.length += distance(edge.points[i - 1], edge.points[i]);
  double rest = edge.length / 2;
  for (size_t i = 1; i < edge.points.size() && rest >= 0; ++i) {
    const double step = distance(edge.points[i - 1], edge.points[i]);
    if (rest <= step) edge.middle = mix(edge.points[i - 1], edge.points[i], rest / step);
    rest -= step;
  }
  edge.length = std::sqrt(edge.length);
  Edge back = edge;
  std::swap(back.from, back.to);
  back.curves = turned(edge.curves);
  std::ranges::reverse(back.points);
  back.direction = -last;
  for (Edge* e : {&edge, &back}) {
    m_leaving[e->from].push_back(int(m_edges.size()));
    m_edges.push_back(std::move(*e));
  }
}

// A corner serves one face.
bool LoopSearch::isFree(int in, int out) const {
  return m_edges[out].face < 0 && out != opposite(in) &&
         m_edges[opposite(out)].next != opposite(in);
}

Loop LoopSearch::edgesOf(int path) const {
  Loop edges;
  for (; path >= 0; path = m_paths[path].before) edges.push_back(m_paths[path].edge);
  std::ranges::reverse(edges);
  return edges;
}

void LoopSearch::push(int edge, int before) {
  int first = before;
  while (first >= 0 && m_paths[first].before >= 0) first = m_paths[first].before;
  const Edge &start = m_edges[first < 0 ? edge : m_paths[first].edge], &end = m_edges[edge];
  // Of many curves between two vertices those beside each other come first.
  const bool isLeaf = before >= 0 && before == first && end.to == start.from;
  const double back = isLeaf ? distance(end.middle, start.middle)
                             : distance(end.points.back(), start.points.front());
  const double length = end.length + (before < 0 ? 0 : m_paths[before].length);
  m_queue.push({length + std::sqrt(back), int(m_paths.size())});
  m_paths.push_back({edge, before, length});
}

void LoopSearch::spread() {
  constexpr size_t kLongest = 10;                          // edges; closeLongLoop finds the others
  const size_t mostPaths = 10'000 + 200 * m_edges.size();  // else it is no surface
  while (!m_queue.empty()) {
    const Queued first = m_queue.top();
    m_queue.pop();
    const Loop path = edgesOf(first.path);
    bool isOpen = m_edges[path[0]].face < 0 && m_paths.size() < mostPaths;
    for (size_t i = 1; i < path.size(); ++i) isOpen &= isFree(path[i - 1], path[i]);
    if (!isOpen) continue;
    if (m_edges[path.back()].to == m_edges[path[0]].from) {
      if (!isFree(path.back(), path[0]) || dividesTheNetwork(path)) continue;
      if (!missesANearerCurve(path))
        accept(path);
      else if (first.length < 8 * m_paths[first.path].length)  // later that one may be taken
        m_queue.push({1.5 * first.length, first.path});
    } else if (path.size() < kLongest) {
      for (int next : m_leaving[m_edges[path.back()].to])
        if (isFree(path.back(), next) &&
            std::ranges::none_of(path, [&](int e) { return m_edges[e].to == m_edges[next].to; }))
          push(next, first.path);
    }
  }
}

void LoopSearch::accept(const Loop& loop) {
  for (size_t i = 0; i < loop.size(); ++i) {
    m_edges[loop[i]].face = int(m_loops.size());
    m_edges[loop[i]].next = loop[(i + 1) % loop.size()];
  }
  m_loops.push_back(loop);
  for (int edge : loop)
    if (m_edges[opposite(edge)].face < 0) push(opposite(edge), -1);
}

// Faces with many sides, such as one beside many small ones, and outlines: the shortest way back to
// one of its edges on what the other faces have left. In a body with holes such faces may seem to
// divide the network.
bool LoopSearch::closeLongLoop() {
  constexpr int kMostTries = 20;  // more may be open where it is no surface
  Loop best;
  double least = HUGE_VAL;
  std::unordered_set<int> seen;
  int numTries = 0;
  for (int first = 0; first < int(m_edges.size()) && numTries < kMostTries; ++first) {
    if (m_edges[first].face >= 0 || m_edges[opposite(first)].face < 0 || seen.contains(first)) continue;
    ++numTries;
    const Loop loop = shortestThrough(first, least);
    seen.insert(loop.begin(), loop.end());
    std::unordered_set<int> vertices;
    double length = 0;
    for (int edge : loop) length += m_edges[edge].length, vertices.insert(m_edges[edge].to);
    if (loop.empty() || vertices.size() < loop.size()) continue;
    best = loop;
    least = length;
  }
  if (!best.empty()) accept(best);
  return !best.empty();
}

Loop LoopSearch::shortestThrough(int first, double most) const {
  using Reached = std::pair<double, int>;
  std::priority_queue<Reached, std::vector<Reached>, std::greater<>> queue;
  std::vector<int> before(m_edges.size(), -1);
  before[first] = first;
  for (queue.push({m_edges[first].length, first}); !queue.empty();) {
    const auto [length, edge] = queue.top();
    if (length >= most) break;
    queue.pop();
    if (m_edges[edge].to == m_edges[first].from && isFree(edge, first)) {
      Loop loop{edge};
      while (loop.back() != first) loop.push_back(before[loop.back()]);
      std::ranges::reverse(loop);
      return loop;
    }
    for (int next : m_leaving[m_edges[edge].to])
      if (before[next] < 0 && isFree(edge, next)) {
        before[next] = edge;
        queue.push({length + m_edges[next].length, next});
      }
  }
  return {};
}

// What hangs on the corners of a face lies beside each other on its outside. A ring round a body,
// or at the foot of one that stands on another, has a part of the network on each side. The parts
// are followed from the loop until they meet, the nearest first: round a hole in a body those of a
// ring meet as well, but later, and those of a face may cross for a moment.
bool LoopSearch::dividesTheNetwork(const Loop& loop) {
  constexpr double kMoment = 1.2;  // times the distance where they began to cross
  struct Reached {
    double distance;
    int edge, strand;
    auto operator<=>(const Reached&) const = default;
  };
  std::priority_queue<Reached, std::vector<Reached>, std::greater<>> queue;
  Parts parts(loop, m_edges);
  const int search = ++m_searchCount;
  for (size_t i = 0; i < loop.size(); ++i) {
    const int vertex = m_edges[loop[i]].from, in = loop[(i + loop.size() - 1) % loop.size()];
    m_marks[vertex] = {search, -1, 0};
    for (int edge : m_leaving[vertex]) {
      if (edge == loop[i] || edge == opposite(in)) continue;
      m_edges[edge].strand = parts.count();
      queue.push({m_edges[edge].length, edge, parts.count()});
      parts.add(edge, int(i));
    }
  }
  double crossedSince = HUGE_VAL;
  while (parts.count() > 1 && !queue.empty()) {
    const Reached next = queue.top();
    queue.pop();
    if (next.distance > kMoment * crossedSince) return true;
    const int vertex = m_edges[next.edge].to;
    Mark& mark = m_marks[vertex];
    if (mark.search != search) {
      mark = {search, next.strand, next.distance};
      for (int edge : m_leaving[vertex]) {
        if (edge == opposite(next.edge)) continue;
        const Mark& end = m_marks[m_edges[edge].to];
        const double there = next.distance + m_edges[edge].length;
        queue.push({end.search == search ? (there + end.distance) / 2 : there, edge, next.strand});
      }
    } else if (parts.unite(next.strand,
                           mark.strand < 0 ? m_edges[opposite(next.edge)].strand : mark.strand)) {
      if (!parts.areCrossed())
        crossedSince = HUGE_VAL;
      else if (crossedSince == HUGE_VAL)
        crossedSince = next.distance;
      if (crossedSince == HUGE_VAL && parts.count() == 2 && !parts.areOpposite()) return false;
    }
  }
  return parts.count() > 1 && (parts.areCrossed() || parts.areOpposite());
}

bool LoopSearch::isLeaf(int a, int b) {
  return m_leaving[m_edges[a].from].size() > 3 && m_leaving[m_edges[a].to].size() > 3 &&
         !dividesTheNetwork({a, opposite(b)});
}

// Of several curves between two vertices a face takes the one nearest to what lies across from it.
// So a tube of two half cylinders has two walls, and no sheet from the front of one end to the back
// of the other.
//
// Where there is a choice across as well, all walls together are to be short: those of an oblique
// or bent tube would else cross. The power decides where they all lie in a plane, or within some
// 18 degrees of it: there the inner curves belong together, and the outer ones.
bool LoopSearch::missesANearerCurve(const Loop& loop) {
  constexpr double kPower = 0.9, kRounding = 1e-6;
  const size_t count = loop.size();
  const auto besides = [&](int edge) {
    std::vector<int> others;
    for (int other : m_leaving[m_edges[edge].from])
      if (other / 2 != edge / 2 && m_edges[other].to == m_edges[edge].to &&
          !m_edges[other].hasCorner)
        others.push_back(other);
    return others;
  };
  for (size_t i = count == 2; i < count; ++i) {  // of two curves the first is given
    const std::vector<int> others = besides(loop[i]);
    if (others.empty()) continue;
    const int in = loop[(i + count - 1) % count], out = loop[(i + 1) % count];
    const Edge& across = m_edges[loop[(i + count / 2) % count]];
    std::vector<int> choice;
    if (count > 2 && count % 2 == 0) choice = besides(loop[(i + count / 2) % count]);
    std::erase_if(choice, [&](int other) { return isLeaf(loop[(i + count / 2) % count], other); });
    const auto cost = [&](int edge) {
      const auto gapTo = [&](const Vec& p) {
        return std::pow(distance(m_edges[edge].middle, p), kPower);
      };
      double sum = gapTo(count % 2 ? across.points.back() : across.middle);
      for (int other : choice) sum -= gapTo(m_edges[other].middle) / choice.size();
      return sum;
    };
    for (int other : others) {
      if (&m_edges[other] == &across || &m_edges[opposite(other)] == &across ||
          cost(other) >= cost(loop[i]) - kRounding * std::pow(m_edges[loop[i]].length, 2 * kPower))
        continue;
      if (m_edges[other].next == opposite(loop[i])) return true;  // a leaf lies between them
      if (!isFree(in, other) || !isFree(other, out)) continue;
      Loop nearer = loop;
      nearer[i] = other;
      if (!dividesTheNetwork(nearer)) return true;
    }
  }
  return false;
}

// Whether all other curves of a corner leave between its sides and within 6 degrees of their plane.
// Sides that run straight on tell none, but the loop does.
bool LoopSearch::isFlatCorner(int in, int out, const Vec& normal) const {
  constexpr double kOutOfPlane = 0.1;  // sine
  const Vec a = m_edges[opposite(in)].direction, b = m_edges[out].direction;
  const Vec up = a * b < -kNearlyStraight ? normal : unit(cross(b, a));
  return up * normal >= 0 && std::ranges::all_of(m_leaving[m_edges[out].from], [&](int edge) {
    const Vec d = m_edges[edge].direction;
    return edge == opposite(in) || edge == out ||
           (std::abs(d * up) < kOutOfPlane && cross(up, b) * d > kOutOfPlane &&
            cross(a, up) * d > kOutOfPlane);
  });
}

// The mean one, unit.
Vec LoopSearch::normalOf(const Loop& loop) const {
  const Vec origin = m_edges[loop[0]].points[0];
  Vec normal;
  for (int edge : loop) {
    const std::vector<Vec>& points = m_edges[edge].points;
    for (size_t k = 1; k < points.size(); ++k)
      normal += cross(points[k - 1] - origin, points[k] - origin);
  }
  return unit(normal);
}

// At its corners the outline lies in the planes of several faces. Of all such loops it is the one
// with the longest way round and the most turns. The two sides of a thin body, such as a kayak,
// share their corners with each other only. So the outline of a square with its diagonals is no
// face, but the base of a pyramid is one.
//
// Two panels of a flat wall may meet at a bent curve. They lie beside each other, not on each
// other.
void LoopSearch::dropOutline() {
  constexpr double kOutOfPlane = 0.02, kSamePlane = 0.9;  // of the way round; cosine
  int outline = -1;
  double most = 0;
  for (int i = 0; i < int(m_loops.size()); ++i) {
    std::vector<Vec> points;
    for (int edge : m_loops[i])
      points.insert(points.end(), m_edges[edge].points.begin(), m_edges[edge].points.end() - 1);
    double length = 0, turns = 0;
    for (size_t k = 0; k < points.size(); ++k) {
      const Vec &p = points[k], &q = points[(k + 1) % points.size()];
      const Vec a = q - p, b = points[(k + 2) % points.size()] - q;
      length += a.length();
      turns += std::atan2(cross(a, b).length(), a * b);
    }
    if (length * length * turns <= most) continue;
    const Vec normal = normalOf(m_loops[i]);
    const bool isFlat = std::ranges::all_of(points, [&](const Vec& p) {
      return std::abs((p - points[0]) * normal) < kOutOfPlane * length;
    });
    std::set<int> neighbours;
    const auto add = [&](int edge) {
      if (m_edges[opposite(edge)].face >= 0) neighbours.insert(m_edges[opposite(edge)].face);
    };
    int in = m_loops[i].back();
    for (int out : m_loops[i]) {
      const int beyond = m_edges[opposite(out)].face;
      if (m_edges[out].hasCorner && beyond >= 0 &&
          !(isFlat && normal * normalOf(m_loops[beyond]) > kSamePlane))
        add(out);
      if (isFlatCorner(in, out, normal)) add(in), add(out);
      in = out;
    }
    if (neighbours.size() > 1) most = length * length * turns, outline = i;
  }
  if (outline < 0) return;
  if (outline == 0 && m_edges[opposite(m_loops[0][0])].face >= 0) {  // then the face on the other side of the first curve is to run with it
    outline = m_edges[opposite(m_loops[0][0])].face;
    std::swap(m_loops[0], m_loops[outline]);
    for (Loop& loop : m_loops) {
      std::ranges::reverse(loop);
      for (int& edge : loop) edge = opposite(edge);
    }
  }
  m_loops.erase(m_loops.begin() + outline);
}

std::vector<FaceLoop> LoopSearch::faces() const {
  std::vector<FaceLoop> faces;
  for (const Loop& loop : m_loops) {
    FaceLoop& face = faces.emplace_back();
    for (int edge : loop)
      face.insert(face.end(), m_edges[edge].curves.begin(), m_edges[edge].curves.end());
  }
  return faces;
}

}  // namespace

std::vector<FaceLoop> findFaceLoops(const CNetCrvTopo::Topology& segments) {
  return LoopSearch(segments).faces();
}

}  // namespace krModeling::surfacing
