#include "modeldefn/curvenet/surfacing/FaceLoops.h"

#include <queue>
#include <unordered_set>

#include "modeldefn/curvenet/surfacing/DividingLoops.h"
#include "modeldefn/curvenet/surfacing/PartTurns.h"
#include "modeldefn/curvenet/surfacing/SheetOutline.h"

// A face is a short loop that has the rest of the network on one side. So all loops grow side by
// side, and the shortest is closed first, unless parts of the network hang on both of its sides.
// Each direction of a curve serves one face, and every face that is found starts its curves the
// other way round. In the end the faces close the network. Then parts of it are turned round, such
// as flaps, where that gives more faces. Where the network is a sheet, one of them is its outline
// and is dropped.

namespace krModeling::surfacing {
namespace {

using namespace nqv;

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
  void searchAgain(size_t enough);

  std::vector<int> besides(int edge) const;
  bool isLeaf(int edge, int other);
  bool missesANearerCurve(const GraphLoop& loop);
  bool missesANearerCurve(const GraphLoop& loop, size_t side);

  void startAtFirstCurve();
  bool isTurned() const;
  void finish();

  const CurveGraph m_graph;
  const std::vector<GraphEdge>& m_edges = m_graph.edges;
  DividingLoops m_dividing{m_graph};
  FaceSet m_faces{m_graph};
  std::vector<Path> m_paths;
  std::priority_queue<Queued, std::vector<Queued>, std::greater<>> m_queue;
};

LoopSearch::LoopSearch(const CNetCrvTopo::Topology& topology) : m_graph(topology) {
  // The first curve that has a face decides which part of the network is built.
  for (int seed = 0; m_faces.loops.empty() && seed < int(m_edges.size()); seed += 2)
    searchFrom(seed);
  if (!isWhole()) searchWithoutWalls();
  if (m_faces.loops.empty()) return;
  turnParts(m_graph, m_faces);
  startAtFirstCurve();
  finish();
}

void LoopSearch::searchFrom(int edge) {
  push(edge, -1);
  do spread();
  while (closeLongLoop());
}

// A corner serves one face.
bool LoopSearch::isFree(int in, int out) const {
  return m_faces.on(out) < 0 && out != opposite(in) &&
         m_faces.uses[opposite(out)].next != opposite(in);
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
    bool isOpen = m_faces.on(path[0]) < 0 && m_paths.size() < mostPaths;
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
  m_faces.add(loop);
  for (int edge : loop)
    if (m_faces.beyond(edge) < 0) push(opposite(edge), -1);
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
    if (m_faces.on(first) >= 0 || m_faces.beyond(first) < 0 || seen.contains(first)) continue;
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
    const auto isUsed = [&](int edge) { return m_faces.on(edge) >= 0; };
    return std::ranges::all_of(edges, isUsed) || std::ranges::none_of(edges, isUsed);
  });
}

// A wall inside a body, such as a crate, may pass as a face, and then panels of the outside are
// missing. So where curves are left over, the same part of the network is searched again without
// such walls, and if that doesn't help, without all doubtful loops: the inner sides of a frame are
// doubtful, too.
void LoopSearch::searchWithoutWalls() {
  const size_t count = m_faces.loops.size();
  m_dividing.includeWalls();
  searchAgain(count);
  if (isWhole() || m_faces.loops.size() > count) return;
  m_dividing.includeDoubtful();
  searchAgain(count + 1);
}

// Keeps what it finds if that has enough faces.
void LoopSearch::searchAgain(size_t enough) {
  const FaceSet before = std::exchange(m_faces, FaceSet(m_graph));
  m_paths.clear();
  for (int seed = 0; m_faces.loops.empty() && seed < int(m_edges.size()); seed += 2)
    if (before.on(seed) >= 0 || before.beyond(seed) >= 0) searchFrom(seed);
  if (m_faces.loops.size() < enough) m_faces = before;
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
    if (m_faces.uses[other].next == opposite(own)) return true;  // a leaf lies between them
    if (!isFree(previous(loop, side), other) || !isFree(other, loop[(side + 1) % count]))
      return false;
    GraphLoop nearer = loop;
    nearer[side] = other;
    return !m_dividing.contain(nearer);
  });
}

// The face on the first curve that has one comes first, and runs with that curve.
void LoopSearch::startAtFirstCurve() {
  int first = 0;
  while (m_faces.on(first) < 0 && m_faces.beyond(first) < 0) first += 2;
  if (m_faces.on(first) < 0) m_faces.turn();
  const int face = m_faces.on(first);
  GraphLoop loop = m_faces.loops[face];
  std::ranges::rotate(loop, std::ranges::find(loop, first));
  m_faces.replace({face, 0}, {m_faces.loops[0], loop});
}

// Of the two faces at the first curve the one with fewer sides runs with it, or else the one whose
// next curve was drawn first, or lies nearer if there are but two.
bool LoopSearch::isTurned() const {
  const GraphLoop &own = m_faces.loops[0], &other = m_faces.loops[m_faces.beyond(own[0])];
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
  int outline = findOutline(m_graph, m_faces);
  const int beyond = m_faces.beyond(m_faces.loops[0][0]);
  if (beyond >= 0 && beyond != outline && (outline == 0 || isTurned())) {
    std::swap(m_faces.loops[0], m_faces.loops[beyond]);
    if (outline == 0) outline = beyond;
    m_faces.turn();
  }
  if (outline >= 0) m_faces.loops.erase(m_faces.loops.begin() + outline);
}

// Each starts with the curve of it that was drawn first.
std::vector<FaceLoop> LoopSearch::faces() const {
  std::vector<FaceLoop> faces;
  for (const GraphLoop& loop : m_faces.loops) {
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
