#include "krGeom/PolygonTriangles.h"

#include <algorithm>

#include "krLinear/operations.h"

namespace krGeom {
namespace {

using krLinear::Point;
using krLinear::Point2;
using krLinear::Vector;
using krLinear::Vector2;

// A triangle that is lower than this, measured by its longest side, counts as one without area: a
// corner on a straight side may be off it by the rounding of its coordinates.
constexpr double kFlat = 1e-6;

Vector areaOf(const kr::vector<Point>& polygon) {
  Vector area;
  for (int i = 2; i < polygon.size(); ++i) {
    area += cross(polygon[i - 1] - polygon[0], polygon[i] - polygon[0]);
  }
  return area;
}

template <class P>
double longestSide2(const P& a, const P& b, const P& c) {
  return std::max({distance2(a, b), distance2(b, c), distance2(c, a)});
}

// Cuts off corners whose triangle holds no other one. While a polygon doesn't cross itself, there
// always is such a corner.
class CornerCutter {
 public:
  CornerCutter(const kr::vector<Point>& polygon, const Vector& area)
      : m_next(polygon.size()), m_previous(polygon.size()) {
    const Vector x = area.orthogonalVector() / area.orthogonalVector().length();
    const Vector y = cross(area / area.length(), x);
    for (const Point& p : polygon) m_points.append({(p - polygon[0]) * x, (p - polygon[0]) * y});
    const int n = polygon.size();
    for (int i = 0; i < n; ++i) m_next[i] = (i + 1) % n, m_previous[i] = (i + n - 1) % n;
  }

  // Calls add with the places of each triangle's corners. Where the polygon crosses itself there
  // may be no corner to cut, and any one is taken; if it does so all over, the rest becomes a fan.
  template <class Add>
  void cutAll(const Add& add) {
    const int n = m_points.size();
    // In vain, for each of the n: with a tenth of that a wavy rim on which half of the corners have
    // changed places loses its shape, and the time grows with it.
    constexpr long kMostTries = 100;
    long numInVain = 0;
    int corner = 1;
    for (int left = n; left > 2; --left) {
      const bool isFan = numInVain > kMostTries * n;
      int tries = isFan ? 0 : left;
      for (; tries > 0 && !canCut(corner); --tries) corner = m_next[corner];
      if (tries == 0) numInVain += left;
      const int before = m_previous[corner], after = m_next[corner];
      add(before, corner, after);
      m_next[before] = after;
      m_previous[after] = before;
      corner = isFan ? after : m_next[after];  // goes on elsewhere, for fewer narrow triangles
    }
  }

 private:
  bool canCut(int corner) const {
    const int triangle[] = {m_previous[corner], corner, m_next[corner]};
    const Point2 &a = m_points[triangle[0]], &b = m_points[corner], &c = m_points[triangle[2]];
    if (!(cross(b - a, c - a) > kFlat * longestSide2(a, b, c))) return false;
    for (int i = m_next[triangle[2]]; i != triangle[0]; i = m_next[i]) {
      if (isInTheWay(i, triangle)) return false;
    }
    return true;
  }

  // A corner at the same place as one of the triangle's, as on a double side, is in the way only if
  // a side runs from it into the triangle.
  bool isInTheWay(int i, const int (&triangle)[3]) const {
    const Point2& p = m_points[i];
    for (int k = 0; k < 3; ++k) {
      if (p != m_points[triangle[k]]) continue;
      const Vector2 right = m_points[triangle[(k + 1) % 3]] - p;
      const Vector2 left = m_points[triangle[(k + 2) % 3]] - p;
      const auto runsIn = [&](int end) {
        const Vector2 side = m_points[end] - p;
        return cross(right, side) > 0 && cross(side, left) > 0;
      };
      return runsIn(m_previous[i]) || runsIn(m_next[i]);
    }
    const Point2 &a = m_points[triangle[0]], &b = m_points[triangle[1]], &c = m_points[triangle[2]];
    return cross(b - a, p - a) >= 0 && cross(c - b, p - b) >= 0 &&
           cross(a - c, p - c) >= -kFlat * distance2(a, c);
  }

  kr::vector<Point2> m_points;
  kr::vector<int> m_next, m_previous;
};

}  // namespace

bool isPlainQuad(const Point& a, const Point& b, const Point& c, const Point& d) {
  const Vector first = cross(b - a, c - a), second = cross(c - a, d - a);
  const double both = first * second, first2 = first.length2(), second2 = second.length2();
  const double side2 = std::max(longestSide2(a, b, c), longestSide2(a, c, d));
  constexpr double kLeast = 4 * kFlat * kFlat;  // as each has half its area in the common plane
  return both > 0 && 4 * both * both > first2 * second2 &&
         std::min(first2, second2) > kLeast * side2 * side2;
}

int fanCorner(const kr::vector<Point>& polygon) {
  const int n = polygon.size();
  const Vector area = areaOf(polygon);
  if (!(area.length2() > 0)) return 0;
  const double least = kFlat * area.length();
  const auto isGood = [&](const Point& a, const Point& b, const Point& c) {
    return cross(b - a, c - a) * area > least * longestSide2(a, b, c);
  };
  for (int corner = 0; corner < n; ++corner) {
    const auto at = [&](int i) { return polygon[corner + i < n ? corner + i : corner + i - n]; };
    int i = 2;
    while (i < n && isGood(at(0), at(i - 1), at(i))) ++i;
    if (i == n) return corner;
  }
  return -1;
}

void splitPolygon(const PointMesh& mesh, const int* polygon, int numCorners,
                  MeshTriangle* triangles) {
  const auto add = [&](int a, int b, int c) {
    *triangles++ = {{polygon[a], polygon[b], polygon[c]}};
  };
  const auto addFan = [&](int corner) {
    for (int i = 2; i < numCorners; ++i) {
      add(corner, (corner + i - 1) % numCorners, (corner + i) % numCorners);
    }
  };
  const auto isThere = [&](int v) { return v >= 0 && v < mesh.getNumVertices(); };
  const auto at = [&](int i) { return mesh.getVertices()[polygon[i]].asPoint(); };
  if (numCorners <= 3 || !std::all_of(polygon, polygon + numCorners, isThere)) return addFan(0);
  if (numCorners == 4 && isPlainQuad(at(0), at(1), at(2), at(3))) return addFan(0);
  kr::vector<Point> points;
  points.reserve(numCorners);
  for (int i = 0; i < numCorners; ++i) points.append(at(i));
  const int corner = fanCorner(points);
  if (corner >= 0) return addFan(corner);
  CornerCutter(points, areaOf(points)).cutAll(add);
}

}  // namespace krGeom
