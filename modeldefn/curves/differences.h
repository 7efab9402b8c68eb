#pragma once

#include "krLinear/Point.h"
#include "modelbase/entity/parametric_domain.h"

// Derivatives by differences.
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

// The step of a difference: `share` of the domain or, without both bounds, of the parameter's own
// size.
inline double difference_step(const parametric_domain& domain, double t, double share) {
  return share * (domain.isBounded() ? domain.size() : std::max(1.0, std::abs(t)));
}

// The derivative of a function that gives points or vectors. The error falls with the square of the
// step, also at the domain's ends, where three values on one side are taken.
template <class Function>
krLinear::Vector central_difference(const parametric_domain& domain, double t, double step,
                                    const Function& f) {
  if (step == 0) return {};
  if (domain.contains(t - step, 0) && domain.contains(t + step, 0))
    return (f(t + step) - f(t - step)) / (2 * step);
  const double inward = neighbour_within(domain, t, step) - t;
  const auto here = f(t);
  return ((f(t + inward) - here) * 4 - (f(t + 2 * inward) - here)) / (2 * inward);
}

}  // namespace krModelDefn
