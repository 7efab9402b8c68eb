#include "modeldefn/curvenet/surfacing/FaceLoops.h"

#include <deque>
#include <limits>
#include <memory>
#include <queue>
#include <unordered_map>
#include <unordered_set>

#include "modeldefn/curvenet/surfacing/SplineTools.h"

// Faces are short cycles. Each direction of a curve serves one face, and every face that is found
// queues its curves the other way round. Of all queued edges the one with the shortest loop goes
// first, so that a loop round several faces finds its edges taken.
//
// An edge's loop is searched by iterative deepening A*, guided by a breadth-first search backwards.
// The queue holds the length of the edge's next round, which is a lower bound, since a shortest
// loop never gets shorter. Rounds stay near their edge: the time is linear in the number of faces.

namespace krModeling::surfacing {
namespace {

using namespace nqv;

constexpr double kStraight = 0.9962;  // cosine of 5 degrees: curves drawn as one run straight on
constexpr double kSameSide = 0.9;     // cosine, seen along a curve, of branches into one face
constexpr double kOutOfPlane = 0.1;   // sine, or triple product of unit tangents at a crease
// The ring of a leaf has two edges, and its walls have four, or more where the seams are in pieces.
constexpr int kCreaseLength = 8;
constexpr int kNever = std::numeric_limits<int>::max() / 2;
// When all loops below this length are taken, little but the outline is left to look at.
constexpr int kLongLoop = 32;
// A round that needs more steps is lost in a part of the network that hangs on a single vertex.
constexpr int kSpareSteps = 100'000;

// Edges 2 k and 2 k + 1 are curve k forwards and backwards.
struct Edge {
  int from, to;          // vertex ids
  Vec direction;         // unit, at the start
  int ahead = -1;        // the edge at its start that it runs on into with a slight bend
  bool crossed = false;  // other curves leave its start to both sides
  int overCrease = -1;   // the edge that leaves its start on the far side of a crease
  bool done = false;     // taken by a face, or of no use to any
  int leastLength = 0;   // of any loop through it
  int loop = -1, next = -1;
  int stepsBack = -1;  // edges between it and the edge being searched; -1 when not known
};

int opposite(int edge) { return edge ^ 1; }

using Ring = std::vector<int>;  // curves, sorted

// Which faces may be the foot of a part on another one. At their corners hang curves that lack a
// face, or have one that winds round much else.
enum class Feet {
  kAny,
  kJoined,   // such curves also join the corners
  kAtAnEnd,  // and one may be the corner of a sheet, where both walls of the part are found
};

class LoopSearch {
 public:
  // The rings given become no faces.
  explicit LoopSearch(const CNetCrvTopo::Topology& topology, std::vector<Ring> inner = {});

  const std::vector<Ring>& inner() const { return m_inner; }
  std::vector<FaceLoop> faces() const;
  int numFaces() const { return int(m_loops.size()); }
  int numMissing() const;
  std::vector<Ring> findFeet(Feet kind) const;
  // Whether a curve of the ring lacks a face on one side.
  bool isOpen(const Ring& ring) const {
    return std::ranges::any_of(ring, [&](int c) { return isLost(2 * c) || isLost(2 * c + 1); });
  }

 private:
  struct Step {
    int edge, length;  // of the path up to here
    size_t tried = 0;  // successors
  };
  struct Queued {
    int length, order, edge;
    auto operator<=>(const Queued&) const = default;
  };

  int findAhead(int edge, const std::vector<int>& leaving) const;
  void classifyVertex(const std::vector<int>& leaving);
  bool inLine(int a, int b) const {
    return m_edges[a].direction * m_edges[b].direction < -kStraight;
  }
  bool runsOn(int a, int b) const { return inLine(a, b) || m_edges[a].ahead == b; }
  // Without a face, or with one that winds round much else.
  bool isLost(int edge) const {
    const int loop = m_edges[edge].loop;
    return loop < 0 || int(m_loops[loop].size()) > kCreaseLength;
  }
  bool cornerIsTaken(int in, int out) const { return m_edges[opposite(out)].next == opposite(in); }
  bool mayFollow(int in, int out) const;
  // A loop over a crease counts as longer, so that the walls of a tube come before its rings. So
  // does one that is bent, and the sides of a bow come before its deck and frame as one face.
  int penalty(int in, int out) const {
    return m_edges[opposite(in)].overCrease == out ? kCreaseLength : 0;
  }

