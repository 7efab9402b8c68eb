#pragma once

#include "modelbase/measure/tolerance_table.h"
#include "modeldefn/curves/parameters.h"
#include "modeldefn/surfaces/b_spline_surface.h"

namespace krModelDefn {

// Turns surfaces into B-spline patches: it holds what is asked for and collects the patches until
// `reset`. They are new entities, which the caller may keep and change. For one thread at a time.
class surface_fitter : public kr::ReferenceCount {
 public:
  explicit surface_fitter(const tolerance_table* table) : m_table(table) {}
  // A copy asks for the same quality, and has neither domains nor patches.
  surface_fitter(const surface_fitter& other) : kr::ReferenceCount() { *this = other; }
  surface_fitter& operator=(const surface_fitter& other);

  const tolerance_table* getToleranceTable() const { return m_table.get(); }
  void setToleranceTable(const tolerance_table* table) { m_table = table; }
  // For a fit whose error will grow afterwards: only this share of the table's tolerance is used.
  void scaleTolerance(double share) { m_toleranceShare *= share; }
  double getFitTolerance() const;
  // For a patch that will be cut along its parameter lines, which must then be the surface's own.
  void expectCut() { m_isCutExpected = true; }
  bool isCutExpected() const { return m_isCutExpected; }

  bool isUDegreeSet() const { return m_uDegree > 0; }
  bool isVDegreeSet() const { return m_vDegree > 0; }
  int getUDegree() const { return m_uDegree; }
  int getVDegree() const { return m_vDegree; }
  void setUDegree(int degree) { m_uDegree = degree; }
  void setVDegree(int degree) { m_vDegree = degree; }
  // Whether such a patch has neither a higher degree than is asked for nor forbidden weights.
  bool allows(int uDegree, int vDegree, bool rational) const;

  const parametric_domain& uDomain() const { return m_uDomain; }
  const parametric_domain& vDomain() const { return m_vDomain; }
  // Both domains have both bounds and something between them.
  bool hasRanges() const { return is_range(m_uDomain) && is_range(m_vDomain); }
  void getUDomain(parametric_domain& domain) const { domain = m_uDomain; }
  void getVDomain(parametric_domain& domain) const { domain = m_vDomain; }
  void setUDomain(const parametric_domain& domain) { m_uDomain = domain; }
  void setVDomain(const parametric_domain& domain) { m_vDomain = domain; }
  void setUDomain(double lower, double upper) { m_uDomain.set(lower, upper, false); }
  void setVDomain(double lower, double upper) { m_vDomain.set(lower, upper, false); }
  void setDomain(const surface_fitter& other);
  void setDomain(const surface* whole);

  // In a direction without a domain the surface's own is taken. False for null and without a table.
  bool fitSurface(const surface* fitted);
  void reset();  // domains, patches and exactness

  // For the surfaces. A patch is raised to the degrees that are asked for.
  void addSurface(kr::Reference<b_spline_surface> patch, bool exact);
  void addSurface(const surface_fitter& other);

  bool isExact() const { return m_exact; }  // no patch is an approximation
  int getNumSurfaces() const { return m_surfaces.size(); }
  b_spline_surface* getSurface(int i) const { return m_surfaces[i].get(); }

 private:
  kr::Reference<const tolerance_table> m_table;
  double m_toleranceShare = 1;
  int m_uDegree = -1, m_vDegree = -1;
  bool m_isCutExpected = false, m_exact = true;
  parametric_domain m_uDomain, m_vDomain;
  kr::vector<kr::Reference<b_spline_surface>> m_surfaces;
};

}  // namespace krModelDefn
