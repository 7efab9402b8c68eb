#include "modeldefn/curvenet/editing/Tolerances.h"

#include <numbers>

#include "krLinear/operations.h"
#include "nq/nq_surface.h"

namespace krModeling {

using krLinear::Point, krLinear::Vector;

const Tolerances& Tolerances::defaultUnitLength() {
  static const Tolerances shared = [] {
    Tolerances tolerances;
    tolerances.setG0Tol(0.001);
    tolerances.setG1Tol(std::numbers::pi / 1800);
    tolerances.setG2Tol(0.05);
    return tolerances;
  }();
  return shared;
}

void Tolerances::setG1Tol(double radians) {
  m_g1 = radians;
  m_cos2G1 = std::cos(radians) * std::cos(radians);
  m_sinG1 = std::sin(radians);
}

bool Tolerances::isG0(const Point& a, const Point& b) const { return equivalent(a, b, m_g0); }

bool Tolerances::isG1(const Vector& a, const Vector& b) const {
  const double lengths2 = a.length2() * b.length2(), dot = a * b;
  if (lengths2 < krLinear::epsilon2Tol * krLinear::epsilon2Tol) return false;
  return dot * dot / lengths2 > m_cos2G1;
}

bool Tolerances::isG1(const Point& pa, const Vector& ta, const Point& pb, const Vector& tb) const {
  return isG0(pa, pb) && isG1(ta, tb);
}

bool Tolerances::isG2(double ka, double kb) const {
  constexpr double kLargestRadius = 1e6;  // what is flatter counts as straight
  int status = 0;
  return nq_q_vda_G2_deviation(ka, kb, 1 / kLargestRadius, kLargestRadius, 1, &status) < m_g2;
}

bool Tolerances::isG2(const Point& pa, const Vector& da, const Vector& dda, const Point& pb,
                      const Vector& db, const Vector& ddb) const {
  if (!isG1(pa, da, pb, db)) return false;
  if (da.length2() < krLinear::epsilon2Tol || db.length2() < krLinear::epsilon2Tol) return false;
  return isG2(std::sqrt(cross(da, dda).length2() / da.length2()),
              std::sqrt(cross(db, ddb).length2() / db.length2()));
}

}  // namespace krModeling
