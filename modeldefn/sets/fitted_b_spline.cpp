/*
 * Fits B-splines to a parent lazily: a message from the parent only lowers a flag, and update()
 * does the costly fit when the flag is down. The curve and surface versions follow the same steps.
 */
#include "modeldefn/sets/fitted_b_spline.h"

#include "modelbase/entity/dump_file.h"
#include "modeldefn/items/point.h"

namespace krModelDefn {

void fitted_b_spline_curve::update() const {
  if (m_upToDate) return;
  // The fit runs on a copy, so the fitter that was handed in isn't used up by it.
  curve_fitter fitter(*m_fitter);
  fitter.setDomain(*m_fitter);
  const auto fitted = fitter.fitCurve(m_parent.get()) ? fitter.getSingleCurve() : nullptr;
  // The flag stays down, so the next update() tries again.
  if (!fitted) return;
  m_upToDate = true;  // first, since replacing reads the spline
  const_cast<fitted_b_spline_curve*>(this)->replaceSpline(fitted->getSpline());
}

void fitted_b_spline_curve::fittedIsModified(value_modification& change) {
  // Lowered before the message goes on, so a listener that causes an update() meanwhile gets a new
  // fit.
  m_upToDate = false;
  resendMessage(change);
}

bool fitted_b_spline_curve::dump(dump_file& file, int level, const char* name) const {
  if (!b_spline_curve::dump(file, level, name)) return false;
  file.dumpPart(m_parent.get(), level + 1, "parentCurve");
  return true;
}

void fitted_b_spline_surface::update() const {
  if (m_upToDate) return;
  surface_fitter fitter(*m_fitter);
  fitter.setDomain(*m_fitter);
  // A fit without surfaces counts as failed; of several, the first is taken.
  if (!fitter.fitSurface(m_parent.get()) || fitter.getNumSurfaces() == 0) return;
  m_upToDate = true;
  const_cast<fitted_b_spline_surface*>(this)->replaceSurface(fitter.getSurface(0)->getSurface());
}

void fitted_b_spline_surface::fittedIsModified(value_modification& change) {
  m_upToDate = false;
  resendMessage(change);
}

bool fitted_b_spline_surface::dump(dump_file& file, int level, const char* name) const {
  if (!b_spline_surface::dump(file, level, name)) return false;
  file.dumpPart(m_parent.get(), level + 1, "parentSurface");
  return true;
}

}  // namespace krModelDefn
