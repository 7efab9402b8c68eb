// The copy is made whole first. Its vertices that came too close to the surface move to the nearest
// places that keep the distance: on sharp edges, where they become few. In walls too thin for that
// they go, each one as in a reduction: edges are swapped away until three are left. That leaves
// folds, whose vertices follow as far as they can; the others are unfolded, and edges swapped that
// reach across the new sharp ones. Where triangles then lead far away from the surface, as across a
// hollow, all is done again with some copies kept in the middle of the wall. The dear parts are one
// search for the closest vertex for each copy, and some for the closest point for each one that was
// too close.

#include "geometry/mesh/editing/MeshOffset.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <limits>
#include <memory>
#include <numeric>
#include <optional>
#include <set>
#include <utility>
#include <vector>

#include "geometry/mesh/connectivity/MeshAdjacency.h"
#include "geometry/mesh/connectivity/MeshPlaces.h"
#include "geometry/mesh/editing/MeshDelete.h"
#include "geometry/mesh/editing/MeshNormals.h"
#include "geometry/mesh/elements/MeshCache.h"
#include "geometry/mesh/elements/MeshChannels.h"
#include "geometry/mesh/elements/MeshTriangles.h"
#include "geometry/mesh/elements/TriangleEdges.h"
#include "geometry/mesh/measuring/MeshMeasures.h"
#include "geometry/mesh/queries/MeshClosestPoint.h"
#include "geometry/mesh/queries/MeshSelect.h"
#include "geometry/mesh/queries/OctreePartition.h"
#include "geometry/plane/TriangulatePolygon.h"
#include "geometry/topo/MeshEdgeSwapper.h"
#include "geometry/topo/MeshTwin.h"
#include "krLinear/operations.h"
#include "krUtil/blocks.h"

namespace krGeom {
namespace {

using krLinear::Normal;
using krLinear::Point;
using krLinear::Vector;

Normal normalOf(TopoMeshVertex a, TopoMeshVertex b, TopoMeshVertex c,
                bool defaultWhenDegenerate = true) {
  return triNormal(a.point(), b.point(), c.point(), defaultWhenDegenerate);
}
Normal normalOf(TopoMeshEdge e, bool defaultWhenDegenerate = true) {
  return normalOf(e.firstVertex(), e.secondVertex(), e.next().secondVertex(),
                  defaultWhenDegenerate);
}

// Where the copy of a vertex goes: against the vector, which is in distances. The normal is the
// mean of those around the vertex, in which the ones at sharp edges weigh more, or else of all that
// the copy keeps the distance from.
struct Way {
  Normal normal;
  Vector vector;
};

// How far a way must lead along the normal, in distances.
struct Plane {
  Normal normal;
  double least = 1;
  double miss(const Vector& way) const { return least - way * normal; }
};

// The shortest way that reaches all planes. Each one that the way so far misses has the next way on
// it, which is looked for in the same manner among the planes before. Nothing where they face each
// other.
std::optional<Vector> findWay(const kr::vector<Plane>& planes) {
  constexpr double kLeastMiss = 1e-4, kLeastAngle = 1e-6;
  Vector way;
  for (int i = 0; i < planes.size(); ++i) {
    const Plane& a = planes[i];
    if (a.miss(way) <= kLeastMiss) continue;
    way = a.normal * a.least;
    for (int j = 0; j < i; ++j) {
      const Plane& b = planes[j];
      if (b.miss(way) <= kLeastMiss) continue;
      const Vector line = cross(a.normal, b.normal);
      const double size2 = line.length2(), cosine = a.normal * b.normal;
      if (size2 < kLeastAngle * kLeastAngle) return {};
      const Vector foot =
          (a.normal * (a.least - b.least * cosine) + b.normal * (b.least - a.least * cosine)) /
          size2;
      double low = -std::numeric_limits<double>::max(), high = -low;
      for (int k = 0; k < j; ++k) {
        const double rise = line * planes[k].normal, miss = planes[k].miss(foot);
        if (rise > kLeastAngle)
          low = std::max(low, miss / rise);
        else if (rise < -kLeastAngle)
          high = std::min(high, miss / rise);
        else if (miss > kLeastMiss)
          return {};
      }
      if (low > high + kLeastMiss) return {};
      way = foot + line * std::clamp(0.0, low, std::max(low, high));
    }
  }
  return way;
}

// At very sharp edges, and where triangles are turned over, a way that reaches all planes would
// lead far away.
constexpr double kLongestWay = 3;

// The planes of all triangles around the vertex keep the distance, and the mean normal does where
// it misses them by nothing to speak of, or where there is no such way. The normals are those of
// the triangles, invalid without an area.
Way wayOf(TopoMeshVertex v, const Array<Normal>& normals) {
  constexpr double kLeastMiss = 1e-3;
  kr::vector<Plane> planes;
  Vector sum;
  for (TopoMeshEdgeVertexIterator it(v); it.valid(); it.next()) {
    const Normal& a = normals[int(it.edge().face().hash())];
    if (!a.isValid()) continue;
    planes.append({a});
    if (!it.edge().twin()) continue;
    const Normal& b = normals[int(it.edge().twin().face().hash())];
    if (!b.isValid()) continue;
    planes.append({b});
    sum += (a + b) * angle(a, b);
  }
  if (sum.length() < krLinear::epsilonTol) {
    const Normal normal = planes.isEmpty() ? Normal::zAxis : planes[0].normal;
    return {normal, normal};
  }
  const Normal mean(sum);
  const auto isMissed = [&](const Plane& plane) { return plane.miss(mean) > kLeastMiss; };
  if (!std::any_of(planes.begin(), planes.end(), isMissed)) return {mean, mean};
  const std::optional<Vector> way = findWay(planes);
  return {mean, way && way->length() < kLongestWay ? *way : mean};
}

// Tells how far a surface is.
class Surroundings {
 public:
  explicit Surroundings(const CompactMesh& surface) : m_surface(surface) {}

  // To be called before the others. Only the first time does something. Cells are as high as they
  // are wide: a landscape's own box would be cut into thin slices, of which each search meets many.
  void prepare() {
    if (m_closest) return;
    BoundingBox box;
    meshBoundingBox(m_surface, box);
    box.extendToCube();
    constexpr int kLeafCapacity = 16;
    m_octree.emplace(m_surface.getNumVertices(), m_surface.getVerticesRaw(), box, true,
                     kLeafCapacity);
    computeOctreeTris(m_surface, *m_octree, m_tris);
    m_closest.emplace(m_surface, *m_octree, m_tris);
  }

