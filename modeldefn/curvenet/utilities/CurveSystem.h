#pragma once

#include <functional>
#include <span>

#include "krLinear/Point.h"
#include "nq/nq_fit.h"

namespace krModeling {

// Conditions on the control points of one kernel spline of up to three dimensions, which solve()
// changes in place. After a condition has been refused, all later calls do nothing and solve()
// fails. Order 0 stands for the point, higher orders for derivatives.
class CurveSystem {
 public:
  // The form says which control points are one: none (0), the ends (1), those of a period (2).
  explicit CurveSystem(nq_spline* spline, int form = 0);
  ~CurveSystem() { nq_mvls_db(&m_system); }
  CurveSystem(const CurveSystem&) = delete;
  CurveSystem& operator=(const CurveSystem&) = delete;

  int freePoints();  // how many more conditions can hold exactly

  // What must hold exactly. Directions without length ask for nothing.
  void require(double t, int order, const krLinear::Vector& value);
  void requireParallel(double t, const krLinear::Vector& direction);  // the first derivative
  void requireComponent(double t, int order, const krLinear::Vector& direction, double value);
  void requireEqual(double t0, double t1, int order);

  // What is to hold in the sense of least squares.
  void wish(double t, int order, const krLinear::Vector& value, double weight);
  void wishSmooth(double weight);
  void wishUnchanged(double weight);

  bool solve();  // false leaves the spline as it was

 private:
  int m_status = 0;
  int m_dim;
  nq_mvls* m_system;
};

// Moves the control points so that the spline meets a curve over the same domain at its ends and at
// the given parameters, and comes as near to the rest as its knots allow.
bool fitToCurve(nq_spline* spline, int form, const std::function<krLinear::Vector(double)>& curve,
                std::span<const double> exactAt = {});

}  // namespace krModeling
