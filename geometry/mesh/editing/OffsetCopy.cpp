#include "geometry/mesh/editing/OffsetCopy.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <limits>
#include <numeric>
#include <queue>
#include <utility>
#include <vector>

#include "geometry/mesh/editing/OffsetThreads.h"
#include "geometry/mesh/elements/JoinedSets.h"
#include "geometry/mesh/elements/TriangleEdges.h"
#include "geometry/plane/TriangulatePolygon.h"
#include "geometry/topo/MeshTwin.h"
#include "kr/functional.h"
#include "krLinear/operations.h"

namespace krGeom {
namespace {

using krLinear::Normal;
using krLinear::Point;
using krLinear::Vector;

// The copy and its walls as a half-edge mesh, whose vertices are numbered as in the result.
class CopyBuilder {
 public:
  CopyBuilder(const OffsetSurface& surface, const MeshBoundaries& boundaries,
              const kr::vector<OffsetCorner>& corners, const Array<OffsetPlace>& places)
      : m_surface(surface),
        m_boundaries(boundaries),
        m_corners(corners),
        m_places(places),
        m_numVertices(surface.mesh().getNumVertices()),
        m_distance(std::abs(surface.distance())),
        m_changes(places.size()),
        m_isBesideChange(places.size()),
        m_tookFilm(places.size()),
        m_answers(places.size()),
        m_tracer(surface.tracer()) {
    std::ranges::fill(m_changes, 0.0);
    for (const OffsetPlace& place : places) m_normals.append(place.normal);
  }

  OffsetCopy run() {
    addCopy();
    addWalls();
    meshTwin(m_mesh);
    if (m_surface.distance() > 0) keepFlatSidesUnfolded();
    constexpr int kRounds = 2;  // what is unfolded can leave its wall
    for (int round = 0; round < kRounds && m_hasChanged; ++round) {
      m_hasChanged = false;
      tidy();
      unfold();
    }
    straighten();
    return result();
  }

 private:
  TopoMeshVertex base(int v) const { return {&m_mesh, v}; }
  TopoMeshVertex copyOf(int v) const { return {&m_mesh, m_numVertices + v}; }
  int vertexOf(int copy) const {
    return copy < m_numVertices ? copy : m_corners[copy - m_numVertices].vertex;
  }
  bool isCopy(TopoMeshVertex v) const { return int(v.hash()) >= m_numVertices; }
  int numberOf(TopoMeshVertex copy) const { return int(copy.hash()) - m_numVertices; }
  const OffsetPlace& placeOf(TopoMeshVertex copy) const { return m_places[numberOf(copy)]; }
  const Normal& normalAt(TopoMeshVertex copy) const { return m_normals[numberOf(copy)]; }
  bool isInWall(TopoMeshVertex copy) const { return placeOf(copy).state == OffsetPlace::kInWall; }
  bool tookFilm(TopoMeshVertex copy) const { return m_tookFilm.isBitSet(numberOf(copy)); }

  Point pointAt(int copy, double share) const {
    return m_surface.point(vertexOf(copy)) - m_places[copy].way * (share * m_surface.distance());
  }

  void addCopy() {
    const CompactMesh& mesh = m_surface.mesh();
    m_mesh.reserve(m_numVertices + m_places.size(), mesh.getNumTriangles());
    for (int v = 0; v < m_numVertices; ++v) m_mesh.allocVertex(m_surface.point(v));
    for (int i = 0; i < m_places.size(); ++i) m_mesh.allocVertex(pointAt(i, 1));
    Array<MeshTriangle> triangles = cutOffsetThreads(m_surface, m_places);
    const BitVector isSolid = findSolid(triangles);
    Array<int> sources(triangles.size());
    std::iota(sources.begin(), sources.end(), 0);
    partCorners(triangles, sources);
    for (int i = 0; i < triangles.size(); ++i) {
      const auto [a, b, c] = triangles[i].vertices;
      if (a < 0 || isSolid.isBitSet(vertexOf(a))) continue;
      m_mesh.allocTriangle(copyOf(c), copyOf(b), copyOf(a));
      m_sources.append(sources[i]);
    }
  }

