/*
 * Pulls a copy of a curve towards points, or fits a new curve to a stroke. A single point goes
 * straight to pulledTo(); a longer stroke is first turned into pairs of a curve parameter and a
 * target on the stroke. pulledTo() adds the curve's ends to these pairs and fits the copy to them,
 * while the stored curve stays as it is.
 */
#include "modeldefn/curvenet/editing/StrokeEdit.h"

#include "krLinear/operations.h"
#include "krNQ/functions.h"
#include "modeldefn/curvenet/utilities/ControlPoints.h"
#include "modeldefn/curvenet/utilities/SplineFit.h"
#include "modeldefn/nqvalues/Geometry.h"

namespace krModeling {
namespace {

using krLinear::Point;
using krNQ::nqCompactSpline;
using nqv::closestParameter;
using nqv::pointAt;

// Beside weight 1 for each point; they set how stiff an edit feels.
constexpr double kSmoothWeight = 0.001, kSameWeight = 0.4;
constexpr double kStrokeTolerance = 0.02;

}  // namespace

CurveEdit::CurveEdit(const nqCompactSpline& curve, bool keepTangents)
    : m_curve(curve), m_kernelCurve(curve.toNQ()), m_keepTangents(keepTangents) {}

kr::Reference<nqCompactSpline> CurveEdit::edit(const Point& point, double t) const {
  return pulledTo({point}, {t});
}

kr::Reference<nqCompactSpline> CurveEdit::edit(const kr::vector<Point>& stroke) const {
  const nq_spline* curve = m_kernelCurve.get();
  if (stroke.isEmpty() || !nqv::isSound(curve)) return new nqCompactSpline(m_curve);
  krLinear::Range1d beside;
  // Each point only widens the range, so the direction of the stroke does not matter: x from 70 to
  // 30 beside a line of length 100 over [0, 1] gives 0.3 to 0.7.
  for (const Point& point : stroke)
    beside.unite(krLinear::Range1d(closestParameter(curve, point.asVector())));
  if (stroke.size() == 1) return edit(stroke[0], beside.min);

  const krNQ::OwnedSpline polyline(splineOnPoints(stroke, 1).toNQ());
  kr::vector<Point> points;
  kr::vector<double> params;
  for (int i = 1; i < 2 * stroke.size(); ++i) {
    params.append(beside.min + i * beside.size() / (2 * stroke.size() + 1));
    // Targets are looked up from the curve's side, so a stroke drawn against the curve does not
    // fold it back.
    const double onStroke = closestParameter(polyline, pointAt(curve, params.back()));
    points.append(Point() + pointAt(polyline, onStroke));
  }
  return pulledTo(std::move(points), std::move(params));
}

// The rows are those of the inner points.
kr::Reference<nqCompactSpline> CurveEdit::pulledTo(kr::vector<Point> points,
                                                   kr::vector<double> params) const {
  Point start, end;
  krLinear::Vector startTangent, endTangent;
  krNQ::evaluateEndPoints(m_curve, start, startTangent, end, endTangent);
  double t0, t1;
  m_curve.getDomain(t0, t1);
  // Both lists must grow in step, since a point and its parameter belong together by index.
  points.insert(points.begin(), start), points.append(end);
  params.insert(params.begin(), t0), params.append(t1);

  kr::Reference<nqCompactSpline> result = new nqCompactSpline(m_curve);
  // Of a quarter arc, the end tangents hold all three control points.
  const bool isHeld = m_keepTangents && result->deg == 2 && result->n == 1;
  // Raising the degree leaves the shape alone; a cubic of one span has four control points, and
  // the inner two can slide along the end tangents.
  if (result->deg == 1 || isHeld) krNQ::raiseDegree(*result, 3);
  if (m_keepTangents)
    modifySplineToPoints(*result, points, params, startTangent, endTangent, kSmoothWeight,
                         kSameWeight);
  else
    modifySplineToPoints(*result, points, params, kSmoothWeight, kSameWeight);
  return result;
}

kr::Reference<nqCompactSpline> curveFromStroke(const kr::vector<Point>& stroke) {
  kr::vector<double> params{0};
  // Parameters follow the chord lengths: chords of 3 and 4 give 0, 3 / 7 and 1 after the division.
  for (int i = 1; i < stroke.size(); ++i)
    params.append(params.back() + distance(stroke[i - 1], stroke[i]));
  const double length = params.back();
  // Written so that NaN fails too; an empty stroke has length 0 and also ends here, before the
  // division.
  if (!(length > 0) || !std::isfinite(length)) return {};
  for (double& t : params) t /= length;

  zsPointFitterSettings settings;
  settings.setFitTolerance(kStrokeTolerance);
  kr::Reference<nqCompactSpline> curve = new nqCompactSpline;
  fitSplineToPoints(*curve, stroke, params, {}, 0, 3, settings);
  return curve;
}

}  // namespace krModeling
