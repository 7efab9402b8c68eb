#pragma once

#include "scene/lod/LodGroup.h"
#include "scene/node/NodeSignals.h"
#include "support/paging/LODStrategy.h"

namespace krScene {

// The level that a quality from 0 to 100 asks of a group: 100 is the finest.
inline int levelForQuality(const LodGroup& group, int quality) {
  return group.childCount() * std::min(quality, 99) / 100;
}

// Works out the level of one group from its size and place on the screen, its distance and the
// frame rate. It only reports the level. All of them belong to the thread that draws.
class ReactiveLODStrategy : public krSupport::LODStrategy, private NodeDeletionListener {
 public:
  void setData(void* lodGroup) override;  // not held; without one nothing happens
  void updateStatistics(float distance, const krLinear::ProjMatrix& projection) override;
  int getCurrentLevel() const override { return m_currentLevel; }
  void reset() override;  // forgets what all of them have learnt about the frame rate
  LODStrategy* clone() const override { return new ReactiveLODStrategy; }

 private:
  void onNodeDeleted(Node*) override { m_group = nullptr; }
  int automaticQuality(float distance, const krSupport::BoundingBox& screenBox);
  int clamp(int level) const { return std::min(std::max(level, m_minLevel), m_maxLevel); }

  LodGroup* m_group = nullptr;
  int m_lastLevel = -1, m_currentLevel = 0;
  int m_minLevel = 0, m_maxLevel = 0;
};

}  // namespace krScene