  // Gives corners their second copies, unless a thread was cut there. Two neighbours may both be
  // parted at the edge between them, so their triangles there come last.
  void partCorners(Array<MeshTriangle>& triangles, Array<int>& sources) const {
    kr::vector<int> parted;
    for (int i = 0; i < m_corners.size(); ++i) {
      const int v = m_corners[i].vertex;
      const int* const around = m_surface.adjacency().triIndices(v);
      const auto holds = [&](int t) { return cornerOf(triangles[t], v) >= 0; };
      if (!std::all_of(around, around + m_surface.adjacency().numTris(v), holds)) continue;
      for (const int t : m_corners[i].second)
        triangles[t].vertices[cornerOf(triangles[t], v)] = m_numVertices + i;
      parted.append(i);
    }
    for (const int i : parted) {
      const auto& [first, own, next, continued, around] = m_corners[i];
      const int second = m_numVertices + i;
      const auto endOfEdge = [&](int t, int v) {
        return triangles[t][nextCorner(cornerOf(triangles[t], v))];
      };
      triangles.append({{first, endOfEdge(own.front(), second), second}});
      triangles.append({{second, endOfEdge(next, first), first}});
      for (const int t : continued) sources.append(t);
    }
  }

  // The vertices of closed pieces whose copies all are in walls.
  BitVector findSolid(const Array<MeshTriangle>& triangles) const {
    JoinedSets pieces;
    for (const MeshTriangle& corners : triangles) {
      if (corners[0] < 0) continue;
      pieces.join(corners[0], corners[1]);
      pieces.join(corners[1], corners[2]);
    }
    BitVector isHollow(m_numVertices), isSolid(m_numVertices);
    for (int i = 0; i < m_places.size(); ++i) {
      const int v = vertexOf(i);
      if (m_places[i].state != OffsetPlace::kInWall || m_surface.isSheet(v))
        isHollow.setBit(pieces.find(v));
    }
    for (int v = 0; v < m_numVertices; ++v) {
      if (!isHollow.isBitSet(pieces.find(v))) isSolid.setBit(v);
    }
    return isSolid;
  }

  void addWalls() {
    for (int i = 0; i < m_boundaries.size(); ++i) {
      const int *loop = m_boundaries.getStart(i), length = m_boundaries.getLength(i);
      for (int k = 0; k < length; ++k) {
        const int v = loop[k], next = loop[(k + 1) % length];
        m_mesh.allocTriangle(base(next), base(v), copyOf(v));
        m_mesh.allocTriangle(copyOf(v), copyOf(next), base(next));
        const int beside = m_surface.across(-1, v, next);
        m_sources.append(beside);
        m_sources.append(beside);
      }
    }
  }

  OffsetCopy result() const {
    // In the middle of a wall the copies of both sides would lie on each other.
    // With 1 there are more folds; with 0.9, gaps are left round sheets within thin walls.
    constexpr double kShare = 0.95;
    OffsetCopy result;
    for (int i = 0; i < m_places.size(); ++i) {
      result.points.append(pointAt(i, isInWall(copyOf(i)) ? kShare : 1));
      result.vertices.append(vertexOf(i));
    }
    for (TopoMeshFace f = m_mesh.firstFace(); f; f = f.next()) {
      const TopoMeshEdge e = f.edge();
      result.triangles.append({{int(e.firstVertex().hash()), int(e.secondVertex().hash()),
                                int(e.prev().firstVertex().hash())}});
      result.sources.append(m_sources[int(f.hash())]);
    }
    return result;
  }

  // On its way from the surface to its place, a copy can cross the far edge of a flat triangle, as
  // where a hole grows beside long ones. There that edge is swapped, one after the other as the
  // copies get to them. So a flat side is folded only where its own borders meet.
  // Outwards, where bores close, layers would cross themselves more often.
  void keepFlatSidesUnfolded() {
    std::priority_queue<Fold, std::vector<Fold>, std::greater<>> folds;
    Array<double> shareOf(m_sources.size());
    const auto expect = [&](TopoMeshFace face, double since, bool isSwapped) {
      const double share = shareOf[int(face.hash())] = findFold(face, since);
      // What a swap leaves folded stays so: else rounding would swap edges to and fro.
      if (share < 1 && (share > since || !isSwapped)) folds.push({share, int(face.hash())});
    };
    for (TopoMeshFace f = m_mesh.firstFace(); f; f = f.next()) expect(f, 0, false);
    while (!folds.empty()) {
      const auto [share, number] = folds.top();
      folds.pop();
      if (shareOf[number] != share) continue;
      const TopoMeshFace face(&m_mesh, number);
      const TopoMeshEdge edge = longestAt(face, share);
      if (!isWithinFlatSide(edge)) continue;
      const TopoMeshFace beside = edge.twin().face();
      if (shareOf[int(beside.hash())] < share || !m_mesh.swapEdge(edge)) continue;
      expect(face, share, true);
      expect(beside, share, true);
    }
  }
  struct Fold {
    double share;  // of the way
    int face;
    auto operator<=>(const Fold&) const = default;
  };

