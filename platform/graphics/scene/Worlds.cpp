// The lists of nodes and worlds of QVR/Scene.h.
#include "platform/graphics/scene/Fetch.h"
#include "platform/graphics/scene/Pool.h"

namespace QVR::Graphics {

bool AWorld::Add(ISpatialNode* node) {
  auto* render = dynamic_cast<ARenderNode*>(node);
  return render && AddNode(render);
}

bool AWorld::Remove(ISpatialNode* node) {
  auto* render = dynamic_cast<ARenderNode*>(node);
  return render && RemoveNode(render);
}

RenderNodeList::RenderNodeList(const RenderNodeList& other) {
  for (ARenderNode* node : other.mNodes) Add(node);
}

int RenderNodeList::PlaceOf(const ARenderNode* node) const {
  if (!node || mCount == 0) return -1;
  if (const auto* in = Find(*node, this)) return in->mPlace;
  const auto place = mPlaces.find(node);
  return place == mPlaces.end() ? -1 : place->second;
}

void RenderNodeList::KeepPlace(ARenderNode& node, int place) {
  auto* const in = Find(node, this);
  (in ? in->mPlace : mPlaces[&node]) = place;
}

void RenderNodeList::Forget(ARenderNode& node) {
  auto* const in = Find(node, this);
  in ? void(in->mHome = nullptr) : void(mPlaces.erase(&node));
}

// Holes are closed here and not where they arise: walking a list and removing its nodes is usual.
bool RenderNodeList::Add(ARenderNode* node) {
  if (!node || Contains(node)) return false;
  if (Size() > 64 && Count() < Size() / 2) Compress();
  if (auto* const free = Find(*node, nullptr)) free->mHome = this;
  KeepPlace(*node, Size());
  mNodes.emplace_back(node);
  ++mCount;
  return true;
}

bool RenderNodeList::SoftRemove(ARenderNode* node) {
  const int place = PlaceOf(node);
  if (place < 0) return false;
  const AutoPtr<ARenderNode> removed = std::move(mNodes[place]);
  Forget(*node);
  --mCount;
  return true;
}

void RenderNodeList::Compress() {
  if (Count() == Size()) return;
  std::erase_if(mNodes, [](const auto& node) { return !node; });
  for (int i = 0; i < Size(); ++i) KeepPlace(*mNodes[i], i);
}

ARenderNode* RenderNodeList::Meet(int i) const { return meet(mNodes, i); }

std::vector<AutoPtr<ARenderNode>> RenderNodeList::TakeAll() {
  for (ARenderNode* node : mNodes)
    if (node) Forget(*node);
  mCount = 0;
  return std::exchange(mNodes, {});
}

namespace {

class ListIterator : public IWorldIterator {
 public:
  void MoveFirst(vec3<float>) override { mNext = 0; }
  ISpatialNode* MoveNext() override {
    while (mNext < mList->Size())
      if (ARenderNode* node = mList->Meet(mNext++)) return node;
    return nullptr;
  }
  void Delete() override { Pool<ListIterator>::GiveBack(this); }

  const RenderNodeList* mList = nullptr;
  int mNext = 0;
};

}  // namespace

IWorldIterator* newIterator(const RenderNodeList& list) {
  ListIterator* iterator = Pool<ListIterator>::Take();
  iterator->mList = &list;
  iterator->mNext = 0;
  return iterator;
}

IWorldIterator* ARenderList::GetIterator(ESceneFilter) { return newIterator(mNodes); }

SBox3 ARenderList::WorldBox(double) {
  if (mWorldBoxValid) return mWorldBox;
  mWorldBox = {};
  for (int i = 0; i < mNodes.Size(); ++i)
    if (ARenderNode* node = mNodes.At(i)) mWorldBox.IncludeBox(node->WorldBox());
  mWorldBoxValid = true;
  return mWorldBox;
}

void ARenderList::Clear() {
  mNodes.Clear();
  mWorldBoxValid = false;
}

bool ARenderList::AddNode(ARenderNode* node) {
  mWorldBoxValid = false;
  return mNodes.Add(node);
}

bool ARenderList::RemoveNode(ARenderNode* node) {
  mWorldBoxValid = false;
  return mNodes.SoftRemove(node);
}

void ARenderList::NodeChanged(ISpatialNode*, unsigned changes) {
  if (IChangePacket::AffectsWorldBox(changes)) mWorldBoxValid = false;
}

}  // namespace QVR::Graphics
