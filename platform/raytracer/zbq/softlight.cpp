/*
 * Projects light onto nine spherical harmonics and reads it back, for one direction or for a matt
 * surface. Adding and reading share one basis, so both need unit vectors in the same axes.
 */
#include "zbq/softlight.h"

namespace zbq {
namespace {

void harmonics(const Vec3f& d, float* out) {
  out[0] = 0.2820948f;
  out[1] = 0.4886025f * d.y;
  out[2] = 0.4886025f * d.z;
  out[3] = 0.4886025f * d.x;
  out[4] = 1.0925484f * d.x * d.y;
  out[5] = 1.0925484f * d.y * d.z;
  out[6] = 0.3153916f * (3 * d.z * d.z - 1);
  out[7] = 1.0925484f * d.x * d.z;
  out[8] = 0.5462742f * (d.x * d.x - d.y * d.y);
}

}  // namespace

void SoftLight::add(const Vec3f& direction, const Vec3f& light) {
  float basis[kCount];
  harmonics(direction, basis);
  for (int i = 0; i < kCount; ++i) m_parts[i] += light * basis[i];
}

SoftLight& SoftLight::operator+=(const SoftLight& other) {
  for (int i = 0; i < kCount; ++i) m_parts[i] += other.m_parts[i];
  return *this;
}

Vec3f SoftLight::from(const Vec3f& direction) const {
  float basis[kCount];
  harmonics(direction, basis);
  Vec3f sum;
  for (int i = 0; i < kCount; ++i) sum += m_parts[i] * basis[i];
  return sum;
}

// The cosine over a half sphere leaves a share of each band; here it is divided by pi.
Vec3f SoftLight::on(const Vec3f& normal) const {
  float basis[kCount];
  harmonics(normal, basis);
  Vec3f sum;
  // The cosine leaves pi, 2 pi / 3 and pi / 4 of the three bands, which are i = 0, 1 to 3 and 4 to
  // 8.
  for (int i = 0; i < kCount; ++i)
    sum += m_parts[i] * (basis[i] * (i == 0 ? 1 : i < 4 ? 2 / 3.f : 0.25f));
  // Nine terms can dip below 0 on surfaces turned away from a strong light.
  return {max(sum.x, 0), max(sum.y, 0), max(sum.z, 0)};
}

}  // namespace zbq
