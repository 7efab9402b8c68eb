/*
 * Evaluates, projects onto and fits a cone whose radius changes linearly with the height v. Beyond
 * the apex that radius is negative, which carries points across the axis to the other half, so the
 * normal and project must both allow for its sign. The fit revolves a single straight ruling, and
 * createCone trims a cone at its apex.
 */
#include "modeldefn/surfaces/conical_surface.h"

#include "modelbase/entity/dump_file.h"
#include "modelbase/entity/traversal.h"
#include "modeldefn/surfaces/patches.h"
#include "modeldefn/surfaces/rectangular_trimmed_surface.h"
#include "nq/nq_curve.h"

namespace krModelDefn {

using krLinear::Normal;
using krLinear::Point;
using krLinear::Vector;

double conical_surface::slope() const {
  return std::tan(m_semiAngle->evalAsRadians(getPlaneAngleUnit()));
}

void conical_surface::eval(double u, double v, Point& p, Vector& su, Vector& sv, Vector& suu,
                           Vector& suv, Vector& svv) const {
  eval(u, v, p, su, sv);
  // The derivative by u of whatever turns with the surface.
  const Vector spin = frame().z * kRadiansPerDegree;
  // su and sv turn about the axis with u, so a cross product with the spin differentiates them;
  // the rulings are straight, which leaves svv zero.
  suu = cross(spin, su);
  suv = cross(spin, sv);
  svv = {};
}

void conical_surface::eval(double u, double v, Point& p, Normal& n) const {
  const surface_frame& f = frame();
  const Vector outward = f.headingAt(u).outward;
  const double growth = slope(), radius = m_radius->eval() + growth * v;
  p = f.origin + (outward * radius + f.z * v);
  // Square to the ruling outward * growth + z, since growth - growth = 0. Beyond the apex the
  // point lies opposite to outward, so the sign is turned to keep the normal pointing away from
  // the axis.
  n = oriented((outward - f.z * growth) * (radius < 0 ? -1 : 1));
}

void conical_surface::eval(double u, double v, Point& p, Vector& su, Vector& sv) const {
  const surface_frame& f = frame();
  const auto [outward, onward] = f.headingAt(u);
  const double growth = slope(), radius = m_radius->eval() + growth * v;
  p = f.origin + (outward * radius + f.z * v);
  su = onward * (kRadiansPerDegree * radius);
  sv = outward * growth + f.z;
}

void conical_surface::eval(double u, double v, Point& p) const {
  Vector su, sv;
  conical_surface::eval(u, v, p, su, sv);
}

bool conical_surface::project(const Point& p, double& u, double& v) const {
  const Vector local = frame().toLocal(p);
  v = local.z;
  const bool beyondApex = m_radius->eval() + slope() * v < 0;
  // With radius 2 and slope 1, height -3 gives radius -1: eval puts the point opposite its
  // heading, so the angle is taken from the negated coordinates.
  u = beyondApex ? degrees_of(-local.x, -local.y) : degrees_of(local.x, local.y);
  return true;
}

int conical_surface::isSingular(double, double v, double tolerance) const {
  // For a semi angle of 0 the apex isn't finite, the comparison fails and no place is singular.
  return std::abs(v - getApexParameter()) < tolerance ? 4 : 0;
}

bool conical_surface::fitSurface(surface_fitter& fitter) const {
  if (!fitter.hasRanges()) return false;
  double from = fitter.vDomain().min(), to = fitter.vDomain().max();
  // A range from -3 to 5 with the apex at 0 has its middle at 1, so from moves up to 0.
  if (const double apex = getApexParameter(); from < apex && apex < to)
    (fitter.vDomain().mid() > apex ? from : to) = apex;
  const Point start = evalPoint(0, from), end = evalPoint(0, to);
  krNQ::OwnedSpline ruling(nq_bs_line_t2pt(from, to, &start.x, &end.x, 3));
  const auto patch = revolve(fitter, {std::move(ruling), true}, frame().origin, frame().z);
  return addPatch(fitter, patch.shape, patch.exact);
}

bool conical_surface::dump(dump_file& file, int level, const char* name) const {
  if (!elementary_surface::dump(file, level, name)) return false;
  file.dumpPart(getRadius(), level + 1, "radius");
  file.dumpPart(getSemiAngle(), level + 1, "semi angle");
  return true;
}

void conical_surface::traverse_internal(traversal_base& traversal) {
  elementary_surface::traverse_internal(traversal);
  traversal.traverse(getRadius());
  traversal.traverse(getSemiAngle());
}

kr::Reference<rectangular_trimmed_surface> createCone(
    const kr::Reference<axis2_placement_3d>& position, double radius, double semiAngle,
    double height) {
  const kr::Reference cone = new conical_surface(position, radius, semiAngle);
  const double apex = cone->getApexParameter();
  if (std::abs(height) < krLinear::epsilonTol || !std::isfinite(apex + height)) return nullptr;
  // With the apex at -2, height 5 trims v to -2 and 3, height -5 to -7 and -2; min and max keep
  // the bounds in rising order.
  return new rectangular_trimmed_surface(cone, 0.0, 360.0, std::min(apex, apex + height),
                                         std::max(apex, apex + height), true, true);
}

}  // namespace krModelDefn
