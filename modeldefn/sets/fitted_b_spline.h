#pragma once

#include "modeldefn/curves/b_spline_curve.h"
#include "modeldefn/curves/curve_fitter.h"
#include "modeldefn/fit/surface_fitter.h"
#include "modeldefn/surfaces/b_spline_surface.h"

// B-splines that follow a parent: they are fitted to it, as their fitter asks, when they are read
// after its change. If that fails they stay as they were, at first empty, and try again at the next
// reading. Neither parent nor fitter may be null.

namespace krModelDefn {

class fitted_b_spline_curve : public b_spline_curve {
 public:
  fitted_b_spline_curve(const kr::Reference<curve>& parent,
                        const kr::Reference<curve_fitter>& fitter)
      : m_parent(*this, parent, &fitted_b_spline_curve::fittedIsModified), m_fitter(fitter) {}

  curve* getParentCurve() const { return m_parent.get(); }

  bool dump(dump_file& file, int level, const char* name) const override;

 private:
  void update() const override;
  void fittedIsModified(value_modification& change);

  const part<curve, forwarding::none> m_parent;
  const kr::Reference<curve_fitter> m_fitter;
  mutable bool m_upToDate = false;
};

class fitted_b_spline_surface : public b_spline_surface {
 public:
  fitted_b_spline_surface(const kr::Reference<surface>& parent,
                          const kr::Reference<surface_fitter>& fitter)
      : m_parent(*this, parent, &fitted_b_spline_surface::fittedIsModified), m_fitter(fitter) {}

  surface* getParentSurface() const { return m_parent.get(); }

  bool dump(dump_file& file, int level, const char* name) const override;

 private:
  void update() const override;
  void fittedIsModified(value_modification& change);

  const part<surface, forwarding::none> m_parent;
  const kr::Reference<surface_fitter> m_fitter;
  mutable bool m_upToDate = false;
};

}  // namespace krModelDefn
