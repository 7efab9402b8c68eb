#pragma once

#include <immintrin.h>

#include <cfloat>

#include "krGeom/BoundingBox.h"
#include "krGeom/records.h"
#include "krUtil/BitField.h"

namespace krGeom {

// A ray that keeps the nearest triangle it has hit. Its parameters are in units of the direction's
// length.
class Ray {
 public:
  Ray(const krLinear::PointFlt& origin, const krLinear::Vector& direction);

  const krLinear::PointFlt& origin() const { return m_origin; }
  const krLinear::Vector& direction() const { return m_direction; }

  // The nearest hit so far: its parameter, the largest float before the first one, and the weights
  // of the triangle's second and third corner.
  double triIntersectionRayParam() const { return m_t; }
  double triIntersectionBaryU() const { return m_u; }
  double triIntersectionBaryV() const { return m_v; }

  // Whether the ray is in the box somewhere between the parameters, which are themselves excluded.
  bool intersects(const BoundingBox& box, float tmin, float tmax) const {
    const float* planes = box.min;
    float near = -HUGE_VALF, far = HUGE_VALF;
    for (int i = 0; i < 3; ++i) {
      // Not a number when the ray runs within the plane, which then decides nothing.
      const float enter = (planes[m_enter[i]] - m_origin[i]) * m_inverse[i];
      const float leave = (planes[m_leave[i]] - m_origin[i]) * m_inverse[i];
      near = enter > near ? enter : near;
      far = leave < far ? leave : far;
    }
    return near <= far * kWiden && near < tmax && far > tmin;
  }

  // Hits beyond krLinear::epsilonTolFlt count. A nearer one than before is kept.
  bool intersects(const MeshTriangle& triangle, const MeshVertex* vertices) const;

 private:
  friend class QuadRay;
  friend class QuadRayTracer;
  friend class RayTracer;
  friend class TriangleCells;

  // Outweighs the rounding of both distances, so that no ray slips through between two boxes.
  static constexpr float kWiden = 1 + 3 * FLT_EPSILON;

  krLinear::PointFlt m_origin;
  krLinear::Vector m_direction;
  krLinear::VectorFlt m_inverse;
  int m_enter[3], m_leave[3];  // for each axis a place among the six floats of a box
  mutable double m_t = FLT_MAX;
  mutable double m_u = 0, m_v = 0;
};

// Four rays from one origin, traced at once: number i belongs to bit i and lane i. Each keeps the
// parameter of its nearest hit.
class QuadRay {
 public:
  // Unless they look for the nearest hit, rays are done at their first.
  QuadRay(const krLinear::PointFlt& origin, const krLinear::VectorFlt& d0,
          const krLinear::VectorFlt& d1, const krLinear::VectorFlt& d2,
          const krLinear::VectorFlt& d3, bool findNearestHit);

  const krLinear::VectorFlt& meanDirection() const { return m_meanDirection; }
  bool allRaysTerminated() const { return !m_findNearestHit && m_hits == 15; }
  bool triHit(int ray) const { return m_hits >> ray & 1; }
  float triIntersectionRayParam(int ray) const { return m_t[ray]; }  // the largest float: no hit
  // Whether the nearest hit is on a back face. Where two faces lie on each other, the back counts.
  bool hitsBack(int ray) const { return m_backs >> ray & 1; }

  // The rays that cross the box before their nearest hit and are not done, one bit for each.
  void intersect(const BoundingBox& box, krUtil::BitField32& crossing) const;
  int crossing(const BoundingBox& box) const {
    __m128 near = _mm_setzero_ps(), far = m_t;
    cut(box.min[0], box.max[0], m_originX, m_inverseX, near, far);
    cut(box.min[1], box.max[1], m_originY, m_inverseY, near, far);
    cut(box.min[2], box.max[2], m_originZ, m_inverseZ, near, far);
    const int in = _mm_movemask_ps(_mm_cmplt_ps(near, far * _mm_set1_ps(Ray::kWiden)));
    return m_findNearestHit ? in : in & ~m_hits;
  }

  // Notes hits beyond the tolerance krLinear::epsilonTolFlt, as it was when the library was loaded.
  void intersect(const MeshTriangle& triangle, const MeshVertex* vertices);

