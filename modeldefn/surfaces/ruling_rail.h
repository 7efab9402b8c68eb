#pragma once

#include "modeldefn/surfaces/patches.h"

namespace krModelDefn {

// One edge of a ruled surface, with a parameter from 0 to 1: a curve, which is borrowed, or else a
// point. A curve without both bounds keeps its own parameter.
struct ruling_rail {
  struct values {
    krLinear::Point p;
    krLinear::Vector d1, d2;
  };

  krLinear::Point pointAt(double u) const;
  values eval(double u) const;

  const curve* path = nullptr;
  bool reversed = false;
  krLinear::Point apex = {};
};

// The patch of the lines between equal parameters of the rails, on the unit square.
kernel_fit<nq_surface> fitRulings(const surface_fitter& fitter, const ruling_rail& from,
                                  const ruling_rail& to);

// A spline within the tolerance of the curve whose parameter is, within a percent, its length, and
// runs steadily; null if there is none.
kr::Reference<curve> fitByArcLength(const curve* whole, double tolerance);

}  // namespace krModelDefn
