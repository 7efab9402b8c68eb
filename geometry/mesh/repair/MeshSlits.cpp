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

// By how much the corners of each piece have moved at most.
std::vector<double> findLongestWays(const CompactMesh& mesh, const CompactMesh& closed,
                                    const GrownPieces& pieces) {
  std::vector<double> ways(pieces.size());
  for (int t = 0; t < closed.getNumTriangles(); ++t) {
    double& longest = ways[pieces.pieceOf(t)];
    for (const int v : closed.getTriangles()[t].vertices) {
      if (v >= mesh.getNumVertices()) continue;  // it divides a side
      const Point from = mesh.getVertices()[v].asPoint();
      longest = std::max(longest, distance(from, closed.getVertices()[v].asPoint()));
    }
  }
  return ways;
}

}  // namespace

// All is closed on trial first. What is no body then stays as it was, so only bodies change: far
// from the origin, rounding is as coarse as what somebody meant to stay apart, as tiles, blades of
// grass and slats of blinds. A thin one whose corners have moved by half its thickness was sheets
// side by side.
bool meshCloseSlits(CompactMesh& mesh, const GrownPieces& pieces) {
  if (pieces.openSides().empty()) return false;
  const MeshPlaces places(mesh);
  const std::vector<Fate> all(mesh.getNumTriangles(), Fate::kMayChange);
  const SlitCloser trial(mesh, places, pieces, all);
  if (!trial.hasFoundAny()) return false;
  CompactMesh closed;
  const std::vector<int> from = trial.close(closed);
  const GrownPieces bodies(closed, MeshPieces(closed));
  const std::vector<double> ways = findLongestWays(mesh, closed, bodies);
  std::vector<Fate> fates(mesh.getNumTriangles(), Fate::kStays);
  for (int t = 0; t < closed.getNumTriangles(); ++t) {
    const int i = bodies.pieceOf(t);
    const GrownPieces::Piece& piece = bodies[i];
    const bool isPlate = piece.isTooThin && std::abs(piece.volume) > ways[i] * piece.area;
    if (piece.isBody || isPlate) fates[from[t]] = Fate::kMayChange;
  }
  findNeedles(mesh, places, pieces, closed, fates);
  const SlitCloser closer(mesh, places, pieces, fates);
  if (!closer.hasFoundAny()) return false;
  closer.close(closed);
  meshSwap(mesh, closed);
  return true;
}

bool meshCloseSlits(CompactMesh& mesh, const MeshPieces& pieces) {
  for (int side = 0; side < 3 * mesh.getNumTriangles(); ++side)
    if (pieces.isOpen(side)) return meshCloseSlits(mesh, GrownPieces(mesh, pieces));
  return false;
}

}  // namespace krGeom
