#pragma once

#include "krNQ/SplineBasis.h"

namespace krNQ {

// Evaluates a polynomial spline in space at parameters that follow each other closely, as those of
// dense samples or of a search do: the polynomial of a span serves until the next one is entered,
// which makes an evaluation several times as fast. It copies what it needs.
class SplineWalker {
 public:
  static bool canWalk(const nq_spline* spline) { return !spline->rat && spline->dim == 3; }
  explicit SplineWalker(const nq_spline* spline);

  // The point and two derivatives. t is brought into the domain; at a knot the span above it
  // counts.
  void evaluate(double t, double* P, double* D1, double* D2);

 private:
  void enter(double t);

  SplineBasis m_basis;
  std::vector<double> m_points;  // four numbers each, of which the last is 0
  std::vector<double> m_values;
  double m_start = 1, m_end = 0;     // the span that was entered; none at first
  double m_origin[4] = {};           // a control point, which keeps the digits of far splines
  std::vector<double> m_polynomial;  // by the share of the span, four numbers for each power
};

}  // namespace krNQ
