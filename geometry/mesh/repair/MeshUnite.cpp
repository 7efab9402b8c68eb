// All pieces grow by a few steps of a float, so that nothing just touches and what is flush
// crosses. Their triangles are split along the lines in which they cross. In which bodies each part
// lies is found by going from part to part: behind a triangle that passes through there, it is one
// more. That takes about linear time, with one winding number for each body around what hangs
// together. Parts stay that have nothing solid before them, and something behind (BodyCells).
//
// What comes from a file is put into an order and wound rightly before (FoundBodies). Then the same
// follows, but bodies count only among those that they cross or touch.

#include "geometry/mesh/repair/MeshUnite.h"

#include <algorithm>
#include <array>
#include <cfloat>
#include <cmath>
#include <map>
#include <numeric>
#include <optional>
#include <set>
#include <tuple>
#include <vector>

#include "geometry/mesh/connectivity/MeshManifold.h"
#include "geometry/mesh/elements/EdgeOrder.h"
#include "geometry/mesh/elements/JoinedSets.h"
#include "geometry/mesh/elements/MeshCache.h"
#include "geometry/mesh/elements/MeshChannels.h"
#include "geometry/mesh/elements/TriangleEdges.h"
#include "geometry/mesh/repair/BodyCells.h"
#include "geometry/mesh/repair/FloatLengths.h"
#include "geometry/mesh/repair/FoundBodies.h"
#include "geometry/mesh/repair/GrownPieces.h"
#include "geometry/mesh/repair/MeshDuplicates.h"
#include "geometry/mesh/repair/MeshOrient.h"
#include "geometry/mesh/repair/MeshSlits.h"
#include "geometry/mesh/repair/ReplaceByParts.h"
#include "geometry/mesh/repair/SplitAtLines.h"
#include "geometry/space/TouchingBoxes.h"
#include "geometry/space/TriangleDepth.h"
#include "krLinear/operations.h"

namespace krGeom {
namespace {

using krLinear::Point;
using krLinear::Vector;

// Where parts with other normals lie between them, triangles have one corner in common, but no
// edge.
void separateCorners(CompactMesh& mesh) {
  const kr::Reference<MeshAdjTris> adjacency = SimpleMeshCache().getAdjTris(mesh);
  MeshManifoldResult result;
  meshManifold(mesh, *adjacency, result);
  if (result.badEdges.isEmpty() && result.badVertices.numSet() > 0)
    meshMakeManifold(mesh, *adjacency, result);
}

// Which pieces are cavities that are solid all the same, as they lie in another body that theirs
// doesn't touch.
std::vector<bool> findHidden(const CompactMesh& mesh, const MeshPieces& pieces) {
  GrownPieces all(mesh, pieces);
  std::vector<double> shares;  // else lines would pass through edges
  for (int i = 0; i < all.size(); ++i) shares.push_back(all[i].isTool() ? -0.5 : 0.5);
  all.grow(shares);
  const auto at = [&](int t, int i) { return all.places()[all.surface().getTriangles()[t][i]]; };
  const auto areaOf = [&](int t) {
    return cross(at(t, 1) - at(t, 0), at(t, 2) - at(t, 0)).length();
  };
  std::vector<bool> isHidden(all.size());
  for (int i = 0; i < all.size(); ++i) {
    if (!all[i].isTool()) continue;
    const int t = *std::ranges::max_element(all[i].triangles, {}, areaOf);
    const Point p = at(t, 0) + ((at(t, 1) - at(t, 0)) + (at(t, 2) - at(t, 0))) / 3.;
    int winding = 0;  // in the cavity
    for (int k = 0; k < all.size(); ++k)
      if (all[k].isBody && all[k].box.contains(p)) winding += all.windingOf(k, p, t);
    isHidden[i] = winding > 0;
  }
  return isHidden;
}

class Union {
 public:
  // With those found, there is no order: bodies count only within what hangs together.
  Union(CompactMesh& mesh, GrownPieces pieces, const FoundBodies* found);

  bool unite();

 private:
  std::vector<double> chooseShares() const;
  void findBacks();
  void findLines();
  void findGroups();
  std::vector<bool> findTouching();
  bool isShallow(const std::array<int, 2>& triangles) const;
  bool leaveThinBodies();
  bool leaveCrowdedSheets();
  bool leaveCrowdedLeaves(int firstCorner);
  bool leaveCrowded(const std::vector<int>& numbers, double most);

