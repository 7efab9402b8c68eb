#include "geometry/mesh/editing/OffsetPlaces.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <utility>

#include "geometry/mesh/editing/OffsetWay.h"
#include "geometry/mesh/elements/TriangleEdges.h"
#include "krLinear/operations.h"
#include "krUtil/blocks.h"

namespace krGeom {
namespace {

using krLinear::Normal;
using krLinear::Point;
using krLinear::Vector;

// Whether a copy may stay at a place. Where bodies touch, the other one's side may be found, which
// faces away. Just at the distance no copy is beyond a wall, unless that has no thickness.
bool isFree(const OffsetSurface::Foot& foot) {
  constexpr double kExact = 0.002;  // planes are reached nearly so
  return foot.gap > 1 - kExact && (foot.isInside || foot.gap < 1 + kExact);
}

// For one vertex.
class PlaceFinder {
 public:
  PlaceFinder(const OffsetSurface& surface, int vertex)
      : m_surface(surface),
        m_start(surface.point(vertex)),
        m_around(surface.adjacency().triIndices(vertex)),
        m_numAround(surface.adjacency().numTris(vertex)),
        m_vertex(vertex) {}

  OffsetPlace find() {
    if (m_numAround == 0) return {};
    OffsetPlace place = findFirst();
    place.way *= std::min(1.0, longestTip() / place.way.length());
    if (!isFree(m_surface.footOf(at(place.way))) && !settle(place)) drawBack(place);
    return place;
  }

 private:
  Point at(const Vector& way) const { return m_start - way * m_surface.distance(); }

  // On the shortest way that keeps the distance from all triangles around the vertex. The normal is
  // their mean, in which the ones at sharp edges weigh more. It is the way, too, where it misses
  // the planes by nothing to speak of, or where there is no such way.
  OffsetPlace findFirst() const {
    constexpr double kLeastMiss = 1e-3;
    constexpr double kLongest = 30;  // an edge of 4 degrees; also where triangles are turned over
    kr::vector<OffsetPlane> planes;
    Vector sum;
    for (int i = 0; i < m_numAround; ++i) {
      const int t = m_around[i];
      const Normal& normal = m_surface.normal(t);
      if (!normal.isValid()) continue;
      planes.append({normal});
      const MeshTriangle& corners = m_surface.mesh().getTriangles()[t];
      const int next = corners[nextCorner(cornerOf(corners, m_vertex))];
      const int beside = m_surface.across(t, m_vertex, next);
      if (beside < 0 || !m_surface.normal(beside).isValid()) continue;
      sum += (normal + m_surface.normal(beside)) * angle(normal, m_surface.normal(beside));
    }
    Normal mean(sum);
    if (sum.length() < krLinear::epsilonTol)
      mean = planes.isEmpty() ? Normal::zAxis : planes[0].normal;
    const auto isMissed = [&](const OffsetPlane& plane) { return plane.miss(mean) > kLeastMiss; };
    std::optional<Vector> way;
    if (std::any_of(planes.begin(), planes.end(), isMissed)) way = findOffsetWay(planes);
    return {OffsetPlace::kApart, mean, way && way->length() < kLongest ? *way : mean};
  }

  // How long the first way may be. Where sides meet at a sharp edge, theirs meet far off. They need
  // to only as far as the triangles reach: else each tip of a rough scan would stand out, and
  // copies in its hollows would lead through the body to another side.
  double longestTip() const {
    constexpr double kLeast = 1.75;   // the corner of a cube is at the root of 3
    constexpr double kOutwards = 12;  // an edge of 10 degrees
    double reach = 0;
    for (int i = 0; i < m_numAround; ++i) reach = std::max(reach, reachOf(m_around[i]));
    const double longest = std::max(kLeast, 1 + reach);
    return m_surface.distance() < 0 ? std::min(longest, kOutwards) : longest;
  }

  // Goes back towards the start, each time by as much as the place is too far from the surface, so
  // that none is too close.
  Vector shorten(Vector way, double gap) const {
    constexpr int kMostSteps = 20;
    constexpr double kExact = 1.02;
    for (int step = 0; step < kMostSteps && gap > kExact; ++step) {
      way = way * (1 - (gap - 1) / way.length());
      gap = m_surface.footOf(at(way)).gap;
    }
    return way;
  }

