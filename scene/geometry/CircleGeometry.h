#pragma once

#include <tuple>

#include "scene/geometry/Geometry.h"

namespace krScene {

// The circle through three points.
class CircleGeometry : public Geometry {
 public:
  using Point = krLinear::Point;

  enum { kDirtyControlPoints = 10, kDirtyColor };

  CircleGeometry() { setFlagsUpTo(kDirtyColor, true); }
  CircleGeometry(const CircleGeometry& other)
      : Geometry(other), m_points(other.m_points), m_color(other.m_color) {
    setFlagsUpTo(kDirtyColor, true);
  }
  CircleGeometry& operator=(const CircleGeometry&) = default;

  void getControlPoints(Point& p0, Point& p1, Point& p2) const { std::tie(p0, p1, p2) = m_points; }
  void setControlPoints(const Point& p0, const Point& p1, const Point& p2) {
    m_points = {p0, p1, p2};
    setDirty(kDirtyControlPoints);
  }

  void getColor(float& r, float& g, float& b) const { std::tie(r, g, b) = m_color; }
  void setColor(float r, float g, float b) {
    m_color = {r, g, b};
    setDirty(kDirtyColor);
  }

  void accept(NodeVisitor& visitor) override { visitor.apply(*this); }
  void setAllDirty(bool on) override { setFlagsUpTo(kDirtyColor, on); }

 private:
  std::tuple<Point, Point, Point> m_points;
  std::tuple<float, float, float> m_color;
};

}  // namespace krScene