  // Whether both triangles beside an edge lie in one plane, and their copies, too.
  bool isWithinFlatSide(TopoMeshEdge e) const {
    constexpr double kSame = 1 - 1e-6, kExact = 0.01;
    if (!e.twin() || isWall(e) || isWall(e.twin())) return false;
    const Normal& normal = normalOf(e.face());
    const auto isInPlane = [&](TopoMeshVertex copy) {
      return std::abs(placeOf(copy).way * normal - 1) < kExact;
    };
    return normal * normalOf(e.twin().face()) > kSame && isInPlane(e.firstVertex()) &&
           isInPlane(e.secondVertex()) && isInPlane(e.prev().firstVertex()) &&
           isInPlane(e.twin().prev().firstVertex());
  }
  const Normal& normalOf(TopoMeshFace f) const {
    return m_surface.normal(m_sources[int(f.hash())]);
  }

  // At which share of its corners' ways a triangle is turned over, 1 for never. Its area is a
  // parabola over that.
  double findFold(TopoMeshFace face, double since) const {
    constexpr double kLeast = 1e-6;  // of the distance's square
    if (isWall(face.edge()) || !normalOf(face).isValid()) return 1;
    const double start = areaAt(face, 0), middle = areaAt(face, 0.5), end = areaAt(face, 1);
    const double bend = 2 * (start + end - 2 * middle), slope = end - start - bend;
    const double area = start + since * (slope + since * bend);
    if (area <= kLeast * m_distance * m_distance && slope + 2 * bend * since < 0) {
      return end < 0 ? since : 1;
    }
    const double root2 = slope * slope - 4 * start * bend;
    if (root2 <= 0) return 1;
    const double root = std::sqrt(root2);
    const double share = slope < 0 ? 2 * start / (root - slope) : (-slope - root) / (2 * bend);
    return share > since && share < 1 ? share : 1;
  }

  // Twice that of a copy's triangle, as seen from the surface.
  double areaAt(TopoMeshFace face, double share) const {
    const auto at = [&](TopoMeshEdge e) { return pointAt(numberOf(e.firstVertex()), share); };
    const TopoMeshEdge e = face.edge();
    return -(areaOf(at(e), at(e.next()), at(e.prev())) * normalOf(face));
  }

  TopoMeshEdge longestAt(TopoMeshFace face, double share) const {
    const auto length2 = [&](TopoMeshEdge e) {
      return distance2(pointAt(numberOf(e.firstVertex()), share),
                       pointAt(numberOf(e.secondVertex()), share));
    };
    const TopoMeshEdge e = face.edge();
    return std::ranges::max({e, e.next(), e.prev()}, {}, length2);
  }

  // Where the surface is closest to a place. Edges and triangles are looked at again and again, so
  // the answers are kept until another place needs theirs.
  OffsetSurface::Foot footOf(const Point& place) const {
    const kr::hash<double> hash;
    const unsigned inPlane = kr::combineHashes(hash(place.x), hash(place.y));
    const unsigned number = kr::combineHashes(inPlane, hash(place.z));
    Answer& answer = m_answers[int(number % unsigned(m_answers.size()))];
    if (!(answer.place == place)) answer = {place, m_surface.footOf(place)};
    return answer.foot;
  }

  // Whether the edge belongs to a triangle of the walls.
  bool isWall(TopoMeshEdge e) const {
    return !isCopy(e.firstVertex()) || !isCopy(e.secondVertex()) || !isCopy(e.prev().firstVertex());
  }
  bool runsAlongRim(TopoMeshEdge e) const {
    return isCopy(e.secondVertex()) && (isWall(e) || (e.twin() && isWall(e.twin())));
  }
  bool isOnRim(TopoMeshVertex v) const {
    for (TopoMeshEdgeVertexIterator it(v); it.valid(); it.next()) {
      if (isWall(it.edge())) return true;
    }
    return false;
  }

