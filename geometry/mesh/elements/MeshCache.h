#pragma once

#include "kr/map.h"
#include "krGeom/CompactMesh.h"
#include "krGeom/Octree.h"
#include "krGeom/adjacency.h"

namespace krGeom {

// Hands out what algorithms derive from meshes, and keeps it until the mesh says that it has
// changed. Whoever holds a structure may go on using it after that. Belongs to one thread at a
// time, which also changes the meshes.
//
// An assignment such as `mesh = saved` says nothing: call `mesh.modified` after it, or the cache
// goes on with what was there before.
class MeshCache {
 public:
  virtual ~MeshCache() = default;

  kr::Reference<MeshAdjTris> getAdjTris(const CompactMesh& mesh);
  kr::Reference<MeshAdjVertices> getAdjVertices(const CompactMesh& mesh);
  // Over the vertices. The size is the number of points in a leaf, 16 for 0 or less; it counts only
  // if there is no octree yet.
  kr::Reference<Octree> getOctree(const CompactMesh& mesh, int size);
  kr::Reference<OctreeTris> getOctreeTris(const CompactMesh& mesh);
  kr::Reference<OctreeLines> getOctreeLines(const CompactMesh& mesh);
  kr::Reference<MeshBoundaries> getBoundaries(const CompactMesh& mesh);

 protected:
  // What is kept, null for nothing.
  virtual kr::Reference<MeshAdjTris> getAdjTrisImpl(const CompactMesh& mesh) = 0;
  virtual kr::Reference<MeshAdjVertices> getAdjVerticesImpl(const CompactMesh& mesh) = 0;
  virtual kr::Reference<Octree> getOctreeImpl(const CompactMesh& mesh) = 0;
  virtual kr::Reference<OctreeTris> getOctreeTrisImpl(const CompactMesh& mesh) = 0;
  virtual kr::Reference<OctreeLines> getOctreeLinesImpl(const CompactMesh& mesh) = 0;
  virtual kr::Reference<MeshBoundaries> getBoundariesImpl(const CompactMesh& mesh) = 0;
  virtual void setAdjTrisImpl(const CompactMesh& mesh, kr::Reference<MeshAdjTris> tris) = 0;
  virtual void setAdjVerticesImpl(const CompactMesh& mesh,
                                  kr::Reference<MeshAdjVertices> vertices) = 0;
  virtual void setOctreeImpl(const CompactMesh& mesh, kr::Reference<Octree> octree) = 0;
  virtual void setOctreeTrisImpl(const CompactMesh& mesh, kr::Reference<OctreeTris> tris) = 0;
  virtual void setOctreeLinesImpl(const CompactMesh& mesh, kr::Reference<OctreeLines> lines) = 0;
  virtual void setBoundariesImpl(const CompactMesh& mesh,
                                 kr::Reference<MeshBoundaries> boundaries) = 0;
};

class SimpleMeshCache : public MeshCache {
 public:
  SimpleMeshCache() = default;
  SimpleMeshCache(const SimpleMeshCache&) = delete;
  SimpleMeshCache& operator=(const SimpleMeshCache&) = delete;

  void clear();

 protected:
  kr::Reference<MeshAdjTris> getAdjTrisImpl(const CompactMesh& mesh) override;
  kr::Reference<MeshAdjVertices> getAdjVerticesImpl(const CompactMesh& mesh) override;
  kr::Reference<Octree> getOctreeImpl(const CompactMesh& mesh) override;
  kr::Reference<OctreeTris> getOctreeTrisImpl(const CompactMesh& mesh) override;
  kr::Reference<OctreeLines> getOctreeLinesImpl(const CompactMesh& mesh) override;
  kr::Reference<MeshBoundaries> getBoundariesImpl(const CompactMesh& mesh) override;
  void setAdjTrisImpl(const CompactMesh& mesh, kr::Reference<MeshAdjTris> tris) override;
  void setAdjVerticesImpl(const CompactMesh& mesh,
                          kr::Reference<MeshAdjVertices> vertices) override;
  void setOctreeImpl(const CompactMesh& mesh, kr::Reference<Octree> octree) override;
  void setOctreeTrisImpl(const CompactMesh& mesh, kr::Reference<OctreeTris> tris) override;
  void setOctreeLinesImpl(const CompactMesh& mesh, kr::Reference<OctreeLines> lines) override;
  void setBoundariesImpl(const CompactMesh& mesh,
                         kr::Reference<MeshBoundaries> boundaries) override;

 private:
  struct MeshCacheEntry {
    kr::Reference<MeshAdjTris> adjTris;
    kr::Reference<MeshAdjVertices> adjVertices;
    kr::Reference<Octree> octree;
    kr::Reference<OctreeTris> octreeTris;
    kr::Reference<OctreeLines> octreeLines;
    kr::Reference<MeshBoundaries> boundaries;
  };
  MeshCacheEntry& getEntry(const CompactMesh& mesh);
  void entityDeleted(Entity* entity);
  void entityModified(EntityModification& modification);

  // An entry stays, with its connections, until its mesh dies.
  kr::map<const Entity*, MeshCacheEntry> m_entries;
  krRTB::SignalClient m_client;
};

}  // namespace krGeom