  std::vector<int> split();
  void linkParts();
  std::vector<int> choose();
  bool findCells(int first, BodyCells& cells, std::vector<int>& cluster);
  bool chooseIn(const std::vector<int>& cluster, BodyCells& cells);
  void chooseUncut();
  void drop(int piece);
  BodyCells::Windings findWindings(const Point& p, int triangle) const;

  bool isBody(int triangle) const { return m_pieces[m_pieces.pieceOf(triangle)].isBody; }
  Point placeOf(int point) const;
  Point middleOf(const MeshTriangle& corners) const;
  Vector areaOf(const MeshTriangle& corners) const;  // doubled

  CompactMesh& m_mesh;
  GrownPieces m_pieces;
  const FoundBodies* const m_found;
  std::vector<int> m_groups;  // of found pieces that hang together
  std::vector<int> m_groupSizes;
  std::vector<bool> m_isCut, m_stays;  // the pieces; those that stay do so as they are
  std::vector<int> m_backs;            // of each triangle of a leaf's front; -1 for others
  std::vector<bool> m_isBack;          // such triangles
  std::optional<CrossingLines> m_lines;
  std::vector<TrianglePart> m_parts;  // of all pieces that are cut
  std::vector<int> m_nextSide;        // at the same edge; sides have the numbers 3 part + corner
  std::vector<int> m_cellOf;          // before each part
  std::vector<bool> m_isKept;
  bool m_leavesTouching = true, m_hasLeftLines = false;
  bool m_leavesGaps = true, m_hasLeftGaps = false;
  bool m_isSound = true;
};

Union::Union(CompactMesh& mesh, GrownPieces pieces, const FoundBodies* found)
    : m_mesh(mesh), m_pieces(std::move(pieces)), m_found(found) {
  for (int i = 0; i < m_pieces.size(); ++i) m_stays.push_back(m_pieces[i].isScrap);
  findBacks();
  m_pieces.grow(chooseShares());
}

// If both sides of a leaf were cut, each by itself, they wouldn't fit on each other, as they grow
// apart. So only the front is, and the back follows it. That holds for whole sheets only, whatever
// triangles of the two sides hang together.
void Union::findBacks() {
  const CompactMesh surface = meshJoinPlaces(m_pieces.surface(), MeshPlaces(m_pieces.surface()));
  const Array<int> next = meshNextAlike(surface);
  const auto hasOtherSide = [&](int t) {
    const MeshTriangle &own = surface.getTriangles()[t], &other = surface.getTriangles()[next[t]];
    return next[t] != t && next[next[t]] == t && !isBody(t) && !isBody(next[t]) &&
           findDirectedEdge(other, own[1], own[0]) >= 0;
  };
  JoinedSets leaves;  // of pieces
  std::vector<int> single;
  for (int t = 0; t < next.size(); ++t) {
    if (hasOtherSide(t))
      leaves.join(m_pieces.pieceOf(t), m_pieces.pieceOf(next[t]));
    else
      single.push_back(m_pieces.pieceOf(t));
  }
  std::vector<bool> isLeaf(m_pieces.size(), true);
  for (const int piece : single) isLeaf[leaves.find(piece)] = false;
  m_backs.assign(next.size(), -1), m_isBack.assign(next.size(), false);
  for (int t = 0; t < next.size(); ++t) {
    if (next[t] <= t || !isLeaf[leaves.find(m_pieces.pieceOf(t))]) continue;
    m_backs[t] = next[t], m_isBack[next[t]] = true;
  }
}

// A tool grows by one more than the bodies before it, so that it opens what it ends flush with, and
// a body by one more than the tools before it, so that it joins what it stands on in them. Levels
// are the turns between body and tool at a place, however many bodies there are.
std::vector<double> Union::chooseShares() const {
  const int n = m_pieces.size();
  std::vector<krLinear::Range3d> boxes(n);
  for (int i = 0; i < n; ++i)
    if (m_pieces[i].isBody) boxes[i] = grown(m_pieces[i].box, lengths::kShort * m_pieces[i].reach);
  std::vector<std::vector<int>> earlier(n);  // at the same place, of the other kind
  forEachTouchingPair(boxes, [&](int i, int k) {
    if (m_pieces[i].isTool() != m_pieces[k].isTool()) earlier[k].push_back(i);
  });
  std::vector<int> levels(n);
  std::vector<double> shares(n);
  for (int k = 0; k < n; ++k) {
    for (const int i : earlier[k]) levels[k] = std::max(levels[k], levels[i] + 1);
    const double place = double(k + 1) / n;  // so that no two are alike
    shares[k] = m_pieces[k].isBody ? levels[k] + 0.3 + 0.7 * place : place / 4;
    if (m_pieces[k].isTool()) shares[k] = -shares[k];
  }
  return shares;
}

void Union::findLines() {
  const int n = m_pieces.surface().getNumTriangles();
  BitVector isWanted(n);
  for (int t = 0; t < n; ++t) {
    if (!m_stays[m_pieces.pieceOf(t)] && !m_isBack[t]) isWanted.setBit(t);
  }
  m_lines.emplace(m_pieces.surface(), m_pieces.places(), isWanted);
  m_hasLeftLines = m_hasLeftGaps = false;
  if (m_leavesTouching) {
    const std::vector<bool> isTouching = findTouching();
    m_hasLeftLines = std::ranges::count(isTouching, true) > 0;
    if (m_hasLeftLines) m_lines->leaveOut(isTouching);
  }
  m_isCut.assign(m_pieces.size(), false);
  for (const CrossingLines::Line& line : m_lines->lines()) {
    for (const int t : line.triangles) m_isCut[m_pieces.pieceOf(t)] = true;
  }
  if (m_found) findGroups();
}

// Whether bodies only touch at each line, or one touches itself. Needles in a joint pass through
// each other by rounding: cut there, they would be more after each call. The loop of such lines is
// as good as straight, and the triangles are hardly in each other: small tools far from the origin
// have narrow loops, too. If a loop at which bodies do more comes near, it might lie within this
// one, so that is cut, too.
//
// Where a gap runs out, its sides grow through each other, however wide that is. They face each
// other, and have a corner in common, at which such lines end. A gap may end so in several places,
// and if it were cut off in one of them alone, it would count as solid: so here only what meets a
// line counts. A hole between such sides may meet none; winding numbers tell that later. Sides that
// lie flush on each other from a corner on have no gap: they go.
std::vector<bool> Union::findTouching() {
  const std::vector<CrossingLines::Line>& lines = m_lines->lines();
  std::vector<Stretch> stretches;
  for (const auto& [triangles, points] : lines)
    stretches.push_back({{points[0], points[1]},
                         {placeOf(points[0]), placeOf(points[1])},
                         m_pieces[m_pieces.pieceOf(triangles[0])].reach});
  const std::vector<StretchLoop> loops = joinStretches(stretches);
  std::vector<bool> isCut, isTouching(lines.size());
  std::vector<krLinear::Range3d> boxes;
  const auto endsAtCorner = [&](int i) {
    return !m_lines->isNew(lines[i].points[0]) || !m_lines->isNew(lines[i].points[1]);
  };
  const auto isBetweenFacing = [&](int i) {
    constexpr double kFacing = 0.99;  // sides that are more askew cross in narrow loops
    const MeshTriangle* const triangles = m_pieces.surface().getTriangles();
    const Vector a = areaOf(triangles[lines[i].triangles[0]]);
    const Vector b = areaOf(triangles[lines[i].triangles[1]]);
    return a * b < -kFacing * a.length() * b.length();
  };
  std::vector<bool> isGapEnd;
  for (const StretchLoop& loop : loops) {
    const bool mayTouch =
        std::ranges::all_of(loop.stretches, [&](int i) { return isShallow(lines[i].triangles); });
    isGapEnd.push_back(m_leavesGaps && mayTouch &&
                       std::ranges::any_of(loop.stretches, endsAtCorner) &&
                       std::ranges::any_of(loop.stretches, isBetweenFacing));
    isCut.push_back(!isGapEnd.back() && !(mayTouch && loop.isNarrow));
    krLinear::Range3d& box = boxes.emplace_back(stretches[loop.stretches[0]].places[0]);
    for (const int i : loop.stretches)
      for (const Point& place : stretches[i].places) box.include(place);
    box = grown(box, lengths::kThinRest * stretches[loop.stretches[0]].reach);
  }
  if (std::ranges::count(isCut, false) == 0) return isTouching;
  m_hasLeftGaps = std::ranges::count(isGapEnd, true) > 0;

  const auto boxOf = [&](int i) {
    krLinear::Range3d box(stretches[i].places[0]);
    box.include(stretches[i].places[1]);
    return grown(box, lengths::kThinRest * stretches[i].reach);
  };
  const auto areBeside = [&](int i, int k) {
    return std::ranges::any_of(loops[i].stretches, [&](int a) {
      const krLinear::Range3d box = boxOf(a);
      return box.intersects(boxes[k]) && std::ranges::any_of(loops[k].stretches, [&](int b) {
               return box.intersects(boxOf(b));
             });
    });
  };
  JoinedSets near;  // loops
  forEachTouchingPair(boxes, [&](int i, int k) {
    if (isCut[i] && isCut[k]) return;
    if ((!isGapEnd[i] && !isGapEnd[k]) || areBeside(i, k)) near.join(i, k);
  });
  std::vector<bool> isNearCut(loops.size());
  for (int i = 0; i < int(loops.size()); ++i)
    if (isCut[i]) isNearCut[near.find(i)] = true;
  for (int i = 0; i < int(loops.size()); ++i)
    for (const int line : loops[i].stretches) isTouching[line] = !isNearCut[near.find(i)];
  return isTouching;
}

// Whether two triangles are in each other by less than any body is thick, and than theirs are: so a
// thin plate isn't taken to touch where it passes along an edge between two triangles.
bool Union::isShallow(const std::array<int, 2>& triangles) const {
  std::array<std::array<Point, 3>, 2> corners;
  double most = DBL_MAX;
  for (const int i : {0, 1}) {
    const GrownPieces::Piece& piece = m_pieces[m_pieces.pieceOf(triangles[i])];
    const double thickness =
        piece.isBody || piece.isTooThin ? std::abs(piece.volume) / piece.area : 0;
    most = std::min({most, thickness, lengths::kThinRest * piece.reach});
    for (const int k : {0, 1, 2}) {
      const int vertex = m_pieces.surface().getTriangles()[triangles[i]][k];
      corners[i][k] = m_pieces.surface().getVertices()[vertex].asPoint();
    }
  }
  return crossingDepth(corners[0], corners[1]) < most;
}

void Union::findGroups() {
  const int n = m_pieces.size();
  JoinedSets groups;
  for (const CrossingLines::Line& line : m_lines->lines()) {
    const auto [t, u] = line.triangles;
    if (isBody(t) && isBody(u)) groups.join(m_pieces.pieceOf(t), m_pieces.pieceOf(u));
  }
  for (const auto& [i, k] : m_found->touching) groups.join(i, k);
  m_groups.clear(), m_groupSizes.assign(n, 0);
  for (int i = 0; i < n; ++i) m_groups.push_back(groups.find(i)), ++m_groupSizes[m_groups[i]];
}

// As sheet metal on a building site. Returns whether bodies cross any.
bool Union::leaveThinBodies() {
  bool isAny = false;
  for (const CrossingLines::Line& line : m_lines->lines()) {
    const int i = m_pieces.pieceOf(line.triangles[0]), k = m_pieces.pieceOf(line.triangles[1]);
    const GrownPieces::Piece &a = m_pieces[i], &b = m_pieces[k];
    if (i == k || !(a.isBody || a.isTooThin) || !(b.isBody || b.isTooThin)) continue;
    if (a.isTooThin) m_stays[i] = isAny = true;
    if (b.isTooThin) m_stays[k] = isAny = true;
  }
  return isAny;
}

// Hundreds of leaves through each other would fall into millions of parts. Returns whether there
// are such sheets.
bool Union::leaveCrowdedSheets() {
  constexpr int kMostLines = 50000;
  std::vector<int> numLines(m_pieces.size());  // with other sheets
  const auto count = [&](int t, int other) {   // a back is cut like its front
    const int numSides = m_backs[other] >= 0 ? 2 : 1;
    numLines[m_pieces.pieceOf(t)] += numSides;
    if (m_backs[t] >= 0) numLines[m_pieces.pieceOf(m_backs[t])] += numSides;
  };
  for (const CrossingLines::Line& line : m_lines->lines()) {
    const auto [t, u] = line.triangles;
    if (isBody(t) || isBody(u)) continue;
    count(t, u), count(u, t);
  }
  return leaveCrowded(numLines, 2 * kMostLines);
}

// The same for leaves with two sides, which are bodies. Rods through fins make as many parts, but
// no corners where three triangles meet, and in a hub most corners go.
bool Union::leaveCrowdedLeaves(int firstCorner) {
  constexpr int kMostCorners = 600000;  // of parts: some 300,000 triangles
  constexpr double kThin = 0.01;        // a thirtieth of the width; for a ball it is 0.09
  const auto isLeaf = [](const GrownPieces::Piece& piece) {
    return piece.isBody && std::abs(piece.volume) <= kThin * piece.area * std::sqrt(piece.area);
  };
  std::vector<int> numCorners(m_pieces.size());
  for (std::size_t i = 0; i < m_parts.size(); ++i) {
    const int piece = m_pieces.pieceOf(m_parts[i].triangle);
    if (!m_isKept[i] || !isLeaf(m_pieces[piece])) continue;
    numCorners[piece] += int(std::ranges::count_if(m_parts[i].corners.vertices,
                                                   [&](int v) { return v >= firstCorner; }));
  }
  return leaveCrowded(numCorners, kMostCorners);
}

// If there are more than given in all, pieces with many for their triangles stay.
bool Union::leaveCrowded(const std::vector<int>& numbers, double most) {
  constexpr int kMostOfATriangle = 5;
  if (std::accumulate(numbers.begin(), numbers.end(), 0.) <= most) return false;
  bool isAny = false;
  for (int i = 0; i < m_pieces.size(); ++i) {
    if (numbers[i] <= kMostOfATriangle * double(m_pieces[i].triangles.size())) continue;
    m_stays[i] = isAny = true;
  }
  return isAny;
}

// Returns the triangles for which that fails.
std::vector<int> Union::split() {
  m_parts.clear();
  std::vector<int> failed;
  for (int i = 0; i < m_pieces.size(); ++i) {
    if (!m_isCut[i]) continue;
    for (const int t : m_pieces[i].triangles) {
      if (m_isBack[t]) continue;
      if (m_lines->linksOf(t).empty())
        m_parts.push_back({m_pieces.surface().getTriangles()[t], t});
      else if (!splitAtLines(m_pieces.surface(), m_pieces.places(), *m_lines, t, m_parts))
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
  std::vector<int> cluster, failed;
  for (int part = 0; part < int(m_parts.size()); ++part) {
    if (m_cellOf[part] >= 0 || !isBody(m_parts[part].triangle)) continue;
    BodyCells cells(m_pieces, m_found);
    const bool isGood = findCells(part, cells, cluster) && chooseIn(cluster, cells);
    const std::set<int> lost = cells.findLost();
    for (const int other : cluster) {
      const int triangle = m_parts[other].triangle;
      if (!isGood || lost.contains(m_pieces.pieceOf(triangle))) failed.push_back(triangle);
    }
  }
  return failed;
}

// Finds the cell before each part that hangs together with the first one. Around an edge it is the
// same for all, but for parts behind a body's triangle that passes through there. False if two ways
// to a part disagree.
bool Union::findCells(int first, BodyCells& cells, std::vector<int>& cluster) {
  const auto beyond = [&](int cell, int side, int step) {
    const TrianglePart& part = m_parts[side / 3];
    const int cutting = part.cutting[side % 3];
    const bool isBehind = cutting >= 0 && isBody(cutting) && part.isBehind[side % 3];
    return isBehind ? cells.beside(cell, m_pieces.pieceOf(cutting), step) : cell;
  };
  bool isGood = true;
  cluster = {first};
  m_cellOf[first] = 0;
  for (std::size_t k = 0; k < cluster.size(); ++k) {
    for (int side = 3 * cluster[k]; side < 3 * cluster[k] + 3; ++side) {
      const int before = beyond(m_cellOf[cluster[k]], side, -1);
      for (int other = m_nextSide[side]; other != side; other = m_nextSide[other]) {
        if (!isBody(m_parts[other / 3].triangle)) continue;
        const int cell = beyond(before, other, 1);
        if (m_cellOf[other / 3] < 0) cluster.push_back(other / 3), m_cellOf[other / 3] = cell;
        isGood = isGood && m_cellOf[other / 3] == cell;
      }
    }
  }
  return isGood;
}

// The surface of all that is solid. False if a cell lies elsewhere, as its winding numbers tell:
// they are asked only where the sides of gaps were left in each other.
bool Union::chooseIn(const std::vector<int>& cluster, BodyCells& cells) {
  const auto pieceOf = [this](int part) { return m_pieces.pieceOf(m_parts[part].triangle); };
  const Point origin = placeOf(m_parts[cluster[0]].corners[0]);
  std::map<int, std::pair<double, int>> largest;  // part before which each cell lies
  for (const int part : cluster) {
    const MeshTriangle& corners = m_parts[part].corners;
    const Vector area = areaOf(corners);
    auto& [most, largestPart] = largest[m_cellOf[part]];
    if (area.length() > most) most = area.length(), largestPart = part;
    cells.addPart(pieceOf(part), m_cellOf[part], area.length() / 2,
                  (placeOf(corners[0]) - origin) * area / 6);
  }
  const auto windingsBefore = [this](int part) {
    return findWindings(middleOf(m_parts[part].corners), m_parts[part].triangle);
  };
  const auto& [firstCell, first] =
      *std::ranges::max_element(largest, {}, [](const auto& a) { return a.second.first; });
  BodyCells::Windings windings = windingsBefore(first.second);
  for (const auto& [body, relative] : cells.windingsOf(firstCell))
    windings.emplace_back(body, -relative);
  cells.placeFirst(windings);
  if (m_hasLeftGaps) {
    for (const auto& [cell, part] : largest)
      if (part.first > 0 && windingsBefore(part.second) != cells.windingsOf(cell)) return false;
  }
  for (const int part : cluster)
    m_isKept[part] = !cells.isSolid(m_cellOf[part]) &&
                     cells.isSolid(cells.beside(m_cellOf[part], pieceOf(part), 1));
  return true;
}

// Bodies that nothing crosses stay or go as a whole.
void Union::chooseUncut() {
  for (int i = 0; i < m_pieces.size(); ++i) {
    if (!m_pieces[i].isBody || m_isCut[i] || m_stays[i]) continue;
    if (m_found && m_groupSizes[m_groups[i]] == 1) continue;
    BodyCells cells(m_pieces, m_found);
    const auto cornersOf = [this](int t) { return m_pieces.surface().getTriangles()[t]; };
    const int behind = cells.beside(0, i, 1);
    const int largest =  // a small one may lie where the body touches another
        *std::ranges::max_element(m_pieces[i].triangles, {},
                                  [&](int t) { return areaOf(cornersOf(t)).length(); });
    cells.placeFirst(findWindings(middleOf(cornersOf(largest)), largest));
    if (cells.isSolid(0) || !cells.isSolid(behind)) drop(i);
  }
}

void Union::drop(int piece) {
  for (const int t : m_pieces[piece].triangles) {
    m_parts.push_back({m_pieces.surface().getTriangles()[t], t});
    m_isKept.push_back(false);
  }
}

// The bodies that the space before a triangle lies in, and how often. `p` is the middle of a part
// of it.
BodyCells::Windings Union::findWindings(const Point& p, int triangle) const {
  BodyCells::Windings windings;
  for (int i = 0; i < m_pieces.size(); ++i) {
    if (!m_pieces[i].isBody || m_stays[i] || !m_pieces[i].box.contains(p)) continue;
    if (m_found && m_groups[i] != m_groups[m_pieces.pieceOf(triangle)]) continue;
    if (const int winding = m_pieces.windingOf(i, p, triangle); winding != 0)
      windings.emplace_back(i, winding);
  }
  return windings;
}

Point Union::placeOf(int point) const {
  return m_lines->placeOf(point, [this](int vertex) { return m_pieces.places()[vertex]; });
}

Point Union::middleOf(const MeshTriangle& corners) const {
  const Point first = placeOf(corners[0]);
  return first + ((placeOf(corners[1]) - first) + (placeOf(corners[2]) - first)) / 3.;
}

Vector Union::areaOf(const MeshTriangle& corners) const {
  const Point first = placeOf(corners[0]);
  return cross(placeOf(corners[1]) - first, placeOf(corners[2]) - first);
}

bool Union::unite() {
  findLines();
  if (leaveThinBodies()) m_isSound = false, findLines();
  if (leaveCrowdedSheets()) m_isSound = false, findLines();
  constexpr int kMostTries = 3;
  int numTries = 0;
  while (true) {
    const int firstCorner = m_lines->numPoints();
    m_lines->findCorners();
    std::vector<int> failed = split();
    const bool isSplit = failed.empty();
    if (isSplit) failed = choose();
    if (!failed.empty() && m_hasLeftGaps) {
      m_leavesGaps = false;  // all goes on as if there were none
      findLines();
      continue;
    }
    if (!isSplit && numTries++ < kMostTries) {  // points have come to lie on each other
      m_pieces.grow(chooseShares(), std::pow(10, numTries));
      findLines();
      continue;
    }
    if (!failed.empty() && m_hasLeftLines) {
      m_leavesTouching = false;  // a ring may touch itself on one side and cross on the other
      findLines();
      continue;
    }
    if (failed.empty() && !leaveCrowdedLeaves(firstCorner)) break;
    for (const int t : failed) m_stays[m_pieces.pieceOf(t)] = true;
    m_isSound = false;
    findLines();
  }
  chooseUncut();
  if (m_parts.empty()) return m_isSound;
  for (int i = 0; i < m_pieces.size(); ++i)
    if (m_pieces[i].isScrap) drop(i);
  replaceByParts(m_mesh, m_pieces, *m_lines, m_parts, m_isKept, m_backs);
  if (!m_found) separateCorners(m_mesh), meshSortBodies(m_mesh, false);
  return m_isSound && m_mesh.getNumTriangles() > 0;
}

}  // namespace

bool meshUniteBodies(CompactMesh& mesh) {
  MeshPieces runs = MeshPieces::ofRuns(mesh);
  GrownPieces pieces(mesh, runs);
  if (meshCloseSlits(mesh, pieces)) {
    runs = MeshPieces::ofRuns(mesh);
    pieces = GrownPieces(mesh, runs);
  }
  pieces.findScraps(runs);
  return Union(mesh, std::move(pieces), nullptr).unite();
}

bool meshUniteFoundBodies(CompactMesh& mesh) {
  constexpr int kMostRounds = 10;  // mostly two are enough
  for (int round = 0; round < kMostRounds; ++round) {
    GrownPieces pieces(mesh, MeshPieces(mesh, MeshSeams::kSeams));  // sheets stay cut
    const FoundBodies found = findBodies(pieces);
    Array<int> turned;
    for (int t = 0; t < mesh.getNumTriangles(); ++t) {
      if (found.isToTurn[pieces.pieceOf(t)]) turned.append(t);
    }
    if (turned.size() == 0) return Union(mesh, std::move(pieces), &found).unite();
    meshTurnOver(mesh, *SimpleMeshCache().getAdjTris(mesh), turned);
  }
  return false;
}

bool meshSortBodies(CompactMesh& mesh, bool isFound) {
  MeshPieces pieces(mesh);
  const bool hadSlits = !isFound && meshCloseSlits(mesh, pieces);
  if (hadSlits) pieces = MeshPieces(mesh);
  std::vector<double> volumes(pieces.size());
  for (int t = 0; t < mesh.getNumTriangles(); ++t) {
    const auto at = [&](int i) { return mesh.getVertices()[mesh.getTriangles()[t][i]].asPoint(); };
    volumes[pieces(t)] += (at(0) - Point()) * cross(at(1) - at(0), at(2) - at(0));
  }
  for (int side = 0; side < 3 * mesh.getNumTriangles(); ++side)
    if (pieces.isOpen(side)) volumes[pieces(side / 3)] = 0;  // of a sheet
  // A cut puts new triangles last. Among sheets the next one couldn't tell what belongs to a body.
  const auto needsOrder = [&](double volume) { return volume < 0 || (volume == 0 && !isFound); };
  if (std::ranges::none_of(volumes, needsOrder)) return hadSlits;
  const std::vector<bool> isHidden =
      isFound ? findHidden(mesh, pieces) : std::vector<bool>(pieces.size());
  std::vector<int> order(mesh.getNumTriangles());
  std::iota(order.begin(), order.end(), 0);
  std::ranges::stable_sort(order, {}, [&](int t) {
    const double volume = volumes[pieces(t)];
    const float size = float(std::abs(volume));  // the same for a cavity and what fills it
    return std::tuple(size > 0, !isHidden[pieces(t)], -size, volume > 0, pieces(t));
  });
  if (std::ranges::is_sorted(order)) return hadSlits;
  gatherTriangles(mesh, order);
  MeshModification modification(&mesh, MeshModification::kContentChanged, nullptr);
  mesh.modified(modification);
  return true;
}

}  // namespace krGeom