  void noteChange(TopoMeshVertex v) {
    if (isCopy(v)) m_isBesideChange.setBit(numberOf(v));
    m_hasChanged = true;
  }

  // Calls act for all copies, and again for those beside a change until there is none.
  template <class Act>
  void forEachBesideChanges(const Act& act) {
    for (int i = 0; i < m_places.size(); ++i) m_isBesideChange.setBit(i);
    while (m_isBesideChange.numSet() > 0) {
      const BitVector isBeside = m_isBesideChange;
      m_isBesideChange.clearBits();
      for (int i = 0; i < m_places.size(); ++i) {
        if (isBeside.isBitSet(i) && copyOf(i).edge()) act(copyOf(i));
      }
    }
  }

  // The end takes over the sides of a copy that was at its place, and so their normal. But where
  // that changes nothing, it has them already: cuts leave such vertices beside corners.
  bool contract(TopoMeshEdge e) {
    const TopoMeshVertex end = e.secondVertex();
    const double change = changeBy(e);
    const bool bringsSides =
        placeOf(e.firstVertex()).state == OffsetPlace::kApart && change > kNothing * m_distance;
    const Normal normal(normalAt(end) + normalAt(e.firstVertex()));
    if (!m_mesh.contractEdge(e)) return false;
    if (bringsSides) m_normals[numberOf(end)] = normal;
    m_changes[numberOf(end)] = std::max(m_changes[numberOf(end)], change);
    noteChange(end);
    for (TopoMeshEdgeVertexIterator it(end); it.valid(); it.next()) {
      noteChange(it.edge().secondVertex());
      noteChange(it.edge().prev().firstVertex());
    }
    return true;
  }

  // In distances. Thin layers have rounded coordinates.
  static constexpr double kNothing = 1e-3, kNextToNothing = 0.03;

  // Copies that moved lie together on new sharp edges. Those in walls lie on the ones of the other
  // side, in a film that encloses nothing: as far as it ends in the wall, it goes back into the
  // hollow from which it comes.
  void tidy() {
    forEachBesideChanges([&](TopoMeshVertex copy) {
      if (placeOf(copy).state != OffsetPlace::kApart) join(copy);
    });
  }

  // Contracts an edge of a copy that ends at a fitting one.
  void join(TopoMeshVertex copy) {
    constexpr double kFilm = 0.1;  // of the way; at 0.5 hollowed pots have twice the crossings
    struct Step {
      bool staysInWall;
      double cost;
      TopoMeshEdge edge;
      auto operator<=>(const Step& other) const {
        return std::pair(staysInWall, cost) <=> std::pair(other.staysInWall, other.cost);
      }
    };
    const bool isFilm = isInWall(copy), staysOnRim = isOnRim(copy);
    const double most = m_distance * (isFilm ? kFilm * placeOf(copy).way.length() : kNextToNothing);
    if (staysOnRim && bendOfRim(copy) > most) return;
    kr::vector<Step> steps;
    for (TopoMeshEdgeVertexIterator it(copy); it.valid(); it.next()) {
      const TopoMeshEdge e = it.edge();
      const TopoMeshVertex end = e.secondVertex();
      if (!isCopy(end) || (staysOnRim && !runsAlongRim(e))) continue;
      const bool staysInWall = isInWall(end);
      if (staysInWall && !isFilm) continue;  // it would stand there like a fin
      const double change = changeBy(e);
      if (change > most && (!isFilm || staysInWall || staysOnRim)) continue;
      constexpr double kTie = 1e-4;  // where several change nothing, the others leave needles
      const double length = e.vector().length();
      steps.append({staysInWall, isFilm ? length : change + kTie * length, e});
    }
    std::sort(steps.begin(), steps.end());
    for (const Step& step : steps) {
      const int end = numberOf(step.edge.secondVertex());
      const bool isGood =
          isFilm && !staysOnRim ? canLeaveWall(step.edge) : gainOf(step.edge) >= -leastFold();
      if (!isGood || !contract(step.edge)) continue;
      if (isFilm) m_tookFilm.setBit(end);
      return;
    }
  }

