#pragma once

#include <tuple>

#include "scene/geometry/Geometry.h"

namespace krScene {

// A marker: a disk that faces the viewer, and is seen if its middle is; a wall of less than a pixel
// doesn't hide that. A click finds it also behind a wall that is thinner than its radius. A face
// that it marks hides a part when seen at less than 45 degrees. Triangles of a hollow face that lie
// more than a pixel before the marked place hide it: mark what a click found, or mesh finely there.
// Its box is its bridge's.
class PointGeometry : public Geometry {
 public:
  enum { kDirtyPosition = 10, kDirtySize, kDirtyColor };

  PointGeometry() { setFlagsUpTo(kDirtyColor, true); }
  PointGeometry(const PointGeometry& other) : Geometry(other), m_marker(other.m_marker) {
    setFlagsUpTo(kDirtyColor, true);
  }
  PointGeometry& operator=(const PointGeometry&) = default;

  krLinear::Point getPosition() const { return m_marker.position; }
  void setPosition(const krLinear::Point& position) {
    m_marker.position = position;
    setDirty(kDirtyPosition);
  }

  double getSize() const { return m_marker.size; }  // its radius in pixels
  void setSize(double size) {
    m_marker.size = size;
    setDirty(kDirtySize);
  }

  void getColor(float& r, float& g, float& b) const { std::tie(r, g, b) = m_marker.color; }
  void setColor(float r, float g, float b) {
    m_marker.color = {r, g, b};
    setDirty(kDirtyColor);
  }

  void accept(NodeVisitor& visitor) override { visitor.apply(*this); }
  void setAllDirty(bool on) override { setFlagsUpTo(kDirtyColor, on); }

 private:
  struct Marker {
    krLinear::Point position;
    double size = 1;
    std::tuple<float, float, float> color{1, 1, 1};
  };

  Marker m_marker;
};

}  // namespace krScene
