#include "modeldefn/curvenet/surfacing/FaceLoops.h"

#include <queue>
#include <set>
#include <unordered_set>

#include "modeldefn/curvenet/surfacing/DividingLoops.h"

// A face is a short loop that has the rest of the network on one side. So all loops grow side by
// side, and the shortest is closed first, unless parts of the network hang on both of its sides.
// Each direction of a curve serves one face, and every face that is found starts its curves the
// other way round. In the end the faces close the network. Where that is a sheet, one of them is
// its outline and is dropped.

namespace krModeling::surfacing {
namespace {

using namespace nqv;

class LoopSearch {
 public:
  explicit LoopSearch(const CNetCrvTopo::Topology& topology);

  std::vector<FaceLoop> faces() const;

 private:
  struct Use {                 // of an edge
    int face = -1, next = -1;  // the loop that it serves, and the edge behind it there
  };
  struct Path {
    int edge, before;  // the path that it continues, or -1
    double length;
  };
  struct Queued {
    double length;  // at least, of a loop that begins so
    int path;
    auto operator<=>(const Queued&) const = default;
  };

  bool isFree(int in, int out) const;
  GraphLoop edgesOf(int path) const;
  void push(int edge, int before);
  void searchFrom(int edge);
  void spread();
  void accept(const GraphLoop& loop);
  bool closeLongLoop();
  GraphLoop shortestThrough(int first, double most) const;
  bool isWhole() const;
  void searchWithoutWalls();

  std::vector<int> besides(int edge) const;
  bool isLeaf(int edge, int other);
  bool missesANearerCurve(const GraphLoop& loop);
  bool missesANearerCurve(const GraphLoop& loop, size_t side);

  Vec normalOf(const GraphLoop& loop) const;
  double sizeOf(const GraphLoop& loop) const;
  bool isFlatCorner(int in, int out, const Vec& normal) const;
  bool liesOnOthers(const GraphLoop& loop) const;
  int findOutline() const;  // -1 without one
  bool isTurned() const;
  void finish();

