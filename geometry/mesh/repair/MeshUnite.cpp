// All pieces grow by a few steps of a float, so that nothing just touches and what is flush
// crosses. Their triangles are split along the lines in which they cross. In which bodies each part
// lies is found by going from part to part: behind a triangle that passes through there, it is one
// more. That takes about linear time, with one winding number for each body that hangs together
// with others. Parts stay that have nothing solid before them, and something behind (BodyCells).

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
#include "geometry/mesh/editing/MeshDelete.h"
#include "geometry/mesh/elements/EdgeOrder.h"
#include "geometry/mesh/elements/JoinedSets.h"
#include "geometry/mesh/elements/MeshCache.h"
#include "geometry/mesh/elements/TriangleEdges.h"
#include "geometry/mesh/measuring/SolidAngle.h"
#include "geometry/mesh/repair/BodyCells.h"
#include "geometry/mesh/repair/GrowPieces.h"
#include "geometry/mesh/repair/MeshOrient.h"
#include "geometry/mesh/repair/MeshPieces.h"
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

struct Piece {
  std::vector<int> triangles;
  Range3d box;
  double area = 0, volume = 0;
  bool isBody = true;
  bool isCut = false;
  bool grows = true;  // or becomes smaller
  bool isToTurn = false;
  bool stays = false;  // as it is, whatever it crosses

  // For a ball, the share is 0.09.
  bool isThinner(double share) const { return std::abs(volume) <= share * area * std::sqrt(area); }
  // By more than rounding. Only such turn along with others, or two could turn each other forever.
  bool isSmallerThan(const Piece& other) const {
    return std::abs(volume) < (1 - 1e-9) * std::abs(other.volume);
  }
};

// The mesh with one vertex for all corners that hang together there, so that no two pieces share
// any.
CompactMesh makeSurface(const CompactMesh& mesh, const MeshPieces& pieces) {
  std::vector<int> numbers(3 * mesh.getNumTriangles(), -1), vertices;
  CompactMesh surface;
  surface.resizeTriangleArray(mesh.getNumTriangles());
  for (int corner = 0; corner < int(numbers.size()); ++corner) {
    int& number = numbers[pieces.fanOf(corner)];
    if (number < 0)
      number = int(vertices.size()), vertices.push_back(mesh.getTrianglesRaw()[corner]);
    surface.getTrianglesRaw()[corner] = number;
  }
  surface.resizeVertexArray(int(vertices.size()));
  for (std::size_t i = 0; i < vertices.size(); ++i)
    surface.getVertices()[i] = mesh.getVertices()[vertices[i]];
  return surface;
}

class Union {
 public:
  explicit Union(CompactMesh& mesh) : Union(mesh, MeshPieces(mesh, MeshSeams::kSeams)) {}

  bool unite();
  bool hasTouchingBodies();

 private:
  Union(CompactMesh& mesh, const MeshPieces& pieces);
  void addToPiece(int t);
  bool isInClosedSurface(int t) const;
  std::vector<double> chooseShares() const;
  bool growWoundWrongly();
  const Piece* findMirroredCavity(const Piece& shell) const;
  void findLines();
  void findLines(const BitVector& isWanted);
  void findLinesOfBodies();
  bool leaveCrowdedSheets();
  bool leaveCrowdedLeaves(int firstCorner);
  bool leaveCrowded(const std::vector<int>& numbers, double most);
  bool turnInsideOut();
  std::vector<int> outermostCorners(const Piece& piece) const;
  bool liesIn(const Piece& piece, const Piece& body) const;
  bool comesOut(const Piece& socket) const;
  bool isInside(const Piece& body, const Point& p) const;
  Point placeWithin(const Piece& piece, int vertex) const;
  std::vector<int> findTwins();
  bool takeAwayTwins();
  bool isFilled(const Piece& cavity) const;

  std::vector<int> split();
  void linkParts();
  std::vector<int> choose();
  bool findCells(int first, BodyCells& cells, std::vector<int>& cluster);
  void chooseIn(const std::vector<int>& cluster, BodyCells& cells);
  void placeCells(const std::vector<int>& cluster, BodyCells& cells) const;
  int countAround(const std::set<int>& skipped, const Point& p, bool withSheets = false) const;
  int countRests(const std::vector<int>& cluster, const BodyCells& cells, int body,
                 int socket) const;

