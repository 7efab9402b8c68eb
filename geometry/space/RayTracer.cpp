#include "geometry/space/RayTracer.h"

#include <bit>

#include "geometry/mesh/elements/MeshTriangles.h"

namespace krGeom {

// Each ray goes down the octree by itself and tries the boxes of eight cells at once (the slab test
// of Kay and Kajiya). The boxes are tight, so a ray that leaves a surface is soon clear of them.
// Triangles in several leaves are tried in each: that costs less than to remember them.

namespace {

using Floats = TriangleCells::Floats;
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

// Around what the triangles have in the leaf, with room for the rounding of a hit near its sides.
BoundingBox boxOfLeaf(const OctreeIterator& leaf, const OctreeTris& tris, const CompactMesh& mesh) {
  BoundingBox sum, box;
  for (const int t : std::span(tris.firstTri(leaf.voxel()), tris.numTris(leaf.voxel()))) {
    meshTriBoundingBox(mesh.getVertices(), mesh.getTriangles()[t], box);
    sum.extend(box);
  }
  if (!sum.isValid()) return sum;
  for (int i = 0; i < 3; ++i) {
    const float room = 4 * FLT_EPSILON * std::max(std::abs(leaf.min[i]), std::abs(leaf.max[i]));
    sum.min[i] = std::max(sum.min[i], leaf.min[i]) - room;
    sum.max[i] = std::min(sum.max[i], leaf.max[i]) + room;
  }
  return sum;
}

}  // namespace

TriangleCells::TriangleCells(const Octree& octree, const OctreeTris& tris, const CompactMesh& mesh)
    : m_starts(tris.numVoxels() + 1) {
  copyTriangles(tris, mesh);
  m_root = addCell(octree.getRoot(), tris, mesh);
}

// A cell with triangles in just one of its parts is that part.
TriangleCells::Cell TriangleCells::addCell(const OctreeIterator& cell, const OctreeTris& tris,
                                           const CompactMesh& mesh) {
  if (cell.isLeaf()) return {~cell.voxel(), boxOfLeaf(cell, tris, mesh)};
  Node node;
  Cell whole{};
  int numFilled = 0;
  for (int k = 0; k < 8; ++k) {
    OctreeIterator child = cell;
    const Cell part = child.descend(k) ? addCell(child, tris, mesh) : Cell();
    for (int i = 0; i < 3; ++i) {
      node.planes[i][k] = part.box.min[i];
      node.planes[i + 3][k] = part.box.max[i];
    }
    node.cells[k] = part.number;
    if (!part.box.isValid()) continue;
    ++numFilled;
    whole.number = part.number;
    whole.box.extend(part.box);
  }
  if (numFilled < 2) return whole;
  m_nodes.append(node);
  return {m_nodes.size() - 1, whole.box};
}

template <class Visit>
void TriangleCells::walk(const krLinear::PointFlt& origin, const krLinear::VectorFlt& inverse,
                         float reach, Pending* stack, const Visit& visit) const {
  if (!m_root.box.isValid() ||
      std::isnan(origin.asVector() * origin.asVector() + inverse * inverse))
    return;
  const auto from = spread(origin.x, origin.y, origin.z),
             by = spread(inverse.x, inverse.y, inverse.z);
  const int backX = inverse.x < 0, backY = inverse.y < 0, backZ = inverse.z < 0;
  // Lane k is to hold the part that the ray comes to in k-th place.
  const int nearest = backX | backY << 1 | backZ << 2;
  const __m256i order = _mm256_setr_epi32(0, 1, 2, 3, 4, 5, 6, 7) ^ _mm256_set1_epi32(nearest);
  Pending* top = stack;
  for (*top++ = {m_root.number, 0}; top != stack;) {
    const auto [cell, cellNear] = *--top;
    if (cellNear > reach) continue;
    if (cell < 0) {
      reach = visit(~cell);
      if (reach < 0) return;
      continue;
    }
    const Node& node = m_nodes[cell];
    Floats near{}, far = _mm256_set1_ps(reach);
    // Within a plane the product is not a number, which as the first argument lets the other pass.
    const auto cut = [&](int axis, int back, Floats start, Floats factor) {
      near = _mm256_max_ps((node.planes[axis + 3 * back] - start) * factor, near);
      far = _mm256_min_ps((node.planes[axis + 3 - 3 * back] - start) * factor, far);
    };
    cut(0, backX, from.x, by.x), cut(1, backY, from.y, by.y), cut(2, backZ, from.z, by.z);
    const __m256 meets = _mm256_cmp_ps(near, far * Ray::kWiden, _CMP_LE_OQ);
    for (unsigned left = _mm256_movemask_ps(_mm256_permutevar8x32_ps(meets, order)); left;) {
      const int last = std::bit_width(left) - 1, k = last ^ nearest;
      left ^= 1u << last;
      *top++ = {node.cells[k], near[k]};
    }
  }
}

void TriangleCells::copyTriangles(const OctreeTris& tris, const CompactMesh& mesh) {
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
  for (int ray = 0; ray < 4; ++ray) {
    const auto reach = [&] {
      return !rays.m_findNearestHit && rays.triHit(ray) ? -1 : rays.m_t[ray];
    };
    const krLinear::VectorFlt inverse(rays.m_inverseX[ray], rays.m_inverseY[ray],
                                      rays.m_inverseZ[ray]);
    m_cells->walk(rays.m_origin, inverse, reach(), m_stack.data(), [&](int leaf) {
      intersectLeaf(leaf, ray, rays);
      return reach();
    });
  }
}

// Sorts out most triangles by the same terms as QuadRay::intersect, which then tries the others.
void QuadRayTracer::intersectLeaf(int voxel, int ray, QuadRay& rays) {
  const auto origin = spread(rays.m_origin.x, rays.m_origin.y, rays.m_origin.z);
  const auto d = spread(rays.m_directionX[ray], rays.m_directionY[ray], rays.m_directionZ[ray]);
  int first = 0;
  for (const TriangleCells::Block& block : m_cells->blocks(voxel)) {
    const auto s = origin - block.a;
    const auto hits =
        passes(crossOf(block.e2, block.e1) * d, crossOf(block.e2, s) * d, crossOf(s, block.e1) * d);
    for (int left = _mm256_movemask_ps(__m256(hits)); left; left &= left - 1) {
      rays.intersect(m_triangles[m_tris.firstTri(voxel)[first + __builtin_ctz(left)]], m_vertices);
    }
    first += 8;
  }
}

bool RayTracer::intersect(const krLinear::PointFlt& origin, const krLinear::Vector& direction) {
  const Ray ray(origin, direction);
  bool found = false;
  m_cells->walk(origin, ray.m_inverse, FLT_MAX, m_stack.data(), [&](int leaf) {
    found |= intersectLeaf(leaf, ray);
    return found && !m_findNearestHit ? -1 : float(ray.m_t);
  });
  m_distance = m_findNearestHit ? ray.m_t : FLT_MAX;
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
  for (const TriangleCells::Block& block : m_cells->blocks(voxel)) {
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

}  // namespace krGeom