  // From the surface, and where it is as close.
  double distance(const Point& p, MeshCoord* foot) const { return m_closest->compute(p, foot); }
  bool isWithin(double distance, const Point& p) const { return m_closest->isWithin(distance, p); }

  // Whether a triangle leads farther off than its corners may be. Nowhere is it farther from a
  // triangle of the surface than at a corner. So where one is far from the triangle closest to the
  // middle, the triangle is cut and both parts are looked at. The foot is any place of the surface,
  // best one that is near.
  bool isLeftBy(const Point& a, const Point& b, const Point& c, double farthest, MeshCoord foot,
                int numCuts = kMostCuts) const {
    const double most = farthest * farthest;
    if (gap2(a, foot) <= most && gap2(b, foot) <= most && gap2(c, foot) <= most) return false;
    if (distance(a + (b - a + (c - a)) / 3, &foot) > farthest) return true;
    std::pair<double, Point> corners[] = {
        {gap2(a, foot), a}, {gap2(b, foot), b}, {gap2(c, foot), c}};
    std::ranges::sort(corners, {}, &std::pair<double, Point>::first);
    if (corners[2].first <= most || numCuts == 0) return false;
    const Point corner = corners[2].second;
    Point p = corners[0].second, q = corners[1].second;
    if (distance2(p, corner) < distance2(q, corner)) std::swap(p, q);
    if (distance2(p, corner) < most / 16) return false;
    const Point cut = combine(p, corner);
    return isLeftBy(p, q, cut, farthest, foot, numCuts - 1) ||
           isLeftBy(cut, q, corner, farthest, foot, numCuts - 1);
  }

 private:
  static constexpr int kMostCuts = 6;  // with one, three times as many far triangles stay

  // Squared, from the foot's triangle.
  double gap2(const Point& p, MeshCoord foot) const {
    foot.project(foot.triangle, m_surface.getVerticesRaw(), m_surface.getTrianglesRaw(), p);
    return distance2(p, foot.evaluate(m_surface.getVertices(), m_surface.getTriangles()));
  }

  const CompactMesh& m_surface;
  std::optional<Octree> m_octree;
  OctreeTris m_tris;
  std::optional<MeshClosestPoint> m_closest;
};

// Whether the surface faces one way more than the others, as scans and sheets do. Those of solids
// don't, also when files have left cracks in them or some faces out.
bool isOpen(const CompactMesh& surface) {
  constexpr double kLeastShare = 0.25;
  Vector sum;
  double area = 0;
  for (int t = 0; t < surface.getNumTriangles(); ++t) {
    const auto at = [&](int i) {
      return surface.getVertices()[surface.getTriangles()[t][i]].asPoint();
    };
    const Vector normal = cross(at(1) - at(0), at(2) - at(0));
    sum += normal;
    area += normal.length();
  }
  return sum.length() > kLeastShare * area;
}

// The surface with its copy as a half-edge mesh. Of n vertices the copies are numbered from n on.
class OffsetBuilder {
 public:
  OffsetBuilder(const CompactMesh& surface, const Octree& octree, const MeshBoundaries& boundaries,
                const MeshAdjTris& adjacency, double distance)
      : m_surface(surface),
        m_octree(octree),
        m_boundaries(boundaries),
        m_adjacency(adjacency),
        m_distance(distance),
        m_closesGrooves(distance < 0 && isOpen(surface)),
        m_numVertices(surface.getNumVertices()),
        m_isClose(m_numVertices),
        m_isSettled(m_numVertices),
        m_isKept(m_numVertices),
        m_surroundings(surface) {}

  void run() {
    constexpr int kMostRounds = 7;  // two are enough nearly always
    for (int round = 1;; ++round) {
      build();
      if (round == 1) findClose();
      removeCollisions();
      if (round == kMostRounds || !keepBeside(findStrays())) break;
    }
    for (int v = 0; v < m_numVertices; ++v) {  // those that could not go
      if (!m_copies[v] || !m_isClose.isBitSet(v) || isKept(v)) continue;
      if (m_closesGrooves && joinNeighbours(v)) continue;
      drawBack(v);
      m_mesh->setPoint(m_copies[v], placeOf(v));
    }
  }

  bool isCopy(TopoMeshVertex v) const { return int(v.hash()) >= m_numVertices; }
  // Of the surface, the vertex itself or the one of a copy.
  int originalOf(TopoMeshVertex v) const { return int(v.hash()) % m_numVertices; }
  bool isInMiddle(int v) const { return isKept(v) && !m_isSettled.isBitSet(v); }
  Point copyOf(int v) const { return m_copies[v].point(); }

  // Visits the faces that the surface has got, each with the triangle that it came from.
  template <class Visit>
  void forEachNewFace(const Visit& visit) const {
    for (TopoMeshFace f = m_mesh->firstFace(); f; f = f.next()) {
      const int place = int(f.hash()) - m_surface.getNumTriangles();
      if (place >= 0) visit(f.edge(), m_sources[place]);
    }
  }

 private:
  bool isKept(int v) const { return m_isKept.isBitSet(v); }
  TopoMeshVertex base(int v) const { return {&*m_mesh, v}; }

  // Where its copy belongs.
  Point placeOf(int v) const { return base(v).point() - m_ways[v].vector * m_distance; }

  void build() {
    m_mesh.emplace();
    m_mesh->reserve(2 * m_numVertices, 2 * m_surface.getNumTriangles());
    for (int v = 0; v < m_numVertices; ++v) {
      m_mesh->allocVertex(m_surface.getVertices()[v].asPoint());
    }
    for (int t = 0; t < m_surface.getNumTriangles(); ++t) {
      const auto [a, b, c] = m_surface.getTriangles()[t].vertices;
      m_mesh->allocTriangle(base(a), base(b), base(c));
    }
    meshTwin(*m_mesh);
    if (m_ways.size() == 0) {
      Array<Normal> normals(m_surface.getNumTriangles());
      for (TopoMeshFace f = m_mesh->firstFace(); f; f = f.next()) {
        normals[int(f.hash())] = normalOfFace(f);
      }
      m_ways.resize(m_numVertices);
      krUtil::forEachBlock(m_numVertices, 1000, [&](int, int begin, int end) {
        for (int v = begin; v < end; ++v) {
          if (base(v).edge()) m_ways[v] = wayOf(base(v), normals);
        }
      });
    }
    addCopy();
    addWalls();
    meshTwin(*m_mesh);
  }

