/*
 * Turns a longitude and a latitude in degrees into points, derivatives and normals of a sphere,
 * and back again. Evaluation rests on a unit direction from the centre, built from the frame's
 * axes and scaled by the radius; projection reads the two angles of that direction off the point's
 * local coordinates. Frame and radius are asked for in each call, so no cached value here has to
 * follow them. Fitting lets the kernel build a spherical segment, which is then moved onto these
 * parameters.
 */
#include "modeldefn/surfaces/spherical_surface.h"

#include "modelbase/entity/dump_file.h"
#include "modelbase/entity/traversal.h"
#include "modeldefn/surfaces/patches.h"
#include "modeldefn/surfaces/rectangular_trimmed_surface.h"
#include "nq/nq_surface.h"

namespace krModelDefn {

using krLinear::Normal;
using krLinear::Point;
using krLinear::Vector;

namespace {

double latitude(double v) { return std::clamp(v, -90.0, 90.0) * kRadiansPerDegree; }

// The two parts are at right angles, so the result has length 1. From latitude 90 upward it is z,
// up to rounding.
Vector directionAt(const surface_frame& f, double u, double v) {
  return f.headingAt(u).outward * std::cos(latitude(v)) + f.z * std::sin(latitude(v));
}

}  // namespace

void spherical_surface::eval(double u, double v, Point& p, Vector& su, Vector& sv, Vector& suu,
                             Vector& suv, Vector& svv) const {
  constexpr double k = kRadiansPerDegree;
  eval(u, v, p, su, sv);
  // A growing u turns su and sv about z, so their derivatives by u are cross products with z,
  // scaled to degrees.
  suu = cross(frame().z, su) * k;
  suv = cross(frame().z, sv) * k;
  svv = directionAt(frame(), u, v) * (-k * k * m_radius->eval());
}

// The direction itself is the normal, so there is one at the poles too, where su vanishes and su x
// sv would give none.
void spherical_surface::eval(double u, double v, Point& p, Normal& n) const {
  const Vector outward = directionAt(frame(), u, v);
  p = frame().origin + outward * m_radius->eval();
  n = oriented(outward);
}

void spherical_surface::eval(double u, double v, Point& p, Vector& su, Vector& sv) const {
  const surface_frame& f = frame();
  const auto [outward, onward] = f.headingAt(u);
  // With radius 12 and latitude 60, across is 6 and height 10.39; per radian, su then has length 6
  // and sv 12.
  const double across = m_radius->eval() * std::cos(latitude(v));
  const double height = m_radius->eval() * std::sin(latitude(v));
  p = f.origin + (outward * across + f.z * height);
  su = onward * (across * kRadiansPerDegree);
  sv = (f.z * across - outward * height) * kRadiansPerDegree;
}

void spherical_surface::eval(double u, double v, Point& p) const {
  p = frame().origin + directionAt(frame(), u, v) * m_radius->eval();
}

bool spherical_surface::project(const Point& p, double& u, double& v) const {
  const Normal heading(frame().toLocal(p));
  u = degrees_of(heading.x, heading.y);
  // The radius plays no part: the local point (3, 0, 3) has latitude 45 on a sphere of any size.
  v = std::atan2(heading.z, std::hypot(heading.x, heading.y)) / kRadiansPerDegree;
  return heading.isValid();
}

// The tests are one-sided, so latitudes beyond a pole count as the pole, which is where evaluation
// clamps them.
int spherical_surface::isSingular(double, double v, double tolerance) const {
  return v >= 90 - tolerance ? 4 : v <= -90 + tolerance ? 8 : 0;
}

bool spherical_surface::fitSurface(surface_fitter& fitter) const {
  const parametric_domain &u = fitter.uDomain(), &v = fitter.vDomain();
  constexpr double kAtPole = 1e-9;  // rounding, also after a change of parameters
  // Beyond a pole the clamped surface stands still, which no spherical segment can follow.
  if (!fitter.hasRanges() || v.min() < -90 - kAtPole || v.max() > 90 + kAtPole) return false;
  // An end within rounding of a pole is put right on it, so that the patch closes there instead of
  // leaving a tiny hole.
  const double south = v.min() < -90 + kAtPole ? -90 : v.min();
  const double north = v.max() > 90 - kAtPole ? 90 : v.max();

  // The kernel runs from north to south and from the last longitude back to the first. Without
  // weights the errors of its two directions add up.
  constexpr double k = kRadiansPerDegree;
  const bool rational = fitter.getToleranceTable()->getAllowRationalSurfaces();
  const surface_frame& f = frame();
  // A point of the equator on the last longitude, where the kernel's turn begins.
  const Point start = evalPoint(u.max(), 0);
  // The kernel measures from the north pole: latitudes -20 to 90 become angles from 0 to 110
  // degrees.
  const krNQ::OwnedSurface patch(nq_srf_sph_seg_fit(
      &f.origin.x, m_radius->eval(), &f.z.x, &start.x, (90 - north) * k, (90 - south) * k, 0,
      (isFullTurn(u) ? 360 : u.size()) * k, rational ? 0 : fitter.getFitTolerance() / 2, nullptr));
  // Gives the kernel's first and last corner their longitudes and latitudes; both directions are
  // descending here.
  if (!patch || !moveCorners(patch, {u.max(), north}, {u.min(), south})) return false;
  patch->formu = isFullTurn(u);
  patch->formv = 0;
  return addPatch(fitter, patch, rational);
}

bool spherical_surface::dump(dump_file& file, int level, const char* name) const {
  if (!elementary_surface::dump(file, level, name)) return false;
  file.dumpPart(getRadius(), level + 1, "radius");
  return true;
}

void spherical_surface::traverse_internal(traversal_base& traversal) {
  elementary_surface::traverse_internal(traversal);
  traversal.traverse(getRadius());
}

kr::Reference<rectangular_trimmed_surface> createSphere(
    const kr::Reference<axis2_placement_3d>& position, double radius) {
  return new rectangular_trimmed_surface(new spherical_surface(position, radius), 0.0, 360.0, -90.0,
                                         90.0, true, true);
}

}  // namespace krModelDefn
