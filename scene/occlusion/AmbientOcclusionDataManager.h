#pragma once

#include <unordered_map>

#include "occlusion/Surface.h"
#include "occlusion/turnToSky.h"
#include "scene/geometry/MeshGeometry.h"
#include "scene/lod/LodGroup.h"
#include "support/paging/GeometryDataRequester.h"

namespace krScene {

// The input of a texture bake, one surface for each patch, with what those borrow.
struct OcclusionSurfaces {
  kr::vector<kr::Reference<krGeom::CompactMesh>> shown;  // placed copies; empty for deleted patches
  kr::vector<krOcclusion::Surface> surfaces;
  std::vector<std::unique_ptr<nq_surface, void (*)(nq_surface*)>> kernelSurfaces;
  std::vector<std::unique_ptr<krOcclusion::Octree>> octrees;
};

// The input of a bake at vertices: a placed copy of each patch, and its channel for the values,
// which is named by the mesh node's id.
struct OcclusionPolys {
  kr::vector<kr::Reference<krGeom::CompactMesh>> shown;  // the same, but empty for deleted patches
  kr::vector<kr::Reference<krGeom::CompactMesh>> meshes;
  kr::vector<krGeom::MeshAttributes*> attributes;
};

// Whether its normals may point to either side of its surface.
bool areNormalsAuto(const Node& receiver);

// Finds the nodes that cast and receive occlusion in one bake, pages their geometry in one receiver
// at a time, and hands it out in the space of the bake. It changes nothing in the scene.
//
// With the environment variable OCCLUSION_USE_FACE surfaces are baked as trimmed faces where they
// have one; with OCCLUSION_NO_REVERSE_TEST their normals are not compared with their meshes'.
class AmbientOcclusionDataManager : public NodeVisitor, public krSupport::GeometryDataRequester {
 public:
  using LodReceivers = kr::unordered_set<kr::Reference<LodGroup>>;
  using MeshReceivers = kr::unordered_set<kr::Reference<MeshGeometry>>;

  // The percentage chooses the level that casts, from the coarsest to the finest. The sets are
  // borrowed until `prepareData` has returned; receivers count only if they are below the root.
  AmbientOcclusionDataManager(int casterLevelPercent, kr::Reference<Node> root,
                              const LodReceivers& lodReceivers, const MeshReceivers& meshReceivers,
                              int visibilityMask);

  void forcePolys(bool on) { m_forcePolys = on; }  // groups are baked by meshes, never by surfaces
  bool prepareData();  // false if it finds nothing, or has done so before
  bool isDataReady() const;
  // The root's, widened by the casters that it lacks as they haven't been drawn. In the world.
  // The casters stay loaded for getOccludingMesh.
  krSupport::BoundingBox getSceneBox();
  // From the world into the space of the bake: moved, and scaled evenly.
  void setTransform(const krLinear::AffineMatrix& transform) { m_transform = transform; }

  // All casters as one mesh, or null. It is turned over if they are inside out. The floor lies at a
  // height in the world, reaches beyond the casters, and doesn't count for the box.
  kr::Reference<krGeom::CompactMesh> getOccludingMesh(bool useEnvFloor, float floorZ,
                                                      krGeom::BoundingBox& box);
  const std::vector<krOcclusion::Body>& bodies() const { return m_bodies; }  // one for each caster
  bool isInsideOut() const { return m_isInsideOut; }                         // most of them are

  // Both are empty for a node that isn't baked that way, and keep its data loaded until it is
  // released. getPolys fills the surfaces if they are given and all patches have uvs, else the
  // polys.
  bool isSurfaceReceiver(LodGroup& group) const { return m_lodReceiverData.contains(&group); }
  OcclusionSurfaces getSurfaces(LodGroup& group);
  void releaseReceiverData(LodGroup& group);
  void getPolys(MeshGeometry& mesh, OcclusionPolys& polys, OcclusionSurfaces* surfaces);
  void releasePolyReceiverData(MeshGeometry& mesh);

  // In the mask, opaque, and displayed like all groups between it and the root.
  bool isCaster(const Node& node) const;
  static int maxVertexPerVoxel(int vertices) { return std::max(vertices / 100000 + 1, 12); }

  using NodeVisitor::apply;
  void apply(MeshGeometry& mesh) override;
  void apply(LodGroup& group) override;
  void apply(LodCollapse& node) override;

 private:
  struct Record {
    Record(MeshGeometry& mesh, LodGroup* group);
    bool isTurnedOver(int patch) const;
    bool isDeleted(int patch) const;

    kr::Reference<MeshGeometry> mesh;
    kr::Reference<LodGroup> group;  // null unless the mesh is a level
    kr::Reference<krSupport::GeometryData> geometry;
    kr::Reference<krSupport::SurfaceData> surfaces;
    krLinear::AffineMatrix world;
  };

  void addCaster(const Record& record);
  krLinear::AffineMatrixFlt placeOf(const Record& record) const;
  kr::Reference<krGeom::CompactMesh> makeFloor(float floorZ, krGeom::BoundingBox box) const;

  kr::Reference<Node> m_root;
  const LodReceivers& m_lodReceivers;
  const MeshReceivers& m_meshReceivers;
  int m_casterLevelPercent;
  unsigned m_visibilityMask;
  bool m_forcePolys = false;
  bool m_reverseTest, m_useFace;
  krLinear::AffineMatrix m_transform;

  std::vector<Record> m_casters;  // in the order of the walk
  std::vector<krOcclusion::Body> m_bodies;
  bool m_isInsideOut = false;
  kr::unordered_set<MeshGeometry*> m_casterMeshes;
  std::unordered_map<LodGroup*, Record> m_lodReceiverData;
  std::unordered_map<MeshGeometry*, Record> m_polyReceiverData;
};

}  // namespace krScene
