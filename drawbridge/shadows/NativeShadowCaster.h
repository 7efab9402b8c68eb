#pragma once

#include <array>
#include <cstdint>
#include <unordered_map>
#include <vector>

#include "drawbridge/mirror/RenderLists.h"
#include "drawbridge/mirror/WorldManager.h"
#include "scene/light/Light.h"

namespace krDrawBridge {

class RenderNode;
class ShadowManager;

// The renderer's form of a light's shadow: the map, the cameras that look from the light, the marks
// on the nodes that cast, and the shadowers by which light instances read the map. The
// ShadowManager makes it and drives it; its light owns it. For the thread that draws.
//
// NativeShadowCaster.cpp has the update and the map, ShadowNodes.cpp the casting and receiving
// nodes with their boxes, ShadowCameras.cpp the cameras.
class NativeShadowCaster : public krScene::ShadowCaster {
 public:
  static constexpr int kCascades = 4;

  NativeShadowCaster();
  explicit NativeShadowCaster(const krScene::ShadowCaster& settings);
  NativeShadowCaster(const NativeShadowCaster&) = delete;

  void setShadowManager(kr::Reference<ShadowManager> manager);  // before the first update
  // Cascades are fitted to the scene's camera, and again only for another view or projection than
  // the last.
  void setSceneCamera(IRenderCamera* camera);

  // What marks its nodes: its name, with a number if another caster of the manager has that id.
  const IString& getShadowId() const { return m_shadowId; }
  // Unlike an address, no other caster of the process ever has it.
  std::uint64_t getSerialNumber() const { return m_serialNumber; }
  int getMapSize() const;  // the set one, within what devices can do

  // Null before the first successful update, and where the shadow type has none.
  IRenderCamera* getLightCamera() const { return m_lightCamera; }
  const CameraList* getCascadedLightCameras() const { return m_cascades.get(); }
  TextureInstance* getShadowMap() const { return m_shadowMap; }
  IBaseRaster* getShadowMapTarget() const { return m_target; }
  AShadower* getShadower() const { return m_shadower; }
  const mat4<float>& getViewProjMatrix() const { return m_viewProjection; }
  IWorld* getELGS_ReceiverWorld() const { return m_environmentReceivers; }
  IWorld* getCasterWorld();
  float castersDistanceToLight();  // to the centre of their box; 0 without one

  // Follows what has changed in the scene. True while the map waits to be drawn. Leaves that have
  // no render node or no box yet are left out until they get them.
  bool update() override;
  void markNewNodes(const WorldManager::RenderNodes& nodes);  // with the next update
  void onParameterChanged(const IString& name) override;
  void resetAllRTCasters() override;
  bool hasCasterNodes() const { return m_casterNodes->Count() > 0; }
  bool updatesRTCasters() const { return m_updateRTCasters; }

  // Both draw only when forced or when the map waits for it, and tell whether they drew.
  bool render(bool force, ScriptInterpreter* interpreter, AFragment* fragment);
  bool renderELGS_Texture(bool force, ScriptInterpreter* interpreter, AFragment* depthFragment,
                          AFragment* textureFragment);

  // A shadower for one light instance, which the caster keeps up to date; null while it has none
  // itself. Hand it to the instance before asking for the next.
  AShadower* createNewShadower();
  void giveShadowerTo(LightInstance& light);  // a new one, if it has any

 protected:
  ~NativeShadowCaster() override;

  bool updateShadowMapWorld();
  void updateCasterNode(RenderNode& node, bool add);
  void clearShadowId();
  bool updateBoundingBoxes();
  krLinear::Range3d calcBoundingBox(const NodeIds& ids);
  static std::vector<kr::Reference<krScene::Node>> collectNodesFromIDs(const NodeIds& ids);

  bool updateLightCamera();
  void computeELGS_FovNearFar(float& fov, float& near, float& far, vec3<float>& eye) const;
  void updateELGS_LightCameraMatrices();

  bool updateRenderingResources();
  void updateShadowerParameters(AShadower& shadower) const;
  void updateShadowers(bool recreated);
  void notifyShadowerLights();

 private:
  struct AwaitedLeaf {
    kr::Reference<krScene::Node> leaf;
    bool lacksRenderNode, lacksBox;
  };

  kr::Reference<krScene::Light> findLight() const;
  bool isSpotLight() const;
  bool isAnyDirty(std::initializer_list<DirtyFlag> flags) const;

  void await(krScene::Node& leaf);
  void lookForAwaitedNodes();
  std::vector<RenderNode*> renderNodesOf(const NodeIds& ids, bool onlyInView);
  void setCasterNodes(const std::vector<RenderNode*>& nodes);

  bool updateLightView(const krScene::Light& light);
  void fitLightCamera(const krScene::Light& light);
  void fitCascades();

  bool updateTarget();
  void releaseTarget();
  UString* shadowerName() const;
  bool createShadower();
  AShadower* cloneShadower() const;
  void setSpotParameters(AShadower& shadower) const;

  kr::Reference<ShadowManager> m_manager;
  IString m_shadowId;
  const std::uint64_t m_serialNumber;

  AutoPtr<SimpleRenderList> m_casterNodes{new SimpleRenderList};  // those with the shadow id
  AutoPtr<SimpleRenderList> m_environmentReceivers{new SimpleRenderList};
  std::unordered_map<const krScene::Node*, AwaitedLeaf> m_awaited;

  // A new fit makes a new light camera, so that whoever holds the old one has a consistent one.
  AutoPtr<ARenderCamera> m_lightView;  // without a projection
  AutoPtr<ARenderCamera> m_lightCamera;
  mat4<float> m_viewProjection;
  AutoPtr<ARenderCamera> m_sceneCamera;  // a copy
  std::unique_ptr<CameraList> m_cascades;
  std::array<float, kCascades + 1> m_splits{};

  AutoPtr<ATarget> m_target;
  AutoPtr<TextureInstance> m_shadowMap;
  AutoPtr<AShadower> m_shadower;
  bool m_shadowerIsForSpot = false;
  std::vector<AutoPtr<AShadower>> m_shadowerClones;

  bool m_renderPending = false;
  bool m_receiversOutdated = true;  // their materials have read colour and density
  bool m_lightsOutdated = false;    // their instances hold the matrix and the map
};

}  // namespace krDrawBridge
