#pragma once

#include "kr/vector.h"
#include "krLinear/Point.h"
#include "krNQ/NQShared.h"
#include "krNQ/nqCompactSpline.h"

namespace krModeling {

// Makes reshaped copies of one curve. They keep its ends, its knots and, if asked, the lines of its
// end tangents; a polyline becomes a cubic, and so does an arc of one span if it keeps its
// tangents. A copy is pulled a good part of the way, against its old shape, and is that shape when
// the fit fails.
class CurveEdit {
 public:
  CurveEdit(const krNQ::nqCompactSpline& curve, bool keepTangents);

  kr::Reference<krNQ::nqCompactSpline> edit(const krLinear::Point& point, double t) const;
  // The part of the curve that lies beside the stroke follows it.
  kr::Reference<krNQ::nqCompactSpline> edit(const kr::vector<krLinear::Point>& stroke) const;

 private:
  kr::Reference<krNQ::nqCompactSpline> pulledTo(kr::vector<krLinear::Point> points,
                                                kr::vector<double> params) const;

  krNQ::nqCompactSpline m_curve;
  krNQ::NQSharedHandle<nq_spline> m_kernelCurve;
  bool m_keepTangents;
};

// A cubic over [0, 1] within 0.02 of the points, as far as one span for each allows. That is in the
// stroke's own unit: enlarge one in metres before. Empty without two different points.
kr::Reference<krNQ::nqCompactSpline> curveFromStroke(const kr::vector<krLinear::Point>& stroke);

}  // namespace krModeling
