#include "geometry/mesh/editing/OffsetCorners.h"

#include <algorithm>
#include <limits>
#include <optional>
#include <vector>

#include "geometry/mesh/connectivity/FanFinder.h"
#include "geometry/mesh/elements/TriangleEdges.h"
#include "krLinear/operations.h"

namespace krGeom {
namespace {

using krLinear::Normal;
using krLinear::Vector;

constexpr double kNever = std::numeric_limits<double>::max();

// Tries all ways to part the triangles around a corner.
class CornerParter {
 public:
  CornerParter(const OffsetSurface& surface, int vertex) : m_surface(surface), m_vertex(vertex) {
    findFan();
    m_ways.resize(size() * size());
    for (int first = 0; first < size(); ++first)
      for (int n = 1; n < size(); ++n) m_ways[first * size() + n] = findWay(first, n);
  }

  std::optional<OffsetCorner> part() const {
    constexpr double kLongest = 2;  // cubes have 1.7; more where triangles are turned over
    std::optional<OffsetCorner> best;
    double least = kLongest;
    for (int first = 0; first < size(); ++first) {
      for (int n = 1; n < size(); ++n) {
        for (const int before : {0, 1}) {
          for (const int after : {0, 1}) {
            const double cost = costOf(first, n, before, after);
            if (cost >= least) continue;
            least = cost;
            best = OffsetCorner{m_vertex,
                                fan(first, n),
                                at(first + n),
                                {at(first - before), at(first + n - 1 + after)},
                                {fan(first + n - (1 - after), size() - n + 2 - before - after),
                                 fan(first - before, n + before + after)}};
          }
        }
      }
    }
    return best;
  }

 private:
  int size() const { return m_fan.size(); }
  int at(int i) const { return m_fan[(i + size()) % size()]; }
  kr::vector<int> fan(int first, int n) const {
    kr::vector<int> triangles;
    for (int i = 0; i < n; ++i) triangles.append(at(first + i));
    return triangles;
  }

  void findFan() {
    const MeshAdjTris& adjacency = m_surface.adjacency();
    const MeshTriangle* const triangles = m_surface.mesh().getTriangles();
    const int n = adjacency.numTris(m_vertex);
    int t = adjacency.triIndices(m_vertex)[0];
    for (int i = 0; i < n && t >= 0; ++i) {
      m_fan.append(t);
      const int last = triangles[t][previousCorner(cornerOf(triangles[t], m_vertex))];
      t = m_surface.across(t, m_vertex, last);
      if (t >= 0 && findDirectedEdge(triangles[t], m_vertex, last) < 0) t = -1;  // turned over
    }
    if (t != m_fan[0]) m_fan.clear();  // at a rim
  }

  std::optional<Vector> findWay(int first, int n) const {
    const kr::vector<int> triangles = fan(first, n);
    return findWayFrom(m_surface, triangles.data(), n);
  }
  const std::optional<Vector>& wayOf(int first, int n) const {
    return m_ways[(first + size()) % size() * size() + n];
  }

  // The longer way of both copies. Where that is the same, the other one tells, and how much the
  // new triangles would be folded.
  double costOf(int first, int n, int before, int after) const {
    constexpr double kOther = 1e-3, kFolded = 1e-2;
    const int numSecond = n + before + after, numFirst = size() - n + 2 - before - after;
    if (numFirst >= size() || numSecond >= size()) return kNever;
    const std::optional<Vector>& a = wayOf((first + n - (1 - after)) % size(), numFirst);
    const std::optional<Vector>& b = wayOf(first - before, numSecond);
    if (!a || !b) return kNever;
    const Vector edge = (*a - *b) * m_surface.distance();  // from the first copy to the second
    const double folded =
        foldOf(first, first - before, edge) + foldOf(first + n, first + n - 1 + after, -edge);
    return std::max(a->length(), b->length()) + kOther * (a->length() + b->length()) +
           kFolded * folded;
  }

  // Of the triangle between two copies and the far end of the edge before triangle i.
  double foldOf(int i, int continued, const Vector& edge) const {
    const MeshTriangle& corners = m_surface.mesh().getTriangles()[at(i)];
    const int end = corners[nextCorner(cornerOf(corners, m_vertex))];
    const Normal way(m_surface.point(end) - m_surface.point(m_vertex));
    const Normal& normal = m_surface.normal(at(continued));
    return std::max(0.0, -(cross(way, edge) * normal) / std::abs(m_surface.distance()));
  }

  const OffsetSurface& m_surface;
  const int m_vertex;
  kr::vector<int> m_fan;                      // the triangles around it, counter-clockwise
  std::vector<std::optional<Vector>> m_ways;  // from n of them, for each first one
};

}  // namespace

kr::vector<OffsetCorner> findOffsetCorners(const OffsetSurface& surface) {
  constexpr int kLeast = 4, kMost = 32;  // triangles; corners of beams and plates have a few
  kr::vector<OffsetCorner> corners;
  const MeshAdjTris& adjacency = surface.adjacency();
  FanFinder fans(surface.mesh(), adjacency);
  for (int v = 0; v < surface.mesh().getNumVertices(); ++v) {
    const int n = adjacency.numTris(v);
    if (n < kLeast || n > kMost || findWayFrom(surface, adjacency.triIndices(v), n)) continue;
    if (fans.find(v) != 1) continue;
    const std::optional<OffsetCorner> corner = CornerParter(surface, v).part();
    if (corner) corners.append(*corner);
  }
  return corners;
}

}  // namespace krGeom