  // Invalid without an area. Cuts leave needles along rims that are turned over and lie on their
  // neighbours: those count as turned back.
  static Normal normalOfFace(TopoMeshFace face) {
    constexpr double kNeedle = 0.01, kTurned = -0.5;
    TopoMeshEdge longest = face.edge();
    for (const TopoMeshEdge e : {longest.next(), longest.prev()}) {
      if (e.vector().length2() > longest.vector().length2()) longest = e;
    }
    const Normal own = normalOf(longest, false);
    const double size = cross(longest.vector(), longest.next().vector()).length();
    if (!longest.twin() || size > kNeedle * longest.vector().length2()) return own;
    const Normal beside = normalOf(longest.twin(), false);
    return own * beside < kTurned ? beside : own;
  }

  void addCopy() {
    m_copies.resize(m_numVertices);
    for (int v = 0; v < m_numVertices; ++v) {
      const TopoMeshVertex copy = m_mesh->allocVertex(placeOf(v));
      m_copies[v] = base(v).edge() ? copy : TopoMeshVertex();
    }
    m_sources.clear();
    for (int t = 0; t < m_surface.getNumTriangles(); ++t) {
      const auto [a, b, c] = m_surface.getTriangles()[t].vertices;
      m_mesh->allocTriangle(m_copies[c], m_copies[b], m_copies[a]);
      m_sources.append(t);
    }
  }

  void addWalls() {
    for (int i = 0; i < m_boundaries.size(); ++i) {
      const int *loop = m_boundaries.getStart(i), length = m_boundaries.getLength(i);
      for (int k = 0; k < length; ++k) {
        const int v = loop[k], next = loop[(k + 1) % length];
        m_mesh->allocTriangle(base(next), base(v), m_copies[v]);
        m_mesh->allocTriangle(m_copies[v], m_copies[next], base(next));
        const int* beside = m_adjacency.triIndices(v);
        while (findEdge(m_surface.getTriangles()[*beside], v, next) < 0) ++beside;
        m_sources.append(*beside);
        m_sources.append(*beside);
      }
    }
  }

  // Whether a ball holds no vertex, but for those that it touches.
  bool isFree(const Point& centre, double radius) const {
    return meshClosestVertex2(m_surface, m_octree, centre) >= radius * radius * (1 - 1e-6);
  }

  // A copy is too close where the ball around it that touches the surface at its vertex holds
  // another one. At sharp edges, where copies go farther, that would be so everywhere; there the
  // distance counts, and a copy can pass all vertices. Coarse triangles can lie between a copy and
  // the nearest vertex, too. In both cases the surface itself is asked.
  void findClose() {
    constexpr double kSharp = 1.4;  // just below the edge of a cube
    const double distance = std::abs(m_distance);
    const bool isCoarse =
        findLongestEdge2() > 3 * (1 - kLeastGap * kLeastGap) * distance * distance;
    const auto isSharp = [](const Way& way) { return way.vector.length() > kSharp; };
    if (isCoarse || std::ranges::any_of(m_ways, isSharp)) m_surroundings.prepare();
    Array<char> isClose(m_numVertices);
    krUtil::forEachBlock(m_numVertices, 1000, [&](int, int begin, int end) {
      for (int v = begin; v < end; ++v) {
        if (!m_copies[v]) continue;
        const double way = distance * m_ways[v].vector.length();
        isClose[v] = isSharp(m_ways[v])
                         ? !isFree(copyOf(v), distance) || isPastWall(v, way)
                         : !isFree(copyOf(v), way) || (isCoarse && isPastWall(v, distance));
      }
    });
    for (int v = 0; v < m_numVertices; ++v) {
      if (isClose[v]) m_isClose.setBit(v);
    }
    settleClose();
  }

  // Moves copies that are too close to the nearest places that aren't.
  void settleClose() {
    if (m_isClose.numSet() == 0) return;
    m_surroundings.prepare();
    Array<char> isSettled(m_numVertices);
    krUtil::forEachBlock(m_numVertices, 1000, [&](int, int begin, int end) {
      for (int v = begin; v < end; ++v) isSettled[v] = m_isClose.isBitSet(v) && settle(v);
    });
    for (int v = 0; v < m_numVertices; ++v) {
      if (!isSettled[v]) continue;
      m_isClose.clearBit(v);
      m_isSettled.setBit(v);
      m_mesh->setPoint(m_copies[v], placeOf(v));
    }
  }

  // The place is the nearest to the vertex that keeps the distance from the triangles around it and
  // from all that is found to be too close on the way there. So what is left of a round edge whose
  // radius is smaller than the distance lies on a sharp one, and where a thin wall begins, the copy
  // goes into the thick part beside it. False in thin walls.
  bool settle(int v) {
    constexpr double kExact = 0.99;  // planes are reached nearly so
    // The corner of a cube is at the root of 3. With 3, tight places of real parts have more folds.
    // Out of grooves the way may be long.
    const double farthest = m_closesGrooves ? 10 : 2.2;
    const int mostSteps = m_closesGrooves ? 60 : 12;  // few need more than four
    const double distance = std::abs(m_distance);
    const Point start = base(v).point();
    kr::vector<int> triangles;
    kr::vector<Plane> planes;  // of these triangles
    const auto add = [&](int triangle) {
      const Normal normal = normalOfTriangle(triangle, false);
      if (!normal.isValid() || std::ranges::count(triangles, triangle) > 0) return;
      const Point corner = base(m_surface.getTriangles()[triangle][0]).point();
      triangles.append(triangle);
      planes.append({normal, 1 + (start - corner) * normal / m_distance});
    };
    for (int i = 0; i < m_adjacency.numTris(v); ++i) add(m_adjacency.triIndices(v)[i]);
    Vector way = m_ways[v].vector;
    bool wasInside = false;
    for (int step = 0; step < mostSteps; ++step) {
      const Point place = start - way * m_distance;
      MeshCoord foot;
      const double gap = m_surroundings.distance(place, &foot);
      if (foot.triangle < 0) return false;  // no triangle has an area
      const Point closest = foot.evaluate(m_surface.getVertices(), m_surface.getTriangles());
      const bool isInside = (closest - place) * normalAt(foot) * m_distance > 0;
      if (isInside && gap > kExact * distance) {
        if (isBehindSide(v, way)) return false;
        if (m_closesGrooves) way = shorten(way, start, gap);
        m_ways[v] = {meanOfReached(planes, way), way};
        return true;
      }
      wasInside |= isInside;
      if (!wasInside) {  // beyond a thin wall
        way = way * 0.5;
        continue;
      }
      add(foot.triangle);
      for (int i = 0; i < planes.size() && isInside; ++i) {
        turn(planes[i], triangles[i], start, place);
      }
      const std::optional<Vector> next = findWay(planes);
      if (!next || next->length() > farthest) return false;
      way = *next;
    }
    return false;
  }

