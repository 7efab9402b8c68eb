#pragma once

#include "krNQ/nqCompactSurface.h"
#include "modeldefn/fit/point_fitter.h"

// Splines on, and of, a surface that can only be asked.
namespace krModelDefn {

class surface_evaluator {
 public:
  virtual ~surface_evaluator() = default;

  // All are given room. The mixed derivative comes last.
  virtual void eval(const krLinear::Point2& uv, krLinear::Point* p, krLinear::Vector* su,
                    krLinear::Vector* sv, krLinear::Vector* suu, krLinear::Vector* svv,
                    krLinear::Vector* suv) const = 0;
  virtual int uClosure() const = 0;  // 0 open, 1 closed, 2 periodic
  virtual int vClosure() const = 0;
  virtual void getUDomain(parametric_domain& domain) const = 0;
  virtual void getVDomain(parametric_domain& domain) const = 0;
  virtual int dimension() const = 0;

  int maximumIterations() const { return m_maximumIterations; }  // of a surface fit

 protected:
  void setMaximumIterations(int count) { m_maximumIterations = count; }

 private:
  int m_maximumIterations = 3;
};

// The image of a spline in (u, v), on its interval and of at least that degree; the caller owns it.
// Null with *error 0 for what is no spline of two dimensions, 2 if the tolerance can't be held, 8
// if the image is a point. With a result, 1 says that the extremes of u or v were not found.
nq_spline* fit_curve_on_surface(nq_spline* uv, const surface_evaluator& source, double tolerance,
                                int degree, int* error);

// The two edges between which the rulings of a ruled surface run, and whether each is a point.
bool extract_ruled_surface_basis(const surface_evaluator& source, double tolerance,
                                 krNQ::nqCompactSpline& first, bool& firstIsPoint,
                                 krNQ::nqCompactSpline& second, bool& secondIsPoint);
// The surface between these: u along them, v from 0 to 1 across. On failure `result` stays.
bool fit_ruled_surface(const surface_evaluator& source, double tolerance,
                       krNQ::nqCompactSurface& result);

}  // namespace krModelDefn
