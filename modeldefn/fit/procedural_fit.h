#pragma once

#include <functional>

#include "krLinear/Range.h"
#include "krNQ/nqCompactSpline.h"
#include "modelbase/entity/parametric_domain.h"

// Cubic splines within a tolerance of curves that can only be evaluated, at equal parameters.
namespace krModelDefn {

// The point at t and, unless the pointer is null, the derivative, of which only the direction
// counts.
using curve_function = std::function<void(double t, krLinear::Point& p, krLinear::Vector* d1)>;
// The point at (u, v) and, unless both pointers are null, the partial derivatives.
using surface_function = std::function<void(double u, double v, krLinear::Point& p,
                                            krLinear::Vector* su, krLinear::Vector* sv)>;
// Only within the domains must the derivatives be those of the points.
struct procedural_surface {
  surface_function function;
  parametric_domain u, v;
};

struct procedural_fit {
  krNQ::nqCompactSpline spline;  // without spans if the tolerance can't be held
  bool standsStill = false;      // no spline either, because the curve is one point
  bool missedExtremes = false;   // of fit_image: the spans could not be split as meant
};

// The function may have corners but no jumps.
procedural_fit fit_function(const curve_function& function, const krLinear::Range1d& range, int dim,
                            double tolerance);

// Like fit_function(), but a curve that is one point gets the straight line between its ends.
krNQ::nqCompactSpline fit_function_or_line(const curve_function& function,
                                           const krLinear::Range1d& range, int dim,
                                           double tolerance);

// The image on a surface of a spline in its parameter plane, on that spline's interval. It is
// fitted span by span, after splitting them so that u and v are monotone in each. Spans whose image
// is a point leave their parameters to a neighbour.
procedural_fit fit_image(const krNQ::nqCompactSpline& uv, const procedural_surface& basis,
                         double tolerance);

}  // namespace krModelDefn