  // The planes of a groove's sides lead too far above it. Goes back towards the start, each time by
  // as much as the place is too far from the surface, so that none is too close.
  Vector shorten(Vector way, const Point& start, double gap) const {
    constexpr int kMostSteps = 20;
    constexpr double kExact = 1.02;
    const double distance = std::abs(m_distance);
    for (int step = 0; step < kMostSteps && gap > kExact * distance; ++step) {
      way = way * (1 - (gap / distance - 1) / way.length());
      gap = m_surroundings.distance(start - way * m_distance, nullptr);
    }
    return way;
  }

  // Whether the way leads behind the plane of a triangle around the vertex: from there others would
  // lead out of the body.
  bool isBehindSide(int v, const Vector& way) const {
    const int* triangles = m_adjacency.triIndices(v);
    return std::any_of(triangles, triangles + m_adjacency.numTris(v),
                       [&](int t) { return normalOfTriangle(t, true) * way < 0; });
  }

  // Turns a triangle's plane towards the place where its edge or corner is closest. So a copy need
  // only go around those of hollows, not beyond the planes of their sides.
  void turn(Plane& plane, int triangle, const Point& start, const Point& place) const {
    MeshCoord foot;
    if (!foot.project(triangle, m_surface.getVerticesRaw(), m_surface.getTrianglesRaw(), place))
      return;
    const Point closest = foot.evaluate(m_surface.getVertices(), m_surface.getTriangles());
    const Vector gap = (closest - place) * m_distance;
    if (gap * normalOfTriangle(triangle, true) <= 0) return;  // seen from behind
    const Normal normal(gap);
    plane = {normal, 1 + (start - closest) * normal / m_distance};
  }

  // Of the planes on which the way ends.
  static Normal meanOfReached(const kr::vector<Plane>& planes, const Vector& way) {
    Vector sum;
    for (const Plane& plane : planes) {
      if (plane.miss(way) > -1e-3) sum += plane.normal;
    }
    return Normal(sum);
  }

  // Whether a copy has left the wall, or comes closer to its other side than the distance. To what
  // faces much the same way, as in valleys, it may come closer: with all of those too much would
  // go. Only what is closer than the reach counts.
  bool isPastWall(int v, double reach) const {
    constexpr double kExact = 0.99;    // the planes around the vertex keep the distance nearly so
    constexpr double kSameSide = 0.5;  // up to 60 degrees
    const Point copy = copyOf(v);
    if (!m_surroundings.isWithin(kExact * reach, copy)) return false;
    const double distance = std::abs(m_distance);
    MeshCoord foot;
    const double gap = m_surroundings.distance(copy, &foot);
    const Normal normal = normalAt(foot);
    const Point corner = base(m_surface.getTriangles()[foot.triangle][0]).point();
    return gap < kLeastGap * distance ||
           (gap < kExact * distance && normal * m_ways[v].normal < kSameSide) ||
           (copy - corner) * normal * m_distance > 0;
  }

  // Of the triangle; none where the surface has no area.
  Normal normalAt(const MeshCoord& foot) const {
    return foot.triangle < 0 ? Normal() : normalOfTriangle(foot.triangle, true);
  }
  Normal normalOfTriangle(int triangle, bool defaultWhenDegenerate) const {
    const auto& [a, b, c] = m_surface.getTriangles()[triangle].vertices;
    return triNormal(base(a).point(), base(b).point(), base(c).point(), defaultWhenDegenerate);
  }

  double findLongestEdge2() const {
    double longest2 = 0;
    for (TopoMeshEdge e = m_mesh->firstEdge(); e && !isCopy(e.firstVertex()); e = e.nextEdge()) {
      longest2 = std::max(longest2, e.vector().length2());
    }
    return longest2;
  }

  // Takes out copies that are too close to the surface, and then those that are left in folds.
  void removeCollisions() {
    m_isBesideChange = BitVector(m_numVertices);
    mergeSettled();
    m_isLeaving = BitVector(2 * m_numVertices);
    kr::vector<int> close;
    for (int v = 0; v < m_numVertices; ++v) {
      if (!m_isClose.isBitSet(v) || isKept(v)) continue;
      close.append(v);
      m_isLeaving.setBit(int(m_copies[v].hash()));
    }
    const bool isChanged = remove(close) || m_isSettled.numSet() > 0;
    m_isLeaving.clearBits();
    if (isChanged) removeFolds();
    straighten();
  }

  // Takes out copies in folds, or unfolds them. Around what that changes there may be new ones.
  void removeFolds() {
    for (int v = 0; v < m_numVertices; ++v) m_isBesideChange.setBit(v);
    while (m_isBesideChange.numSet() > 0) {
      kr::vector<int> folded, leaving;
      for (int v = 0; v < m_numVertices; ++v) {
        if (!m_isBesideChange.isBitSet(v) || !m_copies[v] || !isFolded(v)) continue;
        folded.append(v);
        if (!isKept(v)) leaving.append(v);
      }
      m_isBesideChange.clearBits();
      remove(leaving);
      for (const int v : folded) {
        if (m_copies[v] && isFolded(v)) unfold(v);
      }
    }
  }

  // Where sides of the copy meet at a new edge, triangles reach across it like the teeth of a saw.
  // Swaps their long edges for shorter ones that lie along it.
  void straighten() {
    constexpr double kSharp = -0.3;  // more than a right angle, which offsets of boxes have
    const auto isStraighter = [&](TopoMeshVertex a, TopoMeshVertex b, TopoMeshVertex c,
                                  TopoMeshVertex d) {
      const double bend = normalOf(a, b, c) * normalOf(b, a, d);
      return bend < kSharp && bend < normalOf(d, c, a) * normalOf(c, d, b) &&
             foldGain(a, b, c, d) >= 0;
    };
    for (int v = 0; v < m_numVertices; ++v) m_isBesideChange.setBit(v);
    while (m_isBesideChange.numSet() > 0) {
      const BitVector isBeside = m_isBesideChange;
      m_isBesideChange.clearBits();
      for (int v = 0; v < m_numVertices; ++v) {
        if (m_copies[v] && isBeside.isBitSet(v)) swapAround(v, isStraighter);
      }
    }
  }

  void noteChange(TopoMeshVertex v) {
    if (isCopy(v)) m_isBesideChange.setBit(originalOf(v));
  }

