#pragma once

#include "drawbridge/Types.h"

namespace krDrawBridge {

// Nodes in the order in which they came. Adding and removing take constant time.
class SimpleRenderList : public ARenderList {
 public:
  QVR_INTERFACE(SimpleRenderList, ARenderList, u"krDrawBridge.SimpleRenderList")
};

// For overlays. Any order but the stored one gives the leaves that are not hidden, those with the
// greatest z of their origin first. A leaf that a group has moved comes inside a group of its own,
// which moves it likewise.
class SortedRenderList : public ARenderList {
 public:
  bool AddNode(ARenderNode* node) override;
  bool RemoveNode(ARenderNode* node) override;
  void Clear() override;
  void NodeChanged(ISpatialNode* node, unsigned changes) override;
  IWorldIterator* GetIterator(ESceneFilter filter = kStoredOrder) override;

 private:
  void forgetOrder();
  void sort();

  RenderNodeList m_sorted;
  bool m_sortedValid = false;
};

}  // namespace krDrawBridge
