/*
 * Places a point by the signs of cross products, each twice the area that the point spans with one
 * side. In the plane, two of them divided by the triangle's own doubled area are also the weights
 * of b and c. The float functions combine that sign test with the roundness, because the signs
 * alone can accept a point of a triangle without area.
 */
#include "geometry/plane/PointInTriangle.h"

#include <cmath>

namespace krGeom {

using krLinear::Point;
using krLinear::Point2;
using krLinear::Point2Flt;
using krLinear::Vector;

PlaneTriangle::PlaneTriangle(const Point2Flt& a, const Point2Flt& b, const Point2Flt& c)
    : m_a(a),
      m_b(b),
      m_ab(Point2(b) - m_a),
      m_ac(Point2(c) - m_a),
      m_bc(Point2(c) - m_b),
      m_area2(cross(m_ab, m_ac)) {}

double PlaneTriangle::roundness() const {
  // This is the sine of the angle at a, whatever the size of the triangle. If b or c coincides
  // with a, it is NaN, which fails the callers' comparisons.
  return std::abs(m_area2) / (m_ab.length() * m_ac.length());
}

// Products of float differences are nearly exact in doubles, so both triangles at an edge see a
// point on the same side of it.
bool PlaneTriangle::contains(const Point2Flt& p, float& wb, float& wc) const {
  const double b = cross(Point2(p) - m_a, m_ac), c = cross(m_ab, Point2(p) - m_a);
  const double a = cross(m_bc, Point2(p) - m_b);
  wb = float(b / m_area2);
  wc = float(c / m_area2);
  // A clockwise triangle has a negative area and turns all three signs round.
  return m_area2 > 0 ? a >= 0 && b >= 0 && c >= 0 : a <= 0 && b <= 0 && c <= 0;
}

bool isPointInTriangleInclusive(const Point2Flt& p, const Point2Flt& a, const Point2Flt& b,
                                const Point2Flt& c, float& wc, float& wb) {
  const PlaneTriangle triangle(a, b, c);
  return triangle.contains(p, wb, wc) && triangle.roundness() > 0;
}

bool isPointInTriangleDefinitive(const Point2Flt& p, const Point2Flt& a, const Point2Flt& b,
                                 const Point2Flt& c, float& wc, float& wb) {
  const PlaneTriangle triangle(a, b, c);
  if (triangle.roundness() >= krLinear::epsilonTolFlt) return triangle.contains(p, wb, wc);
  wc = wb = 1 / 3.f;
  return false;
}

bool isPointInTriangleInclusive(const Point& p, const Point& a, const Point& b, const Point& c,
                                const Vector& n) {
  const Vector toCorners[] = {a - p, b - p, c - p};
  for (int i = 0; i < 3; ++i) {
    const Vector part = cross(toCorners[i], toCorners[(i + 1) % 3]) * 0.5;
    // Written with negations so that NaN rejects the point, as when n has no length.
    if (!(part * n > 0) && !(part.length() / n.length() < 1e-5)) return false;
  }
  return true;
}

bool isPointInTriangleInclusive(const Point& p, const Point& a, const Point& b, const Point& c) {
  return isPointInTriangleInclusive(p, a, b, c, cross(b - a, c - a) * 0.5);
}

}  // namespace krGeom
