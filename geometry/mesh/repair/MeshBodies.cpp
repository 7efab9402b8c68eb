// A needless triangle is nobody's neighbour, so it always comes out as a piece of its own that
// repeats others. Thus only pieces have to be compared.

#include "geometry/mesh/repair/MeshBodies.h"

#include <algorithm>
#include <iterator>
#include <numbers>
#include <ranges>
#include <span>
#include <tuple>
#include <unordered_map>
#include <vector>

#include "geometry/mesh/connectivity/MeshAdjacency.h"
#include "geometry/mesh/editing/MeshDelete.h"
#include "geometry/mesh/editing/MeshNormals.h"
#include "geometry/mesh/elements/MeshCache.h"
#include "geometry/mesh/elements/MeshChannels.h"
#include "geometry/mesh/elements/TriangleEdges.h"
#include "geometry/mesh/measuring/SolidAngle.h"
#include "geometry/mesh/repair/CrossingLines.h"
#include "geometry/mesh/repair/GrownPieces.h"
#include "geometry/mesh/repair/MeshDuplicates.h"
#include "geometry/mesh/repair/MeshPieces.h"
#include "geometry/mesh/repair/MeshTwists.h"
#include "geometry/mesh/repair/MeshWalls.h"
#include "krLinear/Range.h"
#include "krLinear/operations.h"

namespace krGeom {
namespace {

using krLinear::Point;
using krLinear::Vector;

// What is there twice, piece by piece.
class Repeats {
 public:
  Repeats(const CompactMesh& mesh, const MeshPieces& pieces);
  kr::vector<int> findNeedless() const;

 private:
  struct Piece {
    std::vector<int> triangles;
    krLinear::Range3d box;
    double area = 0;
    double areaAlike = 0, volume = 0;  // wound like the lowest triangle
    Vector areaVector;                 // the same
    double hangingLength2 = 0;         // the sum over the edges where it hangs on others
    int numHanging = 0, numFlat = 0;   // of these edges; of those where it lies on a side of others
    bool isOpen = false;
    bool hasOwn = false;  // triangles that are there once
    bool hasFreeBorder = false, hasInnerVertex = false;

    bool isBody(bool isInsideOut) const {
      return !isOpen && isInsideOut == ((volume < 0) != (areaAlike < 0));
    }
  };

  void measure(int triangle);
  bool areFlat(int side, int other) const;
  void findBorders(int edge);
  void findInnerVertices();
  bool isRepeated(int t) const { return m_next[t] != t && !m_pieces.isCollapsed(t); }
  bool isInLarger(int triangle) const;
  std::vector<int> findCovers(const Piece& piece) const;
  bool isWoundLike(const Piece& piece, const Piece& other) const;
  bool facesInwards(const Piece& piece) const;
  bool isScrap(const Piece& piece) const;
  bool hangsOnCorners(const Piece& piece) const;
  kr::vector<int> findSecondSide(const Piece& piece) const;
  bool liesInBody(const Piece& piece, int triangle) const;
  bool isNeedless(int piece) const;
  bool showsNothing(int triangle) const;
  void addCopies(int triangle, kr::vector<int>& needless) const;
  void addLeftOver(int edge, kr::vector<int>& needless) const;
  void addInnerRepeats(int piece, kr::vector<int>& needless) const;
  template <class Test>
  bool anyCopy(int triangle, const Test& test) const {
    for (int t = m_next[triangle]; t != triangle; t = m_next[t])
      if (test(t)) return true;
    return false;
  }

  Point at(int corner) const {
    return m_mesh.getVertices()[m_mesh.getTrianglesRaw()[corner]].asPoint();
  }

