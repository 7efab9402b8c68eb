// LODConsolidatedWorld of QVR/Scene.h, which draws many small meshes as few large ones.
#include <algorithm>
#include <optional>

#include "platform/graphics/objects/Widen.h"
#include "platform/graphics/scene/Merged.h"
#include "platform/graphics/scene/Pool.h"

namespace QVR::Graphics {

BaseBucketKey::BaseBucketKey(ARenderNode* node, IRenderItem* item)
    : mEffect(item ? item->EffectInst() : nullptr),
      mScheme(node ? node->LocalGraphicScheme() : nullptr),
      mStyle(node ? node->Style() : nullptr) {
  if (!item || !item->RenderGeometry()) return;
  mFormat = item->RenderGeometry()->VertexFormat();
  mType = item->RenderGeometry()->PrimitiveType();
}

bool BaseBucketKey::MatchKey(const BaseBucketKey* other) const {
  const auto sameFormat = [&] {
    return mFormat == other->mFormat || (mFormat && other->mFormat && *mFormat == *other->mFormat);
  };
  return other && Compare(mEffect, other->mEffect) && mScheme == other->mScheme &&
         mStyle == other->mStyle && mType == other->mType && sameFormat();
}

std::uint64_t BaseBucketKey::HashCode() const {
  std::uint64_t hash = mEffect ? mEffect->InstanceValue() : 0;
  for (const void* part :
       {static_cast<const void*>(mScheme.Get()), static_cast<const void*>(mStyle.Get())})
    hash = hash * 37 + reinterpret_cast<std::uintptr_t>(part);
  return (hash * 37 + (mFormat ? mFormat->Count() : 0)) * 37 + mType;
}

float BSPCell::msMeanWidthMinCellCapacity = 96;

namespace {

// The world's own bits among a node's flags: the list that it was put into last, and what has
// changed of it within its cell. Asking the list would take a third of the time when a whole scene
// moves.
constexpr unsigned kInNodes = 1u << 28, kInOccurrences = 1u << 29;
constexpr unsigned kHasMoved = 1u << 30, kLooksNew = 1u << 31;

constexpr unsigned kChangeLook = kChangeEffects | kChangeScheme | kChangeSelect | kChangeDeselect;

// Cells that gave their nodes back stay until their thread walks none any more: a walk within
// another one may have joined them.
thread_local int sWalkedCells = 0;
thread_local std::vector<std::unique_ptr<BSPCell>> sJoinedCells;

// The nodes of a cell, what they were merged to, then its parts.
class CellIterator : public IWorldIterator {
 public:
  void MoveFirst(vec3<float>) override { mNext = 0; }
  ISpatialNode* MoveNext() override {
    if (mNext == 0 && mFilter != kStoredOrder) mCell->PrepareToDraw();
    const RenderNodeList& all = mCell->Items();
    const std::vector<int>& apart = mCell->Apart();
    const bool isDrawnOnly = mFilter == kDrawnOnly;
    const int items = isDrawnOnly ? int(apart.size()) : all.Size();
    const int merged = mFilter == kStoredOrder ? 0 : int(mCell->MergedNodes().size());
    while (mNext < items) {
      const int i = mNext++;
      if (ARenderNode* node = isDrawnOnly ? all.At(apart[i]) : all.Meet(i)) return node;
    }
    if (mNext < items + merged) return mCell->MergedNodes()[mNext++ - items].Get();
    while (mNext < items + merged + 2)
      if (BSPCell* child = mCell->Child(mNext++ - items - merged)) return child;
    return nullptr;
  }
  void Delete() override {
    if (--sWalkedCells == 0) sJoinedCells.clear();
    Pool<CellIterator>::GiveBack(this);
  }

  BSPCell* mCell = nullptr;
  ESceneFilter mFilter = kStoredOrder;
  int mNext = 0;
};

// The static scene, then the two lists.
class WorldIterator : public IWorldIterator {
 public:
  void MoveFirst(vec3<float>) override { mPart = mNext = 0; }
  ISpatialNode* MoveNext() override {
    if (mPart == 0 && mPart++ == 0 && mStatic->HasChildren()) return mStatic;
    for (; mPart <= 2; ++mPart, mNext = 0)
      while (mNext < mLists[mPart - 1]->Size())
        if (ARenderNode* node = mLists[mPart - 1]->Meet(mNext++)) return node;
    return nullptr;
  }
  void Delete() override { Pool<WorldIterator>::GiveBack(this); }

