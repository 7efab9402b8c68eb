#pragma once

#include <vector>

#include "nq/nq_records.h"

namespace nqi {

// One Bezier arc of a curve, with points in space (not homogeneous).
struct Arc {
  const nq_spline* s;
  double a, b;  // its interval in s
  std::vector<double> P;
  std::vector<double> w;
  int dim;

  int deg() const { return int(P.size()) / dim - 1; }
  const double* point(int i) const { return &P[size_t(i) * dim]; }
};

std::vector<Arc> arcsOf(const nq_ob* c);  // of a spline or curve
void halve(const Arc& arc, Arc& left, Arc& right);

double chord(const Arc& arc);
// The chord's direction and the largest angle of a control leg with it; pi when it has none.
double tangentCone(const Arc& arc, double* axis);
// The arc is nowhere farther from its chord.
double flatness(const Arc& arc);

}  // namespace nqi
