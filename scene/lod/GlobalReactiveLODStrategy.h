#pragma once

#include "scene/lod/LodGroup.h"
#include "scene/node/NodeSignals.h"
#include "support/objects/Synchronizable.h"
#include "support/paging/LODStrategy.h"

namespace krScene {

// Binds one group to the process's controller of levels, which follows the PerformanceMonitor: a
// fixed quality, or as much as the frame rate allows. Each frame, call updateStatistics for every
// group and LODStrategy::preCalculate once, with any of the strategies. All of them belong to the
// thread that draws; the monitor may be set from another.
class GlobalReactiveLODStrategy : public krSupport::LODStrategy,
                                  public krThread::Synchronizable,
                                  public NodeDeletionListener {
 public:
  GlobalReactiveLODStrategy();

  void setData(void* lodGroup) override;  // not held; may be null
  // The larger the distance, the less the group matters.
  void updateStatistics(float distance, const krLinear::ProjMatrix& projection) override;
  int getCurrentLevel() const override;  // -1 while the group is hidden to save time
  LODStrategy* clone() const override { return new GlobalReactiveLODStrategy; }

  // These concern the controller and all its groups.
  void reset() override;
  bool isFramerateStable() const override;

 protected:
  ~GlobalReactiveLODStrategy() override { unbind(); }

  void preCalculateImpl() override;

 private:
  void onNodeDeleted(Node*) override { unbind(); }
  void unbind();

  LodGroup* m_group = nullptr;
};

}  // namespace krScene
