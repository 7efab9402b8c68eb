// The search goes down the octree into the nearest cell first, and leaves out those farther off
// than the best triangle so far. In a leaf boxes keep most triangles from being looked at closely.

#include "geometry/mesh/queries/MeshClosestPoint.h"

#include <immintrin.h>

#include <cfloat>
#include <cmath>

#include "geometry/mesh/measuring/MeshMeasures.h"
#include "geometry/space/OctreeIterators.h"
#include "kr/fetch.h"
#include "krLinear/operations.h"
#include "krOS/StopWatch.h"

namespace krGeom {
namespace {

using krLinear::Point;

// The nearest point so far.
struct Nearest {
  const CompactMesh& mesh;
  const Point& p;
  double distance2;
  MeshCoord* coord;
  double limit2 = HUGE_VAL;  // the nearest point is not farther off
  const __m256d pWide = _mm256_setr_pd(p.x, p.y, p.z, 0);

  // The squared distance from p to the triangle's box. Reads vertices as four floats and drops the
  // last.
  double boxDistance2(const float* a, const float* b, const float* c) const {
    const __m128 va = _mm_loadu_ps(a), vb = _mm_loadu_ps(b), vc = _mm_loadu_ps(c);
    const __m256d low = _mm256_cvtps_pd(_mm_min_ps(_mm_min_ps(va, vb), vc));
    const __m256d high = _mm256_cvtps_pd(_mm_max_ps(_mm_max_ps(va, vb), vc));
    const __m256d outside = _mm256_max_pd(low - pWide, pWide - high);
    const __m256d gap = _mm256_max_pd(_mm256_setzero_pd(), outside);
    const __m256d gap2 = gap * gap;
    return gap2[0] + gap2[1] + gap2[2];
  }

  const float* corner(int t, int i) const {
    return &mesh.getVertices()[mesh.getTriangles()[t][i]].x;
  }

  // Infinite for a triangle without area.
  double triangleDistance2(int t, MeshCoord& foot) const {
    const float *a = corner(t, 0), *b = corner(t, 1), *c = corner(t, 2);
    const Point pa(a[0], a[1], a[2]), pb(b[0], b[1], b[2]), pc(c[0], c[1], c[2]);
    if (!foot.project(pa, pb, pc, p)) return HUGE_VAL;
    return krLinear::distance2(p, foot.evaluate(pa, pb, pc));
  }

  // Finds how far the nearest point can be, by the triangle whose middle is nearest to p. Leaves
  // room for rounding, so that it never changes which triangle is found, only how many are looked
  // at closely. The box holds the mesh.
  void setLimit(const int* tris, int n, const BoundingBox& box) {
    const __m128 p3 = _mm256_cvtpd_ps(pWide * 3);
    float least = HUGE_VALF;
    int nearest = tris[0];
    for (int i = 0; i < n; ++i) {
      const __m128 offset = _mm_loadu_ps(corner(tris[i], 0)) + _mm_loadu_ps(corner(tris[i], 1)) +
                            _mm_loadu_ps(corner(tris[i], 2)) - p3;
      const __m128 square = offset * offset;
      const float middle2 = square[0] + square[1] + square[2];
      nearest = middle2 < least ? tris[i] : nearest;
      least = std::min(least, middle2);
    }
    double size2 = 0;
    for (int i = 0; i < 3; ++i) {
      size2 += double(box.min[i]) * box.min[i] + double(box.max[i]) * box.max[i];
    }
    MeshCoord foot;
    limit2 = 1.001 * triangleDistance2(nearest, foot) + 1e-20 * size2;
  }

  // Whether already the triangle's plane is farther off than the nearest point. So it is with most
  // sides of a bore when p lies near its axis. Leaves room for rounding, too, so that of triangles
  // on each other the same one is found.
  bool isPlaneFarther(int t) const {
    constexpr double kNearer = 1 + 1e-9, kOfWay = 1e-20;  // squared
    const float *a = corner(t, 0), *b = corner(t, 1), *c = corner(t, 2);
    const Point pa(a[0], a[1], a[2]);
    const krLinear::Vector normal =
        cross(Point(b[0], b[1], b[2]) - pa, Point(c[0], c[1], c[2]) - pa);
    const krLinear::Vector way = p - pa;
    const double height = way * normal;
    const double most2 = kNearer * distance2 + kOfWay * way.length2();
    return height * height > most2 * normal.length2();
  }