  // Copies that lie together on a new edge become one.
  void mergeSettled() {
    // At a quarter of the distance narrow hollows lose a twentieth of their volume.
    const double together = 0.1 * std::abs(m_distance);
    Array<double> reach(m_numVertices);  // how far off those are that went into it
    std::fill_n(reach.data(), m_numVertices, 0.0);
    for (bool isChanged = m_isSettled.numSet() > 0; isChanged;) {
      isChanged = false;
      for (int v = 0; v < m_numVertices; ++v) {
        if (!m_copies[v] || !m_isSettled.isBitSet(v)) continue;
        const Point place = copyOf(v);
        const TopoMeshVertex end = contract(v, together - reach[v], -leastFold());
        if (!end) continue;
        double& other = reach[originalOf(end)];
        other = std::max(other, reach[v] + distance(place, end.point()));
        isChanged = true;
      }
    }
  }

  // Contracts the shortest edge of a copy that leaves so much less folded, and returns where it
  // ends. Null if there is none within the length.
  TopoMeshVertex contract(int v, double longest, double leastGain) {
    kr::vector<std::pair<double, TopoMeshEdge>> edges;
    for (TopoMeshEdgeVertexIterator it(m_copies[v]); it.valid(); it.next()) {
      if (isWall(it.edge())) return {};
      const double length = it.edge().vector().length();
      if (length <= longest) edges.append({length, it.edge()});
    }
    std::sort(edges.begin(), edges.end());
    for (const auto& [length, e] : edges) {
      const TopoMeshVertex end = e.secondVertex();
      if (gainOf(e) < leastGain || !m_mesh->contractEdge(e)) continue;
      m_copies[v] = {};
      noteChange(end);
      for (TopoMeshEdgeVertexIterator it(end); it.valid(); it.next()) {
        noteChange(it.edge().secondVertex());
      }
      return end;
    }
    return {};
  }

  Normal meanNormal(TopoMeshVertex a, TopoMeshVertex b, TopoMeshVertex c) const {
    return Normal(m_ways[originalOf(a)].normal + m_ways[originalOf(b)].normal +
                  m_ways[originalOf(c)].normal);
  }

  // Twice the area of a triangle that faces the wrong way, as if its first corner were at the
  // place.
  double foldOf(const Point& place, TopoMeshVertex a, TopoMeshVertex b, TopoMeshVertex c) const {
    return std::max(0.0, cross(b.point() - place, c.point() - place) * meanNormal(a, b, c));
  }
  double foldOf(TopoMeshVertex a, TopoMeshVertex b, TopoMeshVertex c) const {
    return foldOf(a.point(), a, b, c);
  }
  // Nothing to speak of.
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

  // Some copies in folds can't go. Swaps edges around such a one if less is folded then, or else
  // contracts one of its edges.
  void unfold(int v) {
    constexpr double kLongest = 1.5;  // at 0.5 twice the folds stay; with none some lead far away
    const auto isLessFolded = [&](TopoMeshVertex a, TopoMeshVertex b, TopoMeshVertex c,
                                  TopoMeshVertex d) { return foldGain(a, b, c, d) > leastFold(); };
    if (!swapAround(v, isLessFolded)) contract(v, kLongest * std::abs(m_distance), leastFold());
  }

  // Swaps edges around a copy for shorter ones that are better, and returns whether there were any.
  // As all get shorter, this comes to an end.
  // No swap may lead far away from the surface: what hangs across a hollow would cut off walls
  // beside it before it is found.
  template <class IsBetter>
  bool swapAround(int v, const IsBetter& isBetter) {
    kr::vector<TopoMeshEdge> edges;
    for (TopoMeshEdgeVertexIterator it(m_copies[v]); it.valid(); it.next()) {
      edges.append(it.edge());
      edges.append(it.edge().next());
    }
    bool isChanged = false;
    for (const TopoMeshEdge e : edges) {
      if (!e.twin() || isWall(e) || isWall(e.twin())) continue;
      const TopoMeshVertex a = e.firstVertex(), b = e.secondVertex();
      const TopoMeshVertex c = e.prev().firstVertex(), d = e.twin().prev().firstVertex();
      if (distance2(c.point(), d.point()) >= distance2(a.point(), b.point())) continue;
      if (!isBetter(a, b, c, d)) continue;
      m_surroundings.prepare();
      if (isStray({d, c, a}) || isStray({c, d, b}) || !m_mesh->swapEdge(e)) continue;
      isChanged = true;
      for (const TopoMeshVertex corner : {a, b, c, d}) noteChange(corner);
    }
    return isChanged;
  }

  bool isGone(int v) const { return !m_copies[v] && base(v).edge(); }

  // One of the corners of a triangle that leads far away, and a ball that holds the triangle.
  struct Stray {
    int corner;
    Point middle;
    double reach2;
  };

  // Such triangles have come where copies went, so all of their corners were beside one; the others
  // are as in the surface.
  kr::vector<Stray> findStrays() {
    BitVector isBeside(m_numVertices);
    for (int t = 0; t < m_surface.getNumTriangles(); ++t) {
      const auto& corners = m_surface.getTriangles()[t].vertices;
      if (!std::ranges::any_of(corners, [&](int v) { return isGone(v); })) continue;
      for (const int v : corners) isBeside.setBit(v);
    }
    kr::vector<Stray> strays;
    if (isBeside.numSet() == 0) return strays;
    m_surroundings.prepare();
    forEachNewFace([&](TopoMeshEdge e, int) {
      const TopoMeshVertex corners[] = {e.firstVertex(), e.secondVertex(), e.prev().firstVertex()};
      const auto isNew = [&](TopoMeshVertex v) {
        return isCopy(v) && isBeside.isBitSet(originalOf(v));
      };
      if (!std::ranges::all_of(corners, isNew) || !isStray(corners)) return;
      const double reach2 = longestSide2(corners);
      for (const TopoMeshVertex v : corners) {
        strays.append({originalOf(v), e.face().centroid(), reach2});
      }
    });
    return strays;
  }

  static double longestSide2(const TopoMeshVertex (&corners)[3]) {
    const Point a = corners[0].point(), b = corners[1].point(), c = corners[2].point();
    return std::max({distance2(a, b), distance2(b, c), distance2(c, a)});
  }

