#pragma once

#include <vector>

#include "nq/nq_records.h"

namespace nqi {

// One Bezier arc of a curve, with points in space (not homogeneous).
struct BezierArc {
  const nq_spline* s;
  double a, b;  // its interval in s
  std::vector<double> P;
  std::vector<double> w;
  int dim;

  int deg() const { return int(P.size()) / dim - 1; }
  const double* point(int i) const { return &P[size_t(i) * dim]; }
};

// The arcs of a spline or curve, without those whose points fail hasDigits().
std::vector<BezierArc> arcsOf(const nq_ob* c);
void halve(const BezierArc& arc, BezierArc& left, BezierArc& right);
void evaluate(const BezierArc& arc, double t, double* P, double* D);  // point and derivative

// The parameter a step further on the way from t to `end`. It is at least the next number, so that
// searches also get on along parameters whose rounding is larger than the step.
double stepTowards(double end, double t, double step);

double chord(const BezierArc& arc);
// The chord's direction and the largest angle of a control leg with it; pi when it has none.
double tangentCone(const BezierArc& arc, double* axis);
// The arc is nowhere farther from its chord.
double flatness(const BezierArc& arc);

// Extreme of the distance between the parts da of a and db of b, from t1 and t2: 0 a common
// perpendicular, 1 at an end of a part, -1 none found. Ends are evaluated from inside.
int approach(const nq_spline* a, const double* da, const nq_spline* b, const double* db, double* t1,
             double* t2);

}  // namespace nqi
