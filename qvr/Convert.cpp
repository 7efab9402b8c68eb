#include "qvr/Convert.h"

#include <algorithm>

namespace krQVR {

using krLinear::AffineMatrix;
using krLinear::ProjMatrix;

namespace {

void widen(const float (&from)[16], AffineMatrix& to) {
  for (int row = 0; row < 4; ++row)
    for (int column = 0; column < 3; ++column) to(row, column) = from[4 * row + column];
}

void narrow(const ProjMatrix& from, float (&to)[16]) {
  for (int i = 0; i < 16; ++i) to[i] = float(from.data()[i]);
}

// GCC 12 drops the two conversions when it turns them into vector instructions.
double rounded(double value) {
  const volatile float single = float(value);
  return single;
}

vec3<double> rounded(double x, double y, double z) { return {rounded(x), rounded(y), rounded(z)}; }

}  // namespace

void Convert(const zbq::Mat3f& from, AffineMatrix& to) {
  to.zero();
  std::copy_n(from.m, 9, to.data());
}

void Convert(const zbq::Mat3f& from, ProjMatrix& to) {
  AffineMatrix affine;
  Convert(from, affine);
  to = affine;
}

void Convert(const zbq::Mat4f& from, AffineMatrix& to) { widen(from.m, to); }
void Convert(const zbq::Mat4f& from, ProjMatrix& to) { std::copy_n(from.m, 16, to.data()); }
void Convert(const mat4<float>& from, AffineMatrix& to) { widen(from.m, to); }
void Convert(const mat4<float>& from, ProjMatrix& to) { std::copy_n(from.m, 16, to.data()); }
void Convert(const ADevMatrix& from, AffineMatrix& to) { Convert(from.mMatrix, to); }
void Convert(const ADevMatrix& from, ProjMatrix& to) { Convert(from.mMatrix, to); }
void Convert(const SharedMatrix& from, AffineMatrix& to) { Convert(from.mMatrix, to); }
void Convert(const SharedMatrix& from, ProjMatrix& to) { Convert(from.mMatrix, to); }

void Assign(const ProjMatrix& from, zbq::Mat3f& to) {
  for (int row = 0; row < 3; ++row)
    for (int column = 0; column < 3; ++column) to.m[3 * row + column] = float(from(row, column));
}

void Assign(const ProjMatrix& from, zbq::Mat4f& to) { narrow(from, to.m); }
void Assign(const ProjMatrix& from, mat4<float>& to) { narrow(from, to.m); }
void Assign(const ProjMatrix& from, ADevMatrix& to) { Assign(from, to.mMatrix); }
void Assign(const ProjMatrix& from, SharedMatrix& to) { Assign(from, to.mMatrix); }

void Convert(const SBox3& from, krLinear::Range2d& to) {
  to.min = {rounded(from.mMin[0]), rounded(from.mMin[1])};
  to.max = {rounded(from.mMax[0]), rounded(from.mMax[1])};
}

void Convert(const SBox3& from, krLinear::Range3d& to) {
  to.min = {rounded(from.mMin[0]), rounded(from.mMin[1]), rounded(from.mMin[2])};
  to.max = {rounded(from.mMax[0]), rounded(from.mMax[1]), rounded(from.mMax[2])};
}

void Assign(const krLinear::Range2d& from, SBox3& to) {
  to = SBox3(rounded(from.min.x, from.min.y, 0), rounded(from.max.x, from.max.y, 0));
}

void Assign(const krLinear::Range3d& from, SBox3& to) {
  to = SBox3(rounded(from.min.x, from.min.y, from.min.z),
             rounded(from.max.x, from.max.y, from.max.z));
}

}  // namespace krQVR
