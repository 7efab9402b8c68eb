/*
 * Brings a guessed t and uv to where a curve meets a surface. Each round of intersect compares the
 * two points first and steps only if they differ, so it takes one more round to confirm a hit.
 * After a step wrapIntoRange puts bounded parameters back into their domains, where the next round
 * evaluates.
 */
#include "modeldefn/curvenet/utilities/CurveSurfaceIntersector.h"

#include "krLinear/operations.h"
#include "nq/nq_vector.h"

// Newton's method: each step cuts the curve's tangent with the surface's tangent plane.

namespace krModeling {
namespace {

// Whole periods go in one subtraction, without a loop: in 0 to 2 pi, -0.2 becomes 2 pi - 0.2. The
// final clamp also catches what rounding leaves outside.
double wrapIntoRange(double x, double low, double high, bool periodic) {
  if (periodic && high > low) {
    if (x < low) x += std::ceil((low - x) / (high - low)) * (high - low);
    if (x > high) x -= std::ceil((x - high) / (high - low)) * (high - low);
  }
  return std::max(low, std::min(x, high));
}

}  // namespace

bool zsCurveSurfaceIntersector::intersect(const zsCurveEvaluator& curve, double& t,
                                          krLinear::Point2& uv) const {
  krLinear::Range2d domain;
  m_surface->getDomain(domain);
  double t0 = 0, t1 = 0;
  curve.getDomain(t0, t1);
  for (int step = 0; step < m_maxIterations; ++step) {
    krLinear::Point onCurve, onSurface;
    krLinear::Vector tangent, su, sv, normal;
    curve.evaluate(t, onCurve, tangent);
    m_surface->evaluate(uv, onSurface, su, sv, normal);
    if (equivalent(onCurve, onSurface, m_tolerance)) return true;

    const double approach = normal * tangent;
    // Negated so that NaN ends the search too. t and uv keep the place of the step before.
    if (!(std::abs(approach) >= krLinear::epsilonTol)) return false;
    const double dt = normal * (onSurface - onCurve) / approach;
    const krLinear::Vector inPlane = onCurve + dt * tangent - onSurface;
    double du, dv;
    // The products with su and sv give du and dv even when the two are not at right angles.
    if (!nq_slv_2x2(su * su, su * sv, su * sv, sv * sv, su * inPlane, sv * inPlane, &du, &dv))
      return false;
    t += dt, uv.x += du, uv.y += dv;

    if (curve.isBounded()) t = wrapIntoRange(t, t0, t1, false);
    if (m_surface->isBoundedU())
      uv.x = wrapIntoRange(uv.x, domain.min.x, domain.max.x, m_surface->isPeriodicU());
    if (m_surface->isBoundedV())
      uv.y = wrapIntoRange(uv.y, domain.min.y, domain.max.y, m_surface->isPeriodicV());
  }
  return false;
}

}  // namespace krModeling
