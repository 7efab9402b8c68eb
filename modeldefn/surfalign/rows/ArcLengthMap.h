#pragma once

#include "modeldefn/surfalign/rows/CurveEntity.h"

namespace surfalign {

// Turns parameters of a curve into fractions of its length and back. It borrows the curve. On one
// that is a point within the tolerance, as a pole, the fractions are those of the domain.
class ArcLengthMap {
 public:
  explicit ArcLengthMap(const nq_spline* spline)
      : ArcLengthMap(entityOf(spline), breaksOf(spline)) {}
  // The curve is smooth between the breaks, which rise from its start to its end.
  ArcLengthMap(const zs_crvEntity& curve, const std::vector<double>& breaks);

  double length() const { return m_lengths.back(); }
  double fractionAt(double t) const;
  double parameterAt(double fraction) const;

 private:
  double lengthBetween(double t0, double t1) const;
  bool isPoint() const { return !(length() > NQ_tol_dist); }
  Interval domain() const { return {m_parameters.front(), m_parameters.back()}; }

  zs_crvEntity m_curve;
  std::vector<double> m_parameters, m_lengths;  // from the start, at the ends of short pieces
};

}  // namespace surfalign
