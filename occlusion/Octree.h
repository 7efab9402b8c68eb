#pragma once

#include <memory>
#include <mutex>

#include "geometry/space/RayTracer.h"

namespace krOcclusion {

// The triangles of a mesh, sorted for rays and searches. Once it is initialized any number of
// threads and bakes may read it.
class Octree {
 public:
  // The mesh is borrowed and must stay as it is. Null changes nothing.
  void initialize(const krGeom::CompactMesh* mesh, int maxVerticesPerVoxel);

  bool isEmpty() const { return !m_mesh; }
  // The rest is for one that isn't empty.
  const krGeom::Octree& octree() const { return *m_octree; }
  const krGeom::OctreeTris& tris() const { return *m_tris; }
  // For one thread. All share one copy of the triangles, which the first call makes.
  krGeom::QuadRayTracer makeTracer() const;

 private:
  void computeOctree(int maxVerticesPerVoxel);
  void computeOctreeTris();

  const krGeom::CompactMesh* m_mesh = nullptr;
  std::unique_ptr<krGeom::Octree> m_octree;
  std::unique_ptr<krGeom::OctreeTris> m_tris;
  mutable std::mutex m_tracerMutex;
  mutable std::unique_ptr<krGeom::QuadRayTracer> m_tracer;
};

}  // namespace krOcclusion
