#pragma once

#include <array>

#include "modeldefn/surfalign/Values.h"

namespace surfalign {

// The first control points of a curve, or of a surface across its edge 0: the point on the edge,
// then those that decide tangent, curvature and its rate. The arms lead from the first to the rest.
struct Column : std::array<Vec, 4> {
  Vec arm(int depth) const { return (*this)[depth] - (*this)[0]; }
  double tangentLength() const { return arm(1).length(); }
  double curvatureLength() const { return arm(2) * unit(arm(1)); }  // along the tangent
  void translate(Vec by) {
    for (Vec& point : *this) point += by;
  }
};

// A point and its first three derivatives.
using Derivatives = std::array<Vec, 4>;

// How the derivatives at the start of a clamped spline, polynomial or rational, place its control
// points:
//
//   arm 1 = k11 C'      arm 2 = k21 C' + k22 C''      arm 3 = k31 C' + k32 C'' + k33 C'''
//
// Factors of an order above the degree are 0, and so are such derivatives.
struct EndFactors {
  explicit EndFactors(const nq_spline* spline);
  // Across edge 0 of a surface, where the rows have these weights.
  EndFactors(const nq_surface* surface, const std::array<double, 4>& weights);

  Column pointsFor(const Derivatives& derivatives) const;
  Derivatives derivativesOf(const Column& column) const;
  // How far the third point lies off the tangent for a curvature.
  double heightFor(double curvature, const Vec& tangentArm) const {
    return curvature * (tangentArm * tangentArm) * k22 / (k11 * k11);
  }

  double k11 = 0, k21 = 0, k22 = 0, k31 = 0, k32 = 0, k33 = 0;

 private:
  void set(int degree, const std::array<double, 3>& knots, const std::array<double, 4>& weights);
};

// Where a curve or surface has fewer than four points, the last one is repeated.
Column firstColumnOf(const nq_spline* spline);
Column columnOf(const ControlNet& net, int i);
EndFactors factorsOf(const nq_surface* surface, const ControlNet& net, int i);
void setColumn(const ControlNet& net, int i, const Column& column, int lastDepth);

// A copy of a curve that starts at the chosen end, 0 the start, and is clamped on [0, 1].
class CurveEnd {
 public:
  CurveEnd(const nq_spline* curve, int end);

  nq_spline* curve() const { return m_curve; }
  void setPoints(const Column& column, int lastDepth);
  void writeTo(nq_spline* original) const;  // which is clamped if it was not

 private:
  OwnedSpline m_curve;
  bool m_reversed;
};

}  // namespace surfalign
