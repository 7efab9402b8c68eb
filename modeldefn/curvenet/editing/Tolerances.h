#pragma once

#include "krLinear/Point.h"

namespace krModeling {

// Decides whether two things meet in position (G0), tangent (G1) or curvature (G2). All bounds are
// strict, so a new object accepts nothing. Threads may share one that nobody changes.
class Tolerances {
 public:
  // 0.001, a tenth of a degree and 5 %.
  static const Tolerances& defaultUnitLength();

  // The largest difference in each coordinate.
  void setG0Tol(double distance) { m_g0 = distance; }
  double g0Tol() const { return m_g0; }
  bool isG0(const krLinear::Point& a, const krLinear::Point& b) const;

  // The largest angle between two directions. A vector and its reverse count as parallel; a zero
  // vector is parallel to nothing.
  void setG1Tol(double radians);
  double g1Tol() const { return m_g1; }
  double parallelTol() const { return std::cos(m_g1); }
  double perpendicularTol() const { return m_sinG1; }
  bool isG1(const krLinear::Vector& a, const krLinear::Vector& b) const;
  bool isG1(const krLinear::Point& pa, const krLinear::Vector& ta, const krLinear::Point& pb,
            const krLinear::Vector& tb) const;

  // The largest difference of two curvatures, as a share of their mean.
  void setG2Tol(double deviation) { m_g2 = deviation; }
  double g2Tol() const { return m_g2; }
  bool isG2(double ka, double kb) const;
  // Two curve ends, each by its point and its first and second derivative.
  bool isG2(const krLinear::Point& pa, const krLinear::Vector& da, const krLinear::Vector& dda,
            const krLinear::Point& pb, const krLinear::Vector& db,
            const krLinear::Vector& ddb) const;

 private:
  double m_g0 = 0;
  double m_g1 = 0, m_cos2G1 = 1, m_sinG1 = 0;
  double m_g2 = 0;
};

}  // namespace krModeling