  const CompactMesh& m_mesh;
  const MeshPieces& m_pieces;
  const Array<int> m_next;          // with the same vertices
  std::vector<int> m_numTriangles;  // at each vertex
  std::vector<int> m_edgeOf;        // each side
  std::vector<Piece> m_found;
};

Repeats::Repeats(const CompactMesh& mesh, const MeshPieces& pieces)
    : m_mesh(mesh), m_pieces(pieces), m_next(meshNextAlike(mesh)), m_found(pieces.size()) {
  const auto isAlone = [this](int t) { return !isRepeated(t); };
  if (std::ranges::all_of(std::views::iota(0, mesh.getNumTriangles()), isAlone)) return;
  m_numTriangles.resize(mesh.getNumVertices());
  m_edgeOf.resize(3 * mesh.getNumTriangles());
  for (int t = 0; t < mesh.getNumTriangles(); ++t) measure(t);
  for (int edge = 0; edge < pieces.numEdges(); ++edge) findBorders(edge);
  findInnerVertices();
}

void Repeats::measure(int t) {
  Piece& piece = m_found[m_pieces(t)];
  piece.triangles.push_back(t);
  piece.hasOwn = piece.hasOwn || !isRepeated(t);
  const Point first = at(3 * piece.triangles[0]), a = at(3 * t);
  const Vector twiceArea = cross(at(3 * t + 1) - a, at(3 * t + 2) - a);
  const double sign = m_pieces.areWoundAlike(t, piece.triangles[0]) ? 1 : -1;
  for (const int v : m_mesh.getTriangles()[t].vertices) ++m_numTriangles[v];
  if (t == piece.triangles[0]) piece.box.set(first);
  for (int i = 0; i < 3; ++i) piece.box.include(at(3 * t + i));
  piece.area += twiceArea.length() / 2;
  piece.areaAlike += sign * twiceArea.length() / 2;
  piece.volume += sign * ((a - first) * twiceArea) / 6;
  piece.areaVector += twiceArea * (sign / 2);
  for (int i = 0; i < 3; ++i) piece.isOpen = piece.isOpen || m_pieces.isOpen(3 * t + i);
}

// Whether one triangle lies on the other beside their common edge.
bool Repeats::areFlat(int side, int other) const {
  const Point from = at(side), to = at(side - side % 3 + nextCorner(side % 3));
  const Vector along = (to - from).normalized();
  const auto inward = [&](int side) {
    const Vector v = at(side - side % 3 + previousCorner(side % 3)) - from;
    return (v - along * (v * along)).normalized();
  };
  return (inward(other) - inward(side)).length2() < 1e-8;
}

void Repeats::findBorders(int edge) {
  const std::span<const int> sides = m_pieces.sidesAt(edge);
  for (const int side : sides) m_edgeOf[side] = edge;
  if (sides.size() < 2) return;
  const Point from = at(sides[0]), to = at(sides[0] - sides[0] % 3 + nextCorner(sides[0] % 3));
  for (const int side : sides) {
    Piece& piece = m_found[m_pieces(side / 3)];
    if (!piece.isOpen || !m_pieces.isOpen(side)) continue;
    bool isFree = true, isFlat = false;
    for (const int other : sides) {
      const MeshTriangle* const triangles = m_mesh.getTriangles();
      const bool isCopy = haveSameVertices(triangles[side / 3], triangles[other / 3]);
      const bool isLarger = m_found[m_pieces(other / 3)].triangles.size() > piece.triangles.size();
      isFree = isFree && isCopy;
      isFlat = isFlat || (isLarger && areFlat(side, other));
    }
    if (isFree) {
      piece.hasFreeBorder = true;
      continue;
    }
    ++piece.numHanging;
    piece.numFlat += isFlat;
    piece.hangingLength2 += distance2(from, to);
  }
}

void Repeats::findInnerVertices() {
  std::vector<bool> isAtBorder(3 * m_mesh.getNumTriangles());  // fans
  for (int side = 0; side < int(isAtBorder.size()); ++side) {
    if (!m_pieces.isOpen(side)) continue;
    isAtBorder[m_pieces.fanOf(side)] = true;
    isAtBorder[m_pieces.fanOf(side - side % 3 + nextCorner(side % 3))] = true;
  }
  for (int corner = 0; corner < int(isAtBorder.size()); ++corner) {
    if (!isAtBorder[m_pieces.fanOf(corner)]) m_found[m_pieces(corner / 3)].hasInnerVertex = true;
  }
}

bool Repeats::isInLarger(int triangle) const {
  const std::size_t size = m_found[m_pieces(triangle)].triangles.size();
  return anyCopy(triangle,
                 [&](int copy) { return m_found[m_pieces(copy)].triangles.size() > size; });
}

// The other pieces that have all triangles of this one, too.
std::vector<int> Repeats::findCovers(const Piece& piece) const {
  std::vector<int> covers, having, both;
  for (const int t : piece.triangles) {
    having.clear();
    anyCopy(t, [&](int copy) {
      if (m_pieces(copy) != m_pieces(t)) having.push_back(m_pieces(copy));
      return false;
    });
    std::ranges::sort(having);
    having.erase(std::ranges::unique(having).begin(), having.end());
    both.clear();
    std::ranges::set_intersection(covers, having, std::back_inserter(both));
    covers.swap(t == piece.triangles[0] ? having : both);
    if (covers.empty()) break;
  }
  return covers;
}

// Once each is wound as most of its area is.
bool Repeats::isWoundLike(const Piece& piece, const Piece& other) const {
  const int t = piece.triangles[0];
  int copy = m_next[t];
  while (&m_found[m_pieces(copy)] != &other) copy = m_next[copy];
  const MeshTriangle &a = m_mesh.getTriangles()[t], &b = m_mesh.getTriangles()[copy];
  const bool alike = findDirectedEdge(b, a[0], a[1]) >= 0;
  const bool isTurned = !m_pieces.areWoundAlike(copy, other.triangles[0]);
  return (alike != isTurned) == ((piece.areaAlike < 0) == (other.areaAlike < 0));
}

// Of an open piece, as one of two sides of a lampshade: its volume is that of the cone to its
// middle. What is flat faces nowhere, whatever the rounding.
bool Repeats::facesInwards(const Piece& piece) const {
  constexpr double kFlat = 1e-6;
  const Vector fromMiddle = at(3 * piece.triangles[0]) - piece.box.mid();
  const double volume = piece.volume + fromMiddle * piece.areaVector / 3;
  return (piece.areaAlike < 0 ? -volume : volume) <
         -kFlat * piece.area * distance(piece.box.min, piece.box.max);
}

// As tessellations and cuts leave them along an edge or on a side.
bool Repeats::isScrap(const Piece& piece) const {
  constexpr double kNarrow = 0.01;
  if (piece.hasInnerVertex || piece.numHanging == 0) return false;
  return (piece.triangles.size() == 1 && piece.numHanging == 1) ||
         piece.numFlat == piece.numHanging || piece.area < kNarrow * piece.hangingLength2;
}

// As a fold between two corners of a surface that goes on around both.
bool Repeats::hangsOnCorners(const Piece& piece) const {
  if (piece.triangles.size() != 1 || piece.numHanging > 0) return false;
  int numCopies = 1;
  anyCopy(piece.triangles[0], [&](int) { return ++numCopies, false; });
  return std::ranges::count_if(m_mesh.getTriangles()[piece.triangles[0]].vertices,
                               [&](int v) { return m_numTriangles[v] > numCopies; }) == 2;
}

// The other side of bodies that are drawn for both sides. If they touch, it may go around several
// of them, and on around leaves that hang on these.
kr::vector<int> Repeats::findSecondSide(const Piece& piece) const {
  kr::vector<int> backs;
  if (!piece.isBody(true)) return backs;
  for (const int t : piece.triangles) {
    if (!isRepeated(t)) return {};
    if (anyCopy(t, [&](int copy) { return m_found[m_pieces(copy)].isBody(false); }))
      backs.append(t);
  }
  return backs.isEmpty() || liesInBody(piece, backs[0]) ? kr::vector<int>() : backs;
}

// So it is a cavity there, which others fill.
bool Repeats::liesInBody(const Piece& piece, int first) const {
  const Point p = at(3 * first) +
                  ((at(3 * first + 1) - at(3 * first)) + (at(3 * first + 2) - at(3 * first))) / 3.;
  double winding = 0;
  for (int i = 0; i < int(m_found.size()); ++i) {
    const Piece& other = m_found[i];
    if (other.isOpen || &other == &piece || !other.box.contains(p) ||
        anyCopy(first, [&](int copy) { return m_pieces(copy) == i; }))
      continue;
    for (const int t : other.triangles)
      winding += solidAngle(at(3 * t) - p, at(3 * t + 1) - p, at(3 * t + 2) - p);
  }
  return winding > 2 * std::numbers::pi;
}

bool Repeats::isNeedless(int number) const {
  const Piece& piece = m_found[number];
  if (!std::ranges::all_of(piece.triangles, [&](int t) { return isRepeated(t); })) return false;
  if (piece.isOpen && std::ranges::all_of(piece.triangles, [&](int t) { return isInLarger(t); }))
    return !(piece.hasInnerVertex && piece.hasFreeBorder && piece.numHanging > 0);
  const bool isHanging = piece.isOpen && piece.numHanging > 0;
  return std::ranges::any_of(findCovers(piece), [&](int cover) {
    const Piece& other = m_found[cover];
    const bool isLarger = other.triangles.size() > piece.triangles.size();
    if (!piece.isOpen)
      return (isLarger || cover < number) && other.isBody(true) == piece.isBody(true);
    if (isLarger) return false;
    if ((isHanging && isScrap(piece)) || hangsOnCorners(piece)) return true;
    if (isHanging) return cover < number && isWoundLike(piece, other);
    return std::pair(facesInwards(other), cover) < std::pair(facesInwards(piece), number);
  });
}

// Several copies of a leaf may hang together.
void Repeats::addInnerRepeats(int number, kr::vector<int>& needless) const {
  const Piece& piece = m_found[number];
  std::vector<int> repeats;
  for (const int t : piece.triangles) {
    if (isRepeated(t) && anyCopy(t, [&](int copy) { return copy < t && m_pieces(copy) == number; }))
      repeats.push_back(t);
  }
  if (3 * repeats.size() < piece.triangles.size()) return;
  for (const int t : repeats) needless.append(t);
}

// Whether the triangle is narrow, or others that are no copies cover it on all sides.
bool Repeats::showsNothing(int t) const {
  constexpr double kNarrow = 1e-4;  // some thousand times as long as it is wide
  const Point a = at(3 * t), b = at(3 * t + 1), c = at(3 * t + 2);
  const double length2 = distance2(a, b) + distance2(b, c) + distance2(c, a);
  if (cross(b - a, c - a).length() / 2 < kNarrow * length2) return true;
  const auto isCovered = [&](int side) {
    return std::ranges::any_of(m_pieces.sidesAt(m_edgeOf[side]), [&](int other) {
      return !haveSameVertices(m_mesh.getTriangles()[t], m_mesh.getTriangles()[other / 3]) &&
             areFlat(side, other);
    });
  };
  return isCovered(3 * t) && isCovered(3 * t + 1) && isCovered(3 * t + 2);
}

// All copies but the first, where one triangle goes on at each side. Where that is turned, each
// copy may have found a neighbour.
void Repeats::addCopies(int t, kr::vector<int>& needless) const {
  if (!isRepeated(t) || anyCopy(t, [&](int copy) { return copy < t; })) return;
  std::size_t numCopies = 1;
  anyCopy(t, [&](int) { return ++numCopies, false; });
  for (int side = 3 * t; side < 3 * t + 3; ++side)
    if (m_pieces.sidesAt(m_edgeOf[side]).size() != numCopies + 1) return;
  anyCopy(t, [&](int copy) { return needless.append(copy), false; });
}

// Two triangles back to back that are left over at an edge, while all others go on there. Elsewhere
// a surface may lead through one of them, and is closed without both as well.
void Repeats::addLeftOver(int edge, kr::vector<int>& needless) const {
  const std::span<const int> sides = m_pieces.sidesAt(edge);
  if (sides.size() < 4) return;
  std::vector<int> left;
  for (const int side : sides)
    if (m_pieces.isOpen(side)) left.push_back(side);
  if (left.size() != 2) return;
  const MeshTriangle& a = m_mesh.getTriangles()[left[0] / 3];
  const MeshTriangle& b = m_mesh.getTriangles()[left[1] / 3];
  if (!haveSameVertices(a, b) || findDirectedEdge(b, a[0], a[1]) >= 0) return;
  const Piece &piece = m_found[m_pieces(left[0] / 3)], &other = m_found[m_pieces(left[1] / 3)];
  const bool isLeaf = &piece != &other && !piece.hasOwn && !other.hasOwn;
  if (isLeaf || piece.hasFreeBorder || other.hasFreeBorder || !showsNothing(left[0] / 3)) return;
  for (const int side : left) needless.append(side / 3);
}

kr::vector<int> Repeats::findNeedless() const {
  kr::vector<int> needless;
  if (m_numTriangles.empty()) return needless;
  for (int t = 0; t < m_mesh.getNumTriangles(); ++t) addCopies(t, needless);
  if (!needless.isEmpty()) return needless;  // without them, other pieces are found
  for (int edge = 0; edge < m_pieces.numEdges(); ++edge) addLeftOver(edge, needless);
  for (int i = 0; i < int(m_found.size()); ++i) {
    if (const kr::vector<int> backs = findSecondSide(m_found[i]); !backs.isEmpty())
      needless.append(backs);
    else if (!isNeedless(i))
      addInnerRepeats(i, needless);
    else
      for (const int t : m_found[i].triangles) needless.append(t);
  }
  return needless;
}

// What has its corners at one place holds the surface together until these are one vertex, and so
// keeps its own.
bool separate(CompactMesh& mesh, const MeshPieces& pieces) {
  const auto isCrowded = [&](int edge) { return pieces.sidesAt(edge).size() > 2; };
  if (std::ranges::none_of(std::views::iota(0, pieces.numEdges()), isCrowded)) return false;
  struct Corner {
    int vertex, fan;
    int index;
    auto operator<=>(const Corner&) const = default;
  };
  std::vector<Corner> corners;
  for (int i = 0; i < 3 * mesh.getNumTriangles(); ++i) {
    if (!pieces.isCollapsed(i / 3))
      corners.push_back({mesh.getTrianglesRaw()[i], pieces.fanOf(i), i});
  }
  std::ranges::sort(corners);
  Array<int> copies;  // the vertex of each new one
  for (std::size_t i = 1; i < corners.size(); ++i) {
    const Corner &last = corners[i - 1], &corner = corners[i];
    if (corner.vertex != last.vertex) continue;
    if (corner.fan != last.fan) copies.append(corner.vertex);
    mesh.getTrianglesRaw()[corner.index] = corner.fan != last.fan
                                               ? mesh.getNumVertices() + copies.size() - 1
                                               : mesh.getTrianglesRaw()[last.index];
  }
  if (copies.size() == 0) return false;
  appendVertexCopies(mesh, copies.size(), copies.data());
  MeshModification modification(&mesh, MeshModification::kContentChanged, nullptr);
  mesh.modified(modification);
  return true;
}

int countInBodies(const MeshPieces& pieces, int numTriangles) {
  std::vector<bool> isOpen(pieces.size());
  for (int side = 0; side < 3 * numTriangles; ++side)
    if (pieces.isOpen(side)) isOpen[pieces(side / 3)] = true;
  const auto isInBody = [&](int t) { return !isOpen[pieces(t)]; };
  return int(std::ranges::count_if(std::views::iota(0, numTriangles), isInBody));
}

// What passes through itself would lose its folds as a body, but not as a sheet. Where it only
// touches itself, as two cavities at a corner, just the triangles around that place cross.
bool crossesItself(const CompactMesh& mesh, const MeshPieces& pieces) {
  GrownPieces bodies(mesh, pieces);
  bodies.grow(std::vector<double>(pieces.size(), -1));  // so that nothing just touches
  BitVector isWanted(mesh.getNumTriangles());
  for (int t = 0; t < mesh.getNumTriangles(); ++t)
    if (bodies[pieces(t)].isBody) isWanted.setBit(t);
  const CrossingLines crossing(bodies.surface(), bodies.places(), isWanted);
  const MeshPlaces places(mesh);
  const auto touch = [&](int t, int u) {
    return std::ranges::any_of(mesh.getTriangles()[t].vertices, [&](int v) {
      const auto isThere = [&](int w) { return places(w) == places(v); };
      return std::ranges::any_of(mesh.getTriangles()[u].vertices, isThere);
    });
  };
  return std::ranges::any_of(crossing.lines(), [&](const CrossingLines::Line& line) {
    const auto [t, u] = line.triangles;
    return pieces(t) == pieces(u) && !touch(t, u);
  });
}

// False if that closes nothing, as where a sheet hangs into a body that is closed anyway.
bool completeWalls(CompactMesh& mesh, const MeshPieces& pieces) {
  const std::vector<MeshTriangle> missing = meshMissingWalls(mesh, pieces);
  if (missing.empty()) return false;
  const int numTriangles = mesh.getNumTriangles();
  CompactMesh completed = mesh;
  appendTriangles(completed, int(missing.size()), missing.data());
  const MeshPieces rooms(completed);
  if (countInBodies(rooms, numTriangles) <= countInBodies(pieces, numTriangles) ||
      crossesItself(completed, rooms))
    return false;
  appendTriangles(mesh, int(missing.size()), missing.data());
  return true;
}

// Vertices that agree in all channels have one name at each place, or whatever else has a number.
class AgreeingVertices {
 public:
  explicit AgreeingVertices(const CompactMesh& mesh) : m_channels(mesh) {}

