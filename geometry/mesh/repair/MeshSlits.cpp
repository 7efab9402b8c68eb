#include "geometry/mesh/repair/MeshSlits.h"

#include <algorithm>
#include <array>
#include <cfloat>
#include <map>
#include <set>
#include <utility>
#include <vector>

#include "geometry/mesh/connectivity/MeshPlaces.h"
#include "geometry/mesh/editing/MeshSplit.h"
#include "geometry/mesh/elements/JoinedSets.h"
#include "geometry/mesh/elements/MeshChannels.h"
#include "geometry/mesh/elements/MeshInterpolate.h"
#include "geometry/mesh/elements/TriangleEdges.h"
#include "geometry/mesh/repair/FloatLengths.h"
#include "geometry/mesh/repair/MeshDuplicates.h"
#include "geometry/space/TouchingBoxes.h"
#include "krLinear/operations.h"

namespace krGeom {
namespace {

using krLinear::Point;
using krLinear::Range3d;
using krLinear::Vector;

constexpr double kMostShare = 0.5;  // of the sides at a slit: no slit is wider

enum class Fate : char { kStays, kMayChange, kGoes };  // of a triangle

// Closes all slits between the triangles that may change.
class SlitCloser {
 public:
  SlitCloser(const CompactMesh& mesh, const MeshPlaces& places, const GrownPieces& pieces,
             const std::vector<Fate>& fates);

  bool hasFoundAny() const { return m_hasFoundAny; }
  // Returns which triangle each one comes from. Nothing is left of what has closed.
  std::vector<int> close(CompactMesh& closed) const;

 private:
  struct Side {
    int corner;               // at which it begins
    std::array<int, 2> ends;  // places
  };

  int vertexAt(int corner) const { return m_mesh.getTrianglesRaw()[corner]; }
  Point at(int place) const { return m_mesh.getVertices()[place].asPoint(); }
  double widthAt(const Side& side) const {
    return std::min(m_widths[side.ends[0]], m_widths[side.ends[1]]);
  }
  void findWidths(const MeshPlaces& places, const GrownPieces& pieces);
  void findSlits();
  std::vector<MeshTriangle> divide(int triangle, std::vector<VertexBlend>& added,
                                   std::vector<int>& goals) const;

