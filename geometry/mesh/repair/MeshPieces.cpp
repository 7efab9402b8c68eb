// All sides at one place of an edge are joined in pairs, the surest first: two that have the edge's
// vertices for themselves; two that hang together around both its ends already, as where a surface
// touches itself; and the rest by their angles around the edge. That takes the time of a sort.
//
// Of these, neighbours that are wound alike come first. So a surface that has one side only, if
// just because slivers are wound wrongly, is cut where its winding changes, and not right across.

#include "geometry/mesh/repair/MeshPieces.h"

#include <algorithm>
#include <array>
#include <cstdint>
#include <random>
#include <ranges>
#include <unordered_map>
#include <utility>

#include "geometry/mesh/connectivity/EdgeSides.h"
#include "geometry/mesh/connectivity/MeshPlaces.h"
#include "geometry/mesh/elements/EdgeOrder.h"
#include "geometry/mesh/elements/JoinedSets.h"
#include "geometry/mesh/elements/TriangleEdges.h"
#include "krLinear/operations.h"

namespace krGeom {
namespace {

int endOf(int side) { return side - side % 3 + nextCorner(side % 3); }
int topOf(int side) { return side - side % 3 + previousCorner(side % 3); }

class SideJoiner {
 public:
  using Sides = std::span<const int>;  // at one place

  SideJoiner(const CompactMesh& mesh, const MeshPlaces& places)
      : m_mesh(mesh), m_places(places), m_partners(3 * mesh.getNumTriangles(), -1) {}

  void joinOwn(Sides sides);
  void joinAroundEnds(Sides sides);
  void joinByAngle(Sides sides);
  void findLeaves(const MeshPieces& pieces);
  void findOdd(const MeshPieces& pieces);
  bool untangle(Sides sides);
  void rebuild();
  void openCuts();

  // Whether they pass their edge in opposite directions.
  bool areWoundAlike(int side, int other) const { return placeAt(side) != placeAt(other); }
  bool isOpen(int side) const { return m_partners[side] < 0; }
  int fanOf(int corner) { return m_fans.find(corner); }
  int lowestOf(int triangle) { return m_windings.find(2 * triangle) / 2; }        // in its piece
  bool isTurned(int triangle) { return m_windings.find(2 * triangle) % 2 != 0; }  // against that

 private:
  int placeAt(int corner) const { return m_places(m_mesh.getTrianglesRaw()[corner]); }
  bool join(int side, int other);
  bool connect(int side, int other);
  template <class KeyOf>
  std::vector<std::vector<int>> groupByEnds(Sides sides, const KeyOf& keyOf) const;
  void pairByAngle(const std::vector<int>& sides);

