/*
 * Supplies what surfaces have in common: domains as values, points and normals as values, default
 * projectors, the listing, and second derivatives for classes that have only first ones. These
 * helpers call the virtual functions of the derived class, so an override there reaches them as
 * well.
 */
#include "modeldefn/surfaces/surface.h"

#include "modelbase/entity/dump_file.h"
#include "modeldefn/curves/differences.h"
#include "modeldefn/fit/surface_curve_projector.h"

namespace krModelDefn {

using krLinear::Normal;
using krLinear::Point;
using krLinear::Vector;

void surface::setOrientation(bool orientation) {
  // Sent even if the orientation is the same as before.
  m_orientation = orientation;
  sendChange(value_changed);
}

parametric_domain surface::uDomain() const {
  parametric_domain domain;
  getUDomain(domain);
  return domain;
}

parametric_domain surface::vDomain() const {
  parametric_domain domain;
  getVDomain(domain);
  return domain;
}

void surface::eval(double u, double v, Point& p, Vector& su, Vector& sv, Vector& suu, Vector& suv,
                   Vector& svv) const {
  constexpr double kStep = 1e-6;  // leaves about six digits for parameters of ordinary size
  // Three evaluations of the first derivatives serve all three results: here, beside it in u and
  // beside it in v.
  eval(u, v, p, su, sv);
  // The neighbour is sought within the domain, so it may lie on either side; dividing by nextU - u
  // keeps the sign right.
  const double nextU = neighbour_within(uDomain(), u, kStep),
               nextV = neighbour_within(vDomain(), v, kStep);
  Point there;
  Vector suThere, svThere;
  eval(nextU, v, there, suThere, svThere);
  suu = difference_quotient(su, suThere, nextU - u);
  eval(u, nextV, there, suThere, svThere);
  // su at the neighbour in v gives the mixed derivative, so suThere is used from both evaluations.
  suv = difference_quotient(su, suThere, nextV - v);
  svv = difference_quotient(sv, svThere, nextV - v);
}

void surface::evalByTangents(double u, double v, Point& p, Normal& n) const {
  Vector su, sv;
  eval(u, v, p, su, sv);
  // The lengths are taken out before the product: tangents of length 1e-6 would otherwise give a
  // vector of length 1e-12.
  n = oriented(cross(su.normalized(), sv.normalized()));  // or small surfaces would have none
}

Point surface::evalPoint(double u, double v) const {
  Point p;
  eval(u, v, p);
  return p;
}

Normal surface::evalNormal(double u, double v) const {
  Point p;
  Normal n;
  eval(u, v, p, n);
  return n;
}

kr::Reference<surface_point_projector> surface::createPointProjector() const {
  // The projector refers to this surface, which is why the object has to be held by references.
  return new surface_point_projector(this);
}

kr::Reference<surface_curve_projector> surface::createCurveProjector(
    const surface_fitter& fitter) const {
  return new surface_curve_projector(this, fitter);
}

bool surface::dump(dump_file& file, int level, const char* name) const {
  if (!geometric_representation_item::dump(file, level, name)) return false;
  uDomain().dump(file, level + 1, "U domain");
  vDomain().dump(file, level + 1, "V domain");
  file.printf("%s  orientation = %s\n", file.spaces(level + 1), file.dump_bool(m_orientation));
  return true;
}

}  // namespace krModelDefn
