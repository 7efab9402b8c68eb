#include "modeldefn/surfaces/rectangular_trimmed_surface.h"

#include "krLinear/operations.h"
#include "modelbase/entity/dump_file.h"
#include "modelbase/entity/traversal.h"
#include "modeldefn/surfaces/patches.h"

namespace krModelDefn {

using krLinear::Normal;
using krLinear::Point;
using krLinear::Vector;

rectangular_trimmed_surface::rectangular_trimmed_surface(const kr::Reference<surface>& basis,
                                                         double u1, double u2, double v1, double v2,
                                                         bool uSense, bool vSense)
    : rectangular_trimmed_surface(basis, new parameter_value(u1), new parameter_value(u2),
                                  new parameter_value(v1), new parameter_value(v2), uSense,
                                  vSense) {}

rectangular_trimmed_surface::rectangular_trimmed_surface(const kr::Reference<surface>& basis,
                                                         const kr::Reference<parameter_value>& u1,
                                                         const kr::Reference<parameter_value>& u2,
                                                         const kr::Reference<parameter_value>& v1,
                                                         const kr::Reference<parameter_value>& v2,
                                                         bool uSense, bool vSense)
    : m_givenUSense(uSense), m_givenVSense(vSense), m_u{.sense = uSense}, m_v{.sense = vSense} {
  constexpr auto slot = &rectangular_trimmed_surface::isModified;
  m_basis.set(*this, basis, slot);
  m_u1.set(*this, u1, slot);
  m_u2.set(*this, u2, slot);
  m_v1.set(*this, v1, slot);
  m_v2.set(*this, v2, slot);
}

void rectangular_trimmed_surface::setSense(bool& given, bool sense) {
  given = sense;
  m_upToDate = false;
  sendChange(value_changed);
}

void rectangular_trimmed_surface::isModified(value_modification& change) {
  m_upToDate = false;
  if (std::exchange(m_used, false)) resendMessage(change);
}

void rectangular_trimmed_surface::update() const {
  m_used = true;
  if (m_upToDate) return;
  m_u = {m_u1->eval(), m_u2->eval(), m_givenUSense};
  m_v = {m_v1->eval(), m_v2->eval(), m_givenVSense};
  adjust_trim_parameters(m_u.from, m_u.to, m_u.sense, m_basis->uDomain(), false);
  adjust_trim_parameters(m_v.from, m_v.to, m_v.sense, m_basis->vDomain(), false);
  m_upToDate = true;
}

void rectangular_trimmed_surface::findBasisParams(double u, double v, double& basisU,
                                                  double& basisV) const {
  update();
  basisU = convert_trim_param_to_basis(u, m_u.from, m_u.to, m_u.sense);
  basisV = convert_trim_param_to_basis(v, m_v.from, m_v.to, m_v.sense);
}

void rectangular_trimmed_surface::findTrimParams(double basisU, double basisV, double& u,
                                                 double& v) const {
  update();
  u = convert_basis_param_to_trim(basisU, m_u.from, m_u.to, m_basis->uDomain(), m_u.sense);
  v = convert_basis_param_to_trim(basisV, m_v.from, m_v.to, m_basis->vDomain(), m_v.sense);
}

void rectangular_trimmed_surface::getUDomain(parametric_domain& domain) const {
  domain.set(0, std::abs(evalU2() - evalU1()), false);
}

void rectangular_trimmed_surface::getVDomain(parametric_domain& domain) const {
  domain.set(0, std::abs(evalV2() - evalV1()), false);
}

void rectangular_trimmed_surface::eval(double u, double v, Point& p, Vector& su, Vector& sv,
                                       Vector& suu, Vector& suv, Vector& svv) const {
  findBasisParams(u, v, u, v);
  m_basis->eval(u, v, p, su, sv, suu, suv, svv);
  if (!m_u.sense) su.reverse(), suv.reverse();
  if (!m_v.sense) sv.reverse(), suv.reverse();
}

void rectangular_trimmed_surface::eval(double u, double v, Point& p, Normal& n) const {
  findBasisParams(u, v, u, v);
  m_basis->eval(u, v, p, n);
  if (!getOrientation()) n.reverse();
}

void rectangular_trimmed_surface::eval(double u, double v, Point& p, Vector& su, Vector& sv) const {
  findBasisParams(u, v, u, v);
  m_basis->eval(u, v, p, su, sv);
  if (!m_u.sense) su.reverse();
  if (!m_v.sense) sv.reverse();
}

void rectangular_trimmed_surface::eval(double u, double v, Point& p) const {
  findBasisParams(u, v, u, v);
  m_basis->eval(u, v, p);
}

void rectangular_trimmed_surface::adjustProjectParam(double basisU, double basisV, double& u,
                                                     double& v) const {
  findTrimParams(basisU, basisV, u, v);
  const double uLength = getUParametricLength(), vLength = getVParametricLength();
  // Round a closed direction either bound may be the nearer one.
  const auto isNearer = [&](const Point& one, const Point& other) {
    const Point foot = m_basis->evalPoint(basisU, basisV);
    return distance2(foot, one) < distance2(foot, other);
  };
  if ((u < 0 || u > uLength) && m_basis->isUDomainClosed())
    u = isNearer(evalPoint(0, v), evalPoint(uLength, v)) ? 0 : uLength;
  u = std::clamp(u, 0.0, uLength);
  if ((v < 0 || v > vLength) && m_basis->isVDomainClosed())
    v = isNearer(evalPoint(u, 0), evalPoint(u, vLength)) ? 0 : vLength;
  v = std::clamp(v, 0.0, vLength);
}

bool rectangular_trimmed_surface::project(const Point& p, double& u, double& v) const {
  double basisU, basisV;
  if (!m_basis->project(p, basisU, basisV)) return false;
  adjustProjectParam(basisU, basisV, u, v);
  return true;
}

int rectangular_trimmed_surface::isSingular(double u, double v, double tolerance) const {
  findBasisParams(u, v, u, v);
  return m_basis->isSingular(u, v, tolerance);
}

bool rectangular_trimmed_surface::fitSurface(surface_fitter& fitter) const {
  update();
  const parametric_domain u = range_between(m_u.from, m_u.to), v = range_between(m_v.from, m_v.to);
  auto [patch, exact] = fitBasis(fitter, m_basis.get(), u, v);
  trim(patch, *m_basis, u, v);
  if (!patch) return false;
  const auto toOwn = [&](const krLinear::Point2& basis) {
    return krLinear::Point2(std::abs(basis.x - m_u.from), std::abs(basis.y - m_v.from));
  };
  const auto [low, high] = cornersOf(patch);
  return moveCorners(patch, toOwn(low), toOwn(high)) && addPatch(fitter, patch, exact);
}

bool rectangular_trimmed_surface::dump(dump_file& file, int level, const char* name) const {
  if (!bounded_surface::dump(file, level, name)) return false;
  file.dumpPart(getU1(), level + 1, "u1");
  file.dumpPart(getU2(), level + 1, "u2");
  file.dumpPart(getV1(), level + 1, "v1");
  file.dumpPart(getV2(), level + 1, "v2");
  const char* indent = file.spaces(level + 1);
  file.printf("%s  u sense agreement = %s\n", indent, file.dump_bool(m_u.sense));
  if (m_u.sense != m_givenUSense)
    file.printf("%s  (the given usense and the usense being used differ.)\n", indent);
  file.printf("%s  v sense agreement = %s\n", indent, file.dump_bool(m_v.sense));
  file.dumpPart(m_basis.get(), level + 1, "basis surface");
  return true;
}

void rectangular_trimmed_surface::traverse_internal(traversal_base& traversal) {
  traversal.traverse(m_basis.get());
  for (parameter_value* bound : {getU1(), getU2(), getV1(), getV2()}) traversal.traverse(bound);
}

}  // namespace krModelDefn