  const CurveGraph m_graph;
  const std::vector<GraphEdge>& m_edges = m_graph.edges;
  DividingLoops m_dividing{m_graph};
  std::vector<Use> m_uses;  // by edge
  std::vector<GraphLoop> m_loops;
  std::vector<Path> m_paths;
  std::priority_queue<Queued, std::vector<Queued>, std::greater<>> m_queue;
};

LoopSearch::LoopSearch(const CNetCrvTopo::Topology& topology)
    : m_graph(topology), m_uses(m_edges.size()) {
  // The first curve that has a face decides which part of the network is built.
  for (int seed = 0; m_loops.empty() && seed < int(m_edges.size()); seed += 2) searchFrom(seed);
  if (!isWhole()) searchWithoutWalls();
  if (!m_loops.empty()) finish();
}

void LoopSearch::searchFrom(int edge) {
  push(edge, -1);
  do spread();
  while (closeLongLoop());
}

// A corner serves one face.
bool LoopSearch::isFree(int in, int out) const {
  return m_uses[out].face < 0 && out != opposite(in) && m_uses[opposite(out)].next != opposite(in);
}

GraphLoop LoopSearch::edgesOf(int path) const {
  GraphLoop edges;
  for (; path >= 0; path = m_paths[path].before) edges.push_back(m_paths[path].edge);
  std::ranges::reverse(edges);
  return edges;
}

void LoopSearch::push(int edge, int before) {
  int first = before;
  while (first >= 0 && m_paths[first].before >= 0) first = m_paths[first].before;
  const GraphEdge &start = m_edges[first < 0 ? edge : m_paths[first].edge], &end = m_edges[edge];
  // Of many curves between two vertices those beside each other come first.
  const bool isPair = before >= 0 && before == first && end.to == start.from;
  const double back = isPair ? distance(end.middle, start.middle)
                             : distance(end.points.back(), start.points.front());
  const double length = end.weight + (before < 0 ? 0 : m_paths[before].length);
  m_queue.push({length + std::sqrt(back), int(m_paths.size())});
  m_paths.push_back({edge, before, length});
}

void LoopSearch::spread() {
  constexpr size_t kLongest = 10;                          // edges; closeLongLoop finds the others
  const size_t mostPaths = 10'000 + 200 * m_edges.size();  // else it is no surface
  while (!m_queue.empty()) {
    const int last = m_queue.top().path;
    m_queue.pop();
    const GraphLoop path = edgesOf(last);
    bool isOpen = m_uses[path[0]].face < 0 && m_paths.size() < mostPaths;
    for (size_t i = 1; i < path.size(); ++i) isOpen &= isFree(path[i - 1], path[i]);
    if (!isOpen) continue;
    if (m_edges[path.back()].to == m_edges[path[0]].from) {
      if (isFree(path.back(), path[0]) && !m_dividing.contain(path) && !missesANearerCurve(path))
        accept(path);
    } else if (path.size() < kLongest) {
      for (int next : m_graph.leaving[m_edges[path.back()].to])
        if (isFree(path.back(), next) &&
            std::ranges::none_of(path, [&](int e) { return m_edges[e].to == m_edges[next].to; }))
          push(next, last);
    }
  }
}

void LoopSearch::accept(const GraphLoop& loop) {
  for (size_t i = 0; i < loop.size(); ++i)
    m_uses[loop[i]] = {int(m_loops.size()), loop[(i + 1) % loop.size()]};
  m_loops.push_back(loop);
  for (int edge : loop)
    if (m_uses[opposite(edge)].face < 0) push(opposite(edge), -1);
}

// Faces with many sides, such as one beside many small ones, and outlines: the shortest way back to
// one of its edges on what the other faces have left. In a body with holes such faces may seem to
// divide the network.
bool LoopSearch::closeLongLoop() {
  constexpr int kMostTries = 20;  // there are more only where it is no surface
  GraphLoop best;
  double least = HUGE_VAL;
  std::unordered_set<int> seen;
  int numTries = 0;
  for (int first = 0; first < int(m_edges.size()) && numTries < kMostTries; ++first) {
    if (m_uses[first].face >= 0 || m_uses[opposite(first)].face < 0 || seen.contains(first))
      continue;
    ++numTries;
    const GraphLoop loop = shortestThrough(first, least);
    seen.insert(loop.begin(), loop.end());
    std::unordered_set<int> vertices;
    double length = 0;
    for (int edge : loop) length += m_edges[edge].weight, vertices.insert(m_edges[edge].to);
    if (loop.empty() || vertices.size() < loop.size()) continue;
    best = loop;
    least = length;
  }
  if (!best.empty()) accept(best);
  return !best.empty();
}

// Empty if there is none below a length.
GraphLoop LoopSearch::shortestThrough(int first, double most) const {
  using Reached = std::pair<double, int>;
  std::priority_queue<Reached, std::vector<Reached>, std::greater<>> queue;
  std::vector<int> before(m_edges.size(), -1);
  before[first] = first;
  for (queue.push({m_edges[first].weight, first}); !queue.empty();) {
    const auto [length, edge] = queue.top();
    if (length >= most) break;
    queue.pop();
    if (m_edges[edge].to == m_edges[first].from && isFree(edge, first)) {
      GraphLoop loop{edge};
      while (loop.back() != first) loop.push_back(before[loop.back()]);
      std::ranges::reverse(loop);
      return loop;
    }
    for (int next : m_graph.leaving[m_edges[edge].to])
      if (before[next] < 0 && isFree(edge, next)) {
        before[next] = edge;
        queue.push({length + m_edges[next].weight, next});
      }
  }
  return {};
}

// Whether all curves at the faces have one on both sides.
bool LoopSearch::isWhole() const {
  return std::ranges::all_of(m_graph.leaving, [&](const std::vector<int>& edges) {
    const auto isUsed = [&](int edge) { return m_uses[edge].face >= 0; };
    return std::ranges::all_of(edges, isUsed) || std::ranges::none_of(edges, isUsed);
  });
}

// A short wall inside a body, such as a crate, may pass as a face, and then panels of the outside
// are missing. So where curves are left over, the same part of the network is searched again
// without doubtful loops. Those faces stay only if they are more, as the inner sides of a frame are
// doubtful, too, and if the first one has the first of their curves.
void LoopSearch::searchWithoutWalls() {
  const std::vector<GraphLoop> loops = std::exchange(m_loops, {});
  const std::vector<Use> uses = std::exchange(m_uses, std::vector<Use>(m_edges.size()));
  m_paths.clear();
  m_dividing.includeDoubtful();
  for (int seed = 0; m_loops.empty() && seed < int(m_edges.size()); seed += 2)
    if (uses[seed].face >= 0 || uses[opposite(seed)].face >= 0) searchFrom(seed);
  const auto firstUsed = std::ranges::find_if(m_uses, [](const Use& use) { return use.face >= 0; });
  if (m_loops.size() > loops.size() && firstUsed - m_uses.begin() == m_loops[0][0]) return;
  m_loops = loops;
  m_uses = uses;
}

// Other curves between the same two vertices.
std::vector<int> LoopSearch::besides(int edge) const {
  std::vector<int> others;
  for (int other : m_graph.leaving[m_edges[edge].from])
    if (other / 2 != edge / 2 && m_edges[other].to == m_edges[edge].to &&
        m_edges[other].corners == 0)
      others.push_back(other);
  return others;
}

// Whether two curves between the same two vertices are the sides of a face with others on both
// sides, such as a rib of a lantern. The end of a tube has others on one side only.
bool LoopSearch::isLeaf(int edge, int other) {
  return m_graph.leaving[m_edges[edge].from].size() > 3 &&
         m_graph.leaving[m_edges[edge].to].size() > 3 &&
         !m_dividing.contain({edge, opposite(other)});
}

bool LoopSearch::missesANearerCurve(const GraphLoop& loop) {
  for (size_t i = loop.size() == 2; i < loop.size(); ++i)  // of two curves the first is given
    if (missesANearerCurve(loop, i)) return true;
  return false;
}

// Of several curves between two vertices a face takes the one nearest to what lies across from it.
// So a tube of two half cylinders has two walls, and no sheet from the front of one end to the back
// of the other.
//
// Where there is a choice across as well, all walls together are to be short: those of an oblique
// or bent tube would else cross. The power decides where they all lie in a plane, or within some
// 18 degrees of it: there the inner curves belong together, and the outer ones.
bool LoopSearch::missesANearerCurve(const GraphLoop& loop, size_t side) {
  constexpr double kPower = 0.9, kRounding = 1e-6;
  const std::vector<int> others = besides(loop[side]);
  if (others.empty()) return false;
  const size_t count = loop.size();
  const int own = loop[side], across = loop[(side + count / 2) % count];
  std::vector<int> choice;
  if (count > 2 && count % 2 == 0) choice = besides(across);
  std::erase_if(choice, [&](int other) { return isLeaf(across, other); });
  const auto cost = [&](int edge) {
    const auto gapTo = [&](const Vec& p) {
      return std::pow(distance(m_edges[edge].middle, p), kPower);
    };
    double sum = gapTo(count % 2 ? m_edges[across].points.back() : m_edges[across].middle);
    for (int other : choice) sum -= gapTo(m_edges[other].middle) / choice.size();
    return sum;
  };
  const double enough = cost(own) - kRounding * std::pow(m_edges[own].weight, 2 * kPower);
  return std::ranges::any_of(others, [&](int other) {
    if (other / 2 == across / 2 || cost(other) >= enough) return false;
    if (m_uses[other].next == opposite(own)) return true;  // a leaf lies between them
    if (!isFree(previous(loop, side), other) || !isFree(other, loop[(side + 1) % count]))
      return false;
    GraphLoop nearer = loop;
    nearer[side] = other;
    return !m_dividing.contain(nearer);
  });
}

// The mean one, unit.
Vec LoopSearch::normalOf(const GraphLoop& loop) const {
  const Vec origin = m_edges[loop[0]].points[0];
  Vec normal;
  for (int edge : loop) {
    const std::vector<Vec>& points = m_edges[edge].points;
    for (size_t k = 1; k < points.size(); ++k)
      normal += cross(points[k - 1] - origin, points[k] - origin);
  }
  return unit(normal);
}

// The longer the way round and the more it turns, the larger.
double LoopSearch::sizeOf(const GraphLoop& loop) const {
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
  return length * turns;
}

// Whether all other curves of a corner leave between its sides and within 6 degrees of their plane.
// Sides that run straight on tell none, but the loop does.
bool LoopSearch::isFlatCorner(int in, int out, const Vec& normal) const {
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
bool LoopSearch::liesOnOthers(const GraphLoop& loop) const {
  constexpr double kBeside = 0.9;  // cosine: panels of a flat wall, which may meet at a bent curve
  const Vec normal = normalOf(loop);
  std::set<int> others;
  for (size_t i = 0; i < loop.size(); ++i) {
    const int in = previous(loop, i), out = loop[i];
    const int before = m_uses[opposite(in)].face, behind = m_uses[opposite(out)].face;
    if (isFlatCorner(in, out, normal)) others.insert({before, behind});
    if (m_edges[out].corners > 0 && behind >= 0 && normal * normalOf(m_loops[behind]) <= kBeside)
      others.insert(behind);
  }
  others.erase(-1);
  return others.size() > 1;
}

int LoopSearch::findOutline() const {
  int outline = -1;
  double most = 0;
  for (int i = 0; i < int(m_loops.size()); ++i)
    if (const double size = sizeOf(m_loops[i]); size > most && liesOnOthers(m_loops[i]))
      most = size, outline = i;
  return outline;
}

// Of the two faces at the first curve the one with fewer sides runs with it, or else the one whose
// next curve was drawn first, or lies nearer if there are but two.
bool LoopSearch::isTurned() const {
  const GraphLoop &own = m_loops[0], &other = m_loops[m_uses[opposite(own[0])].face];
  const auto rankOf = [&](const GraphLoop& loop, int next) {
    int sides = 0;
    for (int edge : loop) sides += 1 + m_edges[edge].corners;
    const double gap = sides == 2 ? distance(m_edges[next].middle, m_edges[own[0]].middle) : 0;
    return std::tuple(sides, gap, m_edges[next].curves.front().curve->id);
  };
  const size_t at = std::ranges::find(other, opposite(own[0])) - other.begin();
  return rankOf(other, opposite(previous(other, at))) < rankOf(own, own[1]);
}

// Drops the outline, and turns all faces if the first curve is to run with its other one.
void LoopSearch::finish() {
  int outline = findOutline();
  const int beyond = m_uses[opposite(m_loops[0][0])].face;
  if (beyond >= 0 && beyond != outline && (outline == 0 || isTurned())) {
    std::swap(m_loops[0], m_loops[beyond]);
    if (outline == 0) outline = beyond;
    for (GraphLoop& loop : m_loops) {
      std::ranges::reverse(loop);
      for (int& edge : loop) edge = opposite(edge);
    }
  }
  if (outline >= 0) m_loops.erase(m_loops.begin() + outline);
}

// Each starts with the curve of it that was drawn first.
std::vector<FaceLoop> LoopSearch::faces() const {
  std::vector<FaceLoop> faces;
  for (const GraphLoop& loop : m_loops) {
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
  return LoopSearch(segments).faces();
}

}  // namespace krModeling::surfacing
