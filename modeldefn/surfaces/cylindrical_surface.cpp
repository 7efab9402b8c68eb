/*
 * Evaluates, projects onto and fits a circular cylinder. Points and derivatives are built from the
 * cached frame of the base class and the current radius, with u in degrees, so each derivative by
 * u carries a factor of kRadiansPerDegree. Fitting is handed to an equivalent extrusion.
 */
#include "modeldefn/surfaces/cylindrical_surface.h"

#include "modelbase/entity/dump_file.h"
#include "modelbase/entity/traversal.h"
#include "modeldefn/curves/conic.h"
#include "modeldefn/fit/surface_fitter.h"
#include "modeldefn/surfaces/rectangular_trimmed_surface.h"
#include "modeldefn/surfaces/surface_of_linear_extrusion.h"

namespace krModelDefn {

using krLinear::Normal;
using krLinear::Point;
using krLinear::Vector;

void cylindrical_surface::eval(double u, double v, Point& p, Vector& su, Vector& sv, Vector& suu,
                               Vector& suv, Vector& svv) const {
  eval(u, v, p, su, sv);
  // The axis crossed with the onward direction points inward, so this is -outward * radius *
  // kRadiansPerDegree squared, the second factor having come in with su.
  suu = cross(sv, su) * kRadiansPerDegree;
  // The tangent round the circle is the same at every height, and sv is constant.
  suv = svv = {};
}

void cylindrical_surface::eval(double u, double v, Point& p, Normal& n) const {
  const surface_frame& f = frame();
  const Vector outward = f.headingAt(u).outward;
  // The point is found from the outward vector as it is; orientation bears on the normal alone.
  p = f.origin + (outward * m_radius->eval() + f.z * v);
  n = oriented(outward);
}

void cylindrical_surface::eval(double u, double v, Point& p, Vector& su, Vector& sv) const {
  const surface_frame& f = frame();
  const auto [outward, onward] = f.headingAt(u);
  p = f.origin + (outward * m_radius->eval() + f.z * v);
  su = onward * (kRadiansPerDegree * m_radius->eval());
  sv = f.z;
}

void cylindrical_surface::eval(double u, double v, Point& p) const {
  Vector su, sv;
  // The qualified name calls this class's version directly, without virtual dispatch.
  cylindrical_surface::eval(u, v, p, su, sv);
}

// The radius isn't needed, since the foot has the same angle and height as the point: local (0, 3,
// 5) gives u = 90 and v = 5 for any radius.
bool cylindrical_surface::project(const Point& p, double& u, double& v) const {
  const Vector local = frame().toLocal(p);
  u = degrees_of(local.x, local.y);
  v = local.z;
  return true;
}

bool cylindrical_surface::fitSurface(surface_fitter& fitter) const {
  // The frame's z is a unit vector, so the extrusion's v is the height, as it is here.
  const surface_of_linear_extrusion extruded(new circle(getAxis(), getRadius()),
                                             new vector(frame().z));
  return fitter.fitSurface(&extruded);
}

bool cylindrical_surface::dump(dump_file& file, int level, const char* name) const {
  if (!elementary_surface::dump(file, level, name)) return false;
  file.dumpPart(getRadius(), level + 1, "radius");
  return true;
}

void cylindrical_surface::traverse_internal(traversal_base& traversal) {
  elementary_surface::traverse_internal(traversal);
  traversal.traverse(getRadius());
}

kr::Reference<rectangular_trimmed_surface> createCylinder(
    const kr::Reference<axis2_placement_3d>& position, double radius, double height) {
  // The cylinder itself has no ends in v, so the trim supplies them: a height of 10 gives -5 to 5.
  return new rectangular_trimmed_surface(new cylindrical_surface(position, radius), 0.0, 360.0,
                                         -height / 2, height / 2, true, true);
}

}  // namespace krModelDefn
