/*
 * Sets up single rays and packets of four for the box and triangle tests, most of which are inline
 * in the header. The constructors work out the inverse directions once, so that a box test needs
 * no division. A single ray also records its nearest triangle here.
 */
#include "geometry/space/Ray.h"

#include "geometry/space/RayTriangle.h"

namespace krGeom {

using krLinear::PointFlt;
using krLinear::Vector;
using krLinear::VectorFlt;

Ray::Ray(const PointFlt& origin, const Vector& direction)
    : m_origin(origin),
      m_direction(direction),
      m_inverse(float(1 / direction.x), float(1 / direction.y), float(1 / direction.z)) {
  for (int i = 0; i < 3; ++i) {
    // The floats of a box are its minimum, 0 to 2, and its maximum, 3 to 5. A ray that runs
    // backwards on an axis enters at the maximum.
    m_enter[i] = m_inverse[i] < 0 ? i + 3 : i;
    m_leave[i] = m_inverse[i] < 0 ? i : i + 3;
  }
}

bool Ray::intersects(const MeshTriangle& triangle, const MeshVertex* vertices) const {
  double t, u, v;
  if (!intersectRayTriangle(&m_direction.x, &m_origin.x, &vertices[triangle[0]].x,
                            &vertices[triangle[1]].x, &vertices[triangle[2]].x, t, u, v) ||
      !(t > krLinear::epsilonTolFlt)) {
    return false;
  }
  // A farther hit is still reported as one, but leaves the nearest in place.
  if (t < m_t) {
    m_t = t;
    m_u = u;
    m_v = v;
  }
  return true;
}

__m128 QuadRay::eps = _mm_set1_ps(krLinear::epsilonTolFlt);
// Must stay below eps, from which it is initialized.
__m128 QuadRay::cullDistance = QuadRay::eps;

// Turns minus infinity, as from a direction of -0, into plus infinity. In cut, a ray within the
// lower plane would otherwise get minus infinity as its far end and miss the box.
static __m128 invert(__m128 d) {
  const __m128 infinite = _mm_set1_ps(HUGE_VALF), inverse = _mm_set1_ps(1) / d;
  return _mm_blendv_ps(inverse, infinite, _mm_cmpeq_ps(inverse, -infinite));
}

QuadRay::QuadRay(const PointFlt& origin, const VectorFlt& d0, const VectorFlt& d1,
                 const VectorFlt& d2, const VectorFlt& d3, bool findNearestHit)
    : m_meanDirection((d0 + d1 + d2 + d3) * 0.25f),
      m_findNearestHit(findNearestHit),
      m_origin(origin),
      m_originX(_mm_set1_ps(origin.x)),
      m_originY(_mm_set1_ps(origin.y)),
      m_originZ(_mm_set1_ps(origin.z)),
      m_directionX(_mm_setr_ps(d0.x, d1.x, d2.x, d3.x)),
      m_directionY(_mm_setr_ps(d0.y, d1.y, d2.y, d3.y)),
      m_directionZ(_mm_setr_ps(d0.z, d1.z, d2.z, d3.z)),
      m_inverseX(invert(m_directionX)),
      m_inverseY(invert(m_directionY)),
      m_inverseZ(invert(m_directionZ)),
      m_t(_mm_set1_ps(FLT_MAX)) {}

void QuadRay::intersect(const BoundingBox& box, krUtil::BitField32& crossing) const {
  const int rays = this->crossing(box);
  // Clears the bits of rays that miss as well as setting the others.
  for (int i = 0; i < 4; ++i) crossing.setBit(i, rays >> i & 1);
}

}  // namespace krGeom
