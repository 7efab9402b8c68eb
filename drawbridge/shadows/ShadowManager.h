#pragma once

#include <vector>

#include "drawbridge/mirror/ScriptsInterpreter.h"
#include "drawbridge/mirror/WorldManager.h"
#include "scene/light/ShadowCaster.h"

namespace krDrawBridge {

class GlobalLODStrategy;
class NativeShadowCaster;

// The real-time shadows of one viewer. In each frame Refresh::update calls synchronize(), and the
// renderer setSceneCamera() and prepareShadows() before it draws the scene. A map is drawn again
// only when something that it shows has changed.
//
// The lights own the casters, and those keep the manager alive. For the thread that draws.
class ShadowManager : public kr::Thing,
                      public krSupport::DeletionSignalListener<krScene::ShadowCaster> {
 public:
  using CasterRef = kr::Reference<krScene::ShadowCaster>;

  // The agents "LodAgent" and "FilterShadowIdAgent" must be in the class factory by now, and for
  // shadows of the environment its two scripts.
  explicit ShadowManager(ADrawContext* context);

  AVirtualDevice* getDevice() const { return m_context->VirtualDevice(); }
  kr::Reference<WorldManager> getWorldManager() const { return m_worlds; }
  void setWorldManager(kr::Reference<WorldManager> worlds);
  void setLODStrategy(GlobalLODStrategy* strategy);
  bool isLODRefining();  // levels have switched that the maps don't show yet
  void setSceneCamera(IRenderCamera* camera) { m_sceneCamera = camera; }

  // Puts a NativeShadowCaster with the same settings in the caster's place in its light, and
  // returns that. One that is managed already is returned as it is.
  CasterRef addShadowCaster(CasterRef caster);
  bool hasShadowCaster(const CasterRef& caster) const;
  IString unusedShadowId(const IString& name) const;  // the name, or the name and a number

  bool synchronize();  // true when a map has to be drawn
  void prepareShadows();
  void onNodeLeaves(ARenderNode& node);  // the scene; the host may still hold its scene node
  void renewTracedCasters() { m_tracedCastersOutdated = true; }  // with the next synchronize()

  // Hides the nodes of the environment that receive no shadow of its light, or lets the scene
  // decide about them again.
  void toggleNotShadowableEnvironNodes(bool on);

 protected:
  ~ShadowManager() override;

  void createShadowFragment();
  void updateParameters(NativeShadowCaster& caster);
  void updateELGS_Parameters(NativeShadowCaster& caster);
  void onDeleted(krScene::ShadowCaster* caster) override;

 private:
  // Counted, since updating one tells listeners, which may remove others.
  using Casters = std::vector<kr::Reference<NativeShadowCaster>>;

  Casters casters() const;
  AFragment* mapFragmentFor(const NativeShadowCaster& caster) const;
  void drawMap(NativeShadowCaster& caster, bool force);
  void updateTracedCasters(const Casters& all, const WorldManager::RenderNodes& newNodes);

  AutoPtr<ADrawContext> m_context;
  kr::Reference<WorldManager> m_worlds;
  AutoPtr<AFragment> m_sharpMap, m_softMap, m_environmentDepths, m_environmentShadow;  // or null
  AutoPtr<GlobalLODStrategy> m_lodStrategy;
  ScriptsInterpreter m_interpreter;
  std::vector<krScene::ShadowCaster*> m_casters;  // all native
  AutoPtr<IRenderCamera> m_sceneCamera;
  bool m_deviceWasReady = false;
  bool m_tracedCastersOutdated = false;
};

}  // namespace krDrawBridge