  // Whether a triangle of the copy leads far away from the surface or through it, as across a
  // hollow. Its corners don't, so small ones can't.
  bool isStray(const TopoMeshVertex (&corners)[3]) const {
    constexpr double kFarthest = 1.8;  // the corner of an offset cube is at the root of 3
    constexpr double kNearest = 0.4;   // closer to the surface its sides are hard to tell
    const double distance = std::abs(m_distance);
    const Point a = corners[0].point(), b = corners[1].point(), c = corners[2].point();
    if (longestSide2(corners) < distance * distance) return false;
    double farthest = kFarthest;
    for (const TopoMeshVertex v : corners) {
      farthest = std::max(farthest, m_ways[originalOf(v)].vector.length());
    }
    const Point middle = a + (b - a + (c - a)) / 3;
    MeshCoord foot;
    const double gap = m_surroundings.distance(middle, &foot) / distance;
    if (gap > farthest || m_surroundings.isLeftBy(a, b, c, farthest * distance, foot)) return true;
    if (gap < kNearest) return false;
    const MeshTriangle& below = m_surface.getTriangles()[foot.triangle];
    Vector normal;
    for (int i = 0; i < 3; ++i) normal += m_ways[below[i]].normal * foot.w[i];
    const Point place = foot.evaluate(m_surface.getVertices(), m_surface.getTriangles());
    return (middle - place) * normal * m_distance > 0;
  }

  // The copies that went where triangles lead far away are to stay, but not all of the same wall or
  // valley: that would leave folds. Returns whether there are any.
  bool keepBeside(kr::vector<Stray> strays) {
    BitVector isSeen(m_numVertices);
    const int numKept = m_isKept.numSet();
    for (int i = 0; i < strays.size(); ++i) {
      const auto [v, middle, reach2] = strays[i];
      if (isGone(v)) {
        if (!m_isSettled.isBitSet(v)) drawBack(v);
        m_isKept.setBit(v);
      }
      for (int k = 0; k < m_adjacency.numTris(v); ++k) {
        for (const int w : m_surface.getTriangles()[m_adjacency.triIndices(v)[k]].vertices) {
          if (!isGone(w) || isSeen.isBitSet(w)) continue;
          if (distance2(base(w).point(), middle) > reach2) continue;
          isSeen.setBit(w);
          strays.append({w, middle, reach2});
        }
      }
    }
    return m_isKept.numSet() > numKept;
  }

  // A copy that is left in a groove would draw the others' triangles into it. Moves it to the
  // middle of those beside it, if there are several.
  bool joinNeighbours(int v) {
    Vector sum;
    int n = 0;
    for (TopoMeshEdgeVertexIterator it(m_copies[v]); it.valid(); it.next()) {
      const TopoMeshVertex beside = it.edge().secondVertex();
      if (!isCopy(beside) || m_isClose.isBitSet(originalOf(beside))) continue;
      sum += beside.point().asVector();
      ++n;
    }
    if (n > 1) m_mesh->setPoint(m_copies[v], Point() + sum / n);
    return n > 1;
  }

  // To the middle of the wall: as far as nothing is closer than the vertex, or what is faces the
  // same way. Next to a thin edge that is not far, but never nothing: there the result would touch
  // itself.
  void drawBack(int v) {
    m_surroundings.prepare();
    auto& [normal, way] = m_ways[v];
    double free = 0, taken = 1;
    constexpr int kSteps = 6, kMost = 16;
    constexpr double kLeast = 0.01;  // where the vertex touches another body
    for (int step = 0; step < (free > 0 ? kSteps : kMost); ++step) {
      const double middle = (free + taken) / 2;
      MeshCoord foot;
      const double gap =
          m_surroundings.distance(base(v).point() - normal * (middle * m_distance), &foot);
      const bool isFree = gap > 0.999 * middle * std::abs(m_distance);
      (isFree || normalAt(foot) * normal > 0 ? free : taken) = middle;
    }
    if (free == 0) free = kLeast;
    constexpr double kShare = 0.95;  // at 1 there are more folds, at 0.9 more is left hollow
    way = normal * (kShare * free);
  }

  // Whether the triangle of a copy's edge stands on the boundary.
  bool isWall(TopoMeshEdge e) const {
    return !isCopy(e.secondVertex()) || !isCopy(e.prev().firstVertex());
  }

  // Triangles of the copy face against the normal. Along new edges some have hardly an area, and
  // may face anywhere: they count as folded, too.
  bool isFolded(int v) const {
    constexpr double kLeastQuality = 1e-6;  // at 0.01 long triangles of parts with few go as well
    const bool isSettled = m_isSettled.isBitSet(v);
    for (TopoMeshEdgeVertexIterator it(m_copies[v]); it.valid(); it.next()) {
      const TopoMeshEdge e = it.edge();
      if (isWall(e)) continue;
      const TopoMeshVertex a = m_copies[v], b = e.secondVertex(), c = e.prev().firstVertex();
      const bool isTurned = isSettled ? quality(meanNormal(a, b, c), a, b, c) < kLeastQuality
                                      : normalOf(e) * m_ways[v].normal > 0;
      if (isTurned) return true;
    }
    return false;
  }

  // Takes out these copies, as far as that is possible. One that cannot go may do so when its
  // neighbours have gone. Returns whether any went.
  bool remove(kr::vector<int>& copies) {
    const auto goes = [&](int v) {
      if (!remove(m_copies[v], m_ways[v].normal)) return false;
      m_copies[v] = {};
      return true;
    };
    bool isChanged = false;
    for (;;) {
      const int before = copies.size();
      copies.erase(std::remove_if(copies.begin(), copies.end(), goes), copies.end());
      if (copies.size() == before) return isChanged;
      isChanged = true;
    }
  }

  // How well a triangle fills the place of a vertex with this normal, against which the copy faces:
  // the more, the more equal its sides. Negative when it would be folded over, unless one of its
  // corners is to leave as well.
  double quality(const Normal& normal, TopoMeshVertex a, TopoMeshVertex b, TopoMeshVertex c) const {
    const Vector u = b.point() - a.point(), v = c.point() - b.point(), w = a.point() - c.point();
    const double quality = -(cross(u, v) * normal) / (u.length2() + v.length2() + w.length2());
    const auto isLeaving = [&](TopoMeshVertex v) { return m_isLeaving.isBitSet(int(v.hash())); };
    const bool isPassing = isLeaving(a) || isLeaving(b) || isLeaving(c);
    return quality > 0 || !isPassing ? quality : 1e-6 / (1 - quality);
  }

  // Whether another edge joins the same vertices. A swap could not be taken back then, which would
  // leave triangles of vertices that stay.
  static bool isDouble(TopoMeshEdge edge) {
    for (TopoMeshEdgeVertexIterator it(edge.firstVertex()); it.valid(); it.next()) {
      if (it.edge().secondVertex() == edge.secondVertex() && !(it.edge() == edge)) return true;
    }
    return false;
  }

  // An edge of a vertex that leaves, with the quality of the triangle that is left behind when it
  // is swapped away.
  using Spoke = std::pair<double, TopoMeshEdge>;
  Spoke makeSpoke(TopoMeshEdge e, const Normal& normal) const {
    if (!e.twin()) return {0, e};
    const TopoMeshVertex across = e.twin().prev().firstVertex();
    return {quality(normal, across, e.secondVertex(), e.prev().firstVertex()), e};
  }

