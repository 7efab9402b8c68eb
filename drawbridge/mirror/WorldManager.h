#pragma once

#include <map>
#include <optional>
#include <vector>

#include "drawbridge/geometry/KrToQVRGeometryConverter.h"
#include "drawbridge/mirror/QVRBridge.h"
#include "kr/pair.h"

namespace krDrawBridge {

enum WorldType : int {
  kDefaultWorld,
  kDynamicWorld,
  kOverlayWorld,
  kUnderlayWorld,
  kOffscreenWorld,
  kCrossSectionWorld,
  kCrossSectionOutlineWorld,
  kManipulatorWorld,
  kLocatorWorld,
  kEnvironmentWorld,
  kSceneWidgetWorld,
  kUnplacedRayTracedWorld,  // these two are never drawn: they hold what belongs to no view
  kUnplacedWorld,
};

using WorldKey = kr::pair<WorldType, int>;  // with the index of the view

// Owns the worlds, each through its object manager, puts render nodes into the world that their
// scene node asks for, and merges small geometries as long as there is memory for the copies.
class WorldManager : public kr::Thing {
 public:
  WorldManager();  // reads LUMIVIST_USE_LOW_CONSOLIDATION_THRESHOLD

  virtual void createWorlds(int /*view*/) {}
  virtual void destroyWorlds(int /*view*/) {}
  virtual WorldKey getWorldKey(const krScene::Node& node) = 0;  // of a world that exists

  void setWorld(WorldType type, int view, IWorld* world);  // null removes it
  IWorld* getWorld(WorldType type, int view) const;        // null when there is none
  kr::Reference<UpdateObjectManager> getObjectManager(const WorldKey& key) const;
  kr::Reference<UpdateObjectManager> getObjectManager(const krScene::Node& node) const;

  // Gives the scene node a bridge to the render node. False if it has one already.
  bool addToWorld(krScene::Node& node, ARenderNode& renderNode);
  // Both first move the render node if it belongs into another world by now. Null without one.
  QVRBridge* getBridge(krScene::Node& node);
  ARenderNode* getRenderNode(krScene::Node& node);

  // The render nodes that have joined a world since the last call; from the first call on.
  using RenderNodes = std::vector<AutoPtr<ARenderNode>>;
  RenderNodes takeNewNodes();
  // Whether a node that casts a shadow was hidden, shown or cut since the last call.
  bool takeShadowsChanged() { return std::exchange(m_shadowsChanged, false); }
  void setShadowsChanged() { m_shadowsChanged = true; }

  void syncChanges();
  void reset();                                              // empties the worlds
  std::vector<kr::Reference<krScene::Node>> takeUnlinked();  // see UpdateObjectManager

  kr::Reference<KrToQVRGeometryConverter> getGeometryConverter() const { return m_converter; }
  void setGeometryConverter(kr::Reference<KrToQVRGeometryConverter> converter);

  void setUseConsolidation(bool on) { m_useConsolidation = on; }
  void updateConsolidation();        // once for each frame, before Refresh::update
  void mergeNewGeometry();           // and after it, before anything is drawn
  bool isConsolidationDone() const;  // the viewer may rest

  // To the standard output; nodes without a name only with `showAll`.
  void printWorlds(bool showAll) const;
  void printWorld(WorldType type, int view, const IString& label, bool showAll) const;

 protected:
  virtual kr::Reference<UpdateObjectManager> createObjectManager(WorldType type, IWorld* world);
  UpdateObjectManager* findObjectManager(const WorldKey& key) const;

  static void printNode(ARenderNode& node, const IString& indent, bool showAll);
  static void printMatrix(const SharedMatrix& matrix, const IString& indent);

  std::map<std::pair<WorldType, int>, kr::Reference<UpdateObjectManager>> m_managers;

 private:
  // Merging starts and stops at different values, so that it doesn't flicker.
  struct Thresholds {
    float startMemory, stopMemory;  // the share of the device's memory that is in use
    float startRatio, stopRatio;    // the share of the nodes that can be merged
  };
  bool shouldConsolidate() const;
  void sendConsolidation(bool atOnce);

  kr::Reference<KrToQVRGeometryConverter> m_converter;
  bool m_useConsolidation = true;
  bool m_consolidating = false;
  std::optional<RenderNodes> m_newNodes;
  bool m_shadowsChanged = false;
  Thresholds m_thresholds;
};

}  // namespace krDrawBridge
