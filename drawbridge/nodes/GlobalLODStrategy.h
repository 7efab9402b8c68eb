#pragma once

#include <vector>

#include "drawbridge/nodes/LodNode.h"

namespace krDrawBridge {

// Chooses the level of every LodNode from the user's quality setting and, in the automatic mode,
// from how large and how near the node was in the frame before. The viewer calls PreFrame, lets the
// graphics layer traverse, and calls PostFrame.
class GlobalLODStrategy : public ALODStrategy {
 public:
  GlobalLODStrategy();  // reads LUMIVIST_CONSOLIDATE_LOD

  void PreFrame();
  void ComputeLOD(QVR::Graphics::TraversalState* state, int) override;
  void PostFrame();

  bool lodChanged(bool reset);  // whether a group has switched levels; true at first
  void setTraced(bool on);      // traced frames have levels of their own

  // Tells the node's world, where it may be merged or traced, that its level has changed.
  static void announceLevel(LodNode& node);

  static int GlobalLOD() { return 14; }  // the level that agents write into the traversal state

 private:
  struct Choice {
    int level;
    bool locked;
  };
  Choice choose(LodNode& node) const;
  int levelForScore(LodNode& node) const;
  void apply(LodNode& node, Choice choice);

  bool m_consolidateLod = true;
  bool m_lodChanged = true;
  bool m_traced = false;
  bool m_adaptive = true, m_best = false;
  bool m_firstRanking = true;  // no node has a score yet
  float m_quality = 0;         // 0 to 0.99
  float m_qualityBias = 0;     // -1 to 1
  float m_maximumA = -1, m_maximumB = -1;
  std::vector<AutoPtr<LodNode>> m_visited;
};

}  // namespace krDrawBridge