  // Swaps the best one that can be. They are in their order around the vertex, so that only those
  // beside it change: in thin walls, vertices get hundreds.
  TopoMeshEdge swapBest(kr::vector<Spoke>& spokes, const Normal& normal) {
    Spoke last(std::numeric_limits<double>::max(), {});
    for (;;) {
      int best = -1;
      for (int i = 0; i < spokes.size(); ++i) {
        const bool isNext = spokes[i].first > 0 && spokes[i] < last;
        if (isNext && (best < 0 || spokes[best] < spokes[i])) best = i;
      }
      if (best < 0) return {};
      last = spokes[best];
      const TopoMeshEdge e = last.second;
      if (isDouble(e) || !m_mesh->swapEdge(e)) continue;
      spokes.erase(spokes.begin() + best);
      const int n = spokes.size();
      for (Spoke* beside : {&spokes[best % n], &spokes[(best + n - 1) % n]}) {
        *beside = makeSpoke(beside->second, normal);
      }
      return e;
    }
  }

  bool isLastTriangleGood(TopoMeshVertex vertex, const Normal& normal) const {
    const TopoMeshEdge e = vertex.edge();
    return vertex.valence() == 3 && e.twin() &&
           quality(normal, e.secondVertex(), e.prev().firstVertex(),
                   e.twin().prev().firstVertex()) > 0;
  }

  // Swaps edges away until three are left, and afterwards those that make bad triangles. A vertex
  // that would leave a fold stays: taking out the fold would make the next one, and so on until
  // nothing of the copy is left.
  bool remove(TopoMeshVertex vertex, const Normal& normal) {
    const Point place = vertex.point();
    kr::vector<TopoMeshEdge> queue;
    kr::vector<Spoke> spokes;
    kr::vector<TopoMeshVertex> around;
    for (TopoMeshEdgeVertexIterator it(vertex, false); it.valid(); it.next()) {
      spokes.append(makeSpoke(it.edge(), normal));
      around.append(it.edge().secondVertex());
    }
    while (spokes.size() > 3) {
      const TopoMeshEdge e = swapBest(spokes, normal);
      if (!e) break;
      queue.append(e);
    }
    if (!isLastTriangleGood(vertex, normal) || !m_mesh->deleteVertex(vertex)) {
      for (int i = queue.size() - 1; i >= 0; --i) m_mesh->swapEdge(queue[i]);
      return false;
    }
    for (const TopoMeshVertex v : around) noteChange(v);
    kr::unordered_set<TopoMeshEdge> swapped;
    for (const TopoMeshEdge e : queue) swapped.insert(e);
    const int most = 10 * queue.size();
    for (int i = 0; i < queue.size() && i < most; ++i) {
      const TopoMeshEdge e = queue[i];
      if (!e.twin() || !MeshEdgeSwapper::isBetterSwapped(e, place) || !m_mesh->swapEdge(e))
        continue;
      for (const TopoMeshEdge side : {e.next(), e.prev(), e.twin().next(), e.twin().prev()}) {
        if (swapped.contains(side)) queue.append(side);
      }
    }
    return true;
  }

  // No triangle without longer edges comes so close to a copy unseen by its vertices.
  static constexpr double kLeastGap = 0.5;

  const CompactMesh& m_surface;
  const Octree& m_octree;
  const MeshBoundaries& m_boundaries;
  const MeshAdjTris& m_adjacency;
  const double m_distance;
  // Outwards an open surface has no walls, only grooves. Between the bodies of an assembly there
  // are gaps that lead nowhere: like walls, they keep some copies in their middle.
  const bool m_closesGrooves;
  const int m_numVertices;
  Array<Way> m_ways;
  BitVector m_isClose;    // the copies that came too close to the surface
  BitVector m_isSettled;  // those that moved because of that, and no longer are
  BitVector m_isKept;     // those that must stay, in the middle of the wall unless settled
  Surroundings m_surroundings;

  // Of this round.
  std::optional<TopoMesh> m_mesh;
  Array<TopoMeshVertex> m_copies;  // null without triangles, and when taken out
  Array<int> m_sources;            // the triangle that each new face comes from
  BitVector m_isLeaving;
  BitVector m_isBesideChange;  // copies whose triangles are to be looked at again
};

// Puts the copy beside the mesh. Vertices at one place of the surface all have copies there.
class OffsetWriter {
 public:
  OffsetWriter(const CompactMesh& mesh, const MeshPlaces& places, const OffsetBuilder& builder)
      : m_mesh(mesh), m_places(places), m_builder(builder) {
    if (!places.areShared()) return;
    std::vector<int> pairs;
    for (int v = 0; v < mesh.getNumVertices(); ++v) pairs.insert(pairs.end(), {places(v), v});
    m_verticesAt.assignFromPairs(mesh.getNumVertices(), mesh.getNumVertices(), pairs.data());
  }

  std::unique_ptr<CompactMesh> write(Array<int>& copyIndex) const {
    const int n = m_mesh.getNumVertices();
    Array<MeshTriangle> triangles;
    BitVector isUsed(n);
    m_builder.forEachNewFace([&](TopoMeshEdge e, int source) {
      MeshTriangle corners;
      for (int i = 0; i < 3; ++i, e = e.next()) {
        const TopoMeshVertex corner = e.firstVertex();
        const int v = vertexAt(m_builder.originalOf(corner), source);
        corners[i] = m_builder.isCopy(corner) ? n + v : v;
        if (m_builder.isCopy(corner)) isUsed.setBit(v);
      }
      triangles.append(corners);
    });
    copyIndex.resize(n);
    Array<int> originals;
    for (int v = 0; v < n; ++v) {
      copyIndex[v] = isUsed.isBitSet(v) ? n + originals.size() : -1;
      if (isUsed.isBitSet(v)) originals.append(v);
    }
    for (MeshTriangle& corners : triangles) {
      for (int& v : corners.vertices) v = v < n ? v : copyIndex[v - n];
    }
    auto result = std::make_unique<CompactMesh>(m_mesh);
    appendVertexCopies(*result, originals.size(), originals.data());
    for (int i = 0; i < originals.size(); ++i) {
      const Point p = m_builder.copyOf(m_places(originals[i]));
      result->getVertices()[n + i].set(p.x, p.y, p.z);
      result->getSelectedVertices().clearBit(n + i);
    }
    appendTriangles(*result, triangles.size(), triangles.data());
    return result;
  }

