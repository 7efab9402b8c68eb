#include "drawbridge/nodes/LodNode.h"

#include <algorithm>

#include "drawbridge/nodes/ChangePackets.h"

namespace krDrawBridge {

namespace {
bool sConsolidateLod = true;
}

void LodNode::ConsolidateLod(bool on) { sConsolidateLod = on; }

LodNode::LodNode(const LodNode& other)
    : GeomListNode(other),
      m_details(other.m_details),
      m_priority(other.m_priority),
      m_locked(other.m_locked) {
  SetFlag(kNodeNeverConsolidate);
}

void LodNode::InitializeSize(int count) {
  m_details.assign(std::max(count, 0), nullptr);
  Attributes()->ClearAll();
  ClearFlag(kNodeBoxValid | kNodeItemsBuilt);
}

void LodNode::AddDetail(int level, SharedGeomList* list) {
  if (level < 0 || level >= DetailCount()) return;
  const kr::Reference<SharedGeomList> shown = GetClosestDetail(m_currentLevel);
  m_details[level] = list;
  ClearFlag(kNodeBoxValid);
  if (GetClosestDetail(m_currentLevel) != shown) ClearFlag(kNodeItemsBuilt);
}

kr::Reference<SharedGeomList> LodNode::GetDetail(int level) const {
  return IsLoaded(level) ? m_details[level] : nullptr;
}

kr::Reference<SharedGeomList> LodNode::GetClosestDetail(int level) const {
  level = std::max(std::min(level, DetailCount() - 1), 0);
  for (int distance = 0; distance < DetailCount(); ++distance)
    for (const int other : {level - distance, level + distance})
      if (IsLoaded(other)) return m_details[other];
  return nullptr;
}

void LodNode::SetCurrentLevel(int level) {
  if (level == m_currentLevel) return;
  m_currentLevel = level;
  m_levelStamp = Sys::FrameStamp();
  ClearFlag(kNodeItemsBuilt);
}

IChangePacket* LodNode::NewChangePacket() { return new LodNodeChangePacket(this); }

// All passes of a frame must draw the same level, so a node that has items keeps them until the
// next one.
void LodNode::RealizeNode(ADrawContext&, QVR::Graphics::TraversalState&, IWorldIterator**) {
  if (!(Flags() & kNodeItemsBuilt) && (Sys::FrameStamp() > m_levelStamp || !items()))
    if (const auto list = GetClosestDetail(m_currentLevel)) buildItems(list.get());
  giveItemsTheirEffect();
}

SBox3 LodNode::ComputeWorldBox() {
  SBox3 box;
  for (int level = DetailCount() - 1; level >= 0 && box.IsEmpty(); --level)
    box = modelBox(m_details[level].get());
  return toWorld(box);
}

void LodNode::UpdateConsolidationFlag(unsigned changes) {
  const auto isTooLarge = [](const auto& list) { return isTooLargeToMerge(list.get()); };
  if (changes & kChangeGeometry)
    setBlocker(kGeometryTooLarge, std::ranges::any_of(m_details, isTooLarge));
  RenderNode::UpdateConsolidationFlag(changes);
  if (!sConsolidateLod && !m_locked) SetFlag(kNodeNeverConsolidate);
}

}  // namespace krDrawBridge
