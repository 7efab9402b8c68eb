// The side follows from the normal at the closest point of the mesh, one search in the octree for
// each question. Where that point lies on an edge or a corner, no triangle's own normal tells, but
// their mean weighted by angle does.

#include "geometry/mesh/queries/MeshPtInside.h"

#include <algorithm>
#include <cfloat>
#include <span>

#include "geometry/mesh/elements/MeshTriangles.h"
#include "geometry/mesh/measuring/MeshMeasures.h"
#include "geometry/space/BoxTests.h"
#include "geometry/space/OctreeIterators.h"
#include "geometry/space/RayTriangle.h"
#include "krLinear/operations.h"
#include "krOS/StopWatch.h"

namespace krGeom {
namespace {

using krLinear::Point;
using krLinear::Vector;

// Zero for a triangle without area.
Vector outwardNormal(const CompactMesh& mesh, int triangle) {
  constexpr double kOpposite = -0.7;  // 135 degrees; averaging at sharp corners doesn't get there
  const MeshTriangle& corners = mesh.getTriangles()[triangle];
  const Vector normal = trueTriNormal(mesh.getVerticesRaw(), corners);
  const auto isOpposite = [&](int v) {
    return Vector(krLinear::VectorFlt(mesh.getNormals()[v])) * normal < kOpposite;
  };
  return mesh.getNormals() && std::ranges::all_of(corners.vertices, isOpposite) ? -normal : normal;
}

// The angle that a triangle fills around a point on its rim; 0 for other points.
double angleAround(const Point& p, const CompactMesh& mesh, int triangle, double tolerance) {
  const auto corner = [&](int i) {
    return cornerPoint(mesh.getVerticesRaw(), mesh.getTriangles()[triangle][i % 3]);
  };
  double filled = 0;
  for (int i = 0; i < 3; ++i) {
    const Point a = corner(i), b = corner(i + 1), c = corner(i + 2);
    if (distance(p, a) <= tolerance) return angle((b - a).normalized(), (c - a).normalized());
    const Point foot = krLinear::ParamLine(a, b - a).projectBounded(p, 0, 1);
    if (distance(p, foot) <= tolerance) filled = std::numbers::pi;
  }
  return filled;
}

}  // namespace

MeshPtInside::MeshPtInside(const CompactMesh& mesh, const Octree& octree, const OctreeTris& tris,
                           double tolerance)
    : m_mesh(&mesh),
      m_octree(&octree),
      m_tris(&tris),
      m_closestPoint(mesh, octree, tris),
      m_tolerance(tolerance) {
  meshBoundingBox(mesh, m_box);
  m_reach = m_box;
  if (tolerance > 0) m_reach.extend(float(tolerance));
}

MeshPtInside::Result MeshPtInside::evaluate(const krLinear::Point& p) {
  const krLinear::PointFlt place(p);
  if (!contains(m_reach, place)) return kOutside;
  MeshCoord coord;
  const double distance = m_closestPoint.compute(p, &coord);
  if (!coord.valid()) return kOutside;
  if (m_tolerance > distance) return kOnSurface;
  if (!contains(m_box, place)) return kOutside;  // also beyond a hole
  const Point q = coord.evaluate(m_mesh->getVertices(), m_mesh->getTriangles());
  const Vector away = p - q;
  Vector normal = outwardNormal(*m_mesh, coord.triangle);
  constexpr double kSquare = 1 - 1e-6;  // then p lies over the triangle, not beside it
  if (std::abs(away * normal) < kSquare * away.length()) normal = outwardAt(q, coord.triangle);
  return away * normal > 0 ? kOutside : kInside;
}

// The angle-weighted pseudonormal (Baerentzen and Aanaes) at a point of the triangle. Neighbours
// are found by place, so that vertices may be doubled along sharp edges.
Vector MeshPtInside::outwardAt(const Point& p, int triangle) const {
  BoundingBox box;
  meshTriBoundingBox(m_mesh->getVertices(), m_mesh->getTriangles()[triangle], box);
  double tolerance = 0;  // how far rounding to floats can move a neighbour's edge
  for (int i = 0; i < 3; ++i) {
    tolerance = std::max<double>(
        {tolerance, FLT_EPSILON * std::abs(box.min[i]), FLT_EPSILON * std::abs(box.max[i])});
  }
  kr::vector<int> near;
  const Sphere around(p, 4 * tolerance);
  for (OctreeSphereIntersectIt it(*m_octree, around); it.valid(); it.next()) {
    const int leaf = it.get().voxel();
    for (const int t : std::span(m_tris->firstTri(leaf), m_tris->numTris(leaf))) near.append(t);
  }
  std::sort(near.begin(), near.end());
  near.erase(std::unique(near.begin(), near.end()), near.end());
  Vector sum;
  for (const int t : near) {
    const double weight = angleAround(p, *m_mesh, t, tolerance);
    if (weight > 0) sum += outwardNormal(*m_mesh, t) * weight;
  }
  return sum == Vector::zero ? outwardNormal(*m_mesh, triangle) : sum;
}

// Looks at the triangles around the vertices in the frustum first. A large one may have all its
// corners elsewhere.
bool meshRayIntersect(const CompactMesh& mesh, const Octree& octree, const MeshAdjTris& adjacency,
                      const Frustum& frustum, krLinear::PointFlt& hit, int* triangle) {
  krOS::StopWatch watch;
  watch.start();
  const krLinear::Line ray = frustum.getRay();
  BitVector isTested(mesh.getNumTriangles());
  const auto test = [&](int t) {
    if (isTested.isBitSet(t)) return false;
    isTested.setBit(t);
    if (!meshRayTriIntersect(mesh, t, ray, hit)) return false;
    if (triangle) *triangle = t;
    debugChannel().print("meshRayIntersect:  (%f,%f,%f) %f s\n", hit.x, hit.y, hit.z, watch.stop());
    return true;
  };
  for (OctreeIntersectIt it(octree, frustum); it.valid(); it.next()) {
    const int* vertices = octree.pointIndices() + it.get().firstPoint();
    for (int i = 0; i < it.get().numPoints(); ++i) {
      const int* around = adjacency.triIndices(vertices[i]);
      if (std::any_of(around, around + adjacency.numTris(vertices[i]), test)) return true;
    }
  }
  for (int t = 0; t < mesh.getNumTriangles(); ++t) {
    if (test(t)) return true;
  }
  debugChannel().print("meshRayIntersect:  no intersection %f s\n", watch.stop());
  return false;
}

bool meshRayTriIntersect(const CompactMesh& mesh, int triangle, const krLinear::Line& ray,
                         krLinear::PointFlt& hit) {
  const auto corner = [&](int i) {
    return &mesh.getVertices()[mesh.getTriangles()[triangle][i]].x;
  };
  const krLinear::PointFlt origin(ray.origin);
  double t, u, v;
  if (!intersectRayTriangle(&ray.direction.x, &origin.x, corner(0), corner(1), corner(2), t, u,
                            v) ||
      t < 0)
    return false;
  hit = krLinear::PointFlt(ray.eval(t));
  return true;
}

bool meshRayTriIntersect(const CompactMesh& mesh, int triangle, const krLinear::Line& ray,
                         krLinear::Point& hit) {
  krLinear::PointFlt p;
  if (!meshRayTriIntersect(mesh, triangle, ray, p)) return false;
  hit = krLinear::Point(p);
  return true;
}

}  // namespace krGeom