  // How far a copy on a rim is from the line between those beside it.
  double bendOfRim(TopoMeshVertex copy) const {
    TopoMeshVertex beside[2];
    int n = 0;
    for (TopoMeshEdgeVertexIterator it(copy); it.valid(); it.next()) {
      if (!runsAlongRim(it.edge())) continue;
      if (n == 2) return std::numeric_limits<double>::max();
      beside[n++] = it.edge().secondVertex();
    }
    if (n < 2 || beside[0] == beside[1]) return std::numeric_limits<double>::max();
    const Vector line = beside[1].point() - beside[0].point();
    return cross(line, copy.point() - beside[0].point()).length() / line.length();
  }

  // How far the copy moves when the edge is contracted into its end, with all steps before: by the
  // height of the end over the triangles around the start. At their proper places the highest one
  // counts, so that corners stay; where copies moved, some triangles are turned, and the mean does.
  double changeBy(TopoMeshEdge edge) const {
    double highest = 0, sum = 0, area = 0;
    for (TopoMeshEdgeVertexIterator it(edge.firstVertex()); it.valid(); it.next()) {
      const Vector normal = cross(it.edge().vector(), it.edge().prev().vector());
      const double size = normal.length(), part = std::abs(normal * edge.vector());
      if (isWall(it.edge()) || size == 0) continue;
      highest = std::max(highest, part / size);
      sum += part;
      area += size;
    }
    const bool isApart = placeOf(edge.firstVertex()).state == OffsetPlace::kApart;
    const double height = isApart || area == 0 ? highest : sum / area;
    return m_changes[numberOf(edge.firstVertex())] + height;
  }

  static Vector areaOf(const Point& a, const Point& b, const Point& c) {
    return cross(b - a, c - a);
  }
  static Point middleOf(const Point& a, const Point& b, const Point& c) {
    return a + (b - a + (c - a)) / 3;
  }

  static constexpr double kLeastHollow = 0.995;  // what is closer to the surface is within a wall

  // How much of a triangle's area faces the surface instead of the hollow.
  double turnedArea(const Vector& area, const Point& middle,
                    const OffsetSurface::Foot& foot) const {
    const Vector way = (foot.point - middle) * m_surface.distance();
    return std::max(0.0, area * way / way.length());
  }

  // Whether triangles may follow a copy in a wall to the end of the edge. They must stay close to
  // the surface, and some may be folded, if much more of the film goes. No more of them may lie
  // outside of the body than before: where a thin wall stands on a thick part, some do until the
  // others have followed.
  bool canLeaveWall(TopoMeshEdge edge) const {
    constexpr double kFarthest = 1.5, kMostFolded = 0.4;
    const TopoMeshVertex from = edge.firstVertex(), to = edge.secondVertex();
    const Point start = from.point(), end = to.point();
    double gone = 0, outside = 0, folded = 0;
    for (TopoMeshEdgeVertexIterator it(from); it.valid(); it.next()) {
      const TopoMeshVertex b = it.edge().secondVertex(), c = it.edge().prev().firstVertex();
      gone += areaOf(start, b.point(), c.point()).length();
      if (b != to && c != to) gone -= areaOf(end, b.point(), c.point()).length();
    }
    const double mostFolded = kMostFolded * gone + leastFold();
    if (mostFolded <= 0) return false;
    for (TopoMeshEdgeVertexIterator it(from); it.valid(); it.next()) {
      const TopoMeshVertex b = it.edge().secondVertex(), c = it.edge().prev().firstVertex();
      if (b == to || c == to) continue;
      const Vector area = areaOf(end, b.point(), c.point());
      const Point middle = middleOf(end, b.point(), c.point());
      const OffsetSurface::Foot foot = footOf(middle);
      if (foot.gap > kFarthest) return false;
      if (foot.isInside && foot.gap > kLeastHollow) folded += turnedArea(area, middle, foot);
      if (folded >= mostFolded) return false;
      if (!foot.isInside || !isWithin(end, b.point())) outside += area.length();
    }
    return outside == 0 || outside < areaOutside(from) + leastFold();
  }

  // Whether an edge stays on the side to which the surface is thickened. Rays are quick to tell so
  // outwards, where feet near the axis of a bore are slow to find. What they hit may belong to
  // parts that overlap, so then the middles decide.
  bool isWithin(const Point& a, const Point& b) const {
    const bool isOutwards = m_surface.distance() < 0;
    return (isOutwards && !isSurfaceBetween(m_tracer, a, b)) || hasMiddlesInside(a, b);
  }

