/*
 * Keeps a drawing order for overlay nodes beside their stored order. The first request for an
 * iterator other than kStoredOrder walks the groups, sorts the leaves and keeps the result in
 * m_sorted, which later requests reuse. An edit of the list, or a reported change in
 * kChangesOfOrder, drops it again. Whenever m_sortedValid is false, m_sorted is empty, so sort()
 * can simply append.
 */
#include "drawbridge/mirror/RenderLists.h"

#include <algorithm>
#include <deque>
#include <vector>

#include "drawbridge/nodes/GroupNode.h"
#include "qvr/WorldWalk.h"

namespace krDrawBridge {

namespace {

// Hiding and showing count because the sorted order leaves hidden nodes out.
constexpr unsigned kChangesOfOrder =
    kChangeMatrix | kChangeHide | kChangeShow | kChangeChildAdded | kChangeChildRemoved;

// The leaf as it has to be drawn without the groups above it.
ARenderNode* placed(ARenderNode& leaf, const mat4<float>& groups) {
  if (groups == mat4<float>()) return &leaf;
  auto* group = new GroupNode;
  group->World(new SimpleRenderList);
  group->World()->Add(&leaf);
  group->SetFlag(leaf.Flags() & kNodeHasBillboard);  // what turns may reach beyond its box
  group->WorldMatrix(new SharedMatrix(groups), true);
  return group;
}

}  // namespace

bool SortedRenderList::AddNode(ARenderNode* node) {
  forgetOrder();
  return ARenderList::AddNode(node);
}

bool SortedRenderList::RemoveNode(ARenderNode* node) {
  forgetOrder();
  return ARenderList::RemoveNode(node);
}

void SortedRenderList::Clear() {
  forgetOrder();
  ARenderList::Clear();
}

void SortedRenderList::NodeChanged(ISpatialNode* node, unsigned changes) {
  if (changes & kChangesOfOrder) forgetOrder();
  ARenderList::NodeChanged(node, changes);
}

IWorldIterator* SortedRenderList::GetIterator(ESceneFilter filter) {
  if (filter == kStoredOrder) return ARenderList::GetIterator(kUnsorted);
  if (!m_sortedValid) sort();
  return newIterator(m_sorted);
}

void SortedRenderList::forgetOrder() {
  if (std::exchange(m_sortedValid, false)) m_sorted.Clear();
}

// Leaves at the same z stay in the order of a breadth-first walk.
void SortedRenderList::sort() {
  struct Level {
    krQVR::IteratorPtr nodes;
    mat4<float> groups;  // the product of their matrices
  };
  struct Entry {
    AutoPtr<ARenderNode> node;
    float z;
  };
  std::vector<Entry> entries;
  std::deque<Level> levels;
  levels.push_back({krQVR::IteratorPtr(ARenderList::GetIterator(kUnsorted)), {}});
  for (; !levels.empty(); levels.pop_front()) {
    // This reference outlives the push_back below: a deque that grows at its end leaves references
    // to its elements valid.
    const Level& level = levels.front();
    while (auto* node = queryAs<ARenderNode>(level.nodes->MoveNext())) {
      // Skipping a hidden group here also leaves out everything below it, as its children are
      // never queued.
      if (node->Flags() & kNodeHidden) continue;
      const SharedMatrix* own = node->WorldMatrix();
      // The node's own matrix applies first, then those above it. With plain shifts, a leaf at z
      // 0.2 in a group at 0.5 sorts by 0.7, but placed() gets only the 0.5, since the leaf still
      // carries its own matrix.
      const ADevMatrix world = own ? own->mMatrix.mMatrix * level.groups : level.groups;
      if (IWorldIterator* children = node->GetIterator(kUnsorted))
        levels.push_back({krQVR::IteratorPtr(children), world.mMatrix});
      else
        entries.push_back({placed(*node, level.groups), world.M43()});
    }
  }
  std::ranges::stable_sort(entries, std::greater(), &Entry::z);
  for (const Entry& entry : entries) m_sorted.Add(entry.node);
  m_sortedValid = true;
}

}  // namespace krDrawBridge