  void tryTriangle(int t) {
    const double gap2 = boxDistance2(corner(t, 0), corner(t, 1), corner(t, 2));
    if (!(gap2 < distance2) || gap2 > limit2) return;  // rules out most triangles
    if (isPlaneFarther(t)) return;
    MeshCoord candidate;
    const double d = triangleDistance2(t, candidate);
    if (!(d < distance2)) return;
    distance2 = d;
    candidate.triangle = t;
    if (coord) *coord = candidate;
  }
};

}  // namespace

double MeshClosestPoint::compute(const Point& p, MeshCoord* coord) const {
  Nearest nearest{*m_mesh, p, DBL_MAX, coord};
  visitNearLeaves(m_octree->getRoot(), p, nearest.distance2, [&](const OctreeIterator& leaf) {
    const int* tris = m_tris->firstTri(leaf.voxel());
    const int n = m_tris->numTris(leaf.voxel());
    // Most of the time goes into waiting for memory, so all of it is asked for at once: the
    // vertices by the leaf's points, which are known before the triangles have arrived.
    const MeshVertex* vertices = m_mesh->getVertices();
    const int* points = m_octree->pointIndices() + leaf.firstPoint();
    for (int i = 0; i < leaf.numPoints(); ++i) kr::fetch(vertices + points[i]);
    for (int i = 0; i < n; ++i) kr::fetch(m_mesh->getTriangles() + tris[i]);
    if (n > 0 && nearest.distance2 == DBL_MAX) nearest.setLimit(tris, n, m_octree->getRoot());
    for (int i = 0; i < n; ++i) nearest.tryTriangle(tris[i]);
  });
  return std::sqrt(nearest.distance2);
}

// The point of a triangle nearest to p has a corner whose squared distance from p is greater by at
// most half the square of the longest edge.
double meshClosestPoint(const CompactMesh& mesh, const Octree& octree, const MeshAdjTris& adjacency,
                        const Point& p, double edgeLength, double maxDistance2,
                        const BoundingBox* vertexBoxes, MeshCoord* coord) {
  const double margin2 = edgeLength * edgeLength / 2;
  Nearest nearest{mesh, p, maxDistance2, coord};
  double reach2 = maxDistance2 + margin2;
  visitNearLeaves(octree.getRoot(), p, reach2, [&](const OctreeIterator& leaf) {
    const int* points = octree.pointIndices() + leaf.firstPoint();
    for (int k = 0; k < leaf.numPoints(); ++k) {
      const int v = points[k];
      if (vertexBoxes && vertexBoxes[v].distance2(p) >= nearest.distance2) continue;
      const int* tris = adjacency.triIndices(v);
      for (int i = 0; i < adjacency.numTris(v); ++i) nearest.tryTriangle(tris[i]);
    }
    reach2 = nearest.distance2 + margin2;
  });
  return std::sqrt(nearest.distance2);
}

double meshClosestPoint(const CompactMesh& mesh, const Octree& octree, const MeshAdjTris& adjacency,
                        const Point& p, MeshCoord* coord) {
  return meshClosestPoint(mesh, octree, adjacency, p, meshLongestEdge(mesh), DBL_MAX, nullptr,
                          coord);
}

MeshCoord meshRayClosestPt(const CompactMesh& mesh, double tol, const Octree& octree,
                           const MeshAdjTris& adjacency, const krLinear::Line& ray,
                           const Point& p) {
  MeshCoord coord;
  meshClosestPoint(mesh, octree, adjacency, project(p, ray), tol, DBL_MAX, nullptr, &coord);
  return coord;
}

double meshClosestVertex2(const CompactMesh& mesh, const Octree& octree, const Point& p) {
  krOS::StopWatch watch;
  watch.start();
  double nearest2 = DBL_MAX;
  visitNearLeaves(octree.getRoot(), p, nearest2, [&](const OctreeIterator& leaf) {
    const int* points = octree.pointIndices() + leaf.firstPoint();
    for (int k = 0; k < leaf.numPoints(); ++k) {
      nearest2 = std::min(nearest2, distance2(p, mesh.getVertices()[points[k]].asPoint()));
    }
  });
  debugChannel().print("   meshClosestVertex: %f s\n", watch.clear());
  return nearest2;
}

}  // namespace krGeom
