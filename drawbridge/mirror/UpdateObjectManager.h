#pragma once

#include <utility>
#include <vector>

#include "QVR/Brixtel.h"
#include "drawbridge/Types.h"
#include "scene/node/Node.h"

namespace krDrawBridge {

// All that enters, leaves or changes in one world passes through its object manager, which owns the
// world. A changed node is taken out of the merged geometry until resendConsolidation puts it back.
class UpdateObjectManager : public StandardObjectManager, public kr::Thing {
 public:
  explicit UpdateObjectManager(IWorld* world) : StandardObjectManager(world) {}

  virtual bool isRayTracing() const { return false; }  // whether its world can be traced
  void SyncChanges() override;

  // `force`: consolidation has been switched on or off.
  bool isConsolidationPending(bool force);
  // A large scene takes several calls, and isConsolidationPending until then. `atOnce`: one, which
  // doesn't wait for the next SyncChanges, so that few packets are in memory at a time.
  void resendConsolidation(bool consolidate, bool atOnce = false);
  // How many nodes of a merging world have been given a geometry since the last call.
  int takeNewGeometryCount() { return std::exchange(m_newGeometryCount, 0); }

  // Takes their bridges from the scene nodes of the world, but for those with kNodeFlag16.
  void detachAll();

  // The bridges of the world's nodes call these.
  void onDeleted(krScene::Bridge* bridge);
  void onUnlinked(ARenderNode& node) { m_unlinked.Add(&node); }
  // The scene nodes that have been taken out of a group since the last call, and still live.
  void takeUnlinked(std::vector<kr::Reference<krScene::Node>>& nodes);

 private:
  void markPackets();

  bool m_consolidationUpToDate = false;
  int m_newGeometryCount = 0;
  int m_changedCount = 0;  // of nodes, since merging was last thought of
  RenderNodeList m_unlinked;
};

// The manager of a world that the ray tracer sees too, while Delegation is on.
class BrixtelUpdateObjectManager
    : public QVR::Brixtel::BrixtelObjectManagerDelegator<UpdateObjectManager> {
 public:
  BrixtelUpdateObjectManager(IWorld* world, int worldType)
      : BrixtelObjectManagerDelegator(world), m_worldType(worldType) {}

  bool isRayTracing() const override { return true; }
  int getWorldType() const { return m_worldType; }  // a WorldType

 private:
  int m_worldType;
};

}  // namespace krDrawBridge