  int measureWayBack(int start, int longest);
  int search(int start, int length);
  bool isKnownBackwards(const std::vector<int>& loop) const;
  bool coversAFace(const std::vector<int>& loop) const;
  bool isDivided(const std::vector<int>& loop, double slant) const;
  bool isBent(const std::vector<int>& loop) const;
  bool coversACurve(const std::vector<int>& loop) const;
  bool missesANearerCurve(const std::vector<int>& loop) const;
  std::vector<Vec> middlesAcross(const std::vector<int>& loop, size_t side) const;
  Vec pointOf(int edge, double fraction) const;
  Vec normalOf(const std::vector<int>& loop) const;
  template <class Choice>
  int spreadMark(int mark, int vertex, const Choice& isChosen, std::vector<int>& marks) const;
  void run();
  void spread();
  void accept();
  void raiseBound(int edge, int length);

  const std::vector<Ring> m_inner;
  std::vector<CNetCrvTopo::Curve*> m_curves;
  std::vector<Edge> m_edges;
  std::vector<std::vector<int>> m_leaving;  // by vertex id
  std::vector<std::vector<int>> m_loops;
  std::priority_queue<Queued, std::vector<Queued>, std::greater<>> m_queue;
  int m_queuedCount = 0;

  std::vector<int> m_measured;  // edges with stepsBack
  std::vector<Step> m_path;
  std::vector<char> m_onPath;  // by vertex id
  std::vector<int> m_found;
};

Ring ringOf(const std::vector<int>& loop) {
  Ring curves;
  for (int edge : loop) curves.push_back(edge / 2);
  std::ranges::sort(curves);
  return curves;
}

LoopSearch::LoopSearch(const CNetCrvTopo::Topology& topology, std::vector<Ring> inner)
    : m_inner(std::move(inner)) {
  std::vector<int> forwardEdge;  // by curve id
  for (CNetCrvTopo::Curve* curve : topology.getCurves()) {
    forwardEdge.resize(curve->id + 1, int(m_edges.size()));
    m_curves.push_back(curve);
    const nq_spline* spline = curve->spline.get();
    const Interval domain = domainOf(spline);
    const int start = curve->refs[0]->vertex->id, end = curve->refs[1]->vertex->id;
    m_edges.push_back({start, end, unit(evaluate(spline, domain.t0).derivative)});
    m_edges.push_back({end, start, -unit(evaluate(spline, domain.t1).derivative)});
  }
  for (const CNetCrvTopo::Vertex* vertex : topology.getVertices()) {
    m_leaving.resize(vertex->id + 1);
    for (const CNetCrvTopo::VertexRef* ref : vertex->refs)
      m_leaving.back().push_back(forwardEdge[ref->curve->id] + (ref != ref->curve->refs[0]));
    classifyVertex(m_leaving.back());
  }
  // At a part's foot its walls bend, and a wall of the other one may run on.
  for (const Ring& ring : m_inner)
    for (int curve : ring)
      for (int vertex : {m_edges[2 * curve].from, m_edges[2 * curve].to})
        for (int edge : m_leaving[vertex])
          m_edges[edge].overCrease = -1, m_edges[edge].crossed = false;
  m_onPath.resize(m_leaving.size());
  run();
}

// Curves that were drawn as one still cross the others when a drag has bent them. Then each is the
// straightest way on for the other, and the rest doesn't leave to one side of them, as it does at
// an obtuse corner of a face. -1 without such an edge, and where inLine tells.
int LoopSearch::findAhead(int edge, const std::vector<int>& leaving) const {
  constexpr double kNearlyStraight = 0.866;  // cosine of 30 degrees
  constexpr double kOneSide = 0.94;          // cosine of 20 degrees off the mean direction
  const auto straightestFrom = [&](int from) {
    return std::ranges::min(
        leaving, {}, [&](int to) { return m_edges[from].direction * m_edges[to].direction; });
  };
  const int ahead = straightestFrom(edge);
  const Vec &a = m_edges[edge].direction, &b = m_edges[ahead].direction;
  if (inLine(edge, ahead) || a * b > -kNearlyStraight || straightestFrom(ahead) != edge) return -1;

  const Vec along = unit(a - b);
  const auto sideOf = [&](int other) {
    return other == edge || other == ahead ? Vec() : unit(across(m_edges[other].direction, along));
  };
  Vec sum;
  for (int other : leaving) sum += sideOf(other);
  const auto isAside = [&, mean = unit(sum)](int other) {
    return other != edge && other != ahead && sideOf(other) * mean < kOneSide;
  };
  return std::ranges::any_of(leaving, isAside) ? ahead : -1;
}

void LoopSearch::classifyVertex(const std::vector<int>& leaving) {
  if (leaving.size() < 4) return;
  for (int edge : leaving) m_edges[edge].ahead = findAhead(edge, leaving);
  for (int edge : leaving) {
    const Vec along = m_edges[edge].direction;
    int branches[2] = {-1, -1};  // to different sides
    const auto sideOf = [&](int branch) { return unit(across(m_edges[branch].direction, along)); };
    for (int other : leaving) {
      if (std::abs(m_edges[other].direction * along) > kStraight || m_edges[edge].ahead == other)
        continue;
      if (branches[0] < 0)
        branches[0] = other;
      else if (sideOf(other) * sideOf(branches[0]) < kSameSide)
        branches[1] = other;
    }
    if (branches[1] < 0) continue;
    m_edges[edge].crossed = true;

    Edge &a = m_edges[branches[0]], &b = m_edges[branches[1]];
    const bool goesOn = std::ranges::any_of(leaving, [&](int o) { return runsOn(edge, o); });
    if (leaving.size() == 4 && goesOn &&
        std::abs(cross(a.direction, b.direction) * along) > kOutOfPlane) {
      a.overCrease = branches[1];
      b.overCrease = branches[0];
    }
  }
}

// A face never runs straight over a crossing. A corner serves one face, but where only two curves
// meet: that is for coversAFace to judge.
bool LoopSearch::mayFollow(int in, int out) const {
  if (m_edges[in].done || m_edges[out].done || in / 2 == out / 2) return false;
  if (m_edges[out].crossed && runsOn(opposite(in), out)) return false;
  return !cornerIsTaken(in, out) || m_leaving[m_edges[out].from].size() == 2;
}

// Sets stepsBack as far as loops of `longest` edges need it; returns what holds for other edges.
int LoopSearch::measureWayBack(int start, int longest) {
  for (int edge : m_measured) m_edges[edge].stepsBack = -1;
  m_measured = {start};
  for (size_t i = 0; i < m_measured.size(); ++i) {
    const int edge = m_measured[i], steps = m_edges[edge].stepsBack + 1;
    if (steps + 2 > longest) return steps;
    for (int leaving : m_leaving[m_edges[edge].from]) {
      const int before = opposite(leaving);
      if (before == start || m_edges[before].stepsBack >= 0 || !mayFollow(before, edge)) continue;
      m_edges[before].stepsBack = steps;
      m_measured.push_back(before);
    }
  }
  return kNever;
}

// Looks for a loop of at most `length`. Returns that length with the loop in m_found, or else the
// next length worth trying.
int LoopSearch::search(int start, int length) {
  const int beyond =
      measureWayBack(start, length < kLongLoop ? std::max(4, 2 * length - 4) : kNever);
  const int origin = m_edges[start].from;
  int nextLength = kNever;
  const auto isWithin = [&](int least) {
    if (least > length) nextLength = std::min(nextLength, least);
    return least <= length;
  };

  m_path = {{start, 1}};
  for (long steps = kSpareSteps + 16L * length; !m_path.empty(); --steps) {
    Step& step = m_path.back();
    const int vertex = m_edges[step.edge].to;
    if (steps == 0) {
      nextLength = kNever;
      break;
    }
    if (vertex == origin && mayFollow(step.edge, start) &&
        isWithin(step.length + penalty(step.edge, start))) {
      m_found.clear();
      for (const Step& taken : m_path) m_found.push_back(taken.edge);
      if (isWithin(step.length + penalty(step.edge, start) + isBent(m_found)) &&
          !isKnownBackwards(m_found) && !missesANearerCurve(m_found) && !coversAFace(m_found) &&
          !coversACurve(m_found) && std::ranges::find(m_inner, ringOf(m_found)) == m_inner.end()) {
        nextLength = length;
        break;
      }
    }
    m_onPath[vertex] = vertex != origin && step.tried < m_leaving[vertex].size();
    if (!m_onPath[vertex]) {
      m_path.pop_back();
      continue;
    }
    const int next = m_leaving[vertex][step.tried++];
    if (!mayFollow(step.edge, next) || m_onPath[m_edges[next].to]) continue;
    const int soFar = step.length + penalty(step.edge, next) + 1;
    const int rest = m_edges[next].stepsBack >= 0 ? m_edges[next].stepsBack : beyond;
    if (isWithin(soFar + rest)) m_path.push_back({next, soFar});
  }
  for (const Step& step : m_path) m_onPath[m_edges[step.edge].to] = false;
  return nextLength;
}

// Whether the loop is a face that was found, the other way round.
bool LoopSearch::isKnownBackwards(const std::vector<int>& loop) const {
  for (size_t i = 0; i < loop.size(); ++i)
    if (m_edges[opposite(loop[(i + 1) % loop.size()])].next != opposite(loop[i])) return false;
  return true;
}

// The middle of what lies across from a side, and then those of other curves between the same two
// vertices. A side with such curves counts as across even if it isn't quite, since others may be
// in several pieces.
std::vector<Vec> LoopSearch::middlesAcross(const std::vector<int>& loop, size_t side) const {
  const size_t count = loop.size(), half = count / 2;
  for (size_t k = 0; k + 3 < count; ++k) {  // ever farther from the middle, not next to the side
    const int across = loop[(side + half + (k % 2 ? (k + 1) / 2 : count - k / 2)) % count];
    std::vector<Vec> middles{pointOf(across, 0.5)};
    for (int other : m_leaving[m_edges[across].from])
      if (other != across && m_edges[other].to == m_edges[across].to)
        middles.push_back(pointOf(other, 0.5));
    if (middles.size() > 1) return middles;
  }
  return {pointOf(loop[(side + half) % count], count % 2 ? 1 : 0.5)};
}

// Of several curves between two vertices a face takes the one nearest to what lies across from it,
// unless that gives a face that is there. So a tube of two half cylinders has two walls, and no
// sheet from the front of one end to the back of the other. The first edge is given.
//
// Where there is a choice across as well, all walls together are to be short: those of an oblique
// or bent tube would else cross. The power decides where they all lie in a plane, or within some
// 18 degrees of it: there the inner curves belong together, and the outer ones.
bool LoopSearch::missesANearerCurve(const std::vector<int>& loop) const {
  constexpr double kPower = 0.9;
  const auto isBetter = [&](size_t i, int other) {
    const std::vector<Vec> across = middlesAcross(loop, i);
    const auto cost = [&](int edge) {
      const Vec middle = pointOf(edge, 0.5);
      const auto gapTo = [&](const Vec& p) { return std::pow((middle - p).length(), kPower); };
      double sum = gapTo(across[0]);
      for (size_t k = 1; k < across.size(); ++k) sum -= gapTo(across[k]) / (across.size() - 1);
      return sum;
    };
    if (!(cost(other) < cost(loop[i]))) return false;
    std::vector<int> changed = loop;
    changed[i] = other;
    return !isKnownBackwards(changed);
  };
  for (size_t i = 1; i < loop.size(); ++i)
    for (int other : m_leaving[m_edges[loop[i]].from])
      if (other != loop[i] && other != opposite(loop[0]) &&
          m_edges[other].to == m_edges[loop[i]].to && isBetter(i, other))
        return true;
  return false;
}

// Two faces that share a sharp corner lie side by side if their normals agree, else back to back.
// Then they are the sides of a thin body, such as the bow of a boat, or a sheet and its outline,
// which is divided where the sheet is, or bends with it. The normals also agree where a sheet leans
// over its own outline, as at the rim of a trough.
bool LoopSearch::coversAFace(const std::vector<int>& loop) const {
  // Cosines. At a bow the other side's curves may lie between a panel's sides, but not square.
  constexpr double kSquare = 0.7, kAny = 2;
  int checked = -1;
  for (size_t i = 0; i < loop.size(); ++i) {
    const int in = loop[i], out = loop[(i + 1) % loop.size()];
    const int other = m_edges[opposite(in)].loop;
    if (other == checked || !cornerIsTaken(in, out) || inLine(opposite(in), out)) continue;
    const bool agree = normalOf(loop) * normalOf(m_loops[other]) > 0;
    if (isDivided(loop, agree ? kSquare : kAny)) return true;
    if (!agree) return isBent(loop);
    checked = other;
  }
  return false;
}

// Whether a curve leaves a corner of the loop between its sides, with at most `slant` as its cosine
// to each. An outline passes the ends of the curves that divide its sheet.
bool LoopSearch::isDivided(const std::vector<int>& loop, double slant) const {
  // The way from side to side over a curve in a flat sheet is no detour. In a dome it is one of up
  // to half the angle to the nearer side, in a body of about that angle.
  constexpr double kDetour = 0.5, kRounding = 1e-6;
  const auto angle = [](const Vec& a, const Vec& b) {
    return std::atan2(cross(a, b).length(), a * b);
  };
  for (size_t i = 0; i < loop.size(); ++i) {
    const int back = opposite(loop[i]), out = loop[(i + 1) % loop.size()];
    const Vec a = m_edges[back].direction, b = m_edges[out].direction;
    const auto isBetween = [&](int edge) {
      const Vec d = m_edges[edge].direction;
      const double toA = angle(a, d), toB = angle(d, b);
      return edge != back && edge != out && std::max(std::abs(d * a), std::abs(d * b)) <= slant &&
             toA + toB - angle(a, b) <= kDetour * std::min(toA, toB) + kRounding;
    };
    if (std::ranges::any_of(m_leaving[m_edges[out].from], isBetween)) return true;
  }
  return false;
}

// Whether one of the corners of the polygon through the loop's vertices lies in another plane.
bool LoopSearch::isBent(const std::vector<int>& loop) const {
  constexpr double kCorner = 0.5;   // sine; smaller ones tell no plane
  constexpr double kInPlane = 0.6;  // cosine between the planes of a corner and of the loop
  if (loop.size() < 4) return false;
  const Vec origin = pointOf(loop[0], 0);
  std::vector<Vec> sides;
  Vec normal;
  for (int edge : loop) {
    const Vec from = pointOf(edge, 0) - origin, to = pointOf(edge, 1) - origin;
    sides.push_back(unit(to - from));
    normal += cross(from, to);
  }
  for (size_t i = 0; i < loop.size(); ++i) {
    const Vec plane = cross(sides[i], sides[(i + 1) % loop.size()]);
    if (plane.length() > kCorner &&
        std::abs(plane * normal) < kInPlane * plane.length() * normal.length())
      return true;
  }
  return false;
}

// Whether a curve leaves one of the loop's corners between its sides and in their plane, and that
// is the loop's. So the outline of a square with its diagonals is no face, but the base of a
// pyramid is one. Sides that run straight on tell no plane.
bool LoopSearch::coversACurve(const std::vector<int>& loop) const {
  constexpr double kAlike = 0.5;  // cosine between the two planes
  const auto isAcross = [](const Vec& plane, const Vec& normal) {
    return plane * normal < -kAlike * plane.length() * normal.length();
  };
  for (size_t i = 0; i < loop.size(); ++i) {
    const int back = opposite(loop[i]), out = loop[(i + 1) % loop.size()];
    if (inLine(back, out)) continue;
    const Vec a = m_edges[back].direction, b = m_edges[out].direction, plane = cross(a, b);
    const double margin = kOutOfPlane * plane.length();
    const auto isBetween = [&](int edge) {
      const Vec d = m_edges[edge].direction;
      return cross(a, d) * plane > margin && cross(d, b) * plane > margin &&
             std::abs(d * plane) < margin;
    };
    if (std::ranges::any_of(m_leaving[m_edges[out].from], isBetween) &&
        isAcross(plane, normalOf(loop)))
      return true;
  }
  return false;
}

Vec LoopSearch::pointOf(int edge, double fraction) const {
  const nq_spline* spline = m_curves[edge / 2]->spline.get();
  return pointAt(spline, domainOf(spline).at(edge % 2 ? 1 - fraction : fraction));
}

// Newell's normal of the polygon through the curves' ends and middles.
Vec LoopSearch::normalOf(const std::vector<int>& loop) const {
  const Vec origin = pointOf(loop[0], 0);
  Vec normal, previous;
  for (int edge : loop)
    for (double fraction : {0.5, 1.0}) {
      const Vec point = pointOf(edge, fraction) - origin;
      normal += cross(previous, point);
      previous = point;
    }
  return normal;
}

void LoopSearch::accept() {
  for (size_t i = 0; i < m_found.size(); ++i) {
    Edge& edge = m_edges[m_found[i]];
    edge.done = true;
    edge.loop = int(m_loops.size());
    edge.next = m_found[(i + 1) % m_found.size()];
    if (!m_edges[opposite(m_found[i])].done)
      m_queue.push({0, m_queuedCount++, opposite(m_found[i])});
  }
  m_loops.push_back(m_found);
}

// No loop through the edge is shorter than `length`, nor then through the edges that can be reached
// by it alone. So an outline is searched once and not from each of its edges.
void LoopSearch::raiseBound(int edge, int length) {
  std::vector<int> pending;
  const auto raise = [&](int raised) {
    m_edges[raised].leastLength = length;
    m_edges[raised].done = length == kNever;
    pending.push_back(raised);
  };
  for (raise(edge); !pending.empty();) {
    const std::vector<int>& leaving = m_leaving[m_edges[pending.back()].to];
    pending.pop_back();
    for (int out : leaving) {
      const auto isShorterWay = [&](int other) {
        return m_edges[opposite(other)].leastLength < length && mayFollow(opposite(other), out);
      };
      if (!m_edges[out].done && m_edges[out].leastLength < length &&
          std::ranges::none_of(leaving, isShorterWay))
        raise(out);
    }
  }
}

void LoopSearch::run() {
  // The first curve that has a face decides which part of the network is built.
  for (int seed = 0; m_loops.empty() && seed < int(m_edges.size()); seed += 2) {
    m_queue.push({0, m_queuedCount++, seed});
    spread();
  }
}

std::vector<FaceLoop> LoopSearch::faces() const {
  std::vector<FaceLoop> faces(m_loops.size());
  for (size_t i = 0; i < faces.size(); ++i)
    for (int edge : m_loops[i]) faces[i].push_back({m_curves[edge / 2], edge % 2 == 1});
  return faces;
}

// Marks all vertices that hang together with one along the curves chosen. Returns the number of
// these curves less that of the vertices.
template <class Choice>
int LoopSearch::spreadMark(int mark, int vertex, const Choice& isChosen,
                           std::vector<int>& marks) const {
  std::vector<int> reached{vertex};
  marks[vertex] = mark;
  int numEdges = 0;
  for (size_t i = 0; i < reached.size(); ++i)
    for (int edge : m_leaving[reached[i]]) {
      if (!isChosen(edge)) continue;
      ++numEdges;
      if (std::exchange(marks[m_edges[edge].to], mark) != mark) reached.push_back(m_edges[edge].to);
    }
  return numEdges / 2 - int(reached.size());
}

// By Euler's formula, how many faces more a surface without tunnels has if it uses all curves that
// hang together with those found, and has the same open rims.
int LoopSearch::numMissing() const {
  if (m_loops.empty()) return 0;
  const auto isRim = [&](int edge) {
    return (m_edges[edge].loop < 0) != (m_edges[opposite(edge)].loop < 0);
  };
  std::vector<int> all(m_leaving.size()), rims(m_leaving.size());
  const int spare = spreadMark(
      1, m_edges[m_loops[0][0]].from, [](int) { return true; }, all);
  int numRims = 0;
  for (int edge = 0; edge < int(m_edges.size()); ++edge)
    if (isRim(edge) && !rims[m_edges[edge].from])
      ++numRims, spreadMark(1, m_edges[edge].from, isRim, rims);
  return spare + 2 - numRims - int(m_loops.size());
}

std::vector<Ring> LoopSearch::findFeet(Feet kind) const {
  const auto isHanging = [&](int edge) { return isLost(edge) || isLost(opposite(edge)); };
  std::vector<int> parts(m_leaving.size());
  for (int edge = 0; edge < int(m_edges.size()); ++edge)
    if (isHanging(edge) && !parts[m_edges[edge].from])
      spreadMark(edge + 1, m_edges[edge].from, isHanging, parts);
  const auto isFoot = [&](const std::vector<int>& loop) {
    int part = 0;
    bool mayEnd = kind == Feet::kAtAnEnd;
    for (int edge : loop) {
      const int vertex = m_edges[edge].from;
      const std::vector<int>& leaving = m_leaving[vertex];
      if (leaving.size() == 3 && std::exchange(mayEnd, false)) continue;
      if (leaving.size() <= 3 || std::ranges::none_of(leaving, [&](int e) { return isLost(e); }))
        return false;
      if (kind != Feet::kAny && part != 0 && part != parts[vertex]) return false;
      part = parts[vertex];
    }
    return part != 0;
  };
  std::vector<Ring> feet;
  for (const std::vector<int>& loop : m_loops)
    if (int(loop.size()) <= kCreaseLength && isFoot(loop)) feet.push_back(ringOf(loop));
  return feet;
}

void LoopSearch::spread() {
  while (!m_queue.empty()) {
    const Queued first = m_queue.top();
    m_queue.pop();
    if (m_edges[first.edge].done) continue;
    int length = m_edges[first.edge].leastLength;
    if (length <= first.length) length = search(first.edge, first.length);
    if (length == first.length) {
      accept();
      continue;
    }
    if (length >= kLongLoop) raiseBound(first.edge, length);
    if (length < kNever) m_queue.push({length, first.order, first.edge});
  }
}

// Where a block stands on a bar, the ring at its foot is as short a loop as its walls are, but lies
// inside the body. So the search is repeated without such rings as long as that closes gaps: first
// without all at once, if each gets a face on both sides, and then without one more at a time.
std::vector<FaceLoop> findFaces(const CNetCrvTopo::Topology& topology) {
  constexpr int kMostFailures = 8;  // each takes as long as the search itself
  auto best = std::make_unique<LoopSearch>(topology);
  const auto isBetterWithout = [&](const std::vector<Ring>& feet) {
    std::vector<Ring> inner = best->inner();
    inner.insert(inner.end(), feet.begin(), feet.end());
    auto next = std::make_unique<LoopSearch>(topology, std::move(inner));
    const auto isOpen = [&](const Ring& foot) { return next->isOpen(foot); };
    if (next->numMissing() >= best->numMissing() || next->numFaces() <= best->numFaces() ||
        (feet.size() > 1 && std::ranges::any_of(feet, isOpen)))
      return false;
    best = std::move(next);
    return true;
  };
  if (const std::vector<Ring> feet = best->findFeet(Feet::kJoined); feet.size() > 1)
    isBetterWithout(feet);
  for (Feet kind : {Feet::kAny, Feet::kAtAnEnd}) {
    std::vector<Ring> feet = best->findFeet(kind);
    for (int failures = 0; best->numMissing() > 0 && !feet.empty() && failures < kMostFailures;) {
      const std::vector<Ring> foot{feet.back()};
      feet.pop_back();
      if (isBetterWithout(foot))
        feet = best->findFeet(kind);
      else
        ++failures;
    }
  }
  return best->faces();
}

// Curves that were drawn in pieces are searched as one each, so that the faces don't depend on
// where they were cut. Joints are vertices where two curves meet and run straight on.
class JoinedCurves {
 public:
  explicit JoinedCurves(const CNetCrvTopo::Topology& segments);

