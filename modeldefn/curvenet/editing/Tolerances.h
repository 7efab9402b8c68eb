#pragma once

#include "krLinear/Point.h"

namespace krModeling {

// When two things meet in position (G0), tangent (G1) and curvature (G2). A new object accepts
// nothing. Threads may share one that nobody changes.
class Tolerances {
 public:
  static const Tolerances& defaultUnitLength();  // 0.001, 0.1 degree and 0.05

  void setG0Tol(double distance) { m_g0 = distance; }
  void setG1Tol(double radians);
  void setG2Tol(double deviation) { m_g2 = deviation; }
  double g0Tol() const { return m_g0; }
  double g1Tol() const { return m_g1; }
  double g2Tol() const { return m_g2; }
  double parallelTol() const { return std::cos(m_g1); }
  double perpendicularTol() const { return m_sinG1; }

  bool isG0(const krLinear::Point& a, const krLinear::Point& b) const;  // in each coordinate
  // Opposite vectors pass, a vector of no length never does.
  bool isG1(const krLinear::Vector& a, const krLinear::Vector& b) const;
  bool isG1(const krLinear::Point& pa, const krLinear::Vector& ta, const krLinear::Point& pb,
            const krLinear::Vector& tb) const;
  bool isG2(double ka, double kb) const;  // by the relative difference
  // Two curve ends with their first and second derivatives. It compares the parts of the second
  // ones across the tangent, so the curves should run at the same speed.
  bool isG2(const krLinear::Point& pa, const krLinear::Vector& da, const krLinear::Vector& dda,
            const krLinear::Point& pb, const krLinear::Vector& db,
            const krLinear::Vector& ddb) const;

 private:
  double m_g0 = 0, m_g1 = 0, m_cos2G1 = 1, m_sinG1 = 0, m_g2 = 0;
};

}  // namespace krModeling