  // Back faces count from this distance on. For all packets; to be set before other threads trace.
  static void setBackfaceCullDistance(float distance) { cullDistance = _mm_set1_ps(distance); }

 private:
  friend class QuadRayTracer;

  // Cuts the ranges down to what lies between two planes. A ray that runs within one of them gives
  // "not a number" there, and in this order of arguments the comparisons then change nothing.
  static void cut(float min, float max, __m128 origin, __m128 inverse, __m128& near, __m128& far) {
    const __m128 low = (_mm_set1_ps(min) - origin) * inverse;
    const __m128 high = (_mm_set1_ps(max) - origin) * inverse;
    near = _mm_max_ps(_mm_min_ps(high, low), near);
    far = _mm_min_ps(_mm_max_ps(low, high), far);
  }

  static constexpr float kTouching = 1e-3f;  // of the distance, which takes in rounding
  static __m128 eps, cullDistance;

  krLinear::VectorFlt m_meanDirection;
  int m_hits = 0, m_backs = 0;
  bool m_findNearestHit;
  krLinear::PointFlt m_origin;
  __m128 m_originX, m_originY, m_originZ;
  __m128 m_directionX, m_directionY, m_directionZ;
  __m128 m_inverseX, m_inverseY, m_inverseZ;  // plus infinity for no extent
  __m128 m_t;
};

// Moeller and Trumbore's test. With one origin, s, q and e2 * q are the same for all four rays.
inline void QuadRay::intersect(const MeshTriangle& triangle, const MeshVertex* vertices) {
  const krLinear::PointFlt a = vertices[triangle[0]];
  const krLinear::VectorFlt e1 = krLinear::PointFlt(vertices[triangle[1]]) - a;
  const krLinear::VectorFlt e2 = krLinear::PointFlt(vertices[triangle[2]]) - a;
  const krLinear::VectorFlt s = m_origin - a, q = cross(s, e1);
  const auto dot = [this](const krLinear::VectorFlt& v) {
    return _mm_set1_ps(v.x) * m_directionX + _mm_set1_ps(v.y) * m_directionY +
           _mm_set1_ps(v.z) * m_directionZ;
  };

  // (D x e2) * e1 = D * (e2 x e1), and likewise for s.
  const __m128 determinant = dot(cross(e2, e1));
  const __m128 signBit = _mm_set1_ps(-0.0f), zero = _mm_setzero_ps();
  const __m128 sign = _mm_and_ps(determinant, signBit), size = _mm_andnot_ps(signBit, determinant);
  const __m128 u = _mm_xor_ps(dot(cross(e2, s)), sign);
  const __m128 v = _mm_xor_ps(dot(q), sign);
  __m128 hits = _mm_and_ps(_mm_cmpge_ps(u, zero), _mm_cmpge_ps(v, zero));
  hits = _mm_and_ps(hits, _mm_cmple_ps(u + v, size));
  if (!_mm_movemask_ps(hits)) return;

  // Edge-on is what has a small determinant also beside its factors: small triangles are hit too.
  const __m128 lengths = _mm_sqrt_ps(m_directionX * m_directionX + m_directionY * m_directionY +
                                     m_directionZ * m_directionZ);
  const __m128 factors = lengths * _mm_set1_ps(e1.length() * e2.length());
  hits = _mm_and_ps(hits, _mm_cmpgt_ps(size, eps * _mm_min_ps(factors, _mm_set1_ps(1))));

  const __m128 t = _mm_set1_ps(e2 * q) / determinant;
  const __m128 seen = _mm_or_ps(_mm_cmpgt_ps(determinant, zero), _mm_cmpge_ps(t, cullDistance));
  hits = _mm_and_ps(hits, _mm_and_ps(_mm_cmpgt_ps(t, eps), seen));
  m_hits |= _mm_movemask_ps(hits);
  // A back may lie a little behind, a front not.
  const __m128 margin = _mm_xor_ps(_mm_set1_ps(-kTouching), sign);
  const int decisive = _mm_movemask_ps(_mm_and_ps(hits, _mm_cmplt_ps(t - m_t, t * margin)));
  m_backs = (m_backs & ~decisive) | (_mm_movemask_ps(determinant) & decisive);
  m_t = _mm_blendv_ps(m_t, _mm_min_ps(t, m_t), hits);
}

}  // namespace krGeom
