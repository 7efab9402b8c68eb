/*
 * Answers whether points, directions and curvatures agree within set bounds. The tests for curve
 * ends build on each other: G2 first asks for G1, and that asks for G0.
 */
#include "modeldefn/curvenet/editing/Tolerances.h"

#include "krLinear/operations.h"
#include "nq/nq_surface.h"

namespace krModeling {
namespace {

using krLinear::epsilon2Tol;
using krLinear::Point;
using krLinear::Vector;

// What is bent less than this counts as straight.
constexpr double kLeastCurvature = 1e-6, kLargestRadius = 1e6;

// Needs a first derivative that is not zero: (2, 0, 0) and (0, 4, 0) give 8 / (4 * 2) = 1.
double curvature(const Vector& first, const Vector& second) {
  return cross(first, second).length() / (first.length2() * first.length());
}

}  // namespace

const Tolerances& Tolerances::defaultUnitLength() {
  static const Tolerances sDefault = [] {
    Tolerances tolerances;
    tolerances.setG0Tol(0.001);
    tolerances.setG1Tol(std::numbers::pi / 1800);
    tolerances.setG2Tol(0.05);
    return tolerances;
  }();
  return sDefault;
}

bool Tolerances::isG0(const Point& a, const Point& b) const { return equivalent(a, b, m_g0); }

void Tolerances::setG1Tol(double radians) {
  m_g1 = radians;
  m_cos2G1 = std::cos(radians) * std::cos(radians);
  m_sinG1 = std::sin(radians);
}

bool Tolerances::isG1(const Vector& a, const Vector& b) const {
  const double lengths2 = a.length2() * b.length2(), dot = a * b;
  if (lengths2 < epsilon2Tol * epsilon2Tol) return false;
  // Squaring drops the sign, so reversed vectors pass; the cap keeps a quotient rounded above 1
  // from passing a tolerance of zero.
  return std::min(dot * dot / lengths2, 1.0) > m_cos2G1;
}

bool Tolerances::isG1(const Point& pa, const Vector& ta, const Point& pb, const Vector& tb) const {
  return isG0(pa, pb) && isG1(ta, tb);
}

bool Tolerances::isG2(double ka, double kb) const {
  int status = 0;
  return nq_q_vda_G2_deviation(ka, kb, kLeastCurvature, kLargestRadius, 1, &status) < m_g2;
}

bool Tolerances::isG2(const Point& pa, const Vector& da, const Vector& dda, const Point& pb,
                      const Vector& db, const Vector& ddb) const {
  // isG1() only bounds the product of the lengths, so a tiny vector can pass beside a long one;
  // curvature() divides by the cube of each length.
  if (!isG1(pa, da, pb, db) || da.length2() < epsilon2Tol || db.length2() < epsilon2Tol)
    return false;
  return isG2(curvature(da, dda), curvature(db, ddb));
}

}  // namespace krModeling
