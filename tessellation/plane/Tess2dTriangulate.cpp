#include "tessellation/plane/Tess2dTriangulate.h"

#include <numeric>

#include "tessellation/plane/Diagonals.h"
#include "tessellation/plane/Predicates.h"

namespace krTess {
namespace {

using krLinear::Point2;

// A point that misses a triangle by a smaller share of its area still blocks it: cutting the ear
// would leave a sliver.
constexpr double kNearMiss = 1e-5;

bool blocks(const Point2& p, const Point2& a, const Point2& b, const Point2& c, double area) {
  return area2d(p, b, c) / area > -kNearMiss && area2d(p, c, a) / area > -kNearMiss &&
         area2d(p, a, b) / area > -kNearMiss;
}

}  // namespace

// The position before the first ear's tip; -1 for none.
int Tess2dTriangulate::findEar(const kr::vector<Point2>& points, bool counterClockwise) const {
  for (int i = 0; i < m_rest.size(); ++i) {
    const Point2 &a = points[at(i)], &b = points[at(i + 1)], &c = points[at(i + 2)];
    const double area = area2d(a, b, c);
    bool ear = (counterClockwise ? area : -area) >= krLinear::epsilonTol;
    for (int k = 3; ear && k < m_rest.size(); ++k) ear = !blocks(points[at(i + k)], a, b, c, area);
    if (ear) return i;
  }
  return -1;
}

bool Tess2dTriangulate::triangulate(const kr::vector<Point2>& points, bool counterClockwise,
                                    bool convex, kr::vector<int>& triangles) {
  triangles.clear();
  m_rest.setSize(points.size());
  std::iota(m_rest.begin(), m_rest.end(), 0);
  while (!convex && m_rest.size() > 3) {
    const int ear = findEar(points, counterClockwise);
    if (ear < 0) break;
    for (int k = 0; k < 3; ++k) triangles.append(at(ear + k));
    m_rest.erase(m_rest.begin() + (ear + 1) % m_rest.size());
  }
  kr::vector<int> fan;
  splitPolygonToTriangles(m_rest, fan);
  triangles.append(fan);
  return true;
}

}  // namespace krTess
