// All pieces grow by ways that no float can tell, so that nothing just touches, and their triangles
// are split along the lines in which they cross. What lies outside is found by going from part to
// part: behind a triangle that passes through there, one more body lies before the surface. That
// takes about linear time, with one winding number for all that hangs together.

#include "geometry/mesh/repair/MeshUnite.h"

#include <algorithm>
#include <climits>
#include <cmath>
#include <functional>
#include <map>
#include <numbers>
#include <numeric>
#include <optional>
#include <set>
#include <span>
#include <tuple>
#include <vector>

#include "geometry/mesh/connectivity/MeshAdjacency.h"
#include "geometry/mesh/connectivity/MeshComponents.h"
#include "geometry/mesh/connectivity/MeshPlaces.h"
#include "geometry/mesh/editing/MeshDelete.h"
#include "geometry/mesh/elements/EdgeOrder.h"
#include "geometry/mesh/elements/JoinedSets.h"
#include "geometry/mesh/elements/MeshCache.h"
#include "geometry/mesh/elements/TriangleEdges.h"
#include "geometry/mesh/repair/GrowPieces.h"
#include "geometry/mesh/repair/MeshBodies.h"
#include "geometry/mesh/repair/MeshOrient.h"
#include "geometry/mesh/repair/ReplaceByParts.h"
#include "geometry/mesh/repair/SplitAtLines.h"
#include "geometry/space/TouchingBoxes.h"
#include "krLinear/Range.h"
#include "krLinear/operations.h"

namespace krGeom {
namespace {

using krLinear::Point;
using krLinear::Range3d;
using krLinear::Vector;

constexpr double kSinking = 1e-6;  // of the reach: more than rounding lets a body sink in

struct Piece {
  std::vector<int> triangles;
  Range3d box;
  double area = 0, volume = 0;
  double volumeOutside = 0;  // of other bodies, if it is inside out
  bool isBody = true;
  bool isCut = false;
  bool stays = false;  // as it is, whatever it crosses

  // For a ball, the share is 0.09.
  bool isThinner(double share) const { return std::abs(volume) <= share * area * std::sqrt(area); }
};

class Union {
 public:
  explicit Union(CompactMesh& mesh);

  bool unite();
  kr::vector<int> findSunk() const;
  bool takeAwaySunk();

 private:
  void addToPiece(int t);
  std::vector<double> chooseShares() const;
  void findLines();
  bool leaveCrowdedSheets();
  bool leaveCrowdedLeaves(int firstCorner);
  bool leaveCrowded(const std::vector<int>& numbers, double most);
  bool turnInsideOut();
  std::vector<double> measureTapers() const;
  bool isToTurn(const Piece& piece, double taper);
  bool liesIn(const Piece& piece, std::span<const Piece> bodies, bool asWound = false) const;
  Point placeWithin(const Piece& piece, int vertex) const;
  BitVector findNested() const;
  bool comesOut(int inner, int outer) const;
  void addCavities(std::vector<bool>& isSunk) const;
  bool isFilled(const Piece& cavity) const;

  std::vector<int> split();
  void linkParts();
  std::vector<int> choose();
  bool measureDepths(int first, std::vector<int>& cluster);
  void chooseIn(const std::vector<int>& cluster);
  double measureInsideOut(const std::vector<int>& cluster, int depth, const Point& origin);
  int depthBefore(const std::vector<int>& cluster, int part) const;

  const Piece& pieceOf(int triangle) const { return m_pieces[m_pieceOf[triangle]]; }
  double windingOf(const Piece& piece, const Point& p, int skipped = -1) const;
  double solidAngle(int t, const Point& p) const;
  Point placeOf(int point) const;
  Vector areaOf(const TrianglePart& part) const;  // doubled
  double volumeOf(const TrianglePart& part, const Point& origin) const;

