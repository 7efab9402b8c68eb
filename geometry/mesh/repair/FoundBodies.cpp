#include "geometry/mesh/repair/FoundBodies.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <functional>
#include <map>
#include <numeric>
#include <optional>
#include <random>
#include <span>

#include "geometry/mesh/elements/JoinedSets.h"
#include "geometry/mesh/repair/CrossingLines.h"
#include "geometry/mesh/repair/FloatLengths.h"
#include "geometry/space/TouchingBoxes.h"
#include "krLinear/operations.h"

namespace krGeom {
namespace {

using krLinear::Point;
using krLinear::Range3d;
using krLinear::Vector;

constexpr double kNearlyAll = 0.98;  // of a surface

class BodyFinder {
 public:
  explicit BodyFinder(GrownPieces& pieces) : m_pieces(pieces) {
    growBySize();
    findLines();
  }

  FoundBodies find();
  bool hasTouchingBodies() const;

 private:
  void growBySize();
  void findLines();
  std::vector<std::pair<int, int>> findTwins() const;
  bool isInSheet(int piece) const;
  int findAround(int piece, std::vector<int>& holders) const;
  using Samples = std::vector<std::array<Point, 2>>;  // just within and just beyond
  Samples findSamples(int piece) const;
  std::array<double, 2> findShares(const Samples& samples, int other) const;
  // Within alone, a plug that fits would have its socket; beyond alone, the bowl of an ashtray
  // would be solid.
  static bool isMost(double within, double beyond) { return within + beyond > 1.2; }
  bool liesMostlyIn(int piece, int other) const {
    const auto [within, beyond] = findShares(findSamples(piece), other);
    return isMost(within, beyond);
  }
  bool isHollowTurned(int shell) const;
  bool isTurnedAlone(int piece) const;
  void turn(int piece, FoundBodies& found);
  void sort(FoundBodies& found);