  const CompactMesh& m_mesh;
  const MeshPlaces& m_places;
  std::vector<int> m_partners;
  JoinedSets m_fans;                // of corners
  JoinedSets m_windings;            // each triangle t as it is, 2 t, and turned over, 2 t + 1
  std::vector<bool> m_isChanged;    // fans, since they were built
  JoinedSets m_leaves;              // of triangles
  std::vector<bool> m_isLeaf;       // by the lowest triangle
  std::vector<int> m_numFreeEdges;  // of each triangle in a leaf
  std::vector<bool> m_isOdd;        // triangles
};

// False for two with the same corners. If they have only the edge's vertices in common, they are
// neighbours in the mesh, and enclose nothing there.
bool SideJoiner::join(int side, int other) {
  const int* const vertices = m_mesh.getTrianglesRaw();
  const auto [a, b] = std::minmax(vertices[side], vertices[endOf(side)]);
  const auto [c, d] = std::minmax(vertices[other], vertices[endOf(other)]);
  const bool areAlike = a == c && b == d ? vertices[topOf(side)] == vertices[topOf(other)]
                                         : placeAt(topOf(side)) == placeAt(topOf(other));
  return !areAlike && connect(side, other);
}

// False for those that would give a piece one side only.
bool SideJoiner::connect(int side, int other) {
  const int t = 2 * (side / 3), u = 2 * (other / 3);
  const bool alike = placeAt(side) == placeAt(other);  // so one is turned over
  if (m_windings.find(t) == m_windings.find(u + !alike)) return false;
  m_windings.join(t, u + alike), m_windings.join(t + 1, u + !alike);
  m_fans.join(side, alike ? other : endOf(other));
  m_fans.join(endOf(side), alike ? endOf(other) : other);
  m_partners[side] = other, m_partners[other] = side;
  return true;
}

// Those that have the same keys at both ends.
template <class KeyOf>
std::vector<std::vector<int>> SideJoiner::groupByEnds(Sides sides, const KeyOf& keyOf) const {
  std::vector<std::array<int, 3>> sorted;
  for (const int side : sides) {
    const int a = keyOf(side), b = keyOf(endOf(side));
    const bool isForward = placeAt(side) == placeAt(sides[0]);
    sorted.push_back({isForward ? a : b, isForward ? b : a, side});
  }
  std::ranges::sort(sorted);
  std::vector<std::vector<int>> groups;
  for (std::size_t i = 0; i < sorted.size(); ++i) {
    if (i == 0 || sorted[i][0] != sorted[i - 1][0] || sorted[i][1] != sorted[i - 1][1])
      groups.emplace_back();
    groups.back().push_back(sorted[i][2]);
  }
  return groups;
}

void SideJoiner::joinOwn(Sides sides) {
  if (sides.size() == 2) {
    join(sides[0], sides[1]);
    return;
  }
  const auto vertexAt = [this](int corner) { return m_mesh.getTrianglesRaw()[corner]; };
  for (const std::vector<int>& own : groupByEnds(sides, vertexAt)) {
    if (own.size() == 2 && areWoundAlike(own[0], own[1])) join(own[0], own[1]);
  }
}

void SideJoiner::joinAroundEnds(Sides sides) {
  const auto fanAt = [this](int corner) { return m_fans.find(corner); };
  for (std::vector<int>& around : groupByEnds(sides, fanAt)) {
    std::erase_if(around, [this](int side) { return !isOpen(side); });
    if (around.size() == 2) join(around[0], around[1]);
  }
}

// Leaves are two or more triangles on each other that lead to an edge where there is nothing else.
void SideJoiner::findLeaves(const MeshPieces& pieces) {
  m_isLeaf.resize(m_mesh.getNumTriangles());
  m_numFreeEdges.resize(m_mesh.getNumTriangles());
  std::vector<int> ends, tops;
  for (int edge = 0; edge < pieces.numEdges(); ++edge) {
    const Sides sides = pieces.sidesAt(edge);
    tops.clear();
    for (const int side : sides) tops.push_back(placeAt(topOf(side)));
    std::ranges::sort(tops);
    const auto numFirst = std::ranges::count(tops, tops.front());
    const auto numLast = std::ranges::count(tops, tops.back());
    const int numOthers = int(tops.size() - numFirst);
    const bool isEnd = numOthers == 0;
    if (numFirst < 2 || (!isEnd && (numOthers < 2 || numLast != numOthers))) continue;
    if (isEnd) ends.push_back(sides[0] / 3);
    for (const int side : sides) {
      m_leaves.join(sides[0] / 3, side / 3);
      m_numFreeEdges[side / 3] += isEnd;
    }
  }
  for (const int t : ends) m_isLeaf[m_leaves.find(t)] = true;
}

// Odd triangles pass all their edges the way that too many do, as one that is turned where closed
// bodies touch. So they are paired as if they were turned back, which evens these edges out. Where
// triangles lie on each other, any of them may be the odd one: then none is.
void SideJoiner::findOdd(const MeshPieces& pieces) {
  m_isOdd.resize(m_mesh.getNumTriangles());
  const auto wayOf = [this](int side) { return placeAt(side) < placeAt(endOf(side)) ? 1 : -1; };
  std::vector<int> edgeOf(m_partners.size()), surplus(pieces.numEdges());
  std::vector<int> tops;
  for (int edge = 0; edge < pieces.numEdges(); ++edge) {
    tops.clear();
    for (const int side : pieces.sidesAt(edge)) {
      edgeOf[side] = edge, surplus[edge] += wayOf(side);
      tops.push_back(placeAt(topOf(side)));
    }
    std::ranges::sort(tops);
    if (tops.size() % 2 != 0 || std::ranges::adjacent_find(tops) != tops.end()) return;
  }
  for (int t = 0; t < m_mesh.getNumTriangles(); ++t) {
    const int sides[] = {3 * t, 3 * t + 1, 3 * t + 2};
    const auto isTooMuch = [&](int side) { return surplus[edgeOf[side]] * wayOf(side) > 1; };
    m_isOdd[t] = !pieces.isCollapsed(t) && std::ranges::all_of(sides, isTooMuch);
    if (!m_isOdd[t]) continue;
    for (const int side : sides) surplus[edgeOf[side]] -= 2 * wayOf(side);
  }
}

// Leaves that hang on a surface are paired by themselves. Single triangles don't go on there.
void SideJoiner::joinByAngle(Sides sides) {
  std::vector<int> leaves, others;
  for (const int side : sides)
    (m_isLeaf[m_leaves.find(side / 3)] ? leaves : others).push_back(side);
  if (others.size() > 1)
    std::erase_if(leaves, [this](int side) { return m_numFreeEdges[side / 3] == 2; });
  for (std::vector<int>* all : {&leaves, &others})
    std::erase_if(*all, [this](int side) { return !isOpen(side); });
  if (others.size() == 1) leaves.push_back(others[0]);
  if (others.size() > 1) pairByAngle(others);
  if (leaves.size() > 1) pairByAngle(leaves);
}

void SideJoiner::pairByAngle(const std::vector<int>& sides) {
  const int from = placeAt(sides[0]), to = placeAt(endOf(sides[0]));
  const auto at = [&](int place) { return m_mesh.getVertices()[place].asPoint(); };
  std::vector<EdgeSide> around;
  for (const int side : sides)
    around.push_back(
        {at(placeAt(topOf(side))) - at(from), (placeAt(side) == from) != m_isOdd[side / 3]});
  const std::vector<int> partners = pairEdgeSides(at(to) - at(from), around);
  for (int i = 0; i < int(sides.size()); ++i) {
    if (partners[i] > i) join(sides[i], sides[partners[i]]);
  }
  // Copies of one triangle may have been paired with each other.
  std::vector<int> open = sides;
  std::erase_if(open, [this](int side) { return !isOpen(side); });
  for (std::size_t i = 0; i < open.size(); ++i) {
    for (std::size_t k = i + 1; k < open.size() && isOpen(open[i]); ++k) {
      if (isOpen(open[k])) join(open[i], open[k]);
    }
  }
}

// Where a surface comes back to an edge around both its ends, vertices can't tell one pass from the
// other. So the sides change their partners, or an open one is cut off. Returns whether any did.
bool SideJoiner::untangle(Sides sides) {
  const auto fanAt = [this](int corner) { return m_fans.find(corner); };
  const auto isForward = [&](int side) {
    return (placeAt(side) == placeAt(sides[0])) != isTurned(side / 3);
  };
  for (const std::vector<int>& own : groupByEnds(sides, fanAt)) {
    const int ends[] = {fanAt(own[0]), fanAt(endOf(own[0]))};
    if (own.size() < 3 || m_isChanged[ends[0]] || m_isChanged[ends[1]]) continue;
    const auto open = std::ranges::find_if(own, [this](int side) { return isOpen(side); });
    const int side = open != own.end() ? *open : own[0];
    const auto next = std::ranges::find_if(own, [&](int other) {
      return other != m_partners[side] && isForward(other) != isForward(side);
    });
    if (open != own.end()) {
      int& beside = m_partners[endOf(side)];
      if (beside < 0) continue;
      m_partners[beside] = -1, beside = -1;
    } else if (next != own.end()) {
      const int partner = m_partners[side], left = m_partners[*next];
      m_partners[side] = *next, m_partners[*next] = side;
      m_partners[partner] = left, m_partners[left] = partner;
    } else {
      continue;
    }
    for (const int fan : ends) m_isChanged[fan] = true;
    return true;
  }
  return false;
}

// After partners have changed.
void SideJoiner::rebuild() {
  m_windings = {}, m_fans = {};
  m_isChanged.assign(m_partners.size(), false);
  std::vector<int> partners(m_partners.size(), -1);
  partners.swap(m_partners);
  for (const bool areAlike : {true, false}) {
    for (int side = 0; side < int(partners.size()); ++side) {
      if (partners[side] > side && areWoundAlike(side, partners[side]) == areAlike)
        connect(side, partners[side]);
    }
  }
}

// Where sides have vertices of their own, though these agree.
void SideJoiner::openCuts() {
  const VertexChannels channels(m_mesh);
  const int* const vertices = m_mesh.getTrianglesRaw();
  bool isAny = false;
  for (int side = 0; side < int(m_partners.size()); ++side) {
    const int other = m_partners[side];
    if (other < side) continue;
    const bool alike = placeAt(side) == placeAt(other);
    const int a = vertices[side], b = vertices[endOf(side)];
    const int c = vertices[alike ? other : endOf(other)];
    const int d = vertices[alike ? endOf(other) : other];
    if ((a != c || b != d) && channels.agree(a, c) && channels.agree(b, d))
      m_partners[side] = m_partners[other] = -1, isAny = true;
  }
  if (isAny) rebuild();
}

}  // namespace

MeshPieces::MeshPieces(const CompactMesh& mesh, MeshSeams::Kind kind)
    : MeshPieces(mesh, kind, false) {}

MeshPieces MeshPieces::ofRuns(const CompactMesh& mesh) {
  return MeshPieces(mesh, MeshSeams::kSeamsAndCuts, true);
}

MeshPieces::MeshPieces(const CompactMesh& mesh, MeshSeams::Kind kind, bool isByRuns) {
  const MeshPlaces places(mesh);
  const CompactMesh surface = meshJoinPlaces(mesh, places);
  gatherSides(surface);
  if (isByRuns) separateRuns(findRuns(surface));
  SideJoiner joiner(mesh, places);
  std::vector<int> crowded, turned;  // at these one of two neighbours is
  for (int edge = 0; edge < numEdges(); ++edge) {
    const std::span<const int> sides = sidesAt(edge);
    if (sides.size() > 2) crowded.push_back(edge);
    if (sides.size() == 2 && !joiner.areWoundAlike(sides[0], sides[1]))
      turned.push_back(edge);
    else if (sides.size() > 1)
      joiner.joinOwn(sides);
  }
  for (const int edge : turned) joiner.joinOwn(sidesAt(edge));
  if (!crowded.empty()) joiner.findLeaves(*this), joiner.findOdd(*this);
  for (const int edge : crowded) joiner.joinAroundEnds(sidesAt(edge));
  for (const int edge : crowded) {
    joiner.joinAroundEnds(sidesAt(edge));  // what has come together meanwhile
    joiner.joinByAngle(sidesAt(edge));
  }
  constexpr int kMostRounds = 30;
  bool isTangled = !crowded.empty();
  for (int round = 0; isTangled && round < kMostRounds; ++round) {
    joiner.rebuild();
    isTangled = false;
    for (const int edge : crowded) isTangled = joiner.untangle(sidesAt(edge)) || isTangled;
  }
  if (isTangled) joiner.rebuild();
  if (kind == MeshSeams::kSeams && places.areShared()) joiner.openCuts();

  std::vector<int> numbers(mesh.getNumTriangles());
  for (int t = 0; t < mesh.getNumTriangles(); ++t) {
    const int lowest = joiner.lowestOf(t);
    if (lowest == t) numbers[t] = m_size++;
    m_pieceOf.push_back(numbers[lowest]);
    m_isTurned.push_back(joiner.isTurned(t));
  }
  for (int side = 0; side < 3 * mesh.getNumTriangles(); ++side) {
    m_isOpen.push_back(joiner.isOpen(side));
    m_fanOf.push_back(joiner.fanOf(side));
  }
}

// The surface runs from place to place.
void MeshPieces::gatherSides(const CompactMesh& surface) {
  for (int t = 0; t < surface.getNumTriangles(); ++t)
    m_isCollapsed.push_back(repeatsVertex(surface.getTriangles()[t]));
  Array<MeshLine> edges = triangleEdges(surface);
  const Array<int> order = sortEdges(surface.getNumVertices(), edges);
  m_firstSide = {0};
  for (int i = 0; i < order.size(); ++i) {
    if (!m_isCollapsed[order[i] / 3]) m_sides.push_back(order[i]);
    const bool isLast = i + 1 == order.size() || !sameEnds(edges[order[i]], edges[order[i + 1]]);
    if (isLast && int(m_sides.size()) > m_firstSide.back())
      m_firstSide.push_back(int(m_sides.size()));
  }
}

// A run is closed if as much is open after it as was before. That is told by a sum: each edge has a
// random number, which one way over it adds and the other one takes away. At the first triangle of
// a run all three sides come back later, and at the last one all did so before: no others are
// asked.
std::vector<int> MeshPieces::findRuns(const CompactMesh& surface) const {
  const int* const vertices = surface.getTrianglesRaw();
  std::mt19937_64 random;
  std::vector<std::uint64_t> changes(surface.getNumTriangles());
  std::vector<std::array<std::uint8_t, 2>> numBack(changes.size());  // sides, before and later
  for (int edge = 0; edge < numEdges(); ++edge) {
    const std::uint64_t number = random();
    const std::span<const int> sides = sidesAt(edge);  // by their triangles
    const auto isForward = [&](int side) { return vertices[side] < vertices[endOf(side)]; };
    const auto count = [&](int time, const auto& inOrder) {
      bool isPassed[2] = {};
      for (const int side : inOrder) {
        numBack[side / 3][time] += isPassed[!isForward(side)];
        isPassed[isForward(side)] = true;
      }
    };
    count(0, sides), count(1, sides | std::views::reverse);
    for (const int side : sides) changes[side / 3] += isForward(side) ? number : -number;
  }
  std::vector<int> runOf(changes.size()), open;                 // triangles that are in no run yet
  std::vector<std::uint64_t> starts;                            // sums before them
  std::unordered_map<std::uint64_t, std::size_t> numOpen = {};  // at each of these
  std::uint64_t sum = 0;
  for (int t = 0, run = 1; t < int(changes.size()); ++t) {
    if (numBack[t][1] == 3 && numOpen.try_emplace(sum, open.size()).second) starts.push_back(sum);
    open.push_back(t);
    sum += changes[t];
    const auto start = numBack[t][0] == 3 ? numOpen.find(sum) : numOpen.end();
    if (start == numOpen.end()) continue;
    for (; open.size() > start->second; open.pop_back()) runOf[open.back()] = run;
    for (; starts.back() != sum; starts.pop_back()) numOpen.erase(starts.back());
    ++run;
  }
  return runOf;
}

// Sides of other runs are at another edge.
void MeshPieces::separateRuns(const std::vector<int>& runOf) {
  const auto runAt = [&](int side) { return runOf[side / 3]; };
  std::vector<int> firstSide = {0};
  for (int edge = 0; edge < numEdges(); ++edge) {
    const std::span sides(m_sides.data() + m_firstSide[edge],
                          m_sides.data() + m_firstSide[edge + 1]);
    std::ranges::stable_sort(sides, {}, runAt);
    for (std::size_t i = 1; i <= sides.size(); ++i) {
      if (i == sides.size() || runAt(sides[i]) != runAt(sides[i - 1]))
        firstSide.push_back(m_firstSide[edge] + int(i));
    }
  }
  m_firstSide.swap(firstSide);
}

}  // namespace krGeom
