// What hangs together over edges divides space into rooms: around an edge, two faces that look at
// each other belong to the same one. A wall has something solid on both sides. If it is there once,
// an odd number of triangles meets at its edges.

#include "geometry/mesh/repair/MeshWalls.h"

#include <algorithm>
#include <iterator>
#include <ranges>
#include <utility>

#include "geometry/mesh/connectivity/EdgeSides.h"
#include "geometry/mesh/connectivity/MeshPlaces.h"
#include "geometry/mesh/elements/JoinedSets.h"
#include "geometry/mesh/elements/TriangleEdges.h"
#include "geometry/mesh/repair/FloatLengths.h"
#include "geometry/mesh/repair/MeshDuplicates.h"
#include "geometry/mesh/repair/MeshPieces.h"
#include "krLinear/operations.h"

namespace krGeom {
namespace {

using krLinear::Point;
using krLinear::Vector;

bool isOdd(std::size_t numSides) { return numSides > 2 && numSides % 2 != 0; }

class WallFinder {
 public:
  WallFinder(const CompactMesh& mesh, const MeshPieces& pieces);
  std::vector<int> findSingle();  // triangles of walls that are there once

 private:
  using Sides = std::vector<int>;
  struct Room {
    double volume = 0, area = 0, reach = 0;
    double outwards = 0;    // the area of its shell that faces away from it, less what faces it
    bool hasBacks = false;  // of walls
  };

  Point at(int corner) const {
    return m_mesh.getVertices()[m_mesh.getTrianglesRaw()[corner]].asPoint();
  }
  bool isForward(int side) const {
    const MeshTriangle& triangle = m_mesh.getTriangles()[side / 3];
    return m_places(triangle[side % 3]) < m_places(triangle[nextCorner(side % 3)]);
  }
  template <class Take>
  void forEachEdge(const Take& take) const;
  void sortAround(Sides& sides) const;
  void joinRooms(Sides& sides);
  void measureRooms();
  Room& roomAt(int face) { return m_found[m_rooms.find(face)]; }
  bool isClosed(int face);
  bool isSolid(int face);

