#include "geometry/mesh/queries/MeshPtInside.h"

#include "geometry/mesh/measuring/MeshMeasures.h"
#include "geometry/mesh/elements/MeshTriangles.h"
#include "geometry/space/BoxTests.h"
#include "geometry/space/OctreeIterators.h"
#include "geometry/space/RayTriangle.h"
#include "krOS/StopWatch.h"

namespace krGeom {

MeshPtInside::MeshPtInside(const CompactMesh& mesh, const Octree& octree, const OctreeTris& tris,
                           double tolerance)
    : m_mesh(&mesh), m_closestPoint(mesh, octree, tris), m_tolerance(tolerance) {
  meshBoundingBox(mesh, m_box);
}

MeshPtInside::Result MeshPtInside::evaluate(const krLinear::Point& p) {
  if (!contains(m_box, krLinear::PointFlt(p))) return kOutside;
  MeshCoord coord;
  const double distance = m_closestPoint.compute(p, &coord);
  if (!coord.valid()) return kOutside;
  if (m_tolerance > distance) return kOnSurface;
  const MeshTriangle& corners = m_mesh->getTriangles()[coord.triangle];
  krLinear::Vector normal;
  if (const MeshNormal* normals = m_mesh->getNormals()) {
    for (int i = 0; i < 3; ++i) {
      normal += krLinear::Vector(krLinear::VectorFlt(normals[corners[i]])) * coord.w[i];
    }
  } else {
    normal = meshTriNormal(m_mesh->getVerticesRaw(), corners.vertices);
  }
  const krLinear::Point q = coord.evaluate(m_mesh->getVertices(), m_mesh->getTriangles());
  return (q - p) * normal < 0 ? kOutside : kInside;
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
