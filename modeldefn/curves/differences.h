#pragma once

#include "krLinear/Point.h"
#include "modelbase/entity/parametric_domain.h"

// Derivatives by one-sided differences.
namespace krModelDefn {

// One step forward from t, or backward if the domain ends before that.
inline double neighbour_within(const parametric_domain& domain, double t, double step) {
  return domain.contains(t + step, 0) ? t + step : t - step;
}

// Zero for a step that was lost to rounding.
inline krLinear::Vector difference_quotient(const krLinear::Vector& here,
                                            const krLinear::Vector& there, double step) {
  return step == 0 ? krLinear::Vector() : (there - here) / step;
}

}  // namespace krModelDefn
