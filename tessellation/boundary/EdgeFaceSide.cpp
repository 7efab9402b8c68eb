/*
 * Evaluates a face's surface, and an edge's (u, v) curve on that surface, in terms of the edge's
 * own parameter. The sense turns that parameter into the curve's on the way in and corrects the
 * sign of derivatives on the way out. Places are clamped to the face's domain before the surface
 * is asked for points and derivatives along the edge.
 */
#include "tessellation/boundary/EdgeFaceSide.h"

#include <algorithm>
#include <cmath>

#include "krLinear/operations.h"
#include "krNQ/functions.h"

namespace krTess {

using krLinear::Point;
using krLinear::Point2;
using krLinear::Vector;

FacePoint evaluateFace(const FaceSurface& face, const Point2& uv, Vector* su, Vector* sv) {
  FacePoint p;
  p.uv = clampedTo(face.domain, uv);
  if (face.surface->evalNormal(face.context, p.uv.x, p.uv.y, &p.point.x, su ? &su->x : nullptr,
                               sv ? &sv->x : nullptr, &p.normal.x) != 0)
    p.normal.normalize();
  if (face.flipNormal) p.normal.reverse();
  return p;
}

EdgeFaceSide::EdgeFaceSide(std::unique_ptr<krNQ::nqCompactSpline> uvCurve, const FaceSurface& face,
                           bool reversed)
    : m_uvCurve(std::move(uvCurve)),
      m_context(borrowContext(*m_uvCurve)),
      m_face(face),
      m_sense(reversed ? -1 : 1) {}

FacePoint EdgeFaceSide::evaluate(double t, Vector* derivative) const {
  double uv[3], step[3];
  m_uvCurve->eval(m_context.get(), m_sense * t, uv, derivative ? step : nullptr);
  Vector su, sv;
  const FacePoint p = evaluateFace(m_face, Point2(uv), &su, &sv);
  // The chain rule; the sense comes in because the curve is evaluated at m_sense * t.
  if (derivative) *derivative = (su * step[0] + sv * step[1]) * m_sense;
  return p;
}

Point EdgeFaceSide::evaluateBeside(double t, bool behind, Vector& derivative) const {
  double at[3], step[3];
  // On a reversed curve, what lies behind t on the edge lies before -t on the curve, so the side
  // asked for flips.
  m_uvCurve->eval_n(m_context.get(), m_sense * t, behind == (m_sense > 0), 1, at, step);
  const Point2 uv = clampedTo(m_face.domain, Point2(at));
  // The surface may have a crease there, too.
  const double way = behind ? m_sense : -m_sense;
  Point point;
  Vector su, sv;
  m_face.surface->eval_n(m_face.context, uv.x, uv.y, way * step[0] >= 0, way * step[1] >= 0,
                         &point.x, &su.x, &sv.x);
  derivative = (su * step[0] + sv * step[1]) * m_sense;
  return point;
}

kr::vector<double> EdgeFaceSide::getCorners() const {
  constexpr double kLeastTurn = 0.1;  // a polyline may follow a smooth edge by thousands of points
  kr::vector<double> knots, corners;
  kr::vector<int> multiplicities;
  krNQ::getKnotMults(*m_uvCurve, knots, multiplicities);
  for (int i = 1; i + 1 < knots.size(); ++i) {
    // Below this multiplicity the curve's derivative is continuous, so there can be no corner: a
    // cubic needs a triple knot.
    if (multiplicities[i] < m_uvCurve->deg) continue;
    const double t = m_sense * knots[i];
    Vector before, behind;
    evaluateBeside(t, false, before);
    evaluateBeside(t, true, behind);
    // Compares the cosine without dividing, so a vanishing derivative gives 0 < 0 and no corner.
    if (before * behind < std::cos(kLeastTurn) * before.length() * behind.length())
      corners.append(t);
  }
  // Negation turned the order round: knots 1, 2 became -1, -2.
  if (m_sense < 0) std::ranges::reverse(corners);
  return corners;
}

krLinear::Range2d EdgeFaceSide::getUVBoundingBox() const {
  double low[3], high[3];
  m_uvCurve->getBoundingBox(low, high);
  return {Point2(low), Point2(high)};
}

double EdgeFaceSide::midpointDeviation(const FacePoint& a, const FacePoint& b) const {
  const Point2 uv = combine(a.uv, b.uv);
  Point onSurface;
  m_face.surface->eval(m_face.context, uv.x, uv.y, &onSurface.x);
  return distance(onSurface, combine(a.point, b.point));
}

}  // namespace krTess
