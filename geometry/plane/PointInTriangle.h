#pragma once

#include "krLinear/Point.h"

// Edges and corners belong to the triangle.
namespace krGeom {

// A triangle in the plane, ready for many points.
class PlaneTriangle {
 public:
  PlaneTriangle(const krLinear::Point2Flt& a, const krLinear::Point2Flt& b,
                const krLinear::Point2Flt& c);

  // Twice the area by the product of the sides at a: nearly 0 for a triangle without area.
  double roundness() const;
  // Writes p's weights of b and c. Two triangles leave no gap at a common edge.
  bool contains(const krLinear::Point2Flt& p, float& wb, float& wc) const;

 private:
  krLinear::Point2 m_a, m_b;
  krLinear::Vector2 m_ab, m_ac, m_bc;
  double m_area2;
};

// Both write p's weights of c and b; after false the first one's mean nothing. The second one also
// writes them for points outside, and 1/3 for a triangle without area, in which nothing lies.
bool isPointInTriangleInclusive(const krLinear::Point2Flt& p, const krLinear::Point2Flt& a,
                                const krLinear::Point2Flt& b, const krLinear::Point2Flt& c,
                                float& wc, float& wb);
bool isPointInTriangleDefinitive(const krLinear::Point2Flt& p, const krLinear::Point2Flt& a,
                                 const krLinear::Point2Flt& b, const krLinear::Point2Flt& c,
                                 float& wc, float& wb);

// In space, seen along n, half the cross product of two sides; p need not lie in the plane. Points
// that are outside by less than 1e-5 of the area count.
bool isPointInTriangleInclusive(const krLinear::Point& p, const krLinear::Point& a,
                                const krLinear::Point& b, const krLinear::Point& c,
                                const krLinear::Vector& n);
bool isPointInTriangleInclusive(const krLinear::Point& p, const krLinear::Point& a,
                                const krLinear::Point& b, const krLinear::Point& c);

}  // namespace krGeom
