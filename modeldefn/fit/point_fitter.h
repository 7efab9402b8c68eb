#pragma once

#include "kr/vector.h"
#include "krNQ/nqCompactSpline.h"
#include "modelbase/entity/parametric_domain.h"

// Splines through or near points. The functions keep no state.
namespace krModelDefn {

// Curves read the values for u.
struct point_fitter_settings {
  void setFitDegree(int degree) { setFitDegree(degree, degree); }
  void setFitDegree(int u, int v) { uDegree = u, vDegree = v; }
  void setDefaultSpan(int spans) { setDefaultSpan(spans, spans); }
  void setDefaultSpan(int u, int v) { uSpans = u, vSpans = v; }
  void setRational(bool on) { rational = on; }
  void setFitDerivatives(bool on) { fitDerivatives = on; }
  void setFitTolerance(double value) { tolerance = value; }

  int uDegree = 3, vDegree = 3;  // below 1: 3
  int uSpans = -1, vSpans = -1;  // to start from; below 1: the fitter chooses
  bool rational = true;          // leaves an evaluator to the kernel's own fitter
  bool fitDerivatives = true;    // the ends keep their tangents
  double tolerance = 0.01;
};

// A curve that can only be asked.
class curve_evaluator {
 public:
  virtual ~curve_evaluator() = default;

  // All three are given room. False for a failure.
  virtual bool eval(double t, krLinear::Point* p, krLinear::Vector* d1,
                    krLinear::Vector* d2) const = 0;
  virtual int closure() const = 0;  // 0 open, 1 closed, 2 periodic
  virtual void getDomain(parametric_domain& domain) const = 0;
  virtual int dimension() const = 0;
};

// Fits an evaluator on its domain. False if an evaluation fails or the tolerance is not held.
bool sample_and_fit_spline_curve_to_points(const curve_evaluator& source,
                                           const point_fitter_settings& settings,
                                           krNQ::nqCompactSpline& result);

// Fits a curve through the first and last point, within the tolerance of the others. Parameters
// rise; of the tangents only the first and last are read. False for lists that don't fit,
// and, with the last attempt as result, if the tolerance is not held with as many spans as points.
// Without tangents turn fitDerivatives off; a closed curve then has a slight corner at its ends.
bool fit_spline_curve_to_points(krNQ::nqCompactSpline& result,
                                const kr::vector<krLinear::Point>& points,
                                const kr::vector<double>& parameters,
                                const kr::vector<krLinear::Vector>& tangents, int closure, int dim,
                                const point_fitter_settings& settings);

// A curve through all points, with their parameters as knots; a closed one ends in the first. What
// freedom the degree leaves goes to the first, then the second derivatives at the ends, then to
// those inside. A list of derivatives is empty or has one for each point.
bool fit_interpolating_bspline(int degree, bool closed, int dim,
                               const kr::vector<krLinear::Point>& points,
                               const kr::vector<krLinear::Vector>& firstDerivatives,
                               const kr::vector<krLinear::Vector>& secondDerivatives,
                               const kr::vector<double>& parameters, krNQ::nqCompactSpline& result);

}  // namespace krModelDefn