  const Piece& pieceOf(int triangle) const { return m_pieces[m_pieceOf[triangle]]; }
  double windingOf(const Piece& piece, const Point& p, int skipped = -1) const;
  Point placeOf(int point) const;
  Point middleOf(const TrianglePart& part) const;
  Vector areaOf(const TrianglePart& part) const;  // doubled
  double volumeOf(const TrianglePart& part, const Point& origin) const;

  CompactMesh& m_mesh;
  const CompactMesh m_surface;  // without seams
  MeshTriAdjTris m_neighbours;
  Array<int> m_pieceOf;
  std::vector<Piece> m_pieces;
  std::vector<double> m_volumes;  // of the pieces
  std::vector<Point> m_places;    // of the vertices, when the pieces have grown
  std::optional<CrossingLines> m_lines;
  std::vector<TrianglePart> m_parts;  // of all pieces that are cut
  std::vector<int> m_nextSide;        // at the same edge; sides have the numbers 3 part + corner
  std::vector<int> m_cellOf;          // before each part
  std::vector<bool> m_isKept;
  bool m_isSound = true;
};

Union::Union(CompactMesh& mesh, const MeshPieces& pieces)
    : m_mesh(mesh), m_surface(makeSurface(mesh, pieces)), m_pieces(pieces.size()) {
  meshTriAdjTris(m_surface, m_neighbours);
  for (int t = 0; t < m_surface.getNumTriangles(); ++t) {
    m_pieceOf.append(pieces(t));
    addToPiece(t);
    if (pieces.isCollapsed(t)) m_pieces[pieces(t)].stays = true;
  }
  const double thin = 5e-6 * meshReach(m_surface);  // its sides could grow through each other
  for (Piece& piece : m_pieces)
    piece.isBody = piece.isBody && std::abs(piece.volume) > thin * piece.area;
  for (Piece& piece : m_pieces) {
    m_volumes.push_back(piece.volume);
    piece.grows = piece.volume > 0;
  }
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
  piece.isBody = piece.isBody && isInClosedSurface(t);
}

// Whether it has one neighbour at each edge, wound alike.
bool Union::isInClosedSurface(int t) const {
  const std::span neighbours(m_neighbours.triIndices(t), m_neighbours.numTris(t));
  const MeshTriangle& own = m_surface.getTriangles()[t];
  const auto isClosedAt = [&](int i) {
    return std::ranges::any_of(neighbours, [&](int other) {
      return findDirectedEdge(m_surface.getTriangles()[other], own[nextCorner(i)], own[i]) >= 0;
    });
  };
  return neighbours.size() == 3 && isClosedAt(0) && isClosedAt(1) && isClosedAt(2);
}

// Smaller bodies grow more, so that one that lies flush in a side of another comes out of it. As
// faces move outwards, sockets and cavities become smaller.
std::vector<double> Union::chooseShares() const {
  std::vector<int> order(m_pieces.size());
  std::iota(order.begin(), order.end(), 0);
  std::ranges::stable_sort(order, std::greater<>(),
                           [&](int i) { return std::abs(m_pieces[i].volume); });
  std::vector<double> shares(m_pieces.size());
  for (std::size_t k = 0; k < order.size(); ++k) {
    const int i = order[k];
    const double place = double(k + 1) / double(order.size());
    const double sign = m_volumes[i] < 0 && m_pieces[i].grows ? -1 : 1;
    shares[i] = m_pieces[i].isBody ? sign * (1 + place) / 2 : place / 4;
  }
  return shares;
}

void Union::findLines() {
  BitVector isWanted(m_surface.getNumTriangles());
  for (int t = 0; t < isWanted.size(); ++t) {
    if (!pieceOf(t).stays) isWanted.setBit(t);
  }
  findLines(isWanted);
}

// Only those between two bodies are sure to be there. That takes hardly any time where these are
// apart.
void Union::findLinesOfBodies() {
  const double margin = 2e-6 * meshReach(m_surface);  // more than pieces grow
  std::vector<Range3d> boxes(m_pieces.size()), others(m_pieces.size());
  for (std::size_t i = 0; i < boxes.size(); ++i) {
    if (m_pieces[i].isBody) boxes[i] = grown(m_pieces[i].box, margin);
  }
  forEachTouchingPair(boxes,
                      [&](int i, int k) { others[i].unite(boxes[k]), others[k].unite(boxes[i]); });
  BitVector isWanted(m_surface.getNumTriangles());
  for (int t = 0; t < isWanted.size(); ++t) {
    const Range3d& other = others[m_pieceOf[t]];
    if (other.isUnbounded()) continue;
    const MeshTriangle& corners = m_surface.getTriangles()[t];
    Range3d box(m_places[corners[0]]);
    for (const int v : corners.vertices) box.include(m_places[v]);
    if (box.intersects(other)) isWanted.setBit(t);
  }
  findLines(isWanted);
}

