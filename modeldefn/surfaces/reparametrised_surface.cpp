/*
 * Answers queries about a basis surface in new parameters, with no geometry of its own. Parameters
 * go in through the inverse of two linear maps, are exchanged if transposed and are handed to the
 * basis; derivatives and feet come back the other way. As each map belongs to a new direction, the
 * exchange comes after the maps on the way in and before them on the way out. The conversions and
 * domain queries mark the surface as used, which decides whether the next change of the basis is
 * passed on.
 */
#include "modeldefn/surfaces/reparametrised_surface.h"

#include "modelbase/entity/dump_file.h"
#include "modelbase/entity/traversal.h"
#include "modeldefn/surfaces/patches.h"
#include "nq/nq_surface.h"

namespace krModelDefn {

using krLinear::Normal;
using krLinear::Point;
using krLinear::Vector;

// The slope of the map, negative when reversed. Without a map it is 1 and the ranges are all 0, so
// both conversions are the identity. An empty basis range gives 0 instead of a division by zero.
// For 0 to 10 onto 0 to 5 it is 0.5; reversed it is -0.5, and 10 goes to -5.
double reparametrised_surface::linear_map::scale() const {
  if (!isSet) return 1;
  return basisMin == basisMax ? 0 : (newMax - newMin) / (basisMax - basisMin) * (reversed ? -1 : 1);
}

parametric_domain reparametrised_surface::linear_map::fromBasis(
    const parametric_domain& basis) const {
  parametric_domain mapped;
  // A negative slope turns the order round, so a lower bound of the basis becomes the upper one.
  // With a slope of -0.5 about 0, the domain 0 to 10 becomes -5 to 0.
  const auto setBound = [&](bool lower, double t) {
    lower == (scale() >= 0) ? mapped.setLowerBound(fromBasis(t))
                            : mapped.setUpperBound(fromBasis(t));
  };
  if (basis.hasLowerBound()) setBound(true, basis.min());
  if (basis.hasUpperBound()) setBound(false, basis.max());
  mapped.setClosed(basis.isClosed());
  return mapped;
}

void reparametrised_surface::linear_map::dump(dump_file& file, int level,
                                              const char* direction) const {
  if (isSet)
    file.printf("%s  mapping %s domain: (%f %f) to (%f %f) reverse: %s\n", file.spaces(level),
                direction, basisMin, basisMax, newMin, newMax, file.dump_bool(reversed));
  else
    file.printf("%s  not mapping %s domain.\n", file.spaces(level), direction);
}

void reparametrised_surface::replaceBasisSurface(const kr::Reference<surface>& basis) {
  m_used = false;
  m_basis.replace(*this, basis, &reparametrised_surface::isModified);
}

void reparametrised_surface::mapUDomain(double basisMin, double basisMax, double newMin,
                                        double newMax) {
  // The reversal is kept, so it may be set before or after the ranges.
  m_u = {true, m_u.reversed, basisMin, basisMax, newMin, newMax};
  mapChanged();
}

void reparametrised_surface::mapVDomain(double basisMin, double basisMax, double newMin,
                                        double newMax) {
  m_v = {true, m_v.reversed, basisMin, basisMax, newMin, newMax};
  mapChanged();
}

// Unlike a change of the basis, a change of the mapping is sent whether or not the surface has
// been used.
void reparametrised_surface::mapChanged() {
  m_used = false;
  sendChange(value_changed);
}

void reparametrised_surface::isModified(value_modification& change) {
  if (std::exchange(m_used, false)) resendMessage(change);
}

// The inputs are taken by value, so a caller may name the same variables for the results, as eval
// does.
void reparametrised_surface::findBasisParams(double u, double v, double& basisU,
                                             double& basisV) const {
  m_used = true;
  basisU = m_u.toBasis(u);
  basisV = m_v.toBasis(v);
  if (m_transposed) std::swap(basisU, basisV);
}

void reparametrised_surface::findReparametrisedParams(double basisU, double basisV, double& u,
                                                      double& v) const {
  m_used = true;
  u = m_u.fromBasis(m_transposed ? basisV : basisU);
  v = m_v.fromBasis(m_transposed ? basisU : basisV);
}

void reparametrised_surface::getUDomain(parametric_domain& domain) const {
  m_used = true;
  domain = m_u.fromBasis(m_transposed ? m_basis->vDomain() : m_basis->uDomain());
}

void reparametrised_surface::getVDomain(parametric_domain& domain) const {
  m_used = true;
  domain = m_v.fromBasis(m_transposed ? m_basis->uDomain() : m_basis->vDomain());
}

void reparametrised_surface::eval(double u, double v, Point& p, Vector& su, Vector& sv, Vector& suu,
                                  Vector& suv, Vector& svv) const {
  findBasisParams(u, v, u, v);
  m_basis->eval(u, v, p, su, sv, suu, suv, svv);
  // The speeds belong to the new directions, so the exchange must come first; suv is the same
  // either way. By the chain rule, a map of 0 to 10 onto 0 to 5 has speed 2, which doubles su and
  // makes suu four times as long.
  if (m_transposed) std::swap(su, sv), std::swap(suu, svv);
  const double ku = m_u.speed(), kv = m_v.speed();
  su *= ku;
  sv *= kv;
  suu *= ku * ku;
  suv *= ku * kv;
  svv *= kv * kv;
}

void reparametrised_surface::eval(double u, double v, Point& p, Normal& n) const {
  findBasisParams(u, v, u, v);
  m_basis->eval(u, v, p, n);
  // The flags are equal when there is just one reason to turn the normal; an exchange together
  // with a false orientation cancels out.
  if (m_transposed == getOrientation()) n.reverse();
}

void reparametrised_surface::eval(double u, double v, Point& p, Vector& su, Vector& sv) const {
  findBasisParams(u, v, u, v);
  m_basis->eval(u, v, p, su, sv);
  if (m_transposed) std::swap(su, sv);
  su *= m_u.speed();
  sv *= m_v.speed();
}

void reparametrised_surface::eval(double u, double v, Point& p) const {
  findBasisParams(u, v, u, v);
  m_basis->eval(u, v, p);
}

bool reparametrised_surface::project(const Point& p, double& u, double& v) const {
  double basisU, basisV;
  if (!m_basis->project(p, basisU, basisV)) return false;
  findReparametrisedParams(basisU, basisV, u, v);
  return true;
}

int reparametrised_surface::isSingular(double u, double v, double tolerance) const {
  findBasisParams(u, v, u, v);
  return m_basis->isSingular(u, v, tolerance);
}

bool reparametrised_surface::fitSurface(surface_fitter& fitter) const {
  if (!fitter.hasRanges()) return false;
  krLinear::Point2 one, other;
  // A reversed map puts the second corner below the first in the basis, hence range_between
  // further down.
  findBasisParams(fitter.uDomain().min(), fitter.vDomain().min(), one.x, one.y);
  findBasisParams(fitter.uDomain().max(), fitter.vDomain().max(), other.x, other.y);
  surface_fitter ofBasis(fitter);
  if (m_transposed)
    ofBasis.setUDegree(fitter.getVDegree()), ofBasis.setVDegree(fitter.getUDegree());
  const auto [patch, exact] = fitBasis(ofBasis, getBasisSurface(), range_between(one.x, other.x),
                                       range_between(one.y, other.y));
  if (!patch) return false;

  // The corners are those the patch really has, not those asked for. They must be converted before
  // the transposition, since the conversion takes them in the order of the basis.
  const auto [low, high] = cornersOf(patch);
  findReparametrisedParams(low.x, low.y, one.x, one.y);
  findReparametrisedParams(high.x, high.y, other.x, other.y);
  if (m_transposed) nq_srf_trns(patch);
  return moveCorners(patch, one, other) && addPatch(fitter, patch, exact);
}

bool reparametrised_surface::dump(dump_file& file, int level, const char* name) const {
  if (!surface::dump(file, level, name)) return false;
  if (m_transposed) file.printf("%s  transposing the surface\n", file.spaces(level + 1));
  m_u.dump(file, level + 1, "U");
  m_v.dump(file, level + 1, "V");
  file.dumpPart(getBasisSurface(), level + 1, "basis surface");
  return true;
}

void reparametrised_surface::traverse_internal(traversal_base& traversal) {
  traversal.traverse(getBasisSurface());
}

kr::Reference<surface> reparameteriseToRadians(const kr::Reference<surface>& basis) {
  if (!basis) return nullptr;
  // The test is exact: a closed direction from -180 to 180, or an open one from 0 to 360, is left
  // alone.
  const auto isInDegrees = [](const parametric_domain& domain) {
    return domain.isClosed() && domain.min() == 0 && domain.max() == 360;
  };
  const bool mapsU = isInDegrees(basis->uDomain()), mapsV = isInDegrees(basis->vDomain());
  if (!mapsU && !mapsV) return basis;
  const kr::Reference inRadians = new reparametrised_surface(basis);
  if (mapsU) inRadians->mapUDomain(0, 360, 0, 2 * std::numbers::pi);
  if (mapsV) inRadians->mapVDomain(0, 360, 0, 2 * std::numbers::pi);
  return inRadians;
}

}  // namespace krModelDefn
