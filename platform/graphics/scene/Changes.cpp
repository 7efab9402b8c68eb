// The change packets of QVR/Scene.h, and the manager that carries them into a world.
#include "QVR/Scene.h"

namespace QVR::Graphics {

ChangePacket::ChangePacket(ARenderNode* node, unsigned changes) : mNode(node) {
  mChanges = changes;
}
ChangePacket::~ChangePacket() = default;

bool ChangePacket::UpdateNode() {
  if (!mNode) return false;
  if ((mChanges & kChangeMatrix) && mMatrix) mNode->WorldMatrix(mMatrix, true);
  if (mChanges & kChangeHide)
    mNode->SetFlag(kNodeHidden);
  else if (mChanges & kChangeShow)
    mNode->ClearFlag(kNodeHidden);
  if (mChanges & kChangeScheme) mNode->LocalGraphicScheme(mScheme);
  return mChanges != 0;
}

IChangePacket& ChangePacket::MergeChanges(IChangePacket& later) {
  constexpr unsigned kVisibility = kChangeHide | kChangeShow;
  if (later.Changes() & kVisibility) mChanges &= ~kVisibility;
  mChanges |= later.Changes();
  if (const auto* packet = dynamic_cast<const ChangePacket*>(&later)) {
    if (packet->mMatrix) mMatrix = packet->mMatrix;
    if (packet->mChanges & kChangeScheme) mScheme = packet->mScheme;
  }
  return *this;
}

void GroupChangePacket::ChildToAdd(ARenderNode* node) {
  mChildren.push_back({node, true});
  mChanges |= kChangeChildAdded;
}

void GroupChangePacket::ChildToRemove(ARenderNode* node) {
  mChildren.push_back({node, false});
  mChanges |= kChangeChildRemoved;
}

bool GroupChangePacket::UpdateNode() {
  auto* group = dynamic_cast<BaseGroupNode*>(Node());
  IWorld* world = group ? group->World() : nullptr;
  for (const Child& child : mChildren)
    if (world) child.add ? world->Add(child.node) : world->Remove(child.node);
  if (group && (mChanges & (kChangeChildAdded | kChangeChildRemoved)))
    group->ClearFlag(kNodeBoxValid);
  return ChangePacket::UpdateNode();
}

IChangePacket& GroupChangePacket::MergeChanges(IChangePacket& later) {
  if (const auto* packet = dynamic_cast<const GroupChangePacket*>(&later))
    mChildren.insert(mChildren.end(), packet->mChildren.begin(), packet->mChildren.end());
  return ChangePacket::MergeChanges(later);
}

bool StandardObjectManager::AddNode(ARenderNode* node) {
  return mWorld && node && mWorld->Add(node);
}

bool StandardObjectManager::RemoveNode(ARenderNode* node) {
  const AutoPtr<ARenderNode> hold(node);
  return mWorld && node && mWorld->Remove(node);
}

void StandardObjectManager::AddChangePacket(IChangePacket* packet) {
  AutoPtr<IChangePacket> taken(packet);
  ARenderNode* const node = packet ? packet->Node() : nullptr;
  if (!node) return;
  auto& [manager, place] = node->mLastPacket;
  const int count = int(mPackets.size());
  const bool isHere = manager == this;  // else an older packet may lie there
  if (isHere && place < count && mPackets[place]->Node() == node) {
    mPackets[place]->MergeChanges(*packet);
    return;
  }
  manager = this;
  place = count;
  mPackets.push_back(std::move(taken));
}

// Packets that come while these are applied wait for the next time.
void StandardObjectManager::SyncChanges() {
  mApplying.clear();
  mApplying.swap(mPackets);
  for (const auto& packet : mApplying) {
    const AutoPtr<ARenderNode> node(packet->Node());
    if (mWorld) mWorld->NodeAboutToChange(node, packet->Changes());
    if (packet->UpdateNode() && mWorld) mWorld->NodeChanged(node, packet->Changes());
  }
  mApplying.clear();
}

}  // namespace QVR::Graphics