void Union::findLines(const BitVector& isWanted) {
  m_lines.emplace(m_surface, m_places, isWanted);
  for (Piece& piece : m_pieces) piece.isCut = false;
  for (const CrossingLines::Line& line : m_lines->lines()) {
    for (const int t : line.triangles) m_pieces[m_pieceOf[t]].isCut = true;
  }
}

// What is inside out and lies in nothing else was wound wrongly, or is a room. If nothing crosses
// it, it may just have drawn back. A sheet that is nearly closed counts, too: there it is a cavity.
// Returns whether there were any.
bool Union::growWoundWrongly() {
  bool isAny = false;
  for (int i = 0; i < int(m_pieces.size()); ++i) {
    Piece& piece = m_pieces[i];
    if (!piece.isBody || piece.isCut || piece.grows) continue;
    const int corner = m_surface.getTriangles()[piece.triangles[0]][0];
    if (countAround({i}, placeWithin(piece, corner), true) > 0) continue;
    piece.grows = isAny = true;
    piece.isToTurn = findMirroredCavity(piece);
  }
  if (isAny) m_places = growPieces(m_surface, m_neighbours, m_pieceOf, chooseShares());
  return isAny;
}

// The cavity of a hollow part that is inside out, if what stands in there isn't: it would be lost,
// as if it lay in a solid body. In a room, to be seen from inside, no body fills so much and has
// all the others in it.
const Piece* Union::findMirroredCavity(const Piece& shell) const {
  constexpr double kLeastFilled = 0.2;
  std::vector<const Piece*> inner;
  for (const Piece& piece : m_pieces) {
    if (&piece != &shell && piece.isBody && shell.box.contains(piece.box)) inner.push_back(&piece);
  }
  if (inner.size() < 2) return nullptr;
  std::ranges::sort(inner, std::greater<>(), &Piece::volume);
  const Piece* const cavity = inner[0];
  const auto isInCavity = [&](const Piece* piece) { return isInside(*cavity, piece->box.mid()); };
  const bool isHollow = cavity->volume > -kLeastFilled * shell.volume && inner[1]->volume > 0 &&
                        cavity->isSmallerThan(shell) && liesIn(*cavity, shell) &&
                        std::ranges::all_of(inner, isInCavity);
  return isHollow ? cavity : nullptr;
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

// Turns bodies that were wound wrongly, with their cavities, so that these stay such: all that lies
// in them, unless only the cavity was mirrored, too. Returns whether there were any.
bool Union::turnInsideOut() {
  std::vector<bool> isTurned(m_pieces.size());
  for (std::size_t i = 0; i < m_pieces.size(); ++i) {
    const Piece& piece = m_pieces[i];
    if (!piece.isToTurn) continue;
    const Piece* const cavity = findMirroredCavity(piece);
    for (std::size_t k = 0; k < m_pieces.size(); ++k) {
      const Piece& inner = m_pieces[k];
      const bool isWithin = inner.isBody && inner.isSmallerThan(piece) && liesIn(inner, piece);
      if (i == k || (cavity ? cavity == &inner : isWithin)) isTurned[k] = true;
    }
  }
  Array<int> turned;
  for (int t = 0; t < m_pieceOf.size(); ++t) {
    if (isTurned[m_pieceOf[t]]) turned.append(t);
  }
  if (turned.size() > 0) meshTurnOver(m_mesh, *SimpleMeshCache().getAdjTris(m_mesh), turned);
  return turned.size() > 0;
}

// The first and the last one along each axis.
std::vector<int> Union::outermostCorners(const Piece& piece) const {
  Array<int> corners;
  for (const int t : piece.triangles) {
    for (const int v : m_surface.getTriangles()[t].vertices) corners.append(v);
  }
  std::vector<int> outermost;
  for (int axis = 0; axis < 3; ++axis) {
    const auto [low, high] =
        std::ranges::minmax_element(corners, {}, [&](int v) { return m_places[v][axis]; });
    outermost.insert(outermost.end(), {*low, *high});
  }
  return outermost;
}

// Whether its outermost corners do, whichever way the two are wound. Where the body crosses itself
// and so is wound the other way, they don't.
bool Union::liesIn(const Piece& piece, const Piece& body) const {
  return body.box.contains(piece.box.mid()) &&
         std::ranges::all_of(outermostCorners(piece), [&](int vertex) {
           return isInside(body, placeWithin(piece, vertex));
         });
}

// Whether one of its outermost corners is in no body, or flush in the side of one.
bool Union::comesOut(const Piece& socket) const {
  return std::ranges::any_of(outermostCorners(socket), [&](int vertex) {
    const Point corner = m_surface.getVertices()[vertex].asPoint();
    const Point beyond = corner + (corner - placeWithin(socket, vertex));
    return std::ranges::none_of(m_pieces, [&](const Piece& body) {
      return body.isBody && body.volume > 0 && isInside(body, beyond);
    });
  });
}

bool Union::isInside(const Piece& body, const Point& p) const {
  return body.box.contains(p) && windingOf(body, p) * (body.volume < 0 ? -1 : 1) > 0.5;
}

// Beside the body's corner, further in than rounding can move it out of a side with which it is
// flush.
Point Union::placeWithin(const Piece& piece, int vertex) const {
  constexpr double kFurther = 5;  // than pieces grow
  const Point corner = m_surface.getVertices()[vertex].asPoint();
  const Vector way = m_places[vertex] - corner;
  return corner + way * (piece.grows ? -kFurther : kFurther);
}

// Whether a cavity that nothing crosses lies in more than one of the bodies that become one.
bool Union::isFilled(const Piece& cavity) const {
  if (!cavity.isBody || cavity.volume > 0 || cavity.isCut) return false;
  const Point p = placeWithin(cavity, m_surface.getTriangles()[cavity.triangles[0]][0]);
  double winding = 0;
  for (const Piece& piece : m_pieces) {
    if (piece.isBody && piece.box.contains(p) && (piece.isCut || piece.volume < 0))
      winding += windingOf(piece, p);
  }
  return winding > 0.5;
}

// Of bodies in one place all but the first: as one of them grows into the other, they don't cross.
std::vector<int> Union::findTwins() {
  const double margin = 1e-6 * meshReach(m_surface);  // more than rounding
  std::vector<Range3d> lowCorners(m_pieces.size());
  for (std::size_t i = 0; i < lowCorners.size(); ++i) {
    if (!m_pieces[i].isBody) continue;
    lowCorners[i] = grown(Range3d(m_pieces[i].box.min), margin);
  }
  std::vector<int> twins;
  forEachTouchingPair(lowCorners, [&](int i, int k) {
    Piece &first = m_pieces[std::min(i, k)], &second = m_pieces[std::max(i, k)];
    if (std::abs(first.volume - second.volume) > margin * first.area ||
        !first.box.contains(second.box, margin) || !second.box.contains(first.box, margin) ||
        !liesIn(second, first))
      return;
    first.isCut = second.isCut = true;
    twins.push_back(std::max(i, k));
  });
  return twins;
}

// And cavities that other bodies fill.
bool Union::takeAwayTwins() {
  std::vector<int> gone = findTwins();
  for (int i = 0; i < int(m_pieces.size()); ++i) {
    if (isFilled(m_pieces[i])) gone.push_back(i);
  }
  std::ranges::sort(gone);
  kr::vector<int> triangles;
  for (int t = 0; t < m_pieceOf.size(); ++t) {
    if (std::ranges::binary_search(gone, m_pieceOf[t])) triangles.append(t);
  }
  if (gone.empty()) return false;
  MeshDeleteSelected{m_mesh}(*SimpleMeshCache().getAdjTris(m_mesh), triangles);
  return true;
}

double Union::windingOf(const Piece& piece, const Point& p, int skipped) const {
  double sum = 0;
  for (const int t : piece.triangles) {
    const auto& [a, b, c] = m_surface.getTriangles()[t].vertices;
    if (t != skipped) sum += solidAngle(m_places[a] - p, m_places[b] - p, m_places[c] - p);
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

// The triangles of bodies that hang together in a way that can't be, or would lose much.
std::vector<int> Union::choose() {
  linkParts();
  m_cellOf.assign(m_parts.size(), -1);
  m_isKept.assign(m_parts.size(), true);
  for (Piece& piece : m_pieces) piece.isToTurn = false;
  std::vector<int> cluster, failed;
  for (int part = 0; part < int(m_parts.size()); ++part) {
    if (m_cellOf[part] >= 0 || !pieceOf(m_parts[part].triangle).isBody) continue;
    BodyCells cells(m_volumes);
    const bool isGood = findCells(part, cells, cluster);
    if (isGood) chooseIn(cluster, cells);
    const std::set<int> lost = cells.findLost();
    for (const int other : cluster) {
      const int triangle = m_parts[other].triangle;
      if (!isGood || lost.contains(m_pieceOf[triangle])) failed.push_back(triangle);
    }
  }
  return failed;
}

// Those before all that hangs together with the first part. At an edge that is one cell, but for
// parts behind a body's triangle that passes through there.
bool Union::findCells(int first, BodyCells& cells, std::vector<int>& cluster) {
  const auto beyond = [&](int cell, int side, int step) {
    const TrianglePart& part = m_parts[side / 3];
    const int cutting = part.cutting[side % 3];
    const bool isBehind = cutting >= 0 && pieceOf(cutting).isBody && part.isBehind[side % 3];
    return isBehind ? cells.beside(cell, m_pieceOf[cutting], step) : cell;
  };
  bool isGood = true;
  cluster = {first};
  m_cellOf[first] = 0;
  for (std::size_t k = 0; k < cluster.size(); ++k) {
    for (int side = 3 * cluster[k]; side < 3 * cluster[k] + 3; ++side) {
      const int before = beyond(m_cellOf[cluster[k]], side, -1);
      for (int other = m_nextSide[side]; other != side; other = m_nextSide[other]) {
        if (!pieceOf(m_parts[other / 3].triangle).isBody) continue;
        const int cell = beyond(before, other, 1);
        if (m_cellOf[other / 3] < 0) cluster.push_back(other / 3), m_cellOf[other / 3] = cell;
        isGood = isGood && cells.depthOf(m_cellOf[other / 3]) == cells.depthOf(cell);
      }
    }
  }
  return isGood;
}

// The surface of all that is solid.
void Union::chooseIn(const std::vector<int>& cluster, BodyCells& cells) {
  const auto behind = [&](int part) {
    return cells.beside(m_cellOf[part], m_pieceOf[m_parts[part].triangle], 1);
  };
  const Point origin = placeOf(m_parts[cluster[0]].corners[0]);
  for (const int part : cluster)
    cells.addPart(m_pieceOf[m_parts[part].triangle], m_cellOf[part],
                  areaOf(m_parts[part]).length() / 2, volumeOf(m_parts[part], origin) / 6);
  placeCells(cluster, cells);
  cells.findSolid([&](int body, int socket) { return countRests(cluster, cells, body, socket); },
                  [this](int socket) { return comesOut(m_pieces[socket]); });
  for (const int piece : cells.woundWrongly()) m_pieces[piece].isToTurn = true;
  for (const int part : cluster)
    m_isKept[part] = !cells.isSolid(m_cellOf[part]) && cells.isSolid(behind(part));
}

// Bodies around the cluster count only if it has a cavity: what lies in others stays.
void Union::placeCells(const std::vector<int>& cluster, BodyCells& cells) const {
  const int largest = *std::ranges::max_element(
      cluster, {}, [&](int part) { return areaOf(m_parts[part]).length2(); });
  const int triangle = m_parts[largest].triangle;
  std::set<int> own;  // pieces
  for (const int part : cluster) own.insert(m_pieceOf[m_parts[part].triangle]);
  const Point p = middleOf(m_parts[largest]);
  BodyCells::Windings windings;
  for (const int piece : own) {
    double winding = windingOf(m_pieces[piece], p, triangle);
    if (piece == m_pieceOf[triangle]) winding -= 0.5;  // that was the mean of both sides
    for (const auto& [body, relative] : cells.windingsOf(m_cellOf[largest])) {
      if (body == piece) winding -= relative;
    }
    if (const int rounded = int(std::lround(winding)); rounded != 0)
      windings.emplace_back(piece, rounded);
  }
  const bool hasCavity = std::ranges::any_of(own, [this](int i) { return m_volumes[i] < 0; });
  cells.placeFirst(windings, hasCavity ? countAround(own, p) : 0);
}

// How many bodies lie there but for the given ones. Those that are inside out take away only from
// larger ones: in mirrored parts the cavity is what counts.
int Union::countAround(const std::set<int>& skipped, const Point& p, bool withSheets) const {
  std::vector<std::pair<double, double>> around;  // volumes and windings
  for (int i = 0; i < int(m_pieces.size()); ++i) {
    const bool counts = (m_pieces[i].isBody || withSheets) && !skipped.contains(i);
    if (counts && m_pieces[i].box.contains(p))
      around.emplace_back(std::abs(m_volumes[i]), windingOf(m_pieces[i], p));
  }
  std::ranges::sort(around, std::greater<>());
  double count = 0;
  for (const auto& [volume, winding] : around) count = std::max(count + winding, 0.);
  return int(std::lround(count));
}

// The pieces of the body's surface outside the socket, many if there are none.
int Union::countRests(const std::vector<int>& cluster, const BodyCells& cells, int body,
                      int socket) const {
  const auto isOutside = [&](int part) {
    return m_pieceOf[m_parts[part].triangle] == body && !cells.liesIn(m_cellOf[part], socket);
  };
  JoinedSets rests;
  for (const int part : cluster) {
    if (!isOutside(part)) continue;
    for (int side = 3 * part; side < 3 * part + 3; ++side) {
      for (int other = m_nextSide[side]; other != side; other = m_nextSide[other])
        if (isOutside(other / 3)) rests.join(part, other / 3);
    }
  }
  const auto number = std::ranges::count_if(
      cluster, [&](int part) { return isOutside(part) && rests.find(part) == part; });
  return number > 0 ? int(number) : INT_MAX;
}

Point Union::placeOf(int point) const {
  return m_lines->placeOf(point, [this](int vertex) { return m_places[vertex]; });
}

Point Union::middleOf(const TrianglePart& part) const {
  const Point first = placeOf(part.corners[0]);
  return first + ((placeOf(part.corners[1]) - first) + (placeOf(part.corners[2]) - first)) / 3.;
}

Vector Union::areaOf(const TrianglePart& part) const {
  const Point first = placeOf(part.corners[0]);
  return cross(placeOf(part.corners[1]) - first, placeOf(part.corners[2]) - first);
}

// Six times what lies between it and the origin.
double Union::volumeOf(const TrianglePart& part, const Point& origin) const {
  return (placeOf(part.corners[0]) - origin) * areaOf(part);
}

bool Union::unite() {
  findLines();
  if (growWoundWrongly()) {
    if (turnInsideOut()) return Union(m_mesh).unite();
    findLines();
  }
  if (takeAwayTwins()) return Union(m_mesh).unite();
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

// What they have in common is bounded by the lines between them. Where they share just an edge or a
// corner, these enclose hardly any area.
bool Union::hasTouchingBodies() {
  const double narrow = 1e-5 * meshReach(m_surface);  // some times wider than two that have grown
  findLinesOfBodies();
  if (growWoundWrongly()) findLinesOfBodies();
  JoinedSets loops;                                // of points
  std::map<int, std::pair<Vector, double>> areas;  // doubled, and the lengths around them
  const auto areBodies = [this](const CrossingLines::Line& line) {
    const auto [t, u] = line.triangles;
    return m_pieceOf[t] != m_pieceOf[u] && pieceOf(t).isBody && pieceOf(u).isBody;
  };
  for (const CrossingLines::Line& line : m_lines->lines())
    if (areBodies(line)) loops.join(line.points[0], line.points[1]);
  for (const CrossingLines::Line& line : m_lines->lines()) {
    if (!areBodies(line)) continue;
    const int first = loops.find(line.points[0]);
    const auto [t, u] = line.triangles;
    const Vector from = placeOf(line.points[0]) - placeOf(first),
                 to = placeOf(line.points[1]) - placeOf(first);
    auto& [area, length] = areas[first];
    area += cross(from, to) * (m_pieceOf[t] < m_pieceOf[u] ? 1. : -1.);
    length += (to - from).length();
  }
  const auto isWide = [&](const auto& loop) {
    return loop.second.first.length() > narrow * loop.second.second;
  };
  return std::ranges::any_of(areas, isWide) || !findTwins().empty();
}

}  // namespace

bool meshHasTouchingBodies(const CompactMesh& mesh) {
  CompactMesh copy = mesh;
  return Union(copy).hasTouchingBodies();
}

bool meshUniteBodies(CompactMesh& mesh) { return Union(mesh).unite(); }

}  // namespace krGeom
