// The parts are the triangles of a constrained Delaunay triangulation of the triangle's points.

#include "geometry/mesh/repair/SplitAtLines.h"

#include <algorithm>
#include <utility>

#include "geometry/mesh/elements/TriangleEdges.h"
#include "geometry/plane/PlaneTriangulation.h"
#include "krLinear/operations.h"

namespace krGeom {
namespace {

using krLinear::Point;
using krLinear::Point2;
using krLinear::Vector;

// The triangle's plane, with its longest side from 0 to 1. One that is very thin is stretched, so
// that its points stay apart.
class Frame {
 public:
  Frame(const MeshTriangle& triangle, const std::vector<Point>& places) : m_places(places) {
    const auto side = [&](int i) { return places[triangle[nextCorner(i)]] - places[triangle[i]]; };
    int longest = 0;
    for (const int i : {1, 2}) {
      if (side(i).length2() > side(longest).length2()) longest = i;
    }
    constexpr double kLeastHeight = 1e-2;
    m_origin = places[triangle[longest]];
    const Vector along = side(longest), normal = cross(along, side(nextCorner(longest)));
    const double length2 = along.length2(), height = normal.length() / length2;
    m_x = along / length2;
    m_y = cross(normal, along) / (normal.length() * length2);
    if (height < kLeastHeight) m_y = m_y * (kLeastHeight / height);
  }
  Point2 operator()(int vertex) const {
    const Vector v = m_places[vertex] - m_origin;
    return {v * m_x, v * m_y};
  }

 private:
  const std::vector<Point>& m_places;
  Point m_origin;
  Vector m_x, m_y;
};

class Splitter {
 public:
  Splitter(const MeshTriangle& corners, const CrossingLines& lines, int triangle)
      : m_lines(lines), m_triangle(triangle) {
    for (int i = 0; i < 3; ++i) {
      m_points.push_back(corners[i]);
      const std::vector<int> between = lines.pointsOn(corners[i], corners[nextCorner(i)]);
      m_points.insert(m_points.end(), between.begin(), between.end());
    }
    m_rimLength = int(m_points.size());
    std::vector<int> rim = m_points, inner;
    std::ranges::sort(rim);
    for (const CrossingLines::Link& link : lines.linksOf(triangle)) {
      for (const int point : lines.lines()[link.line].points) {
        if (!std::ranges::binary_search(rim, point)) inner.push_back(point);
      }
    }
    std::ranges::sort(inner);
    const auto [begin, end] = std::ranges::unique(inner);
    m_points.insert(m_points.end(), inner.begin(), begin);
    for (std::size_t i = 0; i < m_points.size(); ++i) m_numbers.push_back({m_points[i], int(i)});
    std::ranges::sort(m_numbers);
  }

  bool triangulate(const Frame& frame) {
    kr::vector<Point2> places;
    for (const int point : m_points) places.append(m_lines.placeOf(point, frame));
    krLinear::Range2d bounds(places[0]);
    for (const Point2& p : places) bounds.include(p);
    m_plane.emplace(bounds, 0, places.size());
    const InsertionPlan plan(places, bounds);
    for (const int i : plan.order) {
      const int near = plan.neighbours[i] < 0 ? 0 : kFirst + plan.neighbours[i];
      if (m_plane->insert(places[i], near, kFirst + i, plan.ages[i]) != kFirst + i) return false;
    }
    for (int i = 0; i < m_rimLength; ++i) {
      if (!connect(i, (i + 1) % m_rimLength)) return false;
    }
    bool isGood = true;
    forEachStretch([&](int from, int to, int) {
      isGood = isGood && !isRim(from, to) && !isRim(to, from) && connect(from, to);
    });
    return isGood;
  }

  // False, and nothing is added, where rounding has put a line outside the rim.
  bool addParts(std::vector<TrianglePart>& parts) const {
    const PlaneTriangulation& plane = *m_plane;
    const std::size_t numBefore = parts.size();
    std::vector<int> partOf(plane.numTriangles(), -1), found;
    const auto visit = [&](int t) {
      if (partOf[t] >= 0) return;
      partOf[t] = int(parts.size());
      found.push_back(t);
      TrianglePart part{{}, m_triangle};
      for (int i = 0; i < 3; ++i) part.corners[i] = m_points[plane.start(3 * t + i) - kFirst];
      parts.push_back(part);
    };
    visit(plane.findEdge(kFirst, kFirst + 1) / 3);
    for (std::size_t k = 0; k < found.size(); ++k) {
      for (int e = 3 * found[k]; e < 3 * found[k] + 3; ++e) {
        if (!isRim(plane.start(e) - kFirst, plane.end(e) - kFirst)) visit(plane.twin(e) / 3);
      }
    }
    bool isGood = true;
    forEachStretch([&](int from, int to, int cutting) {
      const int left = plane.findEdge(kFirst + from, kFirst + to);
      for (const int e : {left, plane.twin(left)}) {
        isGood = isGood && partOf[e / 3] >= 0;
        if (!isGood) return;
        TrianglePart& part = parts[partOf[e / 3]];
        part.cutting[e % 3] = cutting;
        part.isBehind[e % 3] = (e == left) == (m_triangle < cutting);
      }
    });
    if (!isGood) parts.resize(numBefore);
    return isGood;
  }

 private:
  static constexpr int kFirst = 3;  // of the triangulation's vertices

  int numberOf(int point) const {
    return std::ranges::lower_bound(m_numbers, std::pair(point, 0))->second;
  }
  bool connect(int from, int to) {
    int blocking;
    if (m_plane->connect(kFirst + from, kFirst + to, blocking) != kFirst + to) return false;
    m_plane->constrain(kFirst + from, kFirst + to);
    return true;
  }
  bool isRim(int from, int to) const {
    return from < m_rimLength && to == (from + 1) % m_rimLength;
  }
  // Of all lines, with the other triangle there.
  template <class Visit>
  void forEachStretch(const Visit& visit) const {
    for (const CrossingLines::Link& link : m_lines.linksOf(m_triangle)) {
      const std::vector<int>& points = m_lines.lines()[link.line].points;
      for (std::size_t i = 1; i < points.size(); ++i)
        visit(numberOf(points[i - 1]), numberOf(points[i]), link.other);
    }
  }

  const CrossingLines& m_lines;
  const int m_triangle;
  std::vector<int> m_points;  // the rim first, in its order
  int m_rimLength;
  std::vector<std::pair<int, int>> m_numbers;  // of the points among these, ascending
  std::optional<PlaneTriangulation> m_plane;
};

}  // namespace

bool splitAtLines(const CompactMesh& surface, const std::vector<Point>& places,
                  const CrossingLines& lines, int triangle, std::vector<TrianglePart>& parts) {
  const MeshTriangle& corners = surface.getTriangles()[triangle];
  Splitter splitter(corners, lines, triangle);
  return splitter.triangulate(Frame(corners, places)) && splitter.addParts(parts);
}

}  // namespace krGeom
