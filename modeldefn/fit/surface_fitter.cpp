/*
 * Carries a request for B-spline patches to a surface and collects what comes back. `fitSurface`
 * fills in missing domains and passes the fitter itself to the surface's own `fitSurface`; patches
 * enter through `addSurface`, which keeps the list and the exactness in step. They pile up over
 * several fits until `reset` or an assignment clears them.
 */
#include "modeldefn/fit/surface_fitter.h"

namespace krModelDefn {

surface_fitter& surface_fitter::operator=(const surface_fitter& other) {
  if (this == &other) return *this;
  m_table = other.m_table;
  m_toleranceShare = other.m_toleranceShare;
  m_isCutExpected = other.m_isCutExpected;
  m_uDegree = other.m_uDegree;
  m_vDegree = other.m_vDegree;
  reset();
  return *this;
}

double surface_fitter::getFitTolerance() const {
  return m_toleranceShare * (m_table ? *m_table : defaultToleranceTable()).getFitTolerance();
}

bool surface_fitter::allows(int uDegree, int vDegree, bool rational) const {
  return m_table && (!rational || m_table->getAllowRationalSurfaces()) &&
         (!isUDegreeSet() || uDegree <= m_uDegree) && (!isVDegreeSet() || vDegree <= m_vDegree);
}

void surface_fitter::setDomain(const surface_fitter& other) {
  m_uDomain = other.m_uDomain;
  m_vDomain = other.m_vDomain;
}

void surface_fitter::setDomain(const surface* whole) {
  whole->getUDomain(m_uDomain);
  whole->getVDomain(m_vDomain);
}

bool surface_fitter::fitSurface(const surface* fitted) {
  if (!fitted || !m_table) return false;
  // Domains taken from the surface serve this one call. They are put back afterwards, so that the
  // next surface gets its own and not those of the one before.
  const parametric_domain u = m_uDomain, v = m_vDomain;
  if (!u.hasLowerBound() && !u.hasUpperBound()) fitted->getUDomain(m_uDomain);
  if (!v.hasLowerBound() && !v.hasUpperBound()) fitted->getVDomain(m_vDomain);
  const bool done = fitted->fitSurface(*this);
  m_uDomain = u;
  m_vDomain = v;
  return done;
}

void surface_fitter::reset() {
  m_uDomain = m_vDomain = {};
  m_exact = true;
  m_surfaces.clear();
}

void surface_fitter::addSurface(kr::Reference<b_spline_surface> patch, bool exact) {
  if (!patch) return;
  m_exact = m_exact && exact;
  raise_degree(patch.get(), m_uDegree, m_vDegree);
  m_surfaces.append(std::move(patch));
}

void surface_fitter::addSurface(const surface_fitter& other) {
  // The count is read first, so a fitter that is added to itself doubles its list and stops.
  for (int i = 0, count = other.getNumSurfaces(); i < count; ++i)
    addSurface(other.m_surfaces[i], other.m_exact);
}

}  // namespace krModelDefn