  const CompactMesh& m_mesh;
  const std::vector<Fate>& m_fates;
  std::vector<double> m_widths;  // of slits at each place
  std::vector<Side> m_sides;
  JoinedSets m_joined;                            // places that become one
  std::vector<int> m_goals;                       // the places to which vertices move
  std::map<std::pair<int, double>, int> m_inner;  // places on sides, by their share of the way
  bool m_hasFoundAny = false;
};

int endOf(int corner) { return corner - corner % 3 + nextCorner(corner % 3); }

SlitCloser::SlitCloser(const CompactMesh& mesh, const MeshPlaces& places, const GrownPieces& pieces,
                       const std::vector<Fate>& fates)
    : m_mesh(mesh), m_fates(fates) {
  findWidths(places, pieces);
  for (const int corner : pieces.openSides()) {
    const std::array ends = {places(vertexAt(corner)), places(vertexAt(endOf(corner)))};
    if (fates[corner / 3] != Fate::kStays && ends[0] != ends[1]) m_sides.push_back({corner, ends});
  }
  findSlits();
  for (int v = 0; v < mesh.getNumVertices(); ++v) m_goals.push_back(places(v));
  for (int corner = 0; corner < 3 * mesh.getNumTriangles(); ++corner)
    if (fates[corner / 3] != Fate::kStays)
      m_goals[vertexAt(corner)] = m_joined.find(places(vertexAt(corner)));
}

// Where triangles are finer than rounding, places come to others only within half of the way to
// their neighbours. Else these would follow, one after the other, until all are one.
// A few steps are always closed: unions leave sides that are as short.
void SlitCloser::findWidths(const MeshPlaces& places, const GrownPieces& pieces) {
  m_widths.assign(m_mesh.getNumVertices(), DBL_MAX);
  for (int corner = 0; corner < 3 * m_mesh.getNumTriangles(); ++corner) {
    const int from = places(vertexAt(corner)), to = places(vertexAt(endOf(corner)));
    if (m_fates[corner / 3] == Fate::kStays || from == to) continue;
    const double reach = pieces[pieces.pieceOf(corner / 3)].reach;
    const double width = std::clamp(kMostShare * distance(at(from), at(to)),
                                    lengths::kGrowth * reach, lengths::kTouching * reach);
    for (const int end : {from, to}) m_widths[end] = std::min(m_widths[end], width);
  }
}

// Corners that others have beside a side come to one of its ends, or divide it.
void SlitCloser::findSlits() {
  std::vector<std::pair<const Side*, int>> inner;
  const auto look = [&](const Side& side, int place) {
    const Vector way = at(side.ends[1]) - at(side.ends[0]);
    const Vector to = at(place) - at(side.ends[0]);
    const double length = way.length(), width = std::min(widthAt(side), m_widths[place]);
    if (place == side.ends[0] || place == side.ends[1] || cross(to, way).length() > width * length)
      return;
    const double along = to * way / length;
    const bool isAtEnd = 2 * along > length;
    const double beyond = isAtEnd ? along - length : -along;
    if (beyond < -width)
      inner.emplace_back(&side, place);
    else if (beyond <= width)
      m_joined.join(place, side.ends[isAtEnd]), m_hasFoundAny = true;
  };
  std::vector<Range3d> boxes;  // of the sides, and then of their ends
  std::set<int> ends;
  for (const Side& side : m_sides) {
    Range3d box(at(side.ends[0]));
    box.include(at(side.ends[1]));
    boxes.push_back(grown(box, widthAt(side)));
    ends.insert(side.ends.begin(), side.ends.end());
  }
  const std::vector<int> places(ends.begin(), ends.end());
  for (const int place : places) boxes.emplace_back(at(place));
  const int numSides = int(m_sides.size());
  forEachTouchingPair(boxes, [&](int i, int k) {
    if (i < numSides && k >= numSides) look(m_sides[i], places[k - numSides]);
  });
  for (const auto& [side, place] : inner) {
    const int goal = m_joined.find(place);
    const Point from = at(m_joined.find(side->ends[0]));
    const Vector way = at(m_joined.find(side->ends[1])) - from;
    const double share = (at(goal) - from) * way / way.length2();
    if (share > 0 && share < 1) m_inner[{side->corner, share}] = goal, m_hasFoundAny = true;
  }
}

// Cuts off what lies before each place, from the start of a side on.
std::vector<MeshTriangle> SlitCloser::divide(int triangle, std::vector<VertexBlend>& added,
                                             std::vector<int>& goals) const {
  std::vector<MeshTriangle> parts = {m_mesh.getTriangles()[triangle]};
  int last = -1, from = 0;
  for (auto inner = m_inner.lower_bound({3 * triangle, 0});
       inner != m_inner.end() && inner->first.first / 3 == triangle; ++inner) {
    const auto& [corner, share] = inner->first;
    const int first = vertexAt(corner), to = vertexAt(endOf(corner)), vertex = int(goals.size());
    if (std::exchange(last, corner) != corner) from = first;
    const auto part = std::ranges::find_if(
        parts, [&](const MeshTriangle& p) { return findDirectedEdge(p, from, to) >= 0; });
    if (part == parts.end()) continue;  // it names a vertex twice
    added.push_back({{first, to, to}, share, 0, at(inner->second)});
    goals.push_back(inner->second);
    MeshTriangle rest = *part;
    (*part)[cornerOf(*part, to)] = rest[cornerOf(rest, from)] = vertex;
    parts.push_back(rest);
    from = vertex;
  }
  return parts;
}

std::vector<int> SlitCloser::close(CompactMesh& closed) const {
  std::vector<VertexBlend> added;
  std::vector<int> goals = m_goals, from;
  std::vector<MeshTriangle> triangles;
  for (int t = 0; t < m_mesh.getNumTriangles(); ++t) {
    if (m_fates[t] == Fate::kGoes) continue;
    for (const MeshTriangle& part : divide(t, added, goals)) {
      if (m_fates[t] != Fate::kStays &&
          repeatsVertex({{goals[part[0]], goals[part[1]], goals[part[2]]}}))
        continue;
      triangles.push_back(part);
      from.push_back(t);
    }
  }
  closed = m_mesh;
  for (int v = 0; v < m_mesh.getNumVertices(); ++v)
    closed.getVertices()[v] = m_mesh.getVertices()[m_goals[v]];
  appendVertexBlends(closed, added);
  gatherTriangles(closed, from);
  std::ranges::copy(triangles, closed.getTriangles());
  deleteTriangleRuns(closed);
  return from;
}

bool isNarrow(const CompactMesh& mesh, const MeshTriangle& corners, double width) {
  const auto at = [&](int i) { return mesh.getVertices()[corners[i]].asPoint(); };
  const Vector a = at(1) - at(0), b = at(2) - at(0);
  const auto [least, most] = std::minmax({a.length(), b.length(), (b - a).length()});
  return cross(a, b).length() <= std::min(width, kMostShare * least) * most;
}

// A needle lies in a slit, or along a body from corner to corner, while a blade of grass stands on
// it with one end. One that is part of a sheet stays.
void findNeedles(const CompactMesh& mesh, const MeshPlaces& places, const GrownPieces& pieces,
                 const CompactMesh& closed, std::vector<Fate>& fates) {
  const MeshPlaces goals(closed);
  std::vector<bool> isAtSlit(closed.getNumVertices()), isAtBody(mesh.getNumVertices());
  for (const int side : pieces.openSides()) {
    if (fates[side / 3] != Fate::kMayChange) continue;
    for (const int corner : {side, endOf(side)})
      isAtSlit[goals(mesh.getTrianglesRaw()[corner])] = true;
  }
  for (int t = 0; t < mesh.getNumTriangles(); ++t) {
    if (fates[t] != Fate::kMayChange) continue;
    for (const int v : mesh.getTriangles()[t].vertices) isAtBody[places(v)] = true;
  }
  const auto liesAlong = [&](const MeshTriangle& corners) {
    std::set<int> inSlits;
    for (const int v : corners.vertices)
      if (isAtSlit[goals(v)]) inSlits.insert(goals(v));
    return inSlits.size() > 1 ||
           std::ranges::all_of(corners.vertices, [&](int v) { return isAtBody[places(v)]; });
  };
  const auto isPartOfSheet = [&](int t) {
    const MeshTriangle& corners = mesh.getTriangles()[t];
    const double width = lengths::kTouching * pieces[pieces.pieceOf(t)].reach;
    return fates[t] == Fate::kStays && !(liesAlong(corners) && isNarrow(closed, corners, width));
  };
  for (int i = 0; i < pieces.size(); ++i) {
    if (std::ranges::any_of(pieces[i].triangles, isPartOfSheet)) continue;
    for (const int t : pieces[i].triangles)
      if (fates[t] == Fate::kStays) fates[t] = Fate::kGoes;
  }
}

// All slits closed on trial, to see which are those of bodies.
struct Trial {
  explicit Trial(const SlitCloser& closer)
      : from(closer.close(mesh)), sides(mesh), pieces(mesh, sides) {}

