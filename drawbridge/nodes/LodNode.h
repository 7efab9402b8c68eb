#pragma once

#include <vector>

#include "drawbridge/nodes/GeomListNode.h"

namespace krDrawBridge {

// Written and read by the GlobalLODStrategy.
struct LODStats {
  float inputA = 0;  // grows with the node's size on the screen
  float inputB = 0;  // its distance from the eye
  float score = 0;
};

// Draws a level-of-detail group: of the levels that are loaded, the one closest to the current.
// Level 0 is the coarsest. A change of level shows from the next frame on.
class LodNode : public GeomListNode {
 public:
  QVR_INTERFACE(LodNode, RenderNode, u"krDrawBridge.LodNode")
  enum LodPriority : int { kNormal = 0, kAlwaysFinest = 1, kLow = 2, kHigh = 4 };

  LodNode() { SetFlag(kNodeNeverConsolidate); }

  int DetailCount() const { return int(m_details.size()); }
  void InitializeSize(int count);  // none of them loaded
  void Clear() { InitializeSize(0); }
  void AddDetail(int level, SharedGeomList* list);  // a level that isn't there is ignored
  bool IsLoaded(int level) const { return level >= 0 && level < DetailCount() && m_details[level]; }
  kr::Reference<SharedGeomList> GetDetail(int level) const;
  kr::Reference<SharedGeomList> GetClosestDetail(int level) const;  // of two, the coarser

  int GetCurrentLevel() const { return m_currentLevel; }  // -1 at first
  void SetCurrentLevel(int level);
  LodPriority GetPriority() const { return m_priority; }
  void SetPriority(LodPriority priority) { m_priority = priority; }
  bool LodLock() const { return m_locked; }  // its level doesn't depend on the view
  void LodLock(bool on) { m_locked = on; }
  LODStats& GetStatistics() { return m_statistics; }

  static bool HasLOD(ARenderNode* node) { return node && node->ClassName() == InterfaceID(); }
  static void ConsolidateLod(
      bool on);  // whether unlocked nodes may be merged too; at first they may

  LodNode* Clone() override { return new LodNode(*this); }
  IChangePacket* NewChangePacket() override;
  void RealizeNode(ADrawContext&, QVR::Graphics::TraversalState&, IWorldIterator**) override;
  void UpdateConsolidationFlag(unsigned changes) override;

 protected:
  LodNode(const LodNode& other);
  SBox3 ComputeWorldBox() override;  // of the finest level that has one, whichever is shown

 private:
  std::vector<kr::Reference<SharedGeomList>> m_details;
  LodPriority m_priority = kNormal;
  LODStats m_statistics;
  int m_currentLevel = -1;
  int m_levelStamp = -1;  // the frame in which the level changed
  bool m_locked = false;
};

}  // namespace krDrawBridge
