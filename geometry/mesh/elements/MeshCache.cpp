#include "geometry/mesh/elements/MeshCache.h"

#include "geometry/mesh/connectivity/MeshAdjacency.h"
#include "geometry/mesh/connectivity/MeshBoundary.h"
#include "geometry/mesh/measuring/MeshMeasures.h"
#include "geometry/mesh/queries/OctreePartition.h"

namespace krGeom {

// What the cache keeps of a mesh or, if that is nothing, what `build` fills in, kept from now on.
template <class Structure, class Get, class Set, class Build>
static kr::Reference<Structure> getOrBuild(MeshCache& cache, const CompactMesh& mesh, Get get,
                                           Set set, const Build& build) {
  kr::Reference<Structure> structure = (cache.*get)(mesh);
  if (structure) return structure;
  structure = build();
  (cache.*set)(mesh, structure);
  return structure;
}

kr::Reference<MeshAdjTris> MeshCache::getAdjTris(const CompactMesh& mesh) {
  return getOrBuild<MeshAdjTris>(*this, mesh, &MeshCache::getAdjTrisImpl,
                                 &MeshCache::setAdjTrisImpl, [&] {
                                   kr::Reference<MeshAdjTris> tris(new MeshAdjTris);
                                   meshAdjTris(mesh, *tris);
                                   return tris;
                                 });
}

kr::Reference<MeshAdjVertices> MeshCache::getAdjVertices(const CompactMesh& mesh) {
  return getOrBuild<MeshAdjVertices>(*this, mesh, &MeshCache::getAdjVerticesImpl,
                                     &MeshCache::setAdjVerticesImpl, [&] {
                                       kr::Reference<MeshAdjVertices> vertices(new MeshAdjVertices);
                                       meshAdjVertices(mesh, *getAdjTris(mesh), *vertices);
                                       return vertices;
                                     });
}

kr::Reference<Octree> MeshCache::getOctree(const CompactMesh& mesh, int size) {
  return getOrBuild<Octree>(*this, mesh, &MeshCache::getOctreeImpl, &MeshCache::setOctreeImpl, [&] {
    BoundingBox box;
    meshBoundingBox(mesh, box);
    return new Octree(mesh.getNumVertices(), mesh.getVerticesRaw(), box, true,
                      size > 0 ? size : 16);
  });
}

kr::Reference<OctreeTris> MeshCache::getOctreeTris(const CompactMesh& mesh) {
  return getOrBuild<OctreeTris>(*this, mesh, &MeshCache::getOctreeTrisImpl,
                                &MeshCache::setOctreeTrisImpl, [&] {
                                  kr::Reference<OctreeTris> tris(new OctreeTris);
                                  computeOctreeTris(mesh, *getOctree(mesh, -1), *tris);
                                  return tris;
                                });
}

kr::Reference<OctreeLines> MeshCache::getOctreeLines(const CompactMesh& mesh) {
  return getOrBuild<OctreeLines>(*this, mesh, &MeshCache::getOctreeLinesImpl,
                                 &MeshCache::setOctreeLinesImpl, [&] {
                                   kr::Reference<OctreeLines> lines(new OctreeLines);
                                   meshOctreeLines(mesh, *getOctree(mesh, -1), *lines);
                                   return lines;
                                 });
}

kr::Reference<MeshBoundaries> MeshCache::getBoundaries(const CompactMesh& mesh) {
  return getOrBuild<MeshBoundaries>(
      *this, mesh, &MeshCache::getBoundariesImpl, &MeshCache::setBoundariesImpl, [&] {
        kr::Reference<MeshBoundaries> boundaries(new MeshBoundaries);
        meshComputeBoundary(mesh, *getAdjTris(mesh), *getAdjVertices(mesh), *boundaries);
        return boundaries;
      });
}

SimpleMeshCache::MeshCacheEntry& SimpleMeshCache::getEntry(const CompactMesh& mesh) {
  const auto [it, isNew] = m_entries.insert(&mesh);
  if (isNew) {
    mesh.getDeletedSignal().addCallback(new krRTB::FunctionArgMember<Entity*, SimpleMeshCache>(
                                            this, &SimpleMeshCache::entityDeleted),
                                        m_client);
    mesh.getModifiedSignal().addCallback(
        new krRTB::FunctionArgMember<EntityModification&, SimpleMeshCache>(
            this, &SimpleMeshCache::entityModified),
        m_client);
  }
  return it.value();
}

void SimpleMeshCache::entityDeleted(Entity* entity) { m_entries.eraseMatching(entity); }

void SimpleMeshCache::entityModified(EntityModification& modification) {
  const auto it = m_entries.find(modification.getEntity());
  if (it != m_entries.end()) it.value() = {};
}

void SimpleMeshCache::clear() {
  for (auto& entry : m_entries) entry.second = {};
}

kr::Reference<MeshAdjTris> SimpleMeshCache::getAdjTrisImpl(const CompactMesh& mesh) {
  return getEntry(mesh).adjTris;
}
kr::Reference<MeshAdjVertices> SimpleMeshCache::getAdjVerticesImpl(const CompactMesh& mesh) {
  return getEntry(mesh).adjVertices;
}
kr::Reference<Octree> SimpleMeshCache::getOctreeImpl(const CompactMesh& mesh) {
  return getEntry(mesh).octree;
}
kr::Reference<OctreeTris> SimpleMeshCache::getOctreeTrisImpl(const CompactMesh& mesh) {
  return getEntry(mesh).octreeTris;
}
kr::Reference<OctreeLines> SimpleMeshCache::getOctreeLinesImpl(const CompactMesh& mesh) {
  return getEntry(mesh).octreeLines;
}
kr::Reference<MeshBoundaries> SimpleMeshCache::getBoundariesImpl(const CompactMesh& mesh) {
  return getEntry(mesh).boundaries;
}
void SimpleMeshCache::setAdjTrisImpl(const CompactMesh& mesh, kr::Reference<MeshAdjTris> tris) {
  getEntry(mesh).adjTris = tris;
}
void SimpleMeshCache::setAdjVerticesImpl(const CompactMesh& mesh,
                                         kr::Reference<MeshAdjVertices> vertices) {
  getEntry(mesh).adjVertices = vertices;
}
void SimpleMeshCache::setOctreeImpl(const CompactMesh& mesh, kr::Reference<Octree> octree) {
  getEntry(mesh).octree = octree;
}
void SimpleMeshCache::setOctreeTrisImpl(const CompactMesh& mesh, kr::Reference<OctreeTris> tris) {
  getEntry(mesh).octreeTris = tris;
}
void SimpleMeshCache::setOctreeLinesImpl(const CompactMesh& mesh,
                                         kr::Reference<OctreeLines> lines) {
  getEntry(mesh).octreeLines = lines;
}
void SimpleMeshCache::setBoundariesImpl(const CompactMesh& mesh,
                                        kr::Reference<MeshBoundaries> boundaries) {
  getEntry(mesh).boundaries = boundaries;
}

}  // namespace krGeom
