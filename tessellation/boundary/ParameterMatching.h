#pragma once

#include "kr/vector.h"
#include "tessellation/boundary/EdgeFaceSide.h"

namespace krTess {

// The two faces of an edge need not run along it at the same pace. This is a piecewise linear map
// from the parameter of side A to the one at which side B is at the same place.
class ParameterMatching {
 public:
  // The curve in space tells how many places are matched.
  ParameterMatching(const krNQ::nqCompactSpline& curve, const EdgeFaceSide& a,
                    const EdgeFaceSide& b);

  double operator()(double t) const;

 private:
  kr::vector<double> m_onA, m_onB;  // ascending
};

}  // namespace krTess