  const CompactMesh& m_mesh;
  const MeshPieces& m_pieces;
  const MeshPlaces m_places;
  const Array<int> m_next;    // triangles with the same vertices, of which the lowest counts
  std::vector<int> m_lowest;  // these
  std::vector<bool> m_isLowest;
  JoinedSets m_rooms;         // of faces: 2 t is the front of triangle t, and 2 t + 1 its back
  std::vector<Room> m_found;  // by their lowest face
};

WallFinder::WallFinder(const CompactMesh& mesh, const MeshPieces& pieces)
    : m_mesh(mesh),
      m_pieces(pieces),
      m_places(mesh),
      m_next(meshNextAlike(mesh)),
      m_isLowest(mesh.getNumTriangles()) {
  std::vector<bool> isSeen(mesh.getNumTriangles());
  for (int t = 0; t < mesh.getNumTriangles(); ++t) {
    if (isSeen[t] || pieces.isCollapsed(t)) continue;
    m_isLowest[t] = true;
    m_lowest.push_back(t);
    for (int copy = m_next[t]; copy != t; copy = m_next[copy]) isSeen[copy] = true;
  }
}

template <class Take>
void WallFinder::forEachEdge(const Take& take) const {
  Sides sides;
  for (int edge = 0; edge < m_pieces.numEdges(); ++edge) {
    sides.clear();
    std::ranges::copy_if(m_pieces.sidesAt(edge), std::back_inserter(sides),
                         [this](int side) { return m_isLowest[side / 3]; });
    if (!sides.empty()) take(sides);
  }
}

void WallFinder::sortAround(Sides& sides) const {
  const int from = sides[0], to = from - from % 3 + nextCorner(from % 3);
  const Vector along = at(to) - at(from);
  std::vector<EdgeSide> around;
  for (const int side : sides)
    around.push_back({at(side - side % 3 + previousCorner(side % 3)) - at(from), true});
  const std::vector<double> angles = edgeSideAngles(isForward(from) ? along : -along, around);
  std::vector<std::pair<double, int>> sorted;
  for (std::size_t i = 0; i < sides.size(); ++i) sorted.emplace_back(angles[i], sides[i]);
  std::ranges::sort(sorted);
  std::ranges::copy(sorted | std::views::values, sides.begin());
}

void WallFinder::joinRooms(Sides& sides) {
  if (sides.size() > 2) sortAround(sides);
  for (std::size_t i = 0; i < sides.size(); ++i) {
    const int side = sides[i], next = sides[(i + 1) % sides.size()];
    m_rooms.join(2 * (side / 3) + !isForward(side), 2 * (next / 3) + isForward(next));
  }
}

void WallFinder::measureRooms() {
  const auto twiceArea = [this](int t) {
    return cross(at(3 * t + 1) - at(3 * t), at(3 * t + 2) - at(3 * t));
  };
  m_found.resize(2 * m_mesh.getNumTriangles());
  for (const int t : m_lowest) {
    const double area = twiceArea(t).length() / 2, volume = (at(3 * t) - at(0)) * twiceArea(t) / 6;
    Room &before = roomAt(2 * t), &behind = roomAt(2 * t + 1);
    before.area += area, before.volume -= volume;
    behind.area += area, behind.volume += volume;
    for (const int corner : {3 * t, 3 * t + 1, 3 * t + 2}) {
      const double reach = reachOf(at(corner));
      before.reach = std::max(before.reach, reach), behind.reach = std::max(behind.reach, reach);
    }
  }
  for (const int t : m_lowest) {
    const bool isClosedBefore = isClosed(2 * t), isClosedBehind = isClosed(2 * t + 1);
    if (!isClosedBehind) roomAt(2 * t).outwards -= twiceArea(t).length();
    if (!isClosedBefore) roomAt(2 * t + 1).outwards += twiceArea(t).length();
    if (isClosedBefore && isClosedBehind) roomAt(2 * t + 1).hasBacks = true;
  }
}

// Not around all that hangs together, nor between triangles that lie on each other.
bool WallFinder::isClosed(int face) {
  const Room& room = roomAt(face);
  return room.volume > lengths::kThinBody * room.reach * room.area;
}

// Walls may be wound either way, so the shell tells. Where only walls are around, all of them face
// a cavity.
bool WallFinder::isSolid(int face) {
  const Room& room = roomAt(face);
  return isClosed(face) && (room.outwards > 0 || (room.outwards == 0 && room.hasBacks));
}

// Walls that hang together count only if their other sides leave no odd edge.
std::vector<int> WallFinder::findSingle() {
  forEachEdge([this](Sides& sides) { joinRooms(sides); });
  measureRooms();
  std::vector<bool> isWall(m_isLowest.size()), isAnyOdd(isWall.size()), staysOdd(isWall.size());
  for (const int t : m_lowest) isWall[t] = isSolid(2 * t) && isSolid(2 * t + 1);
  const auto isInWall = [&](int side) { return isWall[side / 3]; };
  JoinedSets walls;
  forEachEdge([&](const Sides& sides) {
    const auto first = std::ranges::find_if(sides, isInWall);
    for (const int side : sides)
      if (isInWall(side)) walls.join(*first / 3, side / 3);
  });
  forEachEdge([&](const Sides& sides) {
    const auto first = std::ranges::find_if(sides, isInWall);
    if (first == sides.end()) return;
    const int wall = walls.find(*first / 3);
    if (isOdd(sides.size())) isAnyOdd[wall] = true;
    if ((sides.size() + std::ranges::count_if(sides, isInWall)) % 2 != 0) staysOdd[wall] = true;
  });
  std::vector<int> single;
  for (const int t : m_lowest) {
    if (isWall[t] && m_next[t] == t && isAnyOdd[walls.find(t)] && !staysOdd[walls.find(t)])
      single.push_back(t);
  }
  return single;
}

}  // namespace

std::vector<MeshTriangle> meshMissingWalls(const CompactMesh& mesh, const MeshPieces& pieces) {
  const auto isOddAt = [&](int edge) { return isOdd(pieces.sidesAt(edge).size()); };
  std::vector<MeshTriangle> missing;
  if (std::ranges::none_of(std::views::iota(0, pieces.numEdges()), isOddAt)) return missing;
  for (const int t : WallFinder(mesh, pieces).findSingle()) {
    const MeshTriangle& wall = mesh.getTriangles()[t];
    missing.push_back({{wall[0], wall[2], wall[1]}});
  }
  return missing;
}

}  // namespace krGeom
