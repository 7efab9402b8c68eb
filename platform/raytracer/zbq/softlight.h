#pragma once

#include "zbq/math.h"

namespace zbq {

// Light from all directions as far as matt surfaces tell it apart: its nine lowest spherical
// harmonics.
class SoftLight {
 public:
  // `light` is what comes from there, times the part of the sphere that it comes from.
  void add(const Vec3f& direction, const Vec3f& light);
  SoftLight& operator+=(const SoftLight& other);

  Vec3f from(const Vec3f& direction) const;  // may be a little below 0 beside bright places
  // What falls on a surface with this normal: the mean over its half sphere, weighted by the
  // cosine.
  Vec3f on(const Vec3f& normal) const;

 private:
  static constexpr int kCount = 9;
  Vec3f m_parts[kCount];
};

}  // namespace zbq