  GrownPieces& m_pieces;
  std::vector<int> m_bySize;  // the largest first
  // Those whose boxes touch that of each piece, also by size; only if any body is inside out.
  std::vector<std::vector<int>> m_near;
  std::vector<std::pair<int, int>> m_touching, m_twins;
  std::vector<bool> m_isCut;  // by others
  std::vector<bool> m_isInsideOut;
  bool m_isAnyFacingOut = false;
  std::vector<int> m_around;  // the bodies that cavities are in; -1 for all else
  std::optional<CrossingLines> m_lines;
};

// All become larger, smaller ones more, so that one that lies flush in a side of another comes out
// of it.
void BodyFinder::growBySize() {
  const int n = m_pieces.size();
  m_bySize.resize(n);
  std::iota(m_bySize.begin(), m_bySize.end(), 0);
  std::ranges::stable_sort(m_bySize, std::greater<>(),
                           [this](int i) { return std::abs(m_pieces[i].volume); });
  std::vector<double> shares(n);
  for (int k = 0; k < n; ++k) {
    const GrownPieces::Piece& piece = m_pieces[m_bySize[k]];
    const double place = double(k + 1) / n;
    shares[m_bySize[k]] = piece.isBody ? std::copysign((1 + place) / 2, piece.volume) : place / 4;
  }
  m_pieces.grow(shares);
}

// Between two bodies, and between one that is inside out and anything. That takes hardly any time
// where these are apart.
void BodyFinder::findLines() {
  const int n = m_pieces.size();
  const CompactMesh& surface = m_pieces.surface();
  const auto isInsideOut = [this](int i) { return m_pieces[i].isTool(); };
  const bool isAnyInsideOut = std::ranges::any_of(m_bySize, isInsideOut);
  m_isAnyFacingOut = std::ranges::any_of(
      m_bySize, [this](int i) { return m_pieces[i].isBody && m_pieces[i].volume > 0; });
  std::vector<Range3d> boxes(n), others(n);
  for (int i = 0; i < n; ++i) {
    if (m_pieces[i].isBody || isAnyInsideOut) boxes[i] = m_pieces[i].box;
  }
  m_near.resize(n);
  forEachTouchingPair(boxes, [&](int i, int k) {
    if ((!m_pieces[i].isBody || !m_pieces[k].isBody) && !isInsideOut(i) && !isInsideOut(k)) return;
    others[i].unite(boxes[k]), others[k].unite(boxes[i]);
    if (isAnyInsideOut) m_near[i].push_back(k), m_near[k].push_back(i);
  });
  std::vector<int> ranks(n);
  for (int k = 0; k < n; ++k) ranks[m_bySize[k]] = k;
  for (std::vector<int>& near : m_near)
    std::ranges::sort(near, {}, [&](int i) { return ranks[i]; });
  BitVector isWanted(surface.getNumTriangles());
  for (int t = 0; t < isWanted.size(); ++t) {
    const Range3d& other = others[m_pieces.pieceOf(t)];
    if (other.isUnbounded()) continue;
    const MeshTriangle& corners = surface.getTriangles()[t];
    Range3d box(m_pieces.places()[corners[0]]);
    for (const int v : corners.vertices) box.include(m_pieces.places()[v]);
    if (box.intersects(other)) isWanted.setBit(t);
  }
  m_lines.emplace(surface, m_pieces.places(), isWanted);
  m_isCut.assign(n, false);
  for (const CrossingLines::Line& line : m_lines->lines()) {
    const int i = m_pieces.pieceOf(line.triangles[0]), k = m_pieces.pieceOf(line.triangles[1]);
    if (i == k) continue;
    m_isCut[i] = m_isCut[k] = true;
    if (m_pieces[i].isBody && m_pieces[k].isBody)
      m_touching.emplace_back(std::min(i, k), std::max(i, k));
  }
  m_twins = findTwins();
  m_touching.insert(m_touching.end(), m_twins.begin(), m_twins.end());
  std::ranges::sort(m_touching);
  m_touching.erase(std::ranges::unique(m_touching).begin(), m_touching.end());
  for (const auto& [i, k] : m_twins) m_isCut[i] = m_isCut[k] = true;
}

// Evenly over its surface, each place just within and just beyond.
BodyFinder::Samples BodyFinder::findSamples(int piece) const {
  constexpr int kSamples = 100;  // 20 take the handle of a pan for a hole
  const double beside =
      std::copysign(lengths::kBeside * m_pieces[piece].reach, m_pieces[piece].volume);
  Samples samples;
  std::mt19937 random;  // or regular shapes have samples on one of two like sides only
  const auto draw = [&] { return random() / 4294967296.0; };
  double next = draw(), passed = 0;  // of the surface, in samples
  for (const int t : m_pieces[piece].triangles) {
    const MeshTriangle& corners = m_pieces.surface().getTriangles()[t];
    const auto at = [&](int k) { return m_pieces.places()[corners[k]]; };
    const Vector twiceArea = cross(at(1) - at(0), at(2) - at(0));
    passed += kSamples * twiceArea.length() / (2 * m_pieces[piece].area);
    for (; next < passed; next = double(samples.size()) + draw()) {
      double u = draw(), v = draw();
      if (u + v > 1) u = 1 - u, v = 1 - v;
      const Point p = at(0) + (at(1) - at(0)) * u + (at(2) - at(0)) * v;
      const Vector outwards = twiceArea * (beside / twiceArea.length());
      samples.push_back({p - outwards, p + outwards});
    }
  }
  return samples;
}

// The shares of a piece's surface that lie in the other one: what is just within, and beyond.
std::array<double, 2> BodyFinder::findShares(const Samples& samples, int other) const {
  constexpr std::size_t kStride = 37, kEnough = 20;  // to tell that it lies elsewhere
  const int sign = m_pieces[other].isTool() ? -1 : 1;
  std::array<double, 2> shares{};
  for (std::size_t i = 0; i < samples.size(); ++i) {
    if (i == kEnough && shares[0] + shares[1] == 0) break;
    for (const int side : {0, 1}) {
      const Point& p = samples[i * kStride % samples.size()][side];
      if (m_pieces[other].box.contains(p) && sign * m_pieces.windingOf(other, p) > 0)
        shares[side] += 1. / double(samples.size());
    }
  }
  return shares;
}

// The smallest larger body that holds all of a cavity, whatever crosses that, else one in which it
// mostly lies. Bodies that are hollow there don't count, so what is wound wrongly has none: -1. The
// holders are all larger bodies in which it mostly lies, hollow there or not.
int BodyFinder::findAround(int piece, std::vector<int>& holders) const {
  const double least = std::abs(m_pieces[piece].volume) * (1 + 1e-9);
  const Samples samples = findSamples(piece);
  std::vector<int> around;  // those that hold all of it last
  for (const int other : m_near[piece]) {
    if (std::abs(m_pieces[other].volume) < least) break;
    const bool isCavity = m_around[other] >= 0;
    if (!m_pieces[other].isBody || (m_isInsideOut[other] && !isCavity)) continue;
    const auto [within, beyond] = findShares(samples, other);
    if (!isMost(within, beyond)) continue;
    if (isCavity) {
      std::erase(around, m_around[other]);
      continue;
    }
    around.insert(within > kNearlyAll ? around.end() : around.begin(), other);
    holders.push_back(other);
  }
  return around.empty() ? -1 : around.back();
}

// One that is nearly closed, so it has a cavity there.
bool BodyFinder::isInSheet(int piece) const {
  return std::ranges::any_of(m_bySize, [&](int i) {
    return !m_pieces[i].isBody && m_pieces[i].box.contains(m_pieces[piece].box) &&
           liesMostlyIn(piece, i);
  });
}

// Of bodies in one place each with the next one: as one of them grows into the other, they don't
// cross.
std::vector<std::pair<int, int>> BodyFinder::findTwins() const {
  const auto marginOf = [this](int i) { return lengths::kShort * m_pieces[i].reach; };
  std::vector<Range3d> lowCorners(m_pieces.size());
  for (int i = 0; i < m_pieces.size(); ++i) {
    if (m_pieces[i].isBody) lowCorners[i] = grown(Range3d(m_pieces[i].box.min), marginOf(i));
  }
  std::vector<std::pair<int, int>> twins;
  forEachTouchingPair(lowCorners, [&](int i, int k) {
    const GrownPieces::Piece &a = m_pieces[i], &b = m_pieces[k];
    const double margin = marginOf(i);
    if (std::abs(a.volume - b.volume) <= margin * a.area && a.box.contains(b.box, margin) &&
        b.box.contains(a.box, margin) && findShares(findSamples(i), k)[0] > kNearlyAll)
      twins.emplace_back(i, k);
  });
  return twins;
}

// A hollow part of which only the walls are inside out, but not what stands in there: that would be
// lost, as if it lay in a solid body. In a room, to be seen from inside, no body fills so much and
// has all the others in it.
bool BodyFinder::isHollowTurned(int shell) const {
  constexpr double kLeastFilled = 0.2;
  std::vector<int> inner;
  for (const int i : m_near[shell]) {
    if (m_pieces[i].isBody && m_pieces[shell].box.contains(m_pieces[i].box)) inner.push_back(i);
  }
  const auto isFacingOut = [this](int i) { return m_pieces[i].volume > 0; };
  return inner.size() > 1 && isFacingOut(inner[0]) &&
         m_pieces[inner[0]].volume > -kLeastFilled * m_pieces[shell].volume &&
         std::any_of(inner.begin() + 1, inner.end(), isFacingOut) &&
         std::all_of(inner.begin() + 1, inner.end(),
                     [&](int i) { return liesMostlyIn(i, inner[0]); });
}

// One that stands by itself among others that aren't inside out. A room has something in it. Bodies
// that cross are found without this, so one corner tells where a body lies.
bool BodyFinder::isTurnedAlone(int piece) const {
  const auto liesIn = [this](int i, int other) {
    if (!m_pieces[other].isBody) return liesMostlyIn(i, other);
    const int corner = m_pieces.surface().getTriangles()[m_pieces[i].triangles[0]][0];
    const Point& p = m_pieces.places()[corner];
    return m_pieces[other].box.contains(p) && m_pieces.windingOf(other, p) != 0;
  };
  return m_isAnyFacingOut && m_pieces[piece].isTool() &&
         std::ranges::none_of(m_near[piece],
                              [&](int i) { return liesIn(piece, i) || liesIn(i, piece); });
}

// The larger ones first, so that it is known how what lies around a piece is wound. In the file a
// cavity faces the other way than its body.
FoundBodies BodyFinder::find() {
  const int n = m_pieces.size();
  FoundBodies found{std::vector<bool>(n), m_touching, std::vector<std::vector<int>>(n)};
  std::vector<bool> isToStay(n);
  m_isInsideOut.resize(n), m_around.assign(n, -1);
  for (int i = 0; i < n; ++i) m_isInsideOut[i] = m_pieces[i].isTool();
  std::vector<bool> isWithAlike(n);  // cavities of one sheet wouldn't cross
  for (const auto& [i, k] : m_touching)
    if (m_isInsideOut[i] && m_isInsideOut[k]) isWithAlike[i] = isWithAlike[k] = true;
  for (const int i : m_bySize) {
    if (!m_isInsideOut[i]) continue;
    const int around = findAround(i, found.holders[i]);
    if (around >= 0 && found.isToTurn[around] == found.isToTurn[i]) {
      m_around[i] = around;
      found.touching.emplace_back(i, around);
    } else if ((m_isCut[i] && (isWithAlike[i] || !isInSheet(i))) || isHollowTurned(i) ||
               isTurnedAlone(i)) {
      turn(i, found);
    } else {
      isToStay[i] = true;
    }
  }
  if (std::ranges::count(found.isToTurn, true) > 0) return found;
  for (int i = 0; i < n; ++i) m_pieces[i].isBody = m_pieces[i].isBody && !isToStay[i];
  sort(found);
  return found;
}

// With what lies in it, but for bodies that stand in its walls, flush with them.
void BodyFinder::turn(int piece, FoundBodies& found) {
  const auto turnsWithIt = [&](int i) {
    if (!m_pieces[i].isBody || !m_pieces[piece].box.contains(m_pieces[i].box.mid()) ||
        std::abs(m_pieces[i].volume) > (1 - 1e-9) * std::abs(m_pieces[piece].volume))
      return false;
    const auto [within, beyond] = findShares(findSamples(i), piece);
    return within > kNearlyAll && beyond > 0.5;
  };
  const auto turnOne = [&](int i) {
    found.isToTurn[i] = !found.isToTurn[i];
    m_isInsideOut[i] = !m_isInsideOut[i];
  };
  turnOne(piece);
  for (const int i : m_near[piece])
    if (turnsWithIt(i)) turnOne(i);
}

void BodyFinder::sort(FoundBodies& found) {
  std::vector<std::vector<int>> cavities(m_pieces.size());
  for (const int i : m_bySize) {
    if (m_around[i] >= 0) cavities[m_around[i]].push_back(i);
  }
  std::vector<int> order, others;
  for (const int i : m_bySize) {
    if (m_around[i] >= 0) continue;
    (cavities[i].empty() ? others : order).push_back(i);
    order.insert(order.end(), cavities[i].begin(), cavities[i].end());
  }
  order.insert(order.end(), others.begin(), others.end());
  std::vector<int> numbers(order.size());
  for (std::size_t i = 0; i < order.size(); ++i) numbers[order[i]] = int(i);
  for (auto& [i, k] : found.touching) i = numbers[i], k = numbers[k];
  std::vector<std::vector<int>> holders;
  for (const int i : order) {
    for (int& holder : found.holders[i]) holder = numbers[holder];
    holders.push_back(std::move(found.holders[i]));
  }
  found.holders.swap(holders);
  m_pieces.sort(order);
}

// What they have in common is bounded by the lines between them. Where they share just an edge or a
// corner, these enclose hardly any area.
bool BodyFinder::hasTouchingBodies() const {
  JoinedSets loops;                                // of points
  std::map<int, std::pair<Vector, double>> areas;  // doubled, and those of narrow ones as long
  const auto pieceAt = [this](const CrossingLines::Line& line, int i) {
    return m_pieces.pieceOf(line.triangles[i]);
  };
  const auto areBodies = [&](const CrossingLines::Line& line) {
    return pieceAt(line, 0) != pieceAt(line, 1) && m_pieces[pieceAt(line, 0)].isBody &&
           m_pieces[pieceAt(line, 1)].isBody;
  };
  const auto placeOf = [this](int point) {
    return m_lines->placeOf(point, [this](int vertex) { return m_pieces.places()[vertex]; });
  };
  for (const CrossingLines::Line& line : m_lines->lines())
    if (areBodies(line)) loops.join(line.points[0], line.points[1]);
  for (const CrossingLines::Line& line : m_lines->lines()) {
    if (!areBodies(line)) continue;
    const int first = loops.find(line.points[0]);
    const Vector from = placeOf(line.points[0]) - placeOf(first),
                 to = placeOf(line.points[1]) - placeOf(first);
    auto& [area, narrow] = areas[first];
    area += cross(from, to) * (pieceAt(line, 0) < pieceAt(line, 1) ? 1. : -1.);
    narrow += lengths::kNarrow * m_pieces[pieceAt(line, 0)].reach * (to - from).length();
  }
  const auto isWide = [&](const auto& loop) {
    return loop.second.first.length() > loop.second.second;
  };
  return std::ranges::any_of(areas, isWide) || !m_twins.empty() ||
         std::ranges::any_of(m_bySize, [this](int i) { return isTurnedAlone(i); });
}

}  // namespace

FoundBodies findBodies(GrownPieces& pieces) { return BodyFinder(pieces).find(); }

bool meshHasTouchingBodies(const CompactMesh& mesh) {
  GrownPieces pieces(mesh, MeshPieces(mesh));
  return BodyFinder(pieces).hasTouchingBodies();
}

}  // namespace krGeom
