#pragma once

#include "kr/ReferenceCount.h"
#include "kr/vector.h"
#include "krLinear/Point.h"

namespace krGeom {

// A function through samples with ascending x, in double precision. Outside of them it goes on as
// it was. Not for several threads, since it keeps what it computes for the next call.
class InterpolateAlg : public kr::ReferenceCount {
 public:
  enum EInterpolationHint {
    kCubicSpline,  // the polynomial for fewer than 4 samples
    kNeville,      // the polynomial through all samples, without preparation
    kNewton,       // the same, quicker from the second call on
    kLinear,
  };

  void setInput(const kr::vector<krLinear::Point2Flt>& samples);
  void setInterpolationHint(EInterpolationHint hint) { m_hint = hint; }
  double evaluate(double t);  // 0 without samples

  // The methods themselves. Arrays belong to the caller and hold n numbers; x ascends.

  static double simpleLinear(double x0, double y0, double x1, double y1, double t) {
    return (t - x0) * (y1 - y0) / (x1 - x0) + y0;
  }
  static double simpleLinear(int n, const double* x, const double* y, double t);  // n >= 2
  static double neville(int n, const double* x, const double* y, double t);
  // The polynomial's coefficients in Newton's form, and its value.
  static void divdiff(int n, const double* x, const double* y, double* a);
  static double nf_eval(int n, const double* x, const double* a, double t);

  // Coefficients of the cubic pieces a + b s + c s^2 + d s^3, s counted from the start of a piece.
  // The third derivative goes on across the second and the last but one sample; n >= 4.
  static void cubic_nak(int n, const double* x, const double* a, double* b, double* c, double* d);
  // With the given slopes at the ends; n >= 2.
  static void cubic_clamped(int n, const double* x, const double* a, double* b, double* c,
                            double* d, double slope0, double slope1);
  static double spline_eval(int n, const double* x, const double* a, const double* b,
                            const double* c, const double* d, double t);

 private:
  static void tridiagonal(int n, const double* sub, double* diag, double* super, double* rhs);

  kr::vector<double> m_x, m_y;
  EInterpolationHint m_hint = kCubicSpline;
  kr::vector<double> m_newton;       // empty until needed,
  kr::vector<double> m_b, m_c, m_d;  // as are these
};

}  // namespace krGeom
