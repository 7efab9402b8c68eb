#pragma once

#include <optional>
#include <span>

#include "viewing/smartnav/NavIntersector.h"

// What the eye sees close by: two fans of rays, each a part of one face of a cube around it.
namespace krViewing {

// What a step casts its rays from, and at.
struct NavSurroundings {
  krLinear::Point eye;
  double range;
  std::span<NavSceneObject> objects;
  bool boxesOnly = false;  // the objects' boxes in place of their triangles
};

// A square fan; its last row and column stop one step short of the far edge.
class NavPartialCubeMap {
 public:
  struct Hit {
    krLinear::Vector direction;
    double distance;
  };

  // `extent` is half the side of the square that the rays pass at distance 1.
  NavPartialCubeMap(int raysAcross, double extent) : m_size(raysAcross), m_extent(extent) {}

  // Both directions have length 1 and are square to each other.
  void render(const NavSurroundings& around, const krLinear::Vector& forward,
              const krLinear::Vector& right);
  std::span<const Hit> hits() const { return m_hits; }

 private:
  int m_size;
  double m_extent;
  std::vector<Hit> m_hits;
};

class NavCubeMaps {
 public:
  struct Floor {
    double height;  // the mean of the hits
    double weight;  // the share of them that lie about that high
  };

  // `heading` is where the eye wants to go, of length 1. Nothing without ground within the range.
  std::optional<Floor> findFloor(const NavSurroundings& around, const krLinear::Vector& heading,
                                 double tolerance);
  // Points away from what lies ahead; at most of length 1. Distances count from the near clip.
  krLinear::Vector findAvoidance(const NavSurroundings& around, const krLinear::Vector& heading,
                                 double nearClip);

 private:
  NavPartialCubeMap m_avoidance{16, 1}, m_floor{8, 0.3};
};

}  // namespace krViewing