  ISpatialNode* mStatic = nullptr;
  const RenderNodeList* mLists[2] = {};
  int mPart = 0, mNext = 0;
};

// Whether to try to split a cell with so many nodes: each time that their number has doubled, since
// trying takes as long where they can't be parted.
bool isDueForSplit(int count) {
  float size = std::max(BSPCell::msMeanWidthMinCellCapacity, 1.0f);
  while (int(size) + 1 < count) size *= 2;
  return int(size) + 1 == count;
}

// Where to part the nodes along an axis: at the median of the centres of their boxes, or where
// those that agree with it begin or end. Nothing if that parts off few: it would make a deep tree
// of tiny cells.
std::optional<double> findPlane(const RenderNodeList& nodes, int axis) {
  constexpr int kSmallestShare = 8;
  std::vector<double> centers;
  for (int i = 0; i < nodes.Size(); ++i)
    if (ARenderNode* node = nodes.At(i)) centers.push_back(node->WorldBox().Center()[axis]);
  const auto half = centers.begin() + std::ptrdiff_t(centers.size() / 2);
  std::nth_element(centers.begin(), half, centers.end());
  const double median = *half;
  double nextBelow = median, nextAbove = median;
  std::size_t below = 0, above = 0;
  for (const double center : centers) {
    if (center < median) nextBelow = below++ ? std::max(nextBelow, center) : center;
    if (center > median) nextAbove = above++ ? std::min(nextAbove, center) : center;
  }
  if (std::max(below, above) < centers.size() / kSmallestShare) return std::nullopt;
  return (median + (below >= above ? nextBelow : nextAbove)) / 2;
}

float largest(const mat4<float>& place, int begin, int end) {
  float size = 0;
  for (int i = begin; i < end; ++i) size = std::max(size, std::abs(place[i]));
  return size;
}

void collect(BSPCell& cell, std::vector<AutoPtr<ARenderNode>>& nodes) {
  for (int i = 0; i < cell.Items().Size(); ++i)
    if (ARenderNode* node = cell.Items().At(i)) nodes.emplace_back(node);
  for (const int i : {0, 1})
    if (BSPCell* child = cell.Child(i)) collect(*child, nodes);
}

}  // namespace

BSPCell::~BSPCell() = default;

IWorldIterator* BSPCell::GetIterator(ESceneFilter filter) {
  ++sWalkedCells;
  CellIterator* iterator = Pool<CellIterator>::Take();
  iterator->mCell = this;
  iterator->mFilter = filter;
  iterator->mNext = 0;
  return iterator;
}

void BSPCell::Changed() {
  for (BSPCell* cell = this; cell; cell = cell->mParent)
    cell->mMergedValid = cell->mBoxValid = false;
}

// Where few nodes are left in its parts, the cell takes them back: the small cells of a large scene
// would leave nothing to merge in the one that follows it.
void BSPCell::PrepareToDraw() {
  if (std::exchange(mMergedValid, true)) return;
  mWaitsForMerging = false;
  if (mChildren[0] && Count() < int(msMeanWidthMinCellCapacity)) {
    std::vector<AutoPtr<ARenderNode>> nodes;
    collect(*this, nodes);
    for (auto& child : mChildren) sJoinedCells.push_back(std::move(child));
    for (ARenderNode* node : nodes) {
      mItems.Add(node);
      node->mCell = this;
    }
  }
  mMerged = mergeNodes(mItems, mKey);
  mMergedAt.clear();
  mApart.clear();
  for (int i = 0; i < mItems.Size(); ++i)
    if (mItems.At(i) && !(mItems.At(i)->Flags() & kNodeMerged)) mApart.push_back(i);
  if (mMerged.empty()) return;
  mMergedAt.resize(mItems.Size());
  for (int i = 0; i < mItems.Size(); ++i)
    if (ARenderNode* node = mItems.At(i)) mMergedAt[i] = placeOf(*node);
}

bool BSPCell::ChangedInPlace(ARenderNode& node, unsigned changes) {
  if (!mMergedValid || mMerged.empty()) return false;
  const bool moves = changes & kChangeMatrix, looksNew = changes & kChangeLook;
  node.SetFlag((moves ? kHasMoved : 0) | (looksNew ? kLooksNew : 0));
  mHasMoved |= moves;
  mLooksNew |= looksNew;
  for (BSPCell* cell = this; cell && moves; cell = cell->mParent) cell->mBoxValid = false;
  return true;
}

// Whether all nodes have moved, and one motion takes them from where they were merged to where they
// are now.
bool BSPCell::HasMovedAsOne() const {
  constexpr double kRounding = 4e-7;  // of four matrices in single precision
  int first = 0;
  while (first < mItems.Size() && !(mItems.At(first) && mItems.At(first)->Flags() & kNodeMerged))
    ++first;
  if (first == mItems.Size()) return false;
  const mat4<float>&then0 = mMergedAt[first], &now0 = placeOf(*mItems.At(first));
  const mat4<double> motion = inverse(widen(then0)) * widen(now0);
  const float reach = std::max(largest(then0, 12, 15), largest(now0, 12, 15));
  for (int i = 0; i < mItems.Size(); ++i) {
    ARenderNode* const node = mItems.Meet(i);
    if (!node) continue;
    if (!(node->Flags() & kHasMoved)) return false;
    const mat4<float>&then = mMergedAt[i], &now = placeOf(*node);
    const mat4<double> expected = widen(then) * motion;
    const float turn = largest(now, 0, 12);
    const float shift = std::max({reach, largest(then, 12, 15), largest(now, 12, 15)});
    for (int k = 0; k < 15; ++k)
      if (!(std::abs(expected[k] - now[k]) <= kRounding * (k < 12 ? turn : shift))) return false;
  }
  return true;
}

// Whether some of what is drawn by itself looks alike by now.
bool BSPCell::CouldMergeMore() const {
  std::vector<ARenderNode*> apart;
  for (const int i : mApart)
    if (ARenderNode* node = mItems.At(i)) apart.push_back(node);
  return couldMergeMore(mMerged, apart, *mKey);
}

void BSPCell::Settle(std::vector<AutoPtr<ARenderNode>>& leaving) {
  for (const auto& child : mChildren)
    if (child) child->Settle(leaving);
  const bool hasMoved = std::exchange(mHasMoved, false), looksNew = std::exchange(mLooksNew, false);
  if (!hasMoved && !looksNew) return;
  const bool follow =
      mMergedValid && (!hasMoved || HasMovedAsOne()) && (!looksNew || arePartsAlike(mMerged));
  if (follow) {
    for (ARenderNode* node : mMerged) followParts(*node);
    if (looksNew) mWaitsForMerging = CouldMergeMore();
  }
  const unsigned settled = kHasMoved | kLooksNew | (mWaitsForMerging ? 0 : kNodeChanged);
  for (int i = 0; i < mItems.Size(); ++i)
    if (ARenderNode* node = mItems.Meet(i); node && (node->Flags() & (kHasMoved | kLooksNew)))
      follow ? node->ClearFlag(settled) : void(leaving.emplace_back(node));
}

SBox3 BSPCell::WorldBox() {
  if (mBoxValid) return mBox;
  mBox = {};
  for (int i = 0; i < mItems.Size(); ++i)
    if (ARenderNode* node = mItems.Meet(i)) mBox.IncludeBox(node->WorldBox());
  for (const auto& child : mChildren)
    if (child) mBox.IncludeBox(child->WorldBox());
  mBoxValid = true;
  return mBox;
}

int BSPCell::Count() const {
  int count = mItems.Count();
  for (const auto& child : mChildren)
    if (child) count += child->Count();
  return count;
}

void BSPCell::Add(ARenderNode* node) {
  BSPCell* cell = this;
  while (cell->mChildren[0])
    cell = cell->mChildren[node->WorldBox().Center()[cell->mAxis] > cell->mPlane].get();
  if (!cell->mItems.Add(node)) return;
  node->mCell = cell;
  cell->Changed();
  if (isDueForSplit(cell->mItems.Count())) cell->Split();
}

// Splits the cell across the longest side along which its nodes can be parted: the centres of bars
// side by side agree along the bars. Nodes in one place stay together.
void BSPCell::Split() {
  const SBox3 box = WorldBox();
  int axes[] = {0, 1, 2};
  std::ranges::stable_sort(axes, std::greater(),
                           [&](int axis) { return box.mMax[axis] - box.mMin[axis]; });
  std::optional<double> plane;
  for (int i = 0; i < 3 && !plane; ++i) plane = findPlane(mItems, mAxis = axes[i]);
  if (!plane) return;
  mPlane = *plane;
  for (auto& child : mChildren) {
    child = std::make_unique<BSPCell>();
    child->mParent = this;
    child->mWorld = mWorld;
    child->mKey = mKey;
  }
  for (int i = 0; i < mItems.Size(); ++i)
    if (ARenderNode* node = mItems.At(i))
      mChildren[node->WorldBox().Center()[mAxis] > mPlane]->Add(node);
  mItems = {};  // with its memory: such cells stay empty
  mMerged.clear();
}

bool BSPCell::Remove(ARenderNode* node) {
  if (!mItems.Contains(node))
    return mChildren[0] && (mChildren[0]->Remove(node) || mChildren[1]->Remove(node));
  node->mCell = nullptr;
  node->ClearFlag(kNodeMerged);
  Changed();
  return mItems.SoftRemove(node);
}

void BSPCell::Clear() {
  for (int i = 0; i < mItems.Size(); ++i)
    if (ARenderNode* node = mItems.At(i)) {
      node->ClearFlag(kNodeMerged);
      node->mCell = nullptr;
    }
  mMerged.clear();
  mItems.Clear();
  for (auto& child : mChildren) {
    if (child) child->Clear();
    child.reset();
  }
  mBoxValid = mHasMoved = mLooksNew = false;
}

LODConsolidatedWorld::LODConsolidatedWorld(BaseBucketKey* prototype)
    : mKey(prototype ? prototype : new BaseBucketKey) {
  mStatic.mWorld = this;
  mStatic.mKey = mKey.get();
  mAgents.AddAgent(Intern(u"LODAgent"));
}
LODConsolidatedWorld::~LODConsolidatedWorld() { LODConsolidatedWorld::Clear(); }

int LODConsolidatedWorld::Count() {
  return mNodes.Count() + mOccurrences.Count() + mStatic.Count();
}

IWorldIterator* LODConsolidatedWorld::GetIterator(ESceneFilter filter) {
  if (filter != kStoredOrder) Settle();
  WorldIterator* iterator = Pool<WorldIterator>::Take();
  iterator->mStatic = &mStatic;
  iterator->mLists[0] = &mNodes;
  iterator->mLists[1] = &mOccurrences;
  iterator->mPart = iterator->mNext = 0;
  return iterator;
}

SBox3 LODConsolidatedWorld::WorldBox(double) {
  SBox3 box = mStatic.WorldBox();
  for (const RenderNodeList* list : {&mNodes, &mOccurrences})
    for (int i = 0; i < list->Size(); ++i)
      if (ARenderNode* node = list->At(i)) box.IncludeBox(node->WorldBox());
  return box;
}

void LODConsolidatedWorld::Clear() {
  mStatic.Clear();
  mNodes.Clear();
  mOccurrences.Clear();
}

// A node without a box can't be culled by a cell's box, so it stays out of the cells.
RenderNodeList* LODConsolidatedWorld::ListFor(ARenderNode& node) {
  if (node.Flags() & (kNodeNeverConsolidate | kNodeConsolidationOff)) return &mNodes;
  if (node.Flags() & kNodeChanged) return &mOccurrences;
  return node.WorldBox().IsEmpty() ? &mNodes : nullptr;
}

void LODConsolidatedWorld::Place(ARenderNode* node) {
  node->ClearFlag(kInNodes | kInOccurrences | kHasMoved | kLooksNew);
  RenderNodeList* const list = ListFor(*node);
  if (!list) return mStatic.Add(node);
  list->Add(node);
  node->SetFlag(list == &mNodes ? kInNodes : kInOccurrences);
}

BSPCell* LODConsolidatedWorld::CellOf(const ARenderNode& node) const {
  return node.mCell && node.mCell->mWorld == this ? node.mCell : nullptr;
}

bool LODConsolidatedWorld::AddNode(ARenderNode* node) {
  const bool isHere =
      !node || CellOf(*node) || mNodes.Contains(node) || mOccurrences.Contains(node);
  if (!isHere) Place(node);
  return !isHere;
}

bool LODConsolidatedWorld::RemoveNode(ARenderNode* node) {
  if (BSPCell* cell = node ? CellOf(*node) : nullptr) return cell->Remove(node);
  return mNodes.SoftRemove(node) || mOccurrences.SoftRemove(node);
}

void LODConsolidatedWorld::Settle() {
  if (std::exchange(mIsSettled, true)) return;
  std::vector<AutoPtr<ARenderNode>> leaving;
  mStatic.Settle(leaving);
  for (ARenderNode* node : leaving)
    if (RemoveNode(node)) Place(node);
}

void LODConsolidatedWorld::NodeChanged(ISpatialNode* changed, unsigned changes) {
  if (!changed || changed->IsCell()) return;
  auto* node = static_cast<ARenderNode*>(changed);
  const RenderNodeList* list = ListFor(*node);
  if (list && (node->Flags() & (list == &mNodes ? kInNodes : kInOccurrences))) return;
  const AutoPtr<ARenderNode> hold(node);
  BSPCell* const cell = CellOf(*node);
  const unsigned change = changes & ~kChangeConsolidation;
  const bool isInPlace = list != &mNodes && change && !(change & ~(kChangeMatrix | kChangeLook));
  if (isInPlace && cell && cell->ChangedInPlace(*node, change))
    mIsSettled = false;
  else if (!list && cell && !IChangePacket::AffectsWorldBox(changes))
    cell->Changed();
  else if (RemoveNode(node))
    Place(node);
}

}  // namespace QVR::Graphics
