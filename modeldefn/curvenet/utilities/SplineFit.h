#pragma once

#include "kr/vector.h"
#include "krLinear/Point.h"
#include "krNQ/NQShared.h"
#include "krNQ/nqCompactSpline.h"

// Splines through and near rows of points. A closure is the form of the curve: 0 open, 1 closed,
// 2 periodic. `dim` is the number of coordinates that count, at most 3. Fewer than two points, or
// rows of different lengths, give false and leave the result alone.

namespace krModeling {

// Passes through point k at parameter k. The last point of a closed curve is taken to be the first.
// What freedom is left goes to the tangents, which are first derivatives: those of the ends first,
// then inwards. A zero tangent stands for the slope of the parabola through the nearest points.
bool interpolatePoints(int dim, int degree, int closure, const kr::vector<krLinear::Point>& points,
                       const kr::vector<krLinear::Vector>& tangents, krNQ::nqCompactSpline& result);
bool interpolatePoints(int dim, int degree, int closure, const kr::vector<krLinear::Point>& points,
                       krNQ::nqCompactSpline& result);

class zsPointFitterSettings {
 public:
  int fitDegree[2] = {3, 3};    // curves read the first; below 1: cubic
  int defaultSpan[2] = {2, 2};  // to start with; below 1: 2, or 4 when a closure is asked for
  bool fitDerivatives = false;  // leave the ends along the first and the last tangent
  double fitTolerance = 0.01;
  bool fitIterate = true;  // for the host; curves are always refined
  bool fitUniform = true;  // halve all spans, not only the worst

  virtual ~zsPointFitterSettings() = default;

  void setFitDegree(int degree) { setFitDegree(degree, degree); }
  void setFitDegree(int first, int second) { fitDegree[0] = first, fitDegree[1] = second; }
  void setDefaultSpan(int spans) { setDefaultSpan(spans, spans); }
  void setDefaultSpan(int first, int second) { defaultSpan[0] = first, defaultSpan[1] = second; }
  void setFitDerivatives(bool on) { fitDerivatives = on; }
  void setFitTolerance(double distance) { fitTolerance = distance; }
  void setFitIterate(bool on) { fitIterate = on; }
  void setFitUniform(bool on) { fitUniform = on; }
};

// Approximates points at rising parameters; the ends are met exactly. Spans are halved until all
// points are within the tolerance or there are as many spans as points; both count as success. The
// curve is closed exactly when the last point equals the first.
bool fitSplineToPoints(krNQ::nqCompactSpline& result, const kr::vector<krLinear::Point>& points,
                       const kr::vector<double>& params,
                       const kr::vector<krLinear::Vector>& tangents, int closure, int dim,
                       const zsPointFitterSettings& settings);

// Pulls a spline towards points, with weight 1 each, against its smoothness and its present shape.
// The ends go to the first and last point; degree, knots and form stay. False changes nothing.
bool modifySplineToPoints(krNQ::nqCompactSpline& spline, const kr::vector<krLinear::Point>& points,
                          const kr::vector<double>& params, double smoothWeight, double sameWeight);
bool modifySplineToPoints(krNQ::nqCompactSpline& spline, const kr::vector<krLinear::Point>& points,
                          const kr::vector<double>& params, const krLinear::Vector& startTangent,
                          const krLinear::Vector& endTangent, double smoothWeight,
                          double sameWeight);

// A uniform cubic that follows a dense row with at most `targetCount` control points, or six. Empty
// for fewer than four points.
kr::Reference<krNQ::nqCompactSpline> reverseSubdivisionFit(
    const kr::vector<krLinear::Point>& points, int targetCount);

// A copy of the curve with its multiple end knots spread out beyond the domain, as wide as the end
// spans are. The result is the caller's and polynomial, so that it only comes near a rational
// curve. Null for an empty handle.
nq_spline* convertUniformMekCubicSplineToNMek(krNQ::NQSharedHandle<nq_spline> spline);

}  // namespace krModeling
