#pragma once

#include "drawbridge/mirror/WorldManager.h"

namespace krDrawBridge {

// The worlds of the viewer. Each view has its own default, environment, locator and cross-section
// worlds; the others come and go with view 0, which must exist while nodes are mirrored. A scene
// node chooses the type by its properties, and the view by the lowest bit of its visibility mask.
class LumivistWorldManager : public WorldManager {
 public:
  explicit LumivistWorldManager(ADrawContext* context);

  void createWorlds(int view) override;  // nothing happens if they exist
  void destroyWorlds(int view) override;
  WorldKey getWorldKey(const krScene::Node& node) override;

  void setRTUpdateMode(bool on);  // whether the ray tracer follows the worlds that it can trace

 protected:
  kr::Reference<UpdateObjectManager> createObjectManager(WorldType type, IWorld* world) override;

 private:
  void placeNodesAgain(WorldType type, int view);

  AutoPtr<ADrawContext> m_context;
  bool m_rtUpdateMode = false;
};

}  // namespace krDrawBridge
