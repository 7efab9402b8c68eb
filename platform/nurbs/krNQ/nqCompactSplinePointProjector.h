#pragma once

#include <memory>

#include "krLinear/Point.h"
#include "krNQ/nqCompactSpline.h"

namespace krNQ {

// Closest points of one spline, for many points. It works on a copy, which threads may share.
class nqCompactSplinePointProjector {
 public:
  explicit nqCompactSplinePointProjector(const nqCompactSpline& s);
  ~nqCompactSplinePointProjector();

  // False for a spline without spans and a point that is not finite.
  bool project(const krLinear::Point& P, double& t) const;

 private:
  class Tree;
  std::unique_ptr<const Tree> m_tree;
};

}  // namespace krNQ
