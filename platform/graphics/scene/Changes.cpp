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
  const AutoPtr<IChangePacket> taken(packet);
  if (!packet || !packet->Node()) return;
  const auto [place, isNew] = mPlaces.emplace(packet->Node(), mPackets.size());
  if (isNew)
    mPackets.push_back(taken);
  else
    mPackets[place->second]->MergeChanges(*packet);
}

// Packets that come while these are applied wait for the next time.
void StandardObjectManager::SyncChanges() {
  mApplying.clear();
  mApplying.swap(mPackets);
  // A table that once held many packets would stay slow to clear, and too large for the cache.
  constexpr std::size_t kSmallTable = 256;
  if (mPlaces.bucket_count() > kSmallTable) mPlaces = decltype(mPlaces)();
  mPlaces.clear();
  for (const auto& packet : mApplying) {
    const AutoPtr<ARenderNode> node(packet->Node());
    if (mWorld) mWorld->NodeAboutToChange(node, packet->Changes());
    if (packet->UpdateNode() && mWorld) mWorld->NodeChanged(node, packet->Changes());
  }
  mApplying.clear();
}

}  // namespace QVR::Graphics