  CompactMesh mesh;
  std::vector<int> from;  // which triangle each one comes from
  MeshPieces sides;
  GrownPieces pieces;
};

// By how much the corners of each piece have moved at most.
std::vector<double> findLongestWays(const CompactMesh& mesh, const Trial& trial) {
  std::vector<double> ways(trial.pieces.size());
  for (int t = 0; t < trial.mesh.getNumTriangles(); ++t) {
    double& longest = ways[trial.pieces.pieceOf(t)];
    for (const int v : trial.mesh.getTriangles()[t].vertices) {
      if (v >= mesh.getNumVertices()) continue;  // it divides a side
      const Point from = mesh.getVertices()[v].asPoint();
      longest = std::max(longest, distance(from, trial.mesh.getVertices()[v].asPoint()));
    }
  }
  return ways;
}

// A thin one whose corners have moved by half its thickness was sheets side by side.
std::vector<bool> findBodies(const CompactMesh& mesh, const Trial& trial) {
  const std::vector<double> ways = findLongestWays(mesh, trial);
  std::vector<bool> isBody;
  for (int i = 0; i < trial.pieces.size(); ++i) {
    const GrownPieces::Piece& piece = trial.pieces[i];
    const bool isPlate = piece.isTooThin && std::abs(piece.volume) > ways[i] * piece.area;
    isBody.push_back(piece.isBody || isPlate);
  }
  return isBody;
}

std::vector<bool> findPiecesWithSlits(const Trial& trial, const std::vector<Fate>& fates,
                                      const std::vector<int>& openSides) {
  std::vector<bool> isAtSlit(fates.size()), hasSlits(trial.pieces.size());
  for (const int side : openSides) isAtSlit[side / 3] = fates[side / 3] == Fate::kMayChange;
  for (int t = 0; t < trial.mesh.getNumTriangles(); ++t)
    if (isAtSlit[trial.from[t]]) hasSlits[trial.pieces.pieceOf(t)] = true;
  return hasSlits;
}

// Which places belong to a sheet: a piece with a border. A face that is drawn once more is none,
// nor is a needle.
std::vector<bool> findSheets(const Trial& trial, const CompactMesh& surface,
                             const std::vector<Fate>& fates) {
  const Array<int> nextAlike = meshNextAlike(surface);
  std::vector<bool> hasBorder(trial.pieces.size());
  for (int side = 0; side < 3 * nextAlike.size(); ++side)
    if (trial.sides.isOpen(side)) hasBorder[trial.pieces.pieceOf(side / 3)] = true;
  std::vector<bool> isFace(nextAlike.size()), isInSheet(surface.getNumVertices());
  for (int t = 0; t < nextAlike.size(); ++t) {
    if (hasBorder[trial.pieces.pieceOf(t)]) continue;
    for (int copy = t; !isFace[copy]; copy = nextAlike[copy]) isFace[copy] = true;
  }
  for (int t = 0; t < nextAlike.size(); ++t) {
    if (isFace[t] || fates[trial.from[t]] != Fate::kStays) continue;
    for (const int place : surface.getTriangles()[t].vertices) isInSheet[place] = true;
  }
  return isInSheet;
}

// For each room the walls around it, and for all else the piece itself. Walls that are wound
// wrongly have a room that faces outwards. What stands in a room, or is inside out by itself, has
// no solid around it, and so no walls. Walls with a hole may be missed.
std::vector<int> findWalls(GrownPieces& pieces) {
  pieces.grow(std::vector<double>(pieces.size(), 1));  // so that a copy that was turned is a room
  std::vector<int> walls, windings(pieces.size());
  std::vector<Range3d> boxes;
  for (int i = 0; i < pieces.size(); ++i) {
    walls.push_back(i);
    boxes.push_back(pieces[i].box);
  }
  const auto look = [&](int room, int other) {
    if (!boxes[other].contains(boxes[room])) return;
    const int corner = pieces.surface().getTriangles()[pieces[room].triangles[0]][0];
    windings[room] += pieces.windingOf(other, pieces.places()[corner]);
    const bool isNearest = walls[room] == room || boxes[walls[room]].contains(boxes[other]);
    if (isNearest && pieces[room].volume * pieces[other].volume < 0) walls[room] = other;
  };
  forEachTouchingPair(boxes, [&](int i, int k) { look(i, k), look(k, i); });
  for (int i = 0; i < pieces.size(); ++i)
    if (windings[i] * pieces[i].volume >= 0) walls[i] = i;
  return walls;
}

// Adds the pieces with slits into whose solid one of the points reaches. What lies on a piece or in
// its cavity doesn't.
void addReached(const std::vector<Point>& points, const std::vector<bool>& hasSlits,
                GrownPieces& pieces, std::vector<bool>& isHolder) {
  pieces.grow(std::vector<double>(pieces.size(), -1));  // so that what lies on one is outside
  std::vector<Range3d> boxes(pieces.size());
  for (int i = 0; i < pieces.size(); ++i)
    if (hasSlits[i] || pieces[i].isBody) boxes[i] = pieces[i].box;
  for (const Point& p : points) boxes.emplace_back(p);
  std::vector<std::vector<int>> around(points.size());  // the pieces in whose boxes each one lies
  forEachTouchingPair(boxes, [&](int i, int k) {
    if (i < pieces.size() && k >= pieces.size()) around[k - pieces.size()].push_back(i);
  });
  for (std::size_t k = 0; k < points.size(); ++k) {
    const auto isToFind = [&](int i) { return hasSlits[i] && !isHolder[i]; };
    if (std::ranges::none_of(around[k], isToFind)) continue;
    int winding = 0;  // of all bodies
    std::vector<int> reached;
    for (const int i : around[k]) {
      const int own = pieces.windingOf(i, points[k]);
      if (pieces[i].isBody) winding += own;
      if (hasSlits[i] && own != 0) reached.push_back(i);
    }
    if (winding == 0) continue;
    for (const int i : reached) isHolder[i] = true;
  }
}

// How much of each piece is rooms without slits.
std::vector<double> findHollowShares(const GrownPieces& pieces, const std::vector<int>& walls,
                                     const std::vector<bool>& hasSlits) {
  std::vector<double> shares(pieces.size());
  for (int i = 0; i < pieces.size(); ++i)
    if (walls[i] != i && pieces[i].isBody && !hasSlits[i])
      shares[walls[i]] += std::abs(pieces[i].volume / pieces[walls[i]].volume);
  return shares;
}

// On which pieces with slits a sheet hangs, or into which one reaches.
std::vector<bool> findHolders(Trial& trial, const std::vector<Fate>& fates,
                              const std::vector<int>& openSides) {
  const CompactMesh surface = meshJoinPlaces(trial.mesh, MeshPlaces(trial.mesh));
  const std::vector<bool> hasSlits = findPiecesWithSlits(trial, fates, openSides);
  const std::vector<bool> isInSheet = findSheets(trial, surface, fates);
  std::vector<bool> isHolder(trial.pieces.size());
  for (int t = 0; t < surface.getNumTriangles(); ++t) {
    const int piece = trial.pieces.pieceOf(t);
    for (const int place : surface.getTriangles()[t].vertices)
      if (hasSlits[piece] && isInSheet[place]) isHolder[piece] = true;
  }
  std::vector<Point> points;
  for (int place = 0; place < surface.getNumVertices(); ++place)
    if (isInSheet[place]) points.push_back(surface.getVertices()[place].asPoint());
  const std::vector<int> walls = findWalls(trial.pieces);
  addReached(points, hasSlits, trial.pieces, isHolder);
  // If just one of a room and the walls around it closed, all would be solid. Furniture in a hall
  // that is seen from inside is to it as a room is to its walls, but smaller.
  constexpr double kLeastHollow = 0.25;
  const std::vector<double> hollow = findHollowShares(trial.pieces, walls, hasSlits);
  for (int i = 0; i < trial.pieces.size(); ++i)
    if (hollow[i] > kLeastHollow) isHolder[i] = false;
  for (int i = 0; i < trial.pieces.size(); ++i)
    isHolder[i] = isHolder[walls[i]] || (walls[i] != i && !trial.pieces[walls[i]].isBody);
  return isHolder;
}

}  // namespace

// All is closed on trial first. What is no body then stays as it was, so only bodies change: far
// from the origin, rounding is as coarse as what somebody meant to stay apart, as tiles, blades of
// grass and slats of blinds.
bool meshCloseSlits(CompactMesh& mesh, const GrownPieces& pieces, SlitsOf which) {
  if (pieces.openSides().empty()) return false;
  const MeshPlaces places(mesh);
  const std::vector<Fate> all(mesh.getNumTriangles(), Fate::kMayChange);
  const SlitCloser closerOfAll(mesh, places, pieces, all);
  if (!closerOfAll.hasFoundAny()) return false;
  Trial trial(closerOfAll);
  const std::vector<bool> isBody = findBodies(mesh, trial);
  const auto findFates = [&](const std::vector<bool>& isToStay) {
    std::vector<Fate> fates(mesh.getNumTriangles(), Fate::kStays);
    for (int t = 0; t < trial.mesh.getNumTriangles(); ++t) {
      const int i = trial.pieces.pieceOf(t);
      if (isBody[i] && !isToStay[i]) fates[trial.from[t]] = Fate::kMayChange;
    }
    findNeedles(mesh, places, pieces, trial.mesh, fates);
    return fates;
  };
  std::vector<Fate> fates = findFates(std::vector<bool>(isBody.size()));
  if (which == SlitsOf::kBodiesWithoutSheets)
    fates = findFates(findHolders(trial, fates, pieces.openSides()));
  const SlitCloser closer(mesh, places, pieces, fates);
  if (!closer.hasFoundAny()) return false;
  CompactMesh closed;
  closer.close(closed);
  meshSwap(mesh, closed);
  return true;
}

bool meshCloseSlits(CompactMesh& mesh, const MeshPieces& pieces, SlitsOf which) {
  for (int side = 0; side < 3 * mesh.getNumTriangles(); ++side)
    if (pieces.isOpen(side)) return meshCloseSlits(mesh, GrownPieces(mesh, pieces), which);
  return false;
}

}  // namespace krGeom
