#pragma once

#include <memory>

#include "krLinear/Point.h"
#include "krNQ/nqCompactSurface.h"

namespace krNQ {

// Closest points of one surface, for many points. The surface must outlive it and stay as it is.
// For one thread at a time.
class nqCompactSurfacePointProjector {
 public:
  explicit nqCompactSurfacePointProjector(const nqCompactSurface& s);
  ~nqCompactSurfacePointProjector();

  void setMaxDistance(double distance) { m_maxDistance = distance; }  // -1: none
  // u and v receive the closest point; false when it is farther than the greatest distance.
  bool project(const krLinear::Point& P, double& u, double& v);

 private:
  struct Data;
  const nqCompactSurface& m_surface;
  double m_maxDistance = -1;
  std::unique_ptr<Data> m_data;  // from the first call on
};

}  // namespace krNQ
