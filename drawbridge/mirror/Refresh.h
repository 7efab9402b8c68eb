#pragma once

#include <optional>

#include "drawbridge/mirror/DynTextureManager.h"
#include "drawbridge/mirror/EffectSource.h"
#include "drawbridge/mirror/LumivistWorldManager.h"
#include "scene/geometry/ImageGeometry.h"
#include "support/objects/Singleton.h"

namespace krDrawBridge {

class ShadowManager;
class UpdateVisitor;

// The one object through which the viewer drives the bridge. It hands over the roots and a device,
// and calls update() before each frame: afterwards the worlds show what the scene, overlay and
// backplate roots hold. The cost follows what has changed, not the size of the scene.
class Refresh : public krSupport::Singleton<Refresh> {
 public:
  using NodeRef = kr::Reference<krScene::Node>;

  // Any may be null. The model root is only kept for the viewer.
  NodeRef getScene() const { return m_scene; }
  void setScene(NodeRef root) { replaceRoot(m_scene, root); }
  NodeRef getOverlayRoot() const { return m_overlayRoot; }
  void setOverlayRoot(NodeRef root) { replaceRoot(m_overlayRoot, root); }
  NodeRef getBackplateRoot() const { return m_backplateRoot; }
  void setBackplateRoot(NodeRef root) { replaceRoot(m_backplateRoot, root); }
  NodeRef getModelRoot() const { return m_modelRoot; }
  void setModelRoot(NodeRef root) { m_modelRoot = root; }
  kr::Reference<krScene::ImageGeometry> getBackplateImageNode() const;  // the root's first child

  // Begins anew, with empty worlds for view 0. Until the first call nothing is mirrored, and there
  // is no world manager to ask for.
  void setVirtualDevice(AVirtualDevice* device, ADrawContext* context);
  // Call it before the device ends. The roots go, and all that was made of them. What the host has
  // said of merging and of its dynamic textures stays for the next device.
  void releaseDevice();
  // The source holds for the present device. Everything is mirrored again with it, and nothing
  // without one.
  void setEffectSource(kr::Reference<EffectSource> effects);
  WorldManager& getWorldManager() const { return *m_worlds; }
  kr::Reference<DynTextureManager> getDynTextureManager() const { return m_dynamicTextures; }
  kr::Reference<ShadowManager> getShadowManager() const;  // the viewer's, or null
  void setShadowManager(kr::Reference<ShadowManager> manager);

  void update();
  int getUpdateCount() const { return m_updateCount; }  // also of those for traced snapshots
  void updateStatistics();  // for the PerformanceMonitor, while consolidation is being debugged

  bool getRTEnabled() const { return m_rtEnabled; }  // frames are traced
  void setRTEnabled(bool on) { m_rtEnabled = on; }
  bool getRTUpdateMode() const { return m_rtUpdateMode; }  // the ray tracer follows the scene
  void setRTUpdateMode(bool on);
  bool getUseConsolidation() const { return m_useConsolidation; }  // LUMIVIST_USE_CONSOLIDATION
  void setUseConsolidation(bool on);
  bool getDebugConsolidation() const { return m_debugConsolidation; }
  void setDebugConsolidation(bool on) { m_debugConsolidation = on; }

  void reset();                             // drops the requests for paged geometry
  bool isResetted() const;                  // as the model imports tell
  void imageCacheRemove(const IString&) {}  // a picture is read again with its node's update

 private:
  friend Singleton;
  Refresh();
  ~Refresh();

  std::array<NodeRef, 3> roots() const { return {m_scene, m_overlayRoot, m_backplateRoot}; }
  void replaceRoot(NodeRef& held, const NodeRef& root);
  bool isBelowRoot(const krScene::Node& node) const;
  bool dropUnlinked();
  void dropBridge(krScene::Node& node);
  bool synchronizeRoots(UpdateVisitor& visitor);
  bool synchronize(krScene::Node& root, UpdateVisitor& visitor);
  void updateDynamicTextures();
  void stopIgnoringIdleMode();
  void countNode(IWorld* world, bool drawFilter, int& total, int& consolidated) const;

  AutoPtr<ADrawContext> m_context;
  NodeRef m_overlayRoot, m_scene, m_backplateRoot, m_modelRoot;
  kr::Reference<DynTextureManager> m_dynamicTextures;
  int m_updateCount = 0;
  bool m_changedLastTime = false;
  kr::Reference<LumivistWorldManager> m_worlds;
  kr::Reference<ShadowManager> m_shadows;
  kr::Reference<EffectSource> m_effects;
  std::optional<bool> m_formerIgnoreIdleMode;  // set while dynamic textures keep the viewer awake
  bool m_rtEnabled = false, m_rtUpdateMode = false;
  bool m_useConsolidation = true, m_debugConsolidation = false;
};

}  // namespace krDrawBridge
