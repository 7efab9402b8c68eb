#pragma once

#include "modelbase/measure/tolerance_table.h"
#include "modeldefn/curves/b_spline_curve.h"
#include "modeldefn/curves/parameters.h"

namespace krModelDefn {

// Turns curves into B-splines: it holds what is asked for and collects the pieces until `reset`.
// The pieces are new entities, which the caller may keep and change. For one thread at a time.
//
//   curve_fitter fitter(table);
//   if (fitter.fitCurve(anyCurve)) spline = fitter.getSingleCurve();
class curve_fitter : public kr::ReferenceCount {
 public:
  // Without a table only lines and polylines can be fitted.
  explicit curve_fitter(const tolerance_table* table) : m_table(table) {}
  // A copy asks for the same quality, and has neither domain nor pieces.
  curve_fitter(const curve_fitter& other) : kr::ReferenceCount() { *this = other; }
  curve_fitter& operator=(const curve_fitter& other);

  const tolerance_table* getToleranceTable() const { return m_table.get(); }
  void setToleranceTable(const tolerance_table* table) { m_table = table; }
  // For a fit whose error will grow afterwards: only this share of the table's tolerance is used.
  void scaleTolerance(double share) { m_toleranceShare *= share; }
  double getFitTolerance() const;

  bool isDegreeSet() const { return m_degree > 0; }
  int getDegree() const { return m_degree; }
  void setDegree(int degree) { m_degree = degree; }

  const parametric_domain& domain() const { return m_domain; }
  // The domain has both bounds and something between them.
  bool hasRange() const { return is_range(m_domain); }
  void getDomain(parametric_domain& domain) const { domain = m_domain; }
  void setDomain(const parametric_domain& domain) { m_domain = domain; }
  void setDomain(double lower, double upper) { m_domain.set(lower, upper, false); }
  void setDomain(const curve_fitter& other) { m_domain = other.m_domain; }
  void setDomain(const curve* whole) { whole->getDomain(m_domain); }

  // Without a domain the curve's own is taken. B-splines, trimmed and composite curves are always
  // fitted whole; fit a trimmed_curve to get an exact range. False for null.
  bool fitCurve(const curve* fitted);
  void reset();  // domain, pieces and exactness

  // For the curves. A piece is raised to the degree that is asked for.
  void addSpline(kr::Reference<b_spline_curve> piece, bool exact);
  void addSpline(const curve_fitter& other);
  // False, and nothing is added, for a spline without spans.
  bool addSpline(const krNQ::nqCompactSpline& spline, b_spline_curve_form form, bool exact);
  // Adds the spline after doing away with what the table or the degree forbids. A spline that is
  // not exact must have used up no more than half of the tolerance.
  bool addAsAllowed(const krNQ::nqCompactSpline& spline, b_spline_curve_form form, bool exact);

  bool isExact() const { return m_exact; }  // no piece is an approximation
  int getNumCurves() const { return m_curves.size(); }
  b_spline_curve* getCurve(int i) const { return m_curves[i].get(); }

  // Whether there are pieces, and each begins within the tolerance of where the last one ends.
  bool isSingleCurve() const;
  // Where pieces don't meet, moves the ends at every joint to their middle.
  void makeSingleCurve();
  // The only piece, or a new curve of all with their gaps closed; null without pieces.
  kr::Reference<b_spline_curve> getSingleCurve() const;

 private:
  kr::Reference<const tolerance_table> m_table;
  double m_toleranceShare = 1;
  int m_degree = -1;
  bool m_exact = true;
  parametric_domain m_domain;
  kr::vector<kr::Reference<b_spline_curve>> m_curves;
};

}  // namespace krModelDefn