  // Moves a copy that is too close to the nearest place that isn't: the one that keeps the distance
  // from the triangles around the vertex and from all that is found to be too close on the way
  // there. So what is left of a round edge whose radius is smaller than the distance lies on a
  // sharp one, and where a thin wall begins, the copy goes into the thick part beside it. False in
  // thin walls.
  bool settle(OffsetPlace& copy) {
    constexpr int kMostSteps = 12;  // few need more than four
    // Out of grooves the way may be long. Without a limit tight places of scans have more folds.
    const double farthest = m_surface.distance() < 0 ? 10 : 4 * copy.way.length();
    for (int i = 0; i < m_numAround; ++i) addPlane(m_around[i]);
    m_numOwn = m_planes.size();
    Vector way = copy.way;
    bool wasInside = false, isSettled = false;
    for (int step = 0; step < kMostSteps; ++step) {
      const OffsetSurface::Foot foot = m_surface.footOf(at(way));
      if (foot.triangle < 0) return false;
      if (isFree(foot) && foot.isInside) {  // moved, it may be just at the distance beyond a wall
        copy = {OffsetPlace::kMoved, meanOfReached(way), shorten(way, foot.gap)};
        if (isSettled) return true;
        isSettled = true;  // turned to this place, the planes may lead to a nearer one
      } else if (isSettled) {
        return true;
      }
      wasInside |= foot.isInside;
      if (!wasInside) {  // beyond a thin wall
        way = way * 0.5;
        continue;
      }
      addPlane(foot.triangle);
      for (int i = 0; i < m_planes.size() && foot.isInside; ++i)
        if (!staysStraight(i)) turnPlane(i, at(way));
      const std::optional<Vector> next = findOffsetWay(m_planes);
      if (!next || next->length() > farthest) return isSettled;
      way = *next;
    }
    return false;
  }

  // How far a triangle around the vertex leads from it, in distances.
  double reachOf(int triangle) const {
    double longest2 = 0;
    for (const int v : m_surface.mesh().getTriangles()[triangle].vertices) {
      longest2 = std::max(longest2, distance2(m_start, m_surface.point(v)));
    }
    return std::sqrt(longest2) / std::abs(m_surface.distance());
  }

  // Whether a triangle around the vertex leads far from it, and nothing beyond a wall faces it:
  // then it needs the distance along all of its length.
  bool staysStraight(int i) const {
    constexpr double kLong = 3, kFacing = -0.5;
    if (i >= m_numOwn || reachOf(m_triangles[i]) < kLong) return false;
    return std::none_of(m_triangles.begin() + m_numOwn, m_triangles.end(), [&](int t) {
      return m_surface.normal(t) * m_surface.normal(m_triangles[i]) < kFacing;
    });
  }

  void addPlane(int triangle) {
    const Normal& normal = m_surface.normal(triangle);
    if (!normal.isValid() || std::ranges::count(m_triangles, triangle) > 0) return;
    const Point corner = m_surface.point(m_surface.mesh().getTriangles()[triangle][0]);
    m_triangles.append(triangle);
    m_planes.append({normal, 1 + (m_start - corner) * normal / m_surface.distance()});
  }

  // Turns a triangle's plane towards the place where its edge or corner is closest. So a copy need
  // only go around those of hollows, not beyond the planes of their sides.
  void turnPlane(int i, const Point& place) {
    const CompactMesh& mesh = m_surface.mesh();
    MeshCoord foot;
    if (!foot.project(m_triangles[i], mesh.getVerticesRaw(), mesh.getTrianglesRaw(), place)) return;
    const Point closest = foot.evaluate(mesh.getVertices(), mesh.getTriangles());
    const Vector gap = (closest - place) / m_surface.distance();
    constexpr double kOnSurface = 1e-3;  // as where walls only touch
    if (gap.length() < kOnSurface) return;
    const Normal normal(gap);
    m_planes[i] = {normal, 1 + (m_start - closest) * normal / m_surface.distance()};
  }

  // Of the planes on which the way ends.
  Normal meanOfReached(const Vector& way) const {
    Vector sum;
    for (const OffsetPlane& plane : m_planes) {
      if (plane.miss(way) > -1e-3) sum += plane.normal;
    }
    return Normal(sum);
  }

  // To the middle of the wall: as far as nothing is closer than the triangles around the vertex, or
  // what is faces the same way. Next to a thin edge that is not far, but never nothing.
  void drawBack(OffsetPlace& copy) const {
    constexpr int kSteps = 6, kMost = 16;
    constexpr double kLeast = 0.01;  // where the vertex touches another body
    double free = 0, taken = 1;
    for (int step = 0; step < (free > 0 ? kSteps : kMost); ++step) {
      const double middle = (free + taken) / 2;
      const OffsetSurface::Foot foot = m_surface.footOf(at(copy.way * middle));
      const bool isAlike = foot.triangle >= 0 && m_surface.normal(foot.triangle) * copy.normal > 0;
      (isAlike || foot.gap > 0.999 * middle ? free : taken) = middle;
    }
    copy.state = OffsetPlace::kInWall;
    copy.way *= free > 0 ? free : kLeast;
  }

  const OffsetSurface& m_surface;
  const Point m_start;
  const int* const m_around;  // the triangles there
  const int m_numAround, m_vertex;
  kr::vector<int> m_triangles;  // that a copy which moves is to keep the distance from
  kr::vector<OffsetPlane> m_planes;
  int m_numOwn = 0;  // of them those around the vertex, which come first
};

}  // namespace

Array<OffsetPlace> findOffsetPlaces(const OffsetSurface& surface) {
  Array<OffsetPlace> places(surface.mesh().getNumVertices());
  krUtil::forEachBlock(places.size(), 1000, [&](int, int begin, int end) {
    for (int v = begin; v < end; ++v) places[v] = PlaceFinder(surface, v).find();
  });
  return places;
}

}  // namespace krGeom