  CompactMesh& m_mesh;
  const CompactMesh m_surface;  // without seams
  MeshTriAdjTris m_neighbours;
  Array<int> m_pieceOf;
  std::vector<Piece> m_pieces;
  std::vector<Point> m_places;  // of the vertices, when the pieces have grown
  std::optional<CrossingLines> m_lines;
  std::vector<TrianglePart> m_parts;  // of all pieces that are cut
  std::vector<int> m_nextSide;        // at the same edge; sides have the numbers 3 part + corner
  std::vector<int> m_depths;          // how many bodies lie before each part
  JoinedSets m_regions;               // of parts around what is inside out
  std::vector<bool> m_isKept;
  bool m_isSound = true;
};

Union::Union(CompactMesh& mesh)
    : m_mesh(mesh), m_surface(meshJoinPlaces(mesh, MeshSeams(mesh).join())) {
  meshTriAdjTris(m_surface, m_neighbours);
  m_pieces.resize(meshComponents(m_surface, m_neighbours, &m_pieceOf));
  for (int t = 0; t < m_surface.getNumTriangles(); ++t) addToPiece(t);
  for (Piece& piece : m_pieces) piece.isBody = piece.isBody && !piece.isThinner(1e-6);
  m_places = growPieces(m_surface, m_neighbours, m_pieceOf, chooseShares());
}

void Union::addToPiece(int t) {
  Piece& piece = m_pieces[m_pieceOf[t]];
  piece.triangles.push_back(t);
  const auto corner = [&](int t, int i) {
    return m_surface.getVertices()[m_surface.getTriangles()[t][i]].asPoint();
  };
  const Point first = corner(piece.triangles[0], 0);
  if (piece.box.isUnbounded()) piece.box.set(first);
  for (int i = 0; i < 3; ++i) piece.box.include(corner(t, i));
  const Vector twiceArea = cross(corner(t, 1) - corner(t, 0), corner(t, 2) - corner(t, 0));
  piece.area += twiceArea.length() / 2;
  piece.volume += (corner(t, 0) - first) * twiceArea / 6;
  piece.isBody = piece.isBody && m_neighbours.numTris(t) == 3;
}

// Smaller bodies grow more, so that one that lies flush in a side of another comes out of it.
std::vector<double> Union::chooseShares() const {
  std::vector<int> order(m_pieces.size());
  std::iota(order.begin(), order.end(), 0);
  std::ranges::stable_sort(order, std::greater<>(),
                           [&](int i) { return std::abs(m_pieces[i].volume); });
  std::vector<double> shares(m_pieces.size());
  for (std::size_t k = 0; k < order.size(); ++k) {
    const double place = double(k + 1) / double(order.size());
    shares[order[k]] = m_pieces[order[k]].isBody ? (1 + place) / 2 : place / 4;
  }
  return shares;
}

void Union::findLines() {
  BitVector isWanted(m_surface.getNumTriangles());
  for (int t = 0; t < isWanted.size(); ++t) {
    if (!pieceOf(t).stays) isWanted.setBit(t);
  }
  m_lines.emplace(m_surface, m_places, isWanted);
  for (Piece& piece : m_pieces) piece.isCut = false;
  for (const CrossingLines::Line& line : m_lines->lines()) {
    for (const int t : line.triangles) m_pieces[m_pieceOf[t]].isCut = true;
  }
}

// Hundreds of leaves through each other would fall into millions of parts. Returns whether there
// are such sheets.
bool Union::leaveCrowdedSheets() {
  constexpr int kMostLines = 50000;
  std::vector<int> numLines(m_pieces.size());  // with other sheets
  for (const CrossingLines::Line& line : m_lines->lines()) {
    const auto [t, u] = line.triangles;
    if (pieceOf(t).isBody || pieceOf(u).isBody) continue;
    ++numLines[m_pieceOf[t]], ++numLines[m_pieceOf[u]];
  }
  return leaveCrowded(numLines, 2 * kMostLines);
}

// The same for leaves with two sides, which are bodies. Rods through fins make as many parts, but
// no corners where three triangles meet, and in a hub most corners go.
bool Union::leaveCrowdedLeaves(int firstCorner) {
  constexpr int kMostCorners = 600000;  // of parts: some 300,000 triangles
  constexpr double kThin = 0.01;        // a thirtieth of the width
  std::vector<int> numCorners(m_pieces.size());
  for (std::size_t i = 0; i < m_parts.size(); ++i) {
    const int triangle = m_parts[i].triangle;
    if (!m_isKept[i] || !pieceOf(triangle).isBody || !pieceOf(triangle).isThinner(kThin)) continue;
    numCorners[m_pieceOf[triangle]] += int(std::ranges::count_if(
        m_parts[i].corners.vertices, [&](int v) { return v >= firstCorner; }));
  }
  return leaveCrowded(numCorners, kMostCorners);
}

// If there are more than given in all, pieces with many for their triangles stay.
bool Union::leaveCrowded(const std::vector<int>& numbers, double most) {
  constexpr int kMostOfATriangle = 5;
  if (std::accumulate(numbers.begin(), numbers.end(), 0.) <= most) return false;
  bool isAny = false;
  for (std::size_t i = 0; i < m_pieces.size(); ++i) {
    if (numbers[i] <= kMostOfATriangle * double(m_pieces[i].triangles.size())) continue;
    m_pieces[i].stays = isAny = true;
  }
  return isAny;
}

// Turns bodies that are cut and inside out, with all that lies in them, so that cavities stay such.
// Returns whether there were any.
bool Union::turnInsideOut() {
  std::vector<bool> isTurned(m_pieces.size());
  const std::vector<double> tapers = measureTapers();
  for (std::size_t i = 0; i < m_pieces.size(); ++i) {
    const Piece& piece = m_pieces[i];
    if (!isToTurn(piece, tapers[i])) continue;
    for (std::size_t k = 0; k < m_pieces.size(); ++k) {
      if (i == k || (m_pieces[k].isBody && liesIn(m_pieces[k], {&piece, 1}))) isTurned[k] = true;
    }
  }
  Array<int> turned;
  for (int t = 0; t < m_pieceOf.size(); ++t) {
    if (isTurned[m_pieceOf[t]]) turned.append(t);
  }
  if (turned.size() > 0) meshTurnOver(m_mesh, *SimpleMeshCache().getAdjTris(m_mesh), turned);
  return turned.size() > 0;
}

// How much bodies that are inside out narrow where they come out of others: the mean square of the
// cosine between the sides there, 0 if they go straight out or widen. Sides that lie flush and
// cross by rounding weigh nothing.
std::vector<double> Union::measureTapers() const {
  std::vector<double> tapers(m_pieces.size()), weights(m_pieces.size());
  const auto normalOf = [&](int t) {
    const Vector area = areaOf({m_surface.getTriangles()[t], t});
    return area / area.length();
  };
  for (const CrossingLines::Line& line : m_lines->lines()) {
    for (const int i : {0, 1}) {
      const int t = line.triangles[i], other = line.triangles[1 - i], piece = m_pieceOf[t];
      if (m_pieces[piece].volume > 0 || !pieceOf(other).isBody || pieceOf(other).volume < 0)
        continue;
      const Vector side = normalOf(t), surface = normalOf(other);
      const double length = (placeOf(line.points.back()) - placeOf(line.points[0])).length();
      const double weight = length * cross(side, surface).length();
      weights[piece] += weight;
      if (side * surface < 0) tapers[piece] += weight * std::pow(side * surface, 2);
    }
  }
  for (std::size_t i = 0; i < tapers.size(); ++i) {
    if (weights[i] > 0) tapers[i] /= weights[i];
  }
  return tapers;
}

// Cavities aren't, nor are sockets and holes that are drawn so and stand out of their part: most of
// them lies in it, and as a tool has to come out there, they hardly narrow. If not much more than
// half of it lies there, it may be either.
bool Union::isToTurn(const Piece& piece, double taper) {
  constexpr double kClearShare = 0.3, kMostOutside = 0.49;  // what is half sunk in is turned
  constexpr double kMostTaper = 0.125;  // of a drill that is tilted by some 50 degrees
  if (!piece.isCut || !piece.isBody || piece.volume > 0) return false;
  const double shareOutside = piece.volumeOutside / -piece.volume;
  const bool isSocket = shareOutside < kMostOutside && taper < kMostTaper;
  if ((isSocket && shareOutside < kClearShare) || liesIn(piece, m_pieces, true)) return false;
  if (isSocket) m_isSound = false;
  return !isSocket;
}

// Whether its outermost corners do, whichever way the bodies are wound, or less what is inside out.
bool Union::liesIn(const Piece& piece, std::span<const Piece> bodies, bool asWound) const {
  const auto isInside = [&](const Point& p) {
    double winding = 0;
    for (const Piece& body : bodies) {
      if (&body == &piece || !body.isBody || !body.box.contains(p)) continue;
      const double once = windingOf(body, p);
      winding += asWound ? once : std::abs(once);
    }
    return winding > 0.5;
  };
  if (bodies.size() == 1 && !bodies[0].box.contains(piece.box.mid())) return false;
  Array<int> corners;
  for (const int t : piece.triangles) {
    for (const int v : m_surface.getTriangles()[t].vertices) corners.append(v);
  }
  for (int axis = 0; axis < 3; ++axis) {
    const auto [low, high] =
        std::ranges::minmax_element(corners, {}, [&](int v) { return m_places[v][axis]; });
    if (!isInside(placeWithin(piece, *low)) || !isInside(placeWithin(piece, *high))) return false;
  }
  return true;
}

// Beside the body's corner, further in than rounding can move it out of a side with which it is
// flush.
Point Union::placeWithin(const Piece& piece, int vertex) const {
  constexpr double kFurther = 2000;  // than pieces grow
  const Point corner = m_surface.getVertices()[vertex].asPoint();
  return corner + (corner - m_places[vertex]) * std::copysign(kFurther, piece.volume);
}

// Triangles of the bodies whose box lies in that of another one, of those others, and of cavities
// beside them.
BitVector Union::findNested() const {
  const double margin = kSinking * meshReach(m_surface);
  std::vector<Range3d> boxes(m_pieces.size());
  for (std::size_t i = 0; i < boxes.size(); ++i) {
    if (m_pieces[i].isBody) boxes[i] = grown(m_pieces[i].box, margin);
  }
  std::vector<bool> isNested(boxes.size());
  std::vector<std::pair<int, int>> besideCavities;
  forEachTouchingPair(boxes, [&](int i, int k) {
    if (m_pieces[i].volume < 0) std::swap(i, k);
    if (m_pieces[i].volume < 0) return;
    if (m_pieces[k].volume < 0)
      besideCavities.emplace_back(i, k);
    else if (boxes[i].contains(m_pieces[k].box) || boxes[k].contains(m_pieces[i].box))
      isNested[i] = isNested[k] = true;
  });
  for (const auto& [body, cavity] : besideCavities) {
    if (isNested[body]) isNested[cavity] = true;
  }
  BitVector triangles(m_surface.getNumTriangles());
  for (int t = 0; t < triangles.size(); ++t) {
    if (isNested[m_pieceOf[t]]) triangles.setBit(t);
  }
  return triangles;
}

// Whether a corner of the first triangle would pass the other one outwards if its body grew by more
// than rounding.
bool Union::comesOut(int inner, int outer) const {
  const MeshTriangle& t = m_surface.getTriangles()[outer];
  const Point a = m_places[t[0]], b = m_places[t[1]], c = m_places[t[2]];
  const Vector normal = cross(b - a, c - a);
  return std::ranges::any_of(m_surface.getTriangles()[inner].vertices, [&](int v) {
    const Point within = placeWithin(pieceOf(inner), v);
    const Vector way = (m_places[v] - within) * 2.;
    const double height = (within - a) * normal;
    if (height >= 0 || height + way * normal <= 0) return false;
    const Vector x = a - within, y = b - within, z = c - within;
    return way * cross(x, y) >= 0 && way * cross(y, z) >= 0 && way * cross(z, x) >= 0;
  });
}

// A body takes its cavities along: of those that are there twice, as the body itself, only one.
void Union::addCavities(std::vector<bool>& isSunk) const {
  std::vector<int> cavities;
  for (int i = 0; i < int(m_pieces.size()); ++i) {
    if (m_pieces[i].isBody && m_pieces[i].volume < 0) cavities.push_back(i);
  }
  if (cavities.empty()) return;
  std::ranges::stable_sort(cavities, {}, [&](int i) { return m_pieces[i].volume; });
  for (std::size_t i = 0; i < isSunk.size(); ++i) {
    if (!isSunk[i] || m_pieces[i].volume < 0) continue;
    std::vector<Piece> body = {m_pieces[i]};
    for (const int cavity : cavities) {
      if (isSunk[cavity] || !liesIn(m_pieces[cavity], body, true)) continue;
      isSunk[cavity] = true;
      body.push_back(m_pieces[cavity]);
    }
  }
}

// Whether a cavity that nothing crosses lies in more than one of the bodies that become one.
bool Union::isFilled(const Piece& cavity) const {
  if (!cavity.isBody || cavity.volume > 0 || cavity.isCut) return false;
  const Point p = placeWithin(cavity, m_surface.getTriangles()[cavity.triangles[0]][0]);
  std::vector<const Piece*> around;
  int numCut = 0;
  for (const Piece& piece : m_pieces) {
    if (!piece.isBody || !piece.box.contains(p) || (piece.volume > 0 && !piece.isCut)) continue;
    around.push_back(&piece);
    numCut += piece.volume > 0;
  }
  if (numCut < 2) return false;
  double winding = 0;
  for (const Piece* piece : around) winding += windingOf(*piece, p);
  return winding > 0.5;
}

// The triangles of bodies that lie in others and flush with a side of these, and of their cavities.
// Rounding may let them sink in by more than pieces grow, and then they cross nothing.
kr::vector<int> Union::findSunk() const {
  const BitVector isNested = findNested();
  if (isNested.numSet() == 0) return {};
  const double margin = kSinking * meshReach(m_surface);
  std::vector<Range3d> boxes(m_surface.getNumTriangles());
  for (int t = 0; t < isNested.size(); ++t) {
    if (!isNested.isBitSet(t)) continue;
    boxes[t].set(m_places[m_surface.getTriangles()[t][0]]);
    for (const int v : m_surface.getTriangles()[t].vertices) boxes[t].include(m_places[v]);
    boxes[t] = grown(boxes[t], margin);
  }
  std::vector<bool> isSunk(m_pieces.size());
  forEachTouchingPair(boxes, [&](int t, int u) {
    const auto order = [&](int t) {
      return std::tuple(pieceOf(t).volume < 0, pieceOf(t).volume, -m_pieceOf[t]);
    };
    if (order(t) > order(u)) std::swap(t, u);
    const int inner = m_pieceOf[t];
    if (inner != m_pieceOf[u] && m_pieces[inner].volume > 0 && !m_pieces[inner].isCut &&
        !isSunk[inner])
      isSunk[inner] = comesOut(t, u);
  });
  for (std::size_t i = 0; i < isSunk.size(); ++i)
    isSunk[i] = isSunk[i] && liesIn(m_pieces[i], m_pieces, true);
  addCavities(isSunk);
  kr::vector<int> triangles;
  for (int t = 0; t < m_pieceOf.size(); ++t) {
    if (isSunk[m_pieceOf[t]]) triangles.append(t);
  }
  return triangles;
}

// Of the triangle as seen from the point (van Oosterom and Strackee).
double Union::solidAngle(int t, const Point& p) const {
  const auto corner = [&](int i) { return m_places[m_surface.getTriangles()[t][i]] - p; };
  const Vector a = corner(0), b = corner(1), c = corner(2);
  const double la = a.length(), lb = b.length(), lc = c.length();
  return 2 * std::atan2(a * cross(b, c), la * lb * lc + a * b * lc + b * c * la + c * a * lb);
}

double Union::windingOf(const Piece& piece, const Point& p, int skipped) const {
  double sum = 0;
  for (const int t : piece.triangles) {
    if (t != skipped) sum += solidAngle(t, p);
  }
  return sum / (4 * std::numbers::pi);
}

// Returns the triangles for which that fails.
std::vector<int> Union::split() {
  m_parts.clear();
  std::vector<int> failed;
  for (const Piece& piece : m_pieces) {
    if (!piece.isCut) continue;
    for (const int t : piece.triangles) {
      if (m_lines->linksOf(t).empty())
        m_parts.push_back({m_surface.getTriangles()[t], t});
      else if (!splitAtLines(m_surface, m_places, *m_lines, t, m_parts))
        failed.push_back(t);
    }
  }
  return failed;
}

void Union::linkParts() {
  Array<MeshLine> edges(3 * int(m_parts.size()));
  for (int side = 0; side < edges.size(); ++side) {
    const MeshTriangle& corners = m_parts[side / 3].corners;
    edges[side] = {{corners[side % 3], corners[nextCorner(side % 3)]}};
  }
  const Array<int> order = sortEdges(m_lines->numPoints(), edges);
  m_nextSide.resize(order.size());
  for (int begin = 0, end; begin < order.size(); begin = end) {
    for (end = begin + 1; end < order.size() && sameEnds(edges[order[begin]], edges[order[end]]);
         ++end)
      m_nextSide[order[end - 1]] = order[end];
    m_nextSide[order[end - 1]] = order[begin];
  }
}

// The triangles of bodies that hang together in a way that can't be.
std::vector<int> Union::choose() {
  linkParts();
  m_depths.assign(m_parts.size(), INT_MIN);
  m_isKept.assign(m_parts.size(), true);
  m_regions = {};
  for (Piece& piece : m_pieces) piece.volumeOutside = 0;
  std::vector<int> cluster, failed;
  for (int part = 0; part < int(m_parts.size()); ++part) {
    if (m_depths[part] != INT_MIN || !pieceOf(m_parts[part].triangle).isBody) continue;
    if (measureDepths(part, cluster)) {
      chooseIn(cluster);
    } else {
      for (const int other : cluster) failed.push_back(m_parts[other].triangle);
    }
  }
  return failed;
}

// Of all that hangs together with the first part, relative to it. At an edge all parts have the
// same depth, but for those behind a body's triangle that passes through there.
bool Union::measureDepths(int first, std::vector<int>& cluster) {
  const auto isBehind = [&](int side) {
    const TrianglePart& part = m_parts[side / 3];
    const int cutting = part.cutting[side % 3];
    return cutting >= 0 && pieceOf(cutting).isBody && part.isBehind[side % 3];
  };
  bool isGood = true;
  cluster = {first};
  m_depths[first] = 0;
  for (std::size_t k = 0; k < cluster.size(); ++k) {
    for (int side = 3 * cluster[k]; side < 3 * cluster[k] + 3; ++side) {
      const int before = m_depths[cluster[k]] - isBehind(side);
      for (int other = m_nextSide[side]; other != side; other = m_nextSide[other]) {
        if (!pieceOf(m_parts[other / 3].triangle).isBody) continue;
        int& depth = m_depths[other / 3];
        if (depth == INT_MIN) cluster.push_back(other / 3), depth = before + isBehind(other);
        isGood = isGood && depth == before + isBehind(other);
      }
    }
  }
  return isGood;
}

// The surface of all that lies in any body.
void Union::chooseIn(const std::vector<int>& cluster) {
  constexpr double kMostLost = 1e-3;  // of what was inside out
  const int largest = *std::ranges::max_element(
      cluster, {}, [&](int part) { return areaOf(m_parts[part]).length2(); });
  const int outside = m_depths[largest] - depthBefore(cluster, largest);
  const Point origin = placeOf(m_parts[largest].corners[0]);
  double kept = 0;
  for (const int part : cluster) {
    m_isKept[part] = m_depths[part] == outside;
    if (m_isKept[part]) kept += volumeOf(m_parts[part], origin);
  }
  if (measureInsideOut(cluster, outside - 1, origin) > kMostLost * std::abs(kept))
    m_isSound = false;
}

// The parts with this depth enclose what is inside out. Adds each region of that to the bodies that
// are so, and returns six times the volume of those that belong to none.
double Union::measureInsideOut(const std::vector<int>& cluster, int depth, const Point& origin) {
  struct Region {
    double volume = 0;     // six times
    std::set<int> bodies;  // that are inside out
  };
  for (const int part : cluster) {
    if (m_depths[part] != depth) continue;
    for (int side = 3 * part; side < 3 * part + 3; ++side) {
      for (int other = m_nextSide[side]; other != side; other = m_nextSide[other]) {
        if (m_depths[other / 3] == depth) m_regions.join(part, other / 3);
      }
    }
  }
  std::map<int, Region> regions;
  for (const int part : cluster) {
    if (m_depths[part] != depth) continue;
    Region& region = regions[m_regions.find(part)];
    region.volume += volumeOf(m_parts[part], origin);
    const int piece = m_pieceOf[m_parts[part].triangle];
    if (m_pieces[piece].volume < 0) region.bodies.insert(piece);
  }
  double rest = 0;
  for (const auto& [first, region] : regions) {
    for (const int piece : region.bodies)
      m_pieces[piece].volumeOutside += std::abs(region.volume) / 6;
    if (region.bodies.empty()) rest += std::abs(region.volume);
  }
  return rest;
}

// Bodies around the cluster count only if it has a cavity: what lies in others stays.
int Union::depthBefore(const std::vector<int>& cluster, int part) const {
  std::set<int> counted;  // pieces
  for (const int other : cluster) counted.insert(m_pieceOf[m_parts[other].triangle]);
  const MeshTriangle& corners = m_parts[part].corners;
  const Point first = placeOf(corners[0]);
  const Point middle = first + ((placeOf(corners[1]) - first) + (placeOf(corners[2]) - first)) / 3.;
  if (std::ranges::any_of(counted, [&](int i) { return m_pieces[i].volume < 0; })) {
    for (int i = 0; i < int(m_pieces.size()); ++i) {
      if (m_pieces[i].isBody && m_pieces[i].box.contains(middle)) counted.insert(i);
    }
  }
  double winding = -0.5;  // without its own triangle, that is the mean of both sides
  for (const int i : counted) winding += windingOf(m_pieces[i], middle, m_parts[part].triangle);
  return int(std::lround(winding));
}

Point Union::placeOf(int point) const {
  return m_lines->placeOf(point, [this](int vertex) { return m_places[vertex]; });
}

Vector Union::areaOf(const TrianglePart& part) const {
  const Point first = placeOf(part.corners[0]);
  return cross(placeOf(part.corners[1]) - first, placeOf(part.corners[2]) - first);
}

// Six times what lies between it and the origin.
double Union::volumeOf(const TrianglePart& part, const Point& origin) const {
  return (placeOf(part.corners[0]) - origin) * areaOf(part);
}

// And cavities that other bodies fill.
bool Union::takeAwaySunk() {
  kr::vector<int> sunk = findSunk();
  if (sunk.isEmpty()) {
    for (const Piece& piece : m_pieces) {
      if (!isFilled(piece)) continue;
      for (const int t : piece.triangles) sunk.append(t);
    }
  }
  if (!sunk.isEmpty()) MeshDeleteSelected{m_mesh}(*SimpleMeshCache().getAdjTris(m_mesh), sunk);
  return !sunk.isEmpty();
}

bool Union::unite() {
  findLines();
  if (takeAwaySunk()) return Union(m_mesh).unite();
  if (leaveCrowdedSheets()) m_isSound = false, findLines();
  while (!m_lines->lines().empty()) {
    const int firstCorner = m_lines->numPoints();
    m_lines->findCorners();
    std::vector<int> failed = split();
    if (failed.empty()) failed = choose();
    if (failed.empty() && turnInsideOut()) return Union(m_mesh).unite() && m_isSound;
    if (failed.empty() && !leaveCrowdedLeaves(firstCorner)) {
      replaceByParts(m_mesh, m_surface, *m_lines, m_parts, m_nextSide, m_isKept);
      break;
    }
    for (const int t : failed) m_pieces[m_pieceOf[t]].stays = true;
    m_isSound = false;
    findLines();
  }
  return m_isSound;
}

// One of more than two triangles.
bool hasCrowdedEdge(const CompactMesh& mesh) {
  MeshTriAdjTris neighbours;
  meshTriAdjTris(mesh, neighbours);
  for (int t = 0; t < mesh.getNumTriangles(); ++t) {
    if (neighbours.numTris(t) > 3) return true;
  }
  return false;
}

}  // namespace

bool meshHasSunkBodies(const CompactMesh& mesh) {
  CompactMesh copy = mesh;
  return !Union(copy).findSunk().isEmpty();
}

// Where bodies share vertices, it couldn't be told which of them lie before the surface. What
// became one may have sunk into another body as a whole.
bool meshUniteBodies(CompactMesh& mesh) {
  while (hasCrowdedEdge(mesh) && meshSeparateBodies(mesh)) {
  }
  const bool isSound = Union(mesh).unite();
  if (isSound) Union(mesh).takeAwaySunk();
  return isSound;
}

}  // namespace krGeom
