/*
 * Evaluates and projects onto surfaces that are known only section by section. A derived class
 * supplies evalSection, which gives the point and the derivatives by v; those by u come from
 * comparing sections at nearby u. An open spine has u clamped first, so the differences start from
 * a parameter within the domain.
 */
#include "modeldefn/surfaces/spine_surface.h"

#include "modeldefn/curves/differences.h"
#include "modeldefn/fit/point_projector.h"

namespace krModelDefn {

using krLinear::Normal;
using krLinear::Point;
using krLinear::Vector;

namespace {

// Shares of the domain that balance rounding against the next term of the series.
constexpr double kFirstStep = 1e-5, kSecondStep = 1e-4;

}  // namespace

// Expects u to be clamped already, as its callers do.
Vector spine_surface::slopeInU(double u, double v) const {
  const parametric_domain domain = uDomain();
  return central_difference(domain, u, difference_step(domain, u, kFirstStep),
                            [&](double t) { return evalSection(t, v).p; });
}

void spine_surface::eval(double u, double v, Point& p, Vector& su, Vector& sv, Vector& suu,
                         Vector& suv, Vector& svv) const {
  u = clampU(u);
  const section_point at = evalSection(u, v);
  p = at.p, sv = at.sv, svv = at.svv;
  su = slopeInU(u, v);
  const parametric_domain domain = uDomain();
  // A larger step than in slopeInU, because suu is a difference of values that are themselves
  // differences and carry more rounding.
  const double step = difference_step(domain, u, kSecondStep);
  suu = central_difference(domain, u, step, [&](double t) { return slopeInU(t, v); });
  suv = central_difference(domain, u, step, [&](double t) { return evalSection(t, v).sv; });
}

void spine_surface::eval(double u, double v, Point& p, Normal& n) const {
  evalByTangents(u, v, p, n);
}

void spine_surface::eval(double u, double v, Point& p, Vector& su, Vector& sv) const {
  u = clampU(u);
  const section_point at = evalSection(u, v);
  p = at.p, sv = at.sv;
  su = slopeInU(u, v);
}

void spine_surface::eval(double u, double v, Point& p) const { p = evalSection(clampU(u), v).p; }

bool spine_surface::project(const Point& p, double& u, double& v) const {
  // The foot on the spine gives the first u, and guessV a v to go with it; the Newton search needs
  // both near the solution.
  const double start = m_spine->project(p);
  makeNewtonFirstOrderSurfacePointProjector(this, start, guessV(p, start))->project(p, u, v);
  return true;
}

Point footOn(const surface& support, const Point& p) {
  double u = 0, v = 0;
  project_at_right_angles(support, p, u, v);
  return support.evalPoint(u, v);
}

}  // namespace krModelDefn
