#include "geometry/space/RayTracer.h"

namespace krGeom {

QuadRayTracer::QuadRayTracer(const Octree& octree, const OctreeTris& tris, const CompactMesh* mesh)
    : m_leaf(octree),
      m_seen(mesh->getNumTriangles()),
      m_tris(tris),
      m_vertices(mesh->getVertices()),
      m_triangles(mesh->getTriangles()) {}

void QuadRayTracer::intersect(QuadRay& rays) {
  m_seen.clear();
  for (m_leaf.reset(rays, false); m_leaf.valid(); m_leaf.next()) {
    const int voxel = m_leaf.get().voxel();
    const int* tris = m_tris.firstTri(voxel);
    for (int i = 0; i < m_tris.numTris(voxel); ++i) {
      if (!m_seen.mark(tris[i])) continue;
      rays.intersect(m_triangles[tris[i]], m_vertices);
      if (rays.allRaysTerminated()) return;
    }
  }
}

RayTracer::RayTracer(const Octree& octree, const OctreeTris& tris, const CompactMesh* mesh)
    : m_leaf(octree),
      m_seen(mesh->getNumTriangles()),
      m_tris(tris),
      m_vertices(mesh->getVertices()),
      m_triangles(mesh->getTriangles()) {}

bool RayTracer::intersect(const krLinear::PointFlt& origin, const krLinear::Vector& direction) {
  const Ray ray(origin, direction);
  m_seen.clear();
  m_distance = FLT_MAX;
  bool found = false;
  for (m_leaf.reset(ray); m_leaf.valid(); m_leaf.next()) {
    if (found && !ray.intersects(m_leaf.get(), 0, std::nextafter(float(m_distance), FLT_MAX))) {
      continue;
    }
    const int voxel = m_leaf.get().voxel();
    const int* tris = m_tris.firstTri(voxel);
    for (int i = 0; i < m_tris.numTris(voxel); ++i) {
      if (!m_seen.mark(tris[i]) || !ray.intersects(m_triangles[tris[i]], m_vertices)) continue;
      if (!m_findNearestHit) return true;
      m_distance = ray.triIntersectionRayParam();
      found = true;
    }
  }
  return found;
}

}  // namespace krGeom
