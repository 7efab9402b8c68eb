#include "geometry/mesh/editing/OffsetThreads.h"

#include <algorithm>
#include <cmath>

#include "geometry/mesh/elements/JoinedSets.h"
#include "geometry/mesh/elements/TriangleEdges.h"
#include "kr/unordered_map.h"
#include "krLinear/operations.h"

namespace krGeom {
namespace {

class ThreadCutter {
 public:
  ThreadCutter(const OffsetSurface& surface, const Array<OffsetPlace>& places)
      : m_surface(surface),
        m_places(places),
        m_knotOf(places.size()),
        m_triangles(surface.mesh().getNumTriangles()) {
    std::ranges::fill(m_knotOf, -1);
    std::copy_n(surface.mesh().getTriangles(), m_triangles.size(), m_triangles.data());
  }

  Array<MeshTriangle> run() {
    for (int v = 0; v < m_surface.mesh().getNumVertices(); ++v) {
      if (isFree(v)) cut(findKnot(v));
    }
    return m_triangles;
  }

 private:
  // Whether a copy lies within a closed body's wall, and in no knot so far.
  bool isFree(int v) const {
    return m_places[v].state == OffsetPlace::kInWall && m_knotOf[v] < 0 && !m_surface.isSheet(v);
  }

  // Calls act(triangle, corner) for each triangle around a vertex.
  template <class Act>
  void forEachAround(int v, const Act& act) const {
    const MeshAdjTris& adjacency = m_surface.adjacency();
    for (int i = 0; i < adjacency.numTris(v); ++i) {
      const int t = adjacency.triIndices(v)[i];
      act(t, cornerOf(m_surface.mesh().getTriangles()[t], v));
    }
  }

  // The copies that lie in the same place as the first one, and are joined to it there. Middles of
  // walls are found within a thirty-second of their way, so those around an axis may lie on a ring.
  kr::vector<int> findKnot(int first) {
    constexpr double kSame = 0.07;  // in distances
    const auto at = [&](int v) {
      return m_surface.point(v) - m_places[v].way * m_surface.distance();
    };
    const double farthest = kSame * std::abs(m_surface.distance());
    kr::vector<int> knot;
    const auto add = [&](int v) {
      m_knotOf[v] = first;
      knot.append(v);
    };
    add(first);
    for (int i = 0; i < knot.size(); ++i) {
      forEachAround(knot[i], [&](int t, int) {
        for (const int v : m_surface.mesh().getTriangles()[t].vertices)
          if (isFree(v) && distance(at(v), at(first)) <= farthest) add(v);
      });
    }
    return knot;
  }

  struct Corner {
    int triangle, corner;
  };
  template <class Act>
  static void forOthers(const MeshTriangle& triangle, int corner, const Act& act) {
    act(triangle[nextCorner(corner)]);
    act(triangle[nextCorner(nextCorner(corner))]);
  }

  // The triangles that have one corner in a knot lie on one side of it as far as they hang together
  // by their other corners. Only a ring has several sides.
  void cut(const kr::vector<int>& knot) {
    kr::vector<Corner> corners;
    kr::vector<int> within;
    JoinedSets sides;  // of these corners
    kr::unordered_map<int, int> cornerBeside;
    for (const int v : knot) {
      forEachAround(v, [&](int t, int corner) {
        const MeshTriangle& triangle = m_surface.mesh().getTriangles()[t];
        bool isWithin = false;
        forOthers(triangle, corner, [&](int other) { isWithin |= m_knotOf[other] == knot[0]; });
        if (isWithin) return within.append(t);
        forOthers(triangle, corner, [&](int other) {
          sides.join(corners.size(), cornerBeside.insert(other, corners.size()).first.value());
        });
        corners.append({t, corner});
      });
    }
    kr::vector<int> names;
    for (int i = 0; i < corners.size(); ++i)
      if (sides.find(i) == i) names.append(i);
    if (names.size() < 2 || names.size() > knot.size() || !areLoops(corners)) return;
    for (const int t : within) m_triangles[t] = {{-1, -1, -1}};
    for (int i = 0; i < corners.size(); ++i) {
      const auto side = std::ranges::find(names, sides.find(i)) - names.begin();
      m_triangles[corners[i].triangle].vertices[corners[i].corner] = knot[int(side)];
    }
  }

  // Whether the triangles at these corners go round without coming to a vertex again, also where
  // other knots are cut. Else edges there would have more than two triangles.
  bool areLoops(const kr::vector<Corner>& corners) const {
    kr::unordered_map<int, int> numAt;
    for (const auto& [t, corner] : corners) {
      const MeshTriangle& triangle = m_triangles[t];
      if (triangle[nextCorner(corner)] == triangle[nextCorner(nextCorner(corner))]) continue;
      forOthers(triangle, corner, [&](int other) { ++numAt[other]; });
    }
    return std::ranges::all_of(numAt, [](const auto& entry) { return entry.second == 2; });
  }

  const OffsetSurface& m_surface;
  const Array<OffsetPlace>& m_places;
  Array<int> m_knotOf;  // the first vertex of each one's knot, -1 for none
  Array<MeshTriangle> m_triangles;
};

}  // namespace

Array<MeshTriangle> cutOffsetThreads(const OffsetSurface& surface,
                                     const Array<OffsetPlace>& places) {
  return ThreadCutter(surface, places).run();
}

}  // namespace krGeom
