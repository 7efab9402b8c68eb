#include "occlusion/Octree.h"

#include "geometry/mesh/queries/OctreePartition.h"
#include "occlusion/Options.h"

namespace krOcclusion {

void Octree::initialize(const krGeom::CompactMesh* mesh, int maxVerticesPerVoxel) {
  if (!mesh) return;
  m_tracer.reset();
  m_mesh = mesh;
  computeOctree(maxVerticesPerVoxel);
  computeOctreeTris();
}

void Octree::computeOctree(int maxVerticesPerVoxel) {
  krLinear::Range3d range;
  m_mesh->getBoundingBox(range);
  krGeom::BoundingBox box = range;
  box.scale(1.001f);  // so that no vertex lies on a wall
  m_octree = std::make_unique<krGeom::Octree>(m_mesh->getNumVertices(), m_mesh->getVerticesRaw(),
                                              box, true, maxVerticesPerVoxel);
  debugChannel().print("Octree: partition in %.2f seconds.\n", m_octree->partitionTime());
  debugChannel().print("Octree: %d KB used.\n", m_octree->numBytesUsed() / 1024);
}

void Octree::computeOctreeTris() {
  m_tris = std::make_unique<krGeom::OctreeTris>();
  krGeom::computeOctreeTris(*m_mesh, *m_octree, *m_tris);
  if (!debugChannel().enabled()) return;
  long sum = 0;
  int most = 0;
  for (int voxel = 0; voxel < m_tris->numVoxels(); ++voxel) {
    sum += m_tris->numTris(voxel);
    most = std::max(most, m_tris->numTris(voxel));
  }
  debugChannel().print("OctreeTris:  %d tris/voxel avg (%d max).\n",
                       int(sum / std::max(m_tris->numVoxels(), 1)), most);
  debugChannel().print("OctreeTris: %d KB used.\n", m_tris->numBytesUsed() / 1024);
}

krGeom::QuadRayTracer Octree::makeTracer() const {
  const std::lock_guard lock(m_tracerMutex);
  if (!m_tracer) m_tracer = std::make_unique<krGeom::QuadRayTracer>(*m_octree, *m_tris, m_mesh);
  return *m_tracer;
}

}  // namespace krOcclusion