  std::vector<FaceLoop> findLoops() const;

 private:
  static bool isJoint(const CNetCrvTopo::Vertex& vertex);
  static FaceLoop chainThrough(CNetCrvTopo::Curve* curve);
  static krNQ::NQSharedHandle<nq_spline> join(const FaceLoop& chain);
  void add(const FaceLoop& chain);

  CNetCrvTopo::Topology m_whole;
  std::unordered_map<const CNetCrvTopo::Vertex*, CNetCrvTopo::Vertex*> m_vertices;
  std::unordered_map<const CNetCrvTopo::Curve*, FaceLoop> m_pieces;
};

JoinedCurves::JoinedCurves(const CNetCrvTopo::Topology& segments) {
  for (const CNetCrvTopo::Vertex* vertex : segments.getVertices())
    m_vertices[vertex] = m_whole.createVertex(vertex->position);
  std::unordered_set<const CNetCrvTopo::Curve*> added;
  for (CNetCrvTopo::Curve* curve : segments.getCurves()) {
    if (added.contains(curve)) continue;
    const FaceLoop chain = chainThrough(curve);
    for (const LoopEdge& piece : chain) added.insert(piece.curve);
    add(chain);
  }
}

bool JoinedCurves::isJoint(const CNetCrvTopo::Vertex& vertex) {
  if (vertex.refs.size() != 2) return false;
  Vec directions[2];
  for (int i = 0; i < 2; ++i) {
    const CNetCrvTopo::Curve& curve = *vertex.refs[i]->curve;
    const bool atEnd = vertex.refs[i] != curve.refs[0];
    const Vec along =
        evaluate(curve.spline.get(), domainOf(curve.spline.get()).at(atEnd)).derivative;
    directions[i] = unit(atEnd ? -along : along);
  }
  return directions[0] * directions[1] < -kStraight;
}

// The pieces that hang together with a curve over joints, in its direction.
FaceLoop JoinedCurves::chainThrough(CNetCrvTopo::Curve* curve) {
  std::deque<LoopEdge> chain{{curve, false}};
  const auto beyond = [](const CNetCrvTopo::Vertex& joint, const LoopEdge& edge) {
    return joint.refs[joint.refs[0]->curve == edge.curve]->curve;
  };
  while (isJoint(*chain.back().end())) {
    const CNetCrvTopo::Vertex* joint = chain.back().end();
    CNetCrvTopo::Curve* next = beyond(*joint, chain.back());
    if (next == curve) return {chain.begin(), chain.end()};
    chain.push_back({next, next->refs[0]->vertex != joint});
  }
  while (isJoint(*chain.front().start())) {
    const CNetCrvTopo::Vertex* joint = chain.front().start();
    CNetCrvTopo::Curve* next = beyond(*joint, chain.front());
    chain.push_front({next, next->refs[0]->vertex == joint});
  }
  return {chain.begin(), chain.end()};
}

// Null also for closed curves in pieces, since the search needs two ends.
krNQ::NQSharedHandle<nq_spline> JoinedCurves::join(const FaceLoop& chain) {
  if (chain.size() == 1) return chain[0].curve->spline;
  if (chain.front().start() == chain.back().end()) return {};
  std::vector<OwnedSpline> pieces;
  for (const LoopEdge& piece : chain) {
    const nq_spline* spline = piece.curve->spline.get();
    pieces.push_back(copyOnto(spline, {0, lengthOf(spline)}, piece.reversed));
  }
  return joinSplines(std::move(pieces)).release();
}

void JoinedCurves::add(const FaceLoop& chain) {
  const krNQ::NQSharedHandle<nq_spline> spline = join(chain);
  if (!spline) {
    for (const LoopEdge& piece : chain) add({{piece.curve, false}});
    return;
  }
  m_pieces[m_whole.createCurve(spline, m_vertices[chain.front().start()],
                               m_vertices[chain.back().end()])] = chain;
}

std::vector<FaceLoop> JoinedCurves::findLoops() const {
  std::vector<FaceLoop> loops = findFaces(m_whole);
  for (FaceLoop& loop : loops) {
    FaceLoop inPieces;
    for (const LoopEdge& edge : loop) {
      FaceLoop pieces = m_pieces.at(edge.curve);
      if (edge.reversed) {
        std::ranges::reverse(pieces);
        for (LoopEdge& piece : pieces) piece.reversed = !piece.reversed;
      }
      inPieces.insert(inPieces.end(), pieces.begin(), pieces.end());
    }
    loop = std::move(inPieces);
  }
  return loops;
}

}  // namespace

std::vector<FaceLoop> findFaceLoops(const CNetCrvTopo::Topology& segments) {
  return JoinedCurves(segments).findLoops();
}

}  // namespace krModeling::surfacing
