#include "geometry/space/RayTracer.h"

namespace krGeom {

// Both tracers go down the octree with the stretch of each ray that lies in a cell. The planes that
// cut a cell also cut the stretch, so its eight parts cost three products together, and neighbours
// share their borders exactly: no ray slips through between them. Cells are visited from front to
// back and passed over when they begin beyond a hit. Triangles in several leaves are tried in each:
// that costs less than to remember them.

namespace {

// The corner where the planes meet that cut the cell. Where it isn't cut, that is its upper side.
const float* cutPlanes(const OctreeIterator& cell, OctreeIterator& lowest) {
  lowest = cell;
  lowest.descend(0);
  return lowest.max;
}

using Floats = LeafTriangles::Floats;
using Doubles = double __attribute__((vector_size(32)));

krLinear::BasicVector<Floats> spread(float x, float y, float z) {
  return {_mm256_set1_ps(x), _mm256_set1_ps(y), _mm256_set1_ps(z)};
}

// The lower or the upper four.
krLinear::BasicVector<Doubles> widen(const krLinear::BasicVector<Floats>& v, int half) {
  const auto widen = [half](const Floats& x) {
    return _mm256_cvtps_pd(_mm_load_ps(reinterpret_cast<const float*>(&x) + 4 * half));
  };
  return {widen(v.x), widen(v.y), widen(v.z)};
}

// For each lane whether the line passes the triangle, given Moeller and Trumbore's terms: all bits
// or none. Also true for some that are seen edge-on.
template <class T>
auto passes(const T& determinant, const T& u, const T& v) {
  const auto back = determinant < 0;
  const T frontU = back ? -u : u, frontV = back ? -v : v;
  return (frontU >= 0) & (frontV >= 0) & (frontU + frontV <= (back ? -determinant : determinant));
}

}  // namespace

LeafTriangles::LeafTriangles(const OctreeTris& tris, const CompactMesh& mesh)
    : m_starts(tris.numVoxels() + 1) {
  for (int leaf = 0; leaf < tris.numVoxels(); ++leaf) {
    m_starts[leaf + 1] = m_starts[leaf] + (tris.numTris(leaf) + 7) / 8;
  }
  const krLinear::BasicVector<Floats> nowhere = spread(NAN, NAN, NAN);
  m_blocks.setSize(m_starts[tris.numVoxels()], Block{nowhere, nowhere, nowhere});
  const MeshVertex* vertices = mesh.getVertices();
  for (int leaf = 0; leaf < tris.numVoxels(); ++leaf) {
    for (int i = 0; i < tris.numTris(leaf); ++i) {
      const MeshTriangle& triangle = mesh.getTriangles()[tris.firstTri(leaf)[i]];
      const krLinear::PointFlt a = vertices[triangle[0]];
      Block& block = m_blocks[m_starts[leaf] + i / 8];
      const auto put = [i](const krLinear::VectorFlt& v, krLinear::BasicVector<Floats>& to) {
        to.x[i % 8] = v.x, to.y[i % 8] = v.y, to.z[i % 8] = v.z;
      };
      put(a.asVector(), block.a);
      put(krLinear::PointFlt(vertices[triangle[1]]) - a, block.e1);
      put(krLinear::PointFlt(vertices[triangle[2]]) - a, block.e2);
    }
  }
}

void QuadRayTracer::intersect(QuadRay& rays) {
  const krLinear::VectorFlt& d = rays.m_meanDirection;
  const int nearest = (d.x < 0) | (d.y < 0) << 1 | (d.z < 0) << 2;
  const OctreeIterator root = m_octree.getRoot();
  QuadRayCell cell{_mm_setzero_ps(), _mm_set1_ps(FLT_MAX), root};
  QuadRay::cut(root.min[0], root.max[0], rays.m_originX, rays.m_inverseX, cell.near, cell.far);
  QuadRay::cut(root.min[1], root.max[1], rays.m_originY, rays.m_inverseY, cell.near, cell.far);
  QuadRay::cut(root.min[2], root.max[2], rays.m_originZ, rays.m_inverseZ, cell.near, cell.far);
  m_stack[0] = cell;
  m_size = 1;
  while (m_size > 0) {
    const QuadRayCell current = m_stack[--m_size];
    const __m128 in = _mm_and_ps(_mm_cmple_ps(current.near, current.far * _mm_set1_ps(Ray::kWiden)),
                                 _mm_cmple_ps(current.near, rays.m_t));
    const int crossing = _mm_movemask_ps(in) & ~(rays.m_findNearestHit ? 0 : rays.m_hits);
    if (!crossing) continue;
    if (current.cell.isLeaf()) {
      intersectLeaf(current.cell.voxel(), crossing, rays);
      if (rays.allRaysTerminated()) return;
    } else {
      pushChildren(current, rays, nearest);
    }
  }
}

// Sorts out most triangles by the same terms as QuadRay::intersect, which then tries the others.
void QuadRayTracer::intersectLeaf(int voxel, int crossing, QuadRay& rays) {
  const auto origin = spread(rays.m_origin.x, rays.m_origin.y, rays.m_origin.z);
  const int* tris = m_tris.firstTri(voxel);
  for (const LeafTriangles::Block& block : m_leaves->blocks(voxel)) {
    const auto s = origin - block.a;
    const auto normal = crossOf(block.e2, block.e1);
    const auto p = crossOf(block.e2, s), q = crossOf(s, block.e1);
    decltype(Floats() < 0) hits{};
    for (int left = crossing; left; left &= left - 1) {
      const int ray = __builtin_ctz(left);
      const auto d = spread(rays.m_directionX[ray], rays.m_directionY[ray], rays.m_directionZ[ray]);
      hits |= passes(normal * d, p * d, q * d);
    }
    for (int left = _mm256_movemask_ps(__m256(hits)); left; left &= left - 1) {
      rays.intersect(m_triangles[tris[__builtin_ctz(left)]], m_vertices);
    }
    tris += 8;
  }
}

void QuadRayTracer::pushChildren(const QuadRayCell& parent, const QuadRay& rays, int nearest) {
  OctreeIterator lowest;
  const float* planes = cutPlanes(parent.cell, lowest);
  const __m128 infinite = _mm_set1_ps(HUGE_VALF);
  const __m128 origins[] = {rays.m_originX, rays.m_originY, rays.m_originZ};
  const __m128 inverses[] = {rays.m_inverseX, rays.m_inverseY, rays.m_inverseZ};
  __m128 near[3][2], far[3][2];  // of the lower and the upper half along each axis
  for (int i = 0; i < 3; ++i) {
    const __m128 t = (_mm_set1_ps(planes[i]) - origins[i]) * inverses[i];
    near[i][0] = _mm_blendv_ps(-infinite, t, inverses[i]);
    far[i][0] = _mm_blendv_ps(t, infinite, inverses[i]);
    near[i][1] = _mm_blendv_ps(t, -infinite, inverses[i]);
    far[i][1] = _mm_blendv_ps(infinite, t, inverses[i]);
  }
  // What is not a number, as the first argument, lets the other pass.
  for (int k = 7; k >= 0; --k) {
    const int child = k ^ nearest, x = child & 1, y = child >> 1 & 1, z = child >> 2;
    const __m128 enter =
        _mm_max_ps(near[0][x], _mm_max_ps(near[1][y], _mm_max_ps(near[2][z], parent.near)));
    const __m128 leave =
        _mm_min_ps(far[0][x], _mm_min_ps(far[1][y], _mm_min_ps(far[2][z], parent.far)));
    if (!_mm_movemask_ps(_mm_cmple_ps(enter, leave * _mm_set1_ps(Ray::kWiden)))) continue;
    QuadRayCell& cell = m_stack[m_size];
    cell = {enter, leave, parent.cell};
    m_size += cell.cell.descend(child) && !isEmptyLeaf(cell.cell);
  }
}

bool RayTracer::intersect(const krLinear::PointFlt& origin, const krLinear::Vector& direction) {
  const Ray ray(origin, direction);
  m_distance = FLT_MAX;
  int nearest = 0;
  const OctreeIterator root = m_octree.getRoot();
  const float* planes = root.min;  // all six
  RayCell cell{root, 0, FLT_MAX};
  for (int i = 0; i < 3; ++i) {
    const float enter = (planes[ray.m_enter[i]] - origin[i]) * ray.m_inverse[i];
    const float leave = (planes[ray.m_leave[i]] - origin[i]) * ray.m_inverse[i];
    cell.near = enter > cell.near ? enter : cell.near;
    cell.far = leave < cell.far ? leave : cell.far;
    nearest |= (ray.m_inverse[i] < 0) << i;
  }
  if (!(cell.near <= cell.far * Ray::kWiden)) return false;
  m_stack[0] = cell;
  m_size = 1;
  bool found = false;
  while (m_size > 0) {
    const RayCell current = m_stack[--m_size];
    if (current.near > ray.m_t) continue;
    if (!current.cell.isLeaf()) {
      pushChildren(current, ray, nearest);
    } else if (intersectLeaf(current.cell.voxel(), ray)) {
      found = true;
      if (!m_findNearestHit) return true;
    }
  }
  if (found) m_distance = ray.m_t;
  return found;
}

// Sorts out most triangles by the same terms as intersectRayTriangle, which then tries the others.
bool RayTracer::intersectLeaf(int voxel, const Ray& ray) {
  const auto origin = spread(ray.m_origin.x, ray.m_origin.y, ray.m_origin.z);
  const krLinear::BasicVector<Doubles> d(_mm256_set1_pd(ray.m_direction.x),
                                         _mm256_set1_pd(ray.m_direction.y),
                                         _mm256_set1_pd(ray.m_direction.z));
  const int* tris = m_tris.firstTri(voxel);
  bool found = false;
  for (const LeafTriangles::Block& block : m_leaves->blocks(voxel)) {
    const auto fromCorner = origin - block.a;
    for (int half = 0; half < 2; ++half) {
      const auto e1 = widen(block.e1, half), s = widen(fromCorner, half);
      const auto p = crossOf(d, widen(block.e2, half));
      const auto hits = passes(e1 * p, s * p, d * crossOf(s, e1));
      for (int left = _mm256_movemask_pd(__m256d(hits)); left; left &= left - 1) {
        if (!ray.intersects(m_triangles[tris[4 * half + __builtin_ctz(left)]], m_vertices))
          continue;
        if (!m_findNearestHit) return true;
        found = true;
      }
    }
    tris += 8;
  }
  return found;
}

// All eight parts at once. Bit i of part k tells whether it lies behind the plane across axis i.
void RayTracer::pushChildren(const RayCell& parent, const Ray& ray, int nearest) {
  OctreeIterator lowest;
  const float* planes = cutPlanes(parent.cell, lowest);
  const __m256 infinite = _mm256_set1_ps(HUGE_VALF);
  __m256 near = _mm256_set1_ps(parent.near), far = _mm256_set1_ps(parent.far);
  const auto cut = [&](int axis, __m256 isBehind) {
    const __m256 t = _mm256_set1_ps((planes[axis] - ray.m_origin[axis]) * ray.m_inverse[axis]);
    near = _mm256_max_ps(_mm256_blendv_ps(-infinite, t, isBehind), near);
    far = _mm256_min_ps(_mm256_blendv_ps(t, infinite, isBehind), far);
  };
  cut(0, _mm256_setr_ps(0, -1, 0, -1, 0, -1, 0, -1));
  cut(1, _mm256_setr_ps(0, 0, -1, -1, 0, 0, -1, -1));
  cut(2, _mm256_setr_ps(0, 0, 0, 0, -1, -1, -1, -1));
  unsigned crossed =
      _mm256_movemask_ps(_mm256_cmp_ps(near, far * _mm256_set1_ps(Ray::kWiden), _CMP_LE_OQ));
  alignas(32) float nears[8], fars[8];
  _mm256_store_ps(nears, near);
  _mm256_store_ps(fars, far);
  while (crossed) {
    const int k = 31 - __builtin_clz(crossed);
    crossed ^= 1u << k;
    RayCell& cell = m_stack[m_size];
    cell = {parent.cell, nears[k], fars[k]};
    m_size += cell.cell.descend(k ^ nearest) && !isEmptyLeaf(cell.cell);
  }
}

}  // namespace krGeom
