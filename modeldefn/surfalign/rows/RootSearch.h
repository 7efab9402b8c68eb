#pragma once

#include <cmath>

#include "modeldefn/surfalign/Values.h"

namespace surfalign {

// The zero of a function that rises over `range`, by Newton's method kept in a shrinking bracket.
// f(t) returns the value and the slope as a pair.
template <class Function>
double findRoot(Function f, Interval range, double guess, double tolerance) {
  constexpr int kMostSteps = 60;  // halving alone has used up all digits by then
  double t = range.clamp(guess);
  for (int step = 0; step < kMostSteps; ++step) {
    const auto [value, slope] = f(t);
    if (!(std::abs(value) > tolerance)) break;
    (value < 0 ? range.t0 : range.t1) = t;
    const double next = t - value / slope;
    t = next > range.t0 && next < range.t1 ? next : range.at(0.5);
  }
  return t;
}

}  // namespace surfalign