  // Long edges can leave a bent wall and come back, so they are halved until the rest is short, or
  // shorter than the gap around it, but not without end: sides of long profiles have thousands of
  // distances.
  bool hasMiddlesInside(const Point& a, const Point& b, int mostHalvings = 4) const {
    constexpr double kShort = 3;
    const Point middle = combine(a, b);
    const OffsetSurface::Foot foot = footOf(middle);
    if (!foot.isInside) return false;
    const double half = distance(a, middle) / m_distance;
    return mostHalvings == 0 || half < std::max(kShort, foot.gap) ||
           (hasMiddlesInside(a, middle, mostHalvings - 1) &&
            hasMiddlesInside(middle, b, mostHalvings - 1));
  }

  // How much of the triangles around a copy lies outside of the body, judged by the middle of each
  // and by its first side.
  double areaOutside(TopoMeshVertex copy) const {
    double sum = 0;
    for (TopoMeshEdgeVertexIterator it(copy); it.valid(); it.next()) {
      const Point a = copy.point(), b = it.edge().secondVertex().point();
      const Point c = it.edge().prev().firstVertex().point();
      const bool isInside = footOf(middleOf(a, b, c)).isInside && isWithin(a, b);
      if (!isInside) sum += areaOf(a, b, c).length();
    }
    return sum;
  }

  // Twice the area of a triangle that faces the wrong way by the normal at one of its corners.
  // Where there was a film, these tell little, and the surface is asked.
  double foldOf(TopoMeshVertex a, TopoMeshVertex b, TopoMeshVertex c) const {
    if (!isCopy(a) || !isCopy(b) || !isCopy(c)) return 0;
    const Vector area = areaOf(a.point(), b.point(), c.point());
    const double fold = std::max({area * normalAt(a), area * normalAt(b), area * normalAt(c)});
    if (fold <= 0 || !(tookFilm(a) || tookFilm(b) || tookFilm(c))) return std::max(0.0, fold);
    const Point middle = middleOf(a.point(), b.point(), c.point());
    const OffsetSurface::Foot foot = footOf(middle);
    if (foot.isInside && foot.gap > kLeastHollow) return turnedInHollow(area, middle, foot);
    return foot.isInside && (isInWall(a) || isInWall(b) || isInWall(c)) ? 0 : fold;
  }

  // As turnedArea. A triangle that cuts off a corner of a low hollow can be closer to the other
  // side than to the one that it follows. So it is judged from beyond it, at the distance, unless
  // that is far: then it is a fold.
  double turnedInHollow(const Vector& area, const Point& middle,
                        const OffsetSurface::Foot& closest) const {
    constexpr int kMostSteps = 4;
    constexpr double kFar = 1.02, kAim = 0.99;
    constexpr double kLow = 0.5;  // with 1, edges of higher hollows stay cut off
    const Vector outwards = area * (-m_surface.distance() / area.length());
    Point place = middle;
    OffsetSurface::Foot foot = closest;
    for (int step = 0; step < kMostSteps && foot.isInside && foot.gap > kFar; ++step) {
      place += outwards * (foot.gap - kAim);
      foot = footOf(place);
    }
    if (distance(middle, place) > kLow * m_distance) return turnedArea(area, middle, closest);
    return foot.isInside ? turnedArea(area, place, foot) : 0;
  }
  // Smaller folds are nothing to speak of.
  double leastFold() const { return 1e-4 * m_distance * m_distance; }

  // How much less is folded when the edge is contracted into its end.
  double gainOf(TopoMeshEdge edge) const {
    double gain = 0;
    const TopoMeshVertex from = edge.firstVertex(), to = edge.secondVertex();
    for (TopoMeshEdgeVertexIterator it(from); it.valid(); it.next()) {
      const TopoMeshVertex b = it.edge().secondVertex(), c = it.edge().prev().firstVertex();
      gain += foldOf(from, b, c);
      if (b != to && c != to) gain -= foldOf(to, b, c);
    }
    return gain;
  }

  // How much less is folded when the edge between a and b is swapped for the one between the other
  // corners of its triangles, c on the left and d on the right.
  double foldGain(TopoMeshVertex a, TopoMeshVertex b, TopoMeshVertex c, TopoMeshVertex d) const {
    return foldOf(a, b, c) + foldOf(b, a, d) - foldOf(d, c, a) - foldOf(c, d, b);
  }

