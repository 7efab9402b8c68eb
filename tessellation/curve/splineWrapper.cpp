/*
 * Presents a spline, its image on a surface, an isoline and a surface's diagonal as curves in
 * space that are evaluated by one parameter t. Where a surface is involved, t is first turned into
 * (u, v), and the derivative is put together from the surface's partial derivatives. Each
 * evaluation works through the context that the wrapper borrowed for its geometry when it was
 * built.
 */
#include "tessellation/curve/splineWrapper.h"

#include <cmath>

#include "krNQ/functions.h"

namespace krTess {

using krLinear::Point;
using krLinear::Point2;
using krLinear::Vector;

nqSplineWrapper::nqSplineWrapper(const krNQ::nqCompactSpline& spline)
    : m_spline(spline), m_context(borrowContext(spline)) {
  spline.setReallyRational(kEqualWeightsTol);
}

void nqSplineWrapper::eval(double t, Point& point) const {
  // Cleared first because a spline in the plane fills only x and y; z must be 0.
  point = {};
  m_spline.eval(m_context.get(), t, &point.x);
}

void nqSplineWrapper::evalDerivative(double t, bool above, Point& point, Vector& derivative) const {
  point = {}, derivative = {};
  m_spline.eval_n(m_context.get(), t, above, 1, &point.x, &derivative.x);
}

void nqSplineWrapper::getBreaks(kr::vector<double>& knots, kr::vector<int>& multiplicities) const {
  krNQ::getKnotMults(m_spline, knots, multiplicities);
}

void uvSplineWrapper::eval(double t, Point& point) const {
  Point uv;
  // Named explicitly, as a plain call would come back to this override. x and y of the result are
  // u and v.
  nqSplineWrapper::eval(t, uv);
  m_surface.eval(m_context.get(), uv.x, uv.y, &point.x);
}

void uvSplineWrapper::evalDerivative(double t, bool above, Point& point, Vector& derivative) const {
  Point uv;
  Vector step, su, sv;
  nqSplineWrapper::evalDerivative(t, above, uv, step);
  m_surface.eval_n(m_context.get(), uv.x, uv.y, above, above, &point.x, &su.x, &sv.x);
  // Chain rule: step holds du/dt and dv/dt.
  derivative = su * step.x + sv * step.y;
}

void srfIsoSplineWrapper::getDomain(double& t0, double& t1) const {
  m_alongV ? m_surface.getVDomain(t0, t1) : m_surface.getUDomain(t0, t1);
}

void srfIsoSplineWrapper::eval(double t, Point& point) const {
  const Point2 uv = uvAt(t);
  m_surface.eval(m_context.get(), uv.x, uv.y, &point.x);
}

void srfIsoSplineWrapper::evalDerivative(double t, bool above, Point& point,
                                         Vector& derivative) const {
  const Point2 uv = uvAt(t);
  Vector su, sv;
  m_surface.eval_n(m_context.get(), uv.x, uv.y, above, above, &point.x, &su.x, &sv.x);
  derivative = m_alongV ? sv : su;
}

void srfIsoSplineWrapper::getBreaks(kr::vector<double>& knots,
                                    kr::vector<int>& multiplicities) const {
  getSurfaceBreaks(m_surface, m_alongV, knots, multiplicities);
}

// For u in [0, 4] and v in [1, 3], t = 0.25 gives (1, 1.5).
Point2 srfDiagonalSplineWrapper::uvAt(double t) const {
  return {std::lerp(m_domain.min.x, m_domain.max.x, t),
          std::lerp(m_domain.min.y, m_domain.max.y, t)};
}

void srfDiagonalSplineWrapper::eval(double t, Point& point) const {
  const Point2 uv = uvAt(t);
  m_surface.eval(m_context.get(), uv.x, uv.y, &point.x);
}

void srfDiagonalSplineWrapper::evalDerivative(double t, bool, Point& point,
                                              Vector& derivative) const {
  // The size of the domain is the derivative of uvAt, the same for every t.
  const Point2 uv = uvAt(t), size = m_domain.size();
  Vector su, sv;
  m_surface.eval(m_context.get(), uv.x, uv.y, &point.x, &su.x, &sv.x);
  derivative = su * size.x + sv * size.y;
}

// The surface's own knots are not reported, so a sampler sees one interval and doesn't stop at
// them.
void srfDiagonalSplineWrapper::getBreaks(kr::vector<double>& knots,
                                         kr::vector<int>& multiplicities) const {
  knots = {0.0, 1.0};
  multiplicities = {1, 1};
}

void getSurfaceBreaks(const krNQ::nqCompactSurface& surface, int direction,
                      kr::vector<double>& knots, kr::vector<int>& multiplicities) {
  // n spans have n + 1 knots, but a surface without spans must pass 0 and not 1.
  const int spans = direction ? surface.nV : surface.nU;
  krNQ::get_knot_mult_array(direction ? surface.knotsV : surface.knotsU, spans ? spans + 1 : 0,
                            multiplicities, knots);
}

}  // namespace krTess