  int findFirst(int place, int vertex) {
    std::vector<int>& known = m_known[place];
    for (const int v : known)
      if (v == vertex || m_channels.agree(v, vertex)) return v;
    known.push_back(vertex);
    return vertex;
  }

 private:
  const VertexChannels m_channels;
  std::unordered_map<int, std::vector<int>> m_known;
};

// Whether vertices agree that are at one place. Most meshes have only seams there, and are told by
// this in a fraction of the time that their pieces take.
bool hasCutCorners(const CompactMesh& mesh) {
  const MeshPlaces places(mesh);
  AgreeingVertices vertices(mesh);
  const auto isKnown = [&](int v) { return vertices.findFirst(places(v), v) != v; };
  return places.areShared() &&
         std::ranges::any_of(std::views::iota(0, mesh.getNumVertices()), isKnown);
}

// The triangles of bodies that have several vertices for one corner.
BitVector findCutBodies(const CompactMesh& mesh, const MeshPieces& pieces) {
  AgreeingVertices vertices(mesh);
  std::vector<bool> isOpen(pieces.size()), isCut(pieces.size());
  for (int corner = 0; corner < 3 * mesh.getNumTriangles(); ++corner) {
    const int piece = pieces(corner / 3), vertex = mesh.getTrianglesRaw()[corner];
    if (pieces.isOpen(corner)) isOpen[piece] = true;
    if (vertices.findFirst(pieces.fanOf(corner), vertex) != vertex) isCut[piece] = true;
  }
  BitVector found(mesh.getNumTriangles());
  for (int t = 0; t < found.size(); ++t)
    if (isCut[pieces(t)] && !isOpen[pieces(t)]) found.setBit(t);
  return found;
}

}  // namespace

bool meshJoinCorners(CompactMesh& mesh) {
  const BitVector isWanted = findCutBodies(mesh, MeshPieces(mesh));
  if (isWanted.numSet() == 0) return false;
  const MeshPlaces places(mesh);
  AgreeingVertices vertices(mesh);
  Remap joined(mesh.getNumVertices(), mesh.getNumVertices());
  joined.setSequential();
  for (int corner = 0; corner < 3 * mesh.getNumTriangles(); ++corner) {
    const int vertex = mesh.getTrianglesRaw()[corner];
    if (isWanted.isBitSet(corner / 3))
      joined.set(vertex, vertices.findFirst(places(vertex), vertex));
  }
  BitVector replaced(mesh.getNumVertices());
  for (int v = 0; v < replaced.size(); ++v)
    if (joined(v) != v) replaced.setBit(v);
  moveVertices(mesh, joined);  // with what is selected
  renumberVertices(mesh, joined);
  MeshDeleteSelected{mesh}(BitVector(mesh.getNumTriangles()), replaced);
  if (mesh.getNormals() && mesh.getNormalsComputed()) meshComputeNormals(mesh);
  return true;
}

bool meshHasTurnedTriangles(const CompactMesh& mesh) {
  if (!hasCutCorners(mesh)) return false;
  const MeshPieces pieces(mesh);
  std::vector<int> first(pieces.size(), -1);
  BitVector isTurned(mesh.getNumTriangles());
  for (int t = 0; t < isTurned.size(); ++t) {
    if (first[pieces(t)] < 0) first[pieces(t)] = t;
    if (!pieces.areWoundAlike(t, first[pieces(t)])) isTurned.setBit(t);
  }
  if (isTurned.numSet() == 0) return false;
  const BitVector isCut = findCutBodies(mesh, pieces);
  const auto isFound = [&](int t) { return isTurned.isBitSet(t) && isCut.isBitSet(t); };
  return std::ranges::any_of(std::views::iota(0, isTurned.size()), isFound);
}

bool meshIsClosed(const CompactMesh& mesh, MeshSeams::Kind kind) {
  const CompactMesh surface = meshJoinPlaces(mesh, MeshSeams(mesh, kind).join());
  MeshTriAdjTris neighbours;
  meshTriAdjTris(surface, neighbours);
  return meshBorderEdges(surface, neighbours).numSet() == 0;
}

bool meshSeparateBodies(CompactMesh& mesh, bool addsTriangles) {
  const MeshPieces pieces(mesh);
  const kr::vector<int> needless = Repeats(mesh, pieces).findNeedless();
  if (!needless.isEmpty()) {
    MeshDeleteSelected{mesh}(*SimpleMeshCache().getAdjTris(mesh), needless);
    return true;
  }
  if (addsTriangles && completeWalls(mesh, pieces)) return true;
  const bool isChanged = separate(mesh, pieces);
  if (isChanged && addsTriangles) meshCloseTwists(mesh, pieces);
  return isChanged;
}

}  // namespace krGeom