  // Whether that is enough. Long triangles of turned parts seem to be folded by rounding alone. For
  // a fold that is small beside the new triangles, their edge mustn't lead far from the surface.
  // Either would fill narrow grooves.
  bool isWorthASwap(TopoMeshVertex a, TopoMeshVertex b, TopoMeshVertex c, TopoMeshVertex d) const {
    constexpr double kRounding = 1e-5;  // with 1e-4 some furniture has more gaps
    constexpr double kSmall = 0.08;     // with 0.05 some grooves close, with 0.15 layers have gaps
    constexpr double kMostCut = 1.2;    // in distances; with 1 some sheets have gaps
    const double gain = foldGain(a, b, c, d);
    const double area = areaOf(d.point(), c.point(), a.point()).length() +
                        areaOf(c.point(), d.point(), b.point()).length();
    if (gain <= std::max(leastFold(), kRounding * area)) return false;
    return gain > kSmall * area || !cutsOff(a, b, c, d, kMostCut);
  }

  bool isFolded(TopoMeshVertex copy) const {
    for (TopoMeshEdgeVertexIterator it(copy); it.valid(); it.next()) {
      const TopoMeshEdge e = it.edge();
      if (foldOf(copy, e.secondVertex(), e.prev().firstVertex()) > leastFold()) return true;
    }
    return false;
  }

  // Swaps edges around copies in folds if less is folded then, or else contracts one: first where
  // that changes next to nothing, and then where it isn't more than the distance: folds are better
  // than a corner that is lost. Before that go copies that change nothing at all: cuts leave
  // vertices beside corners, closer than a layer is thick, and an edge that is swapped there can
  // lead across a groove.
  void unfold() {
    forEachBesideChanges([&](TopoMeshVertex copy) {
      if (isFolded(copy)) contractFold(copy, kNothing * m_distance);
    });
    const auto isLessFolded = [&](TopoMeshVertex a, TopoMeshVertex b, TopoMeshVertex c,
                                  TopoMeshVertex d) { return isWorthASwap(a, b, c, d); };
    for (const double mostChange : {kNextToNothing * m_distance, m_distance}) {
      bool areFolded = false;
      forEachBesideChanges([&](TopoMeshVertex copy) {
        if (!isFolded(copy)) return;
        areFolded = true;
        if (!swapAround(copy, isLessFolded)) contractFold(copy, mostChange);
      });
      if (!areFolded) return;
    }
  }

  // Contracts the shortest edge that leaves less folded.
  void contractFold(TopoMeshVertex copy, double mostChange) {
    constexpr double kLongest = 3;  // with 1, folds stay in valleys; with none, edges lead far away
    constexpr double kHollowed = 0.3;  // beside films, where hollows may be low
    const double most = tookFilm(copy) ? kHollowed * mostChange : mostChange;
    const bool staysOnRim = isOnRim(copy);
    if (staysOnRim && bendOfRim(copy) > mostChange) return;
    kr::vector<std::pair<double, TopoMeshEdge>> edges;
    for (TopoMeshEdgeVertexIterator it(copy); it.valid(); it.next()) {
      if (staysOnRim && !runsAlongRim(it.edge())) continue;
      const double length = it.edge().vector().length();
      if (length <= kLongest * m_distance) edges.append({length, it.edge()});
    }
    std::sort(edges.begin(), edges.end());
    for (const auto& [length, e] : edges) {
      if (changeBy(e) > most || gainOf(e) < leastFold()) continue;
      if ((!isInWall(copy) || canLeaveWall(e)) && contract(e)) return;
    }
  }

  // Where sides of the copy meet at a new edge, triangles reach across it like the teeth of a saw.
  // Swaps their long edges for shorter ones that lie along it.
  void straighten() {
    constexpr double kSharp = -0.3;  // more than a right angle, which offsets of boxes have
    const auto normalOf = [](TopoMeshVertex a, TopoMeshVertex b, TopoMeshVertex c) {
      return triNormal(a.point(), b.point(), c.point(), true);
    };
    const auto isStraighter = [&](TopoMeshVertex a, TopoMeshVertex b, TopoMeshVertex c,
                                  TopoMeshVertex d) {
      const double bend = normalOf(a, b, c) * normalOf(b, a, d);
      return bend < kSharp && bend < normalOf(d, c, a) * normalOf(c, d, b) &&
             foldGain(a, b, c, d) >= 0 && !hasToStay(a, b, c, d);
    };
    forEachBesideChanges([&](TopoMeshVertex copy) { swapAround(copy, isStraighter); });
  }