 private:
  // The one that the triangle has there, or else the one most like its corners.
  int vertexAt(int place, int triangle) const {
    if (!m_places.areShared() || m_verticesAt.getSetSize(place) == 1) return place;
    const MeshTriangle& corners = m_mesh.getTriangles()[triangle];
    const int corner = cornerOf(m_places(corners), place);
    if (corner >= 0) return corners[corner];
    const int *begin = m_verticesAt.getSet(place), *end = begin + m_verticesAt.getSetSize(place);
    return *std::min_element(begin, end, [&](int a, int b) {
      return difference2(a, corners[0]) < difference2(b, corners[0]);
    });
  }

  double difference2(int a, int b) const {
    double sum = 0;
    for (int i = 1; const MeshAttributes* channel = m_mesh.getAttributes(i); ++i) {
      const long size = channel->getNumComponents();
      for (int c = 0; c < size; ++c) {
        const double d = channel->asFloat()[a * size + c] - channel->asFloat()[b * size + c];
        sum += d * d;
      }
    }
    return sum;
  }

  const CompactMesh& m_mesh;
  const MeshPlaces& m_places;
  const OffsetBuilder& m_builder;
  ArrayOfSets m_verticesAt;
};

void computeNormals(CompactMesh& mesh, const MeshPlaces& places) {
  if (mesh.getNormals() && places.areShared())
    meshRenewNormals(mesh);
  else
    meshComputeNormals(mesh);
}

// Gives the walls, which are the new triangles with vertices of the source, vertices of their own.
// So their normals leave those of the surface and of its copy alone, and each other's where the
// boundary has a corner. Returns whether there are any.
bool separateWalls(CompactMesh& mesh, const CompactMesh& source) {
  constexpr double kSmooth = 0.75;  // up to 41 degrees
  struct Own {
    int from;
    Normal normal;
    int next;  // of the same vertex, -1 after the last
  };
  std::vector<Own> owned;
  const int numVertices = mesh.getNumVertices();
  std::vector<int> newest(numVertices, -1);
  for (int t = source.getNumTriangles(); t < mesh.getNumTriangles(); ++t) {
    auto& corners = mesh.getTriangles()[t].vertices;
    if (std::ranges::none_of(corners, [&](int v) { return v < source.getNumVertices(); })) continue;
    const Normal normal = meshTriNormal(mesh.getVerticesRaw(), corners);
    for (int& v : corners) {
      int own = newest[v];
      while (own >= 0 && owned[own].normal * normal < kSmooth) own = owned[own].next;
      if (own < 0) {
        own = int(owned.size());
        owned.push_back({v, normal, newest[v]});
        newest[v] = own;
      }
      v = numVertices + own;
    }
  }
  if (owned.empty()) return false;
  std::vector<int> from;
  for (const Own& own : owned) from.push_back(own.from);
  appendVertexCopies(mesh, int(from.size()), from.data());
  for (int i = 0; i < int(owned.size()); ++i) {
    const Normal& n = owned[i].normal;
    mesh.getNormals()[numVertices + i].set(n.x, n.y, n.z);
    mesh.getSelectedVertices().clearBit(numVertices + i);
  }
  return true;
}

// Whether the places close any rim: two of its edges become one, or all of it a pole. Else they
// only join corners of triangles that have two at one place. The copy would lose one of them there,
// and be open.
bool hasSeams(const MeshBoundaries& boundaries, const MeshPlaces& places) {
  std::set<std::pair<int, int>> edges;
  for (int i = 0; i < boundaries.size(); ++i) {
    const int *loop = boundaries.getStart(i), length = boundaries.getLength(i);
    bool isPole = true;
    for (int k = 0; k < length; ++k) {
      const int a = places(loop[k]), b = places(loop[(k + 1) % length]);
      if (a == b) continue;
      if (!edges.insert(std::minmax(a, b)).second) return true;
      isPole = false;
    }
    if (isPole) return true;
  }
  return false;
}

}  // namespace

std::unique_ptr<CompactMesh> MeshOffset::thicken(const MeshPlaces& places,
                                                 Array<int>& offsetIndex) const {
  const auto build = [&](const CompactMesh& surface, const MeshPlaces& places,
                         const MeshBoundaries& boundaries, const MeshAdjTris& adjacency) {
    OffsetBuilder builder(surface, m_octree, boundaries, adjacency, m_distance);
    builder.run();
    auto result = OffsetWriter(m_mesh, places, builder).write(offsetIndex);
    for (int v = 0; v < offsetIndex.size(); ++v) {
      if (builder.isInMiddle(places(v))) offsetIndex[v] = -1;
    }
    return result;
  };
  if (!places.areShared()) return build(m_mesh, places, m_boundaries, m_adjacency);
  const CompactMesh surface = meshJoinPlaces(m_mesh, places);
  if (!hasSeams(m_boundaries, places)) {
    const MeshPlaces apart = MeshSeams(surface).join();  // without channels nothing is joined
    return build(m_mesh, apart, m_boundaries, m_adjacency);
  }
  SimpleMeshCache cache;
  return build(surface, places, *cache.getBoundaries(surface), *cache.getAdjTris(surface));
}

CompactMesh* MeshOffset::calculate(Array<int>& vertexMap, Array<int>& offsetIndex) {
  const MeshPlaces places = MeshSeams(m_mesh).join();
  std::unique_ptr<CompactMesh> result = thicken(places, offsetIndex);
  vertexMap.resize(m_mesh.getNumVertices());
  std::iota(vertexMap.begin(), vertexMap.end(), 0);
  const bool hasSharpRims = m_mesh.getNormals() && separateWalls(*result, m_mesh);
  computeNormals(*result, places);
  if (hasSharpRims) result->setNormalsComputed(false);
  return result.release();
}

CompactMesh* MeshOffset::calculate(bool closedShell) {
  Array<int> vertexMap, offsetIndex;
  if (closedShell) return calculate(vertexMap, offsetIndex);
  std::unique_ptr<CompactMesh> result = thicken(MeshSeams(m_mesh).join(), offsetIndex);
  MeshAdjTris adjacency;
  meshAdjTris(*result, adjacency);
  BitVector triangles, vertices(result->getNumVertices());
  for (int v = 0; v < m_mesh.getNumVertices(); ++v) vertices.setBit(v);
  MeshSelect select(*result, adjacency, triangles, vertices);
  select.selectAllTrianglesFromVertices();
  select.selectVerticesFromTriangles();
  MeshDeleteSelected{*result}(triangles, vertices);
  computeNormals(*result, MeshPlaces(*result));
  return result.release();
}

}  // namespace krGeom
