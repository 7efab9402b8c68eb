#pragma once

#include <vector>

#include "krLinear/Range.h"
#include "modeldefn/curves/b_spline_curve.h"
#include "modeldefn/surfaces/b_spline_surface.h"

// Small questions about fitted curves and patches. A coordinate is 0 for u and 1 for v.
namespace krModelDefn::impl {

// Parameters this near to a side of the domain lie on it.
constexpr double kOnSide = 1e-8;

kr::Reference<b_spline_curve> curveOf(const krNQ::nqCompactSpline& spline);
kr::Reference<b_spline_curve> reversedCopy(const b_spline_curve& original);
// A copy with clamped ends at these points; of a curve in (u, v) z is not read.
kr::Reference<b_spline_curve> withEnds(const b_spline_curve& original, const krLinear::Point& start,
                                       const krLinear::Point& end);

krLinear::Point pointAtShare(const b_spline_curve& asked, double share);  // of its domain
krLinear::Point startOf(const b_spline_curve& asked);
krLinear::Point middleOf(const b_spline_curve& asked);
krLinear::Point endOf(const b_spline_curve& asked);
// Around the control points.
krLinear::Range3d boxOf(const krNQ::nqCompactSpline& spline);
double diagonalOf(const krNQ::nqCompactSpline& spline);

// The size of a closed polygon.
struct loop_size {
  krLinear::Vector twiceArea;
  double length = 0;

  bool isNarrowerThan(double width) const { return twiceArea.length() <= width * length; }
  // At most some eight times as long as wide: then it runs one way for sure, however small it is.
  bool isCompact() const { return !isNarrowerThan(0.05 * length); }
};
loop_size sizeOfLoop(const std::vector<krLinear::Point>& polygon);

inline parametric_domain domainOf(const surface& asked, int coordinate) {
  return coordinate ? asked.vDomain() : asked.uDomain();
}
// Every side is a seam or a pole, as on a sphere or a torus.
bool hasNoRim(const surface& asked);
inline int sidesAt(const b_spline_surface& patch, const krLinear::Point& uv) {
  return patch.onDomainEdge(uv.x, uv.y, kOnSide);
}
inline int polesAt(const b_spline_surface& patch, const krLinear::Point& uv) {
  return patch.isSingular(uv.x, uv.y, kOnSide);
}

// A side of a patch that is a point in space, or a line across it, as where a turned ring crosses
// its axis.
struct pole {
  krLinear::Point position;
  int coordinate;  // the one that is constant along the side or line
  double value;
  bool isSide = true;
};
std::vector<pole> polesOf(const b_spline_surface& patch);
// Null unless one is within the tolerance.
const pole* nearestPole(const std::vector<pole>& poles, const krLinear::Point& p, double tolerance);

}  // namespace krModelDefn::impl