  // Whether the edge between a and b lies where it should, and the one between c and d would cut
  // off more of the hollow there than is allowed, in distances.
  bool cutsOff(TopoMeshVertex a, TopoMeshVertex b, TopoMeshVertex c, TopoMeshVertex d,
               double most) const {
    constexpr double kExact = 0.05;
    const auto excess = [&](TopoMeshVertex from, TopoMeshVertex to) {
      return footOf(combine(from.point(), to.point())).gap - 1;
    };
    return excess(c, d) > most && std::abs(excess(a, b)) < kExact;
  }

  // Whether a sharp edge between a and b has to stay, as at the rim of a flat cone or the bow of a
  // boat: the one between c and d would lead through the body, or far from it.
  bool hasToStay(TopoMeshVertex a, TopoMeshVertex b, TopoMeshVertex c, TopoMeshVertex d) const {
    constexpr double kLeast = 0.9;    // in distances
    constexpr double kMostCut = 0.2;  // at 0.05 teeth stay below ridges of coarse ground
    if (isInWall(a) || isInWall(b)) return false;
    const OffsetSurface::Foot foot = footOf(combine(c.point(), d.point()));
    return !foot.isInside || foot.gap < kLeast || cutsOff(a, b, c, d, kMostCut);
  }

  // Swaps edges around a copy for shorter ones that are better, and returns whether there were any.
  // As all get shorter, this comes to an end. The longest is the first, since a copy that left its
  // triangle has mostly crossed that one.
  template <class IsBetter>
  bool swapAround(TopoMeshVertex copy, const IsBetter& isBetter) {
    kr::vector<TopoMeshEdge> edges;
    for (TopoMeshEdgeVertexIterator it(copy); it.valid(); it.next()) {
      edges.append(it.edge());
      edges.append(it.edge().next());
    }
    std::ranges::sort(edges, std::greater(), [](TopoMeshEdge e) { return e.vector().length2(); });
    bool isChanged = false;
    for (const TopoMeshEdge e : edges) {
      if (!e.twin() || isWall(e) || isWall(e.twin())) continue;
      const TopoMeshVertex a = e.firstVertex(), b = e.secondVertex();
      const TopoMeshVertex c = e.prev().firstVertex(), d = e.twin().prev().firstVertex();
      if (distance2(c.point(), d.point()) >= distance2(a.point(), b.point())) continue;
      constexpr double kMostCut = 0.05;  // where there was a film, and folds tell little
      const bool isUnsure = tookFilm(a) || tookFilm(b) || tookFilm(c) || tookFilm(d);
      if (!isBetter(a, b, c, d) || (isUnsure && cutsOff(a, b, c, d, kMostCut))) continue;
      if (!m_mesh.swapEdge(e)) continue;
      isChanged = true;
      for (const TopoMeshVertex corner : {a, b, c, d}) noteChange(corner);
    }
    return isChanged;
  }

  struct Answer {
    Point place{NAN, NAN, NAN};
    OffsetSurface::Foot foot;
  };

  const OffsetSurface& m_surface;
  const MeshBoundaries& m_boundaries;
  const kr::vector<OffsetCorner>& m_corners;
  const Array<OffsetPlace>& m_places;
  const int m_numVertices;
  const double m_distance;  // without the sign
  TopoMesh m_mesh;
  Array<int> m_sources;        // the triangle that each face comes from
  Array<Normal> m_normals;     // of the surface that each copy follows
  Array<double> m_changes;     // how far the copy has moved at each of its vertices
  BitVector m_isBesideChange;  // copies whose triangles are to be looked at again
  bool m_hasChanged = true;
  BitVector m_tookFilm;  // those into which others went from within walls
  mutable Array<Answer> m_answers;
  mutable RayTracer m_tracer;
};

}  // namespace

OffsetCopy makeOffsetCopy(const OffsetSurface& surface, const MeshBoundaries& boundaries,
                          const kr::vector<OffsetCorner>& corners,
                          const Array<OffsetPlace>& places) {
  return CopyBuilder(surface, boundaries, corners, places).run();
}

}  // namespace krGeom
