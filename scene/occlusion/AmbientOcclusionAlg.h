#pragma once

#include <cfloat>

#include "occlusion/Options.h"
#include "scene/occlusion/AmbientOcclusionDataManager.h"
#include "support/application/Progress.h"

namespace krScene {

// Bakes ambient occlusion for some nodes of a scene into files "AO-0001" and so on in the working
// directory, and names these in the nodes' appearances. A LodGroup with surfaces, or with uvs on
// all its patches that name each place but once, gets one texture; other groups and single meshes
// get values at their vertices. Where normals are automatic, each piece gets the light of the side
// that eyes see. Nodes of a clear material occlude nothing, so bake again when a configurator makes
// one clear or opaque, and when parts have moved: they take their darkness along.
//
// Set it up, call prepareData, then compute, all on the thread of the graph. Meanwhile one other
// thread may ask for the progress, and cancel. Only one bake of the process runs at a time.
class AmbientOcclusionAlg {
 public:
  void setOccludersRoot(kr::Reference<Node> root) { m_occludersRoot = root; }
  void setVisibilityMask(int mask) { m_visibilityMask = mask; }  // occluders share a bit with it
  // A LodGroup or a MeshGeometry below the root; false for other kinds. Parts that a LodCollapse
  // has merged get nothing: add the LodCollapse.
  bool addReceiver(kr::Reference<Node> node);

  void setUseEnvFloorPosition(bool on) { m_useEnvFloorPosition = on; }  // a floor occludes too
  void setEnvFloorZcoord(float z) { m_envFloorZcoord = z; }
  void setNumRaysPerSample(int count) { m_options.numSamples = count; }
  void setSpreadAngle(float degrees) { m_spreadAngle = degrees; }  // of the cone of rays
  // How far above their point rays start: 1 is a twentieth of the occluders' diagonal.
  void setSelfShadowCorrection(float amount) { m_selfShadowCorrection = amount; }

  // Lets far occluders count less, and none beyond a distance. That is measured in a scene scaled
  // so that its shortest side is 100, unless it is flat. Distance and rate hold for the process.
  // A closed room is black without it, unless its normals are automatic, and half light with a
  // distance of 140. So is the inside of a hollow part, which shows when a clip plane opens it.
  void setUseDropoffDistance(bool on) { m_options.useFalloff = on; }
  void setDropoffDistance(float distance) {
    m_options.dropoffDistance = dropoffDistance = distance;
  }
  void setDropoffRate(float rate) { dropoffRate = rate; }
  static float dropoffDistance;
  static float dropoffRate;
  static double falloffFunction1(double distance);  // linear; the one that bakes use
  static double falloffFunction2(double distance);  // quadratic
  static double falloffFunction3(double distance);  // a power that the rate chooses

  void setResolutionFactor(float factor) { m_resolutionFactor = factor; }  // of the texels' number
  void setFilterDiameter(int texels) { m_options.filterSize = texels; }
  void setMinTileSize(int texels) { m_minTileSize = texels; }
  void setUseMeshUvRange(bool on) { m_options.useMeshUvRange = on; }
  void setSampleCulling(bool on) { m_options.sampleCulling = on; }
  void setUsePolyAttributes(bool on) { m_usePolyAttributes = on; }  // no textures at all
  // Hosts still call it. Textures are looked up linearly in (u, v), so it is never followed.
  void setChordLengthParameterization(bool) {}

  bool prepareData();  // false if there is nothing to bake
  bool isDataReady() const { return m_dataManager && m_dataManager->isDataReady(); }
  // Nothing happens unless data is ready. A cancelled bake leaves its files, and the scene as it
  // was.
  void compute();
  void commitAmbientOcclusionChanges();  // the last step of `compute`

  double getProgress() const;  // stays just below 1
  krString::IString getProgressDescription() const;
  krString::IString getTitle() const;
  void cancel();
  bool cancelled() const { return m_progress && m_progress->cancelled(); }

 protected:
  // The count, then the values; false for none, or if the file can't be written.
  static bool writeAttributesToFile(const krGeom::MeshAttributes* values,
                                    const krString::IString& name);

 private:
  struct BakedTexture {
    krString::IString file;
    LodGroup::TextureTransforms transforms;
  };

  bool initializeAlgorithm();
  float offsetFor(const krGeom::BoundingBox& box) const;
  krOcclusion::Options optionsFor(const kr::list<krGeom::MeshPlacement>& receiver) const;
  std::vector<bool> turnToSky(const kr::vector<kr::Reference<krGeom::CompactMesh>>& patches) const;
  void bakeGroup(LodGroup& group, krUtil::Progress& progress);
  void bakeMesh(MeshGeometry& mesh, LodGroup* group, krUtil::Progress& progress);
  void computeTextures(LodGroup& group, const OcclusionSurfaces& input, krUtil::Progress& progress);
  void computeAttributes(MeshGeometry& mesh, const OcclusionPolys& polys,
                         krUtil::Progress& progress);

  kr::Reference<Node> m_occludersRoot;
  AmbientOcclusionDataManager::LodReceivers m_lodReceivers;
  AmbientOcclusionDataManager::MeshReceivers m_meshReceivers;
  kr::vector<kr::Reference<Node>> m_receivers;  // both, in the order of adding

  krOcclusion::Options m_options;
  int m_visibilityMask = 1;
  bool m_useEnvFloorPosition = false;
  float m_envFloorZcoord = 0;
  float m_spreadAngle = 180;
  float m_selfShadowCorrection = 0.01f;
  float m_resolutionFactor = 1;
  int m_minTileSize = 6;
  bool m_usePolyAttributes = false;

  kr::Reference<AmbientOcclusionDataManager> m_dataManager;
  kr::Reference<krSupport::Progress> m_progress;
  std::atomic<bool> m_computing = false;  // or it has been
  kr::Reference<krGeom::CompactMesh> m_occludingMesh;
  krGeom::BoundingBox m_occluderBox;
  krOcclusion::Octree m_octree;

  kr::unordered_map<kr::Reference<LodGroup>, BakedTexture> m_textureFiles;
  kr::unordered_map<kr::Reference<MeshGeometry>, krString::IString> m_attributeFiles;
};

}  // namespace krScene
