/*
 * Builds tables of low-discrepancy numbers and maps pairs of numbers to directions. The mappings
 * rest on the fact that equal steps in height cut equal areas from a sphere, so an even v gives an
 * even spread.
 */
#include "geometry/space/Hammersley.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <numbers>

namespace krGeom {

using krLinear::Vector;
using krLinear::VectorFlt;

constexpr float kTurn = 2 * std::numbers::pi_v<float>;

void HammersleyPermutation2::calculate(int k) {
  KR_CHECK(k >= 0 && k < 31);
  m_entries.resize(1 << k);
  for (int i = 0; i < size(); ++i) {
    // Entry i >> 1 is already filled, as the loop runs upward. For k = 3 and i = 6 it is 6; halved
    // to 3, with no low bit to move up, it gives 3. A k of 0 would shift by -1, hence the separate
    // case.
    m_entries[i] = k ? m_entries[i >> 1] >> 1 | (i & 1) << (k - 1) : 0;
  }
}

// Faure's permutations of the digits.
static const int* scrambledDigits(int base) {
  // Each list begins with 0, so the endless leading zeros of a number add nothing and the digit
  // loop may stop.
  static constexpr int k3[] = {0, 1, 2}, k5[] = {0, 3, 2, 1, 4}, k7[] = {0, 2, 5, 3, 1, 4, 6};
  return base == 3 ? k3 : base == 5 ? k5 : base == 7 ? k7 : nullptr;
}

void ScrambledHammersleySequence::calculate(int base, int count) {
  const int* digits = scrambledDigits(base);
  m_values.clear();
  m_values.resize(count);
  for (int i = 0; digits && i < count; ++i) {
    double sum = 0, weight = 1.0 / base;
    for (int rest = i; rest > 0; rest /= base, weight /= base) sum += digits[rest % base] * weight;
    m_values[i] = float(sum);
  }
}

void mapSphericalToUniformCartesian(float u, float v, VectorFlt& out) {
  const float phi = u * kTurn, theta = std::acos(std::clamp(2 * v - 1, -1.f, 1.f));
  out = {std::cos(phi) * std::sin(theta), std::sin(phi) * std::sin(theta), std::cos(theta)};
}

void mapUniformCartesianToSpherical(const VectorFlt& d, float& u, float& v) {
  const float theta = std::acos(std::clamp(d.z, -1.f, 1.f)), s = std::sin(theta);
  // Near the poles the angle around the axis means nothing, so u becomes 0 there.
  u = std::abs(s) < 0.001f ? 0 : std::atan2(d.y / s, d.x / s) / kTurn;
  if (u < 0) u += 1;
  v = (std::cos(theta) + 1) * 0.5f;
}

void mapSphericalCapToUniformCartesian(float u, float v, float h, VectorFlt& out) {
  const float depth = v * h, phi = u * kTurn;
  const float r = std::sqrt(std::max((2 - depth) * depth, 0.f));
  out = {std::cos(phi) * r, std::sin(phi) * r, 1 - depth};
}

void randomUnitVector(Vector& out) {
  double length2;
  do {
    out.z = 2 * drand48() - 1;
    out.y = 2 * drand48() - 1;
    out.x = 2 * drand48() - 1;
    length2 = out.length2();
  } while (!(length2 < 1 && length2 >= 0.01));
  out /= std::sqrt(length2);
}

void computeHemisphereVectors(const Vector& normal, kr::vector<Vector>& out) {
  for (Vector& v : out) {
    randomUnitVector(v);
    if (v * normal < 0) v.reverse();
  }
}

}  // namespace krGeom
