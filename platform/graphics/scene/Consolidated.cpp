// LODConsolidatedWorld of QVR/Scene.h, which draws many small meshes as few large ones.
#include <algorithm>
#include <optional>
#include <ranges>

#include "platform/graphics/objects/Widen.h"
#include "platform/graphics/scene/Fetch.h"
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

bool BaseBucketKey::Match(EffectInstance* effect, const GraphicScheme* scheme,
                          const StyleGraph* style, const AVertexFormat* format,
                          EPrimitiveType type) const {
  const auto sameFormat = [&] {
    return mFormat == format || (mFormat && format && *mFormat == *format);
  };
  return Compare(mEffect, effect) && mScheme == scheme && mStyle == style && mType == type &&
         sameFormat();
}

bool BaseBucketKey::MatchKey(const BaseBucketKey* other) const {
  return other &&
         Match(other->mEffect, other->mScheme, other->mStyle, other->mFormat, other->mType);
}

bool BaseBucketKey::Fits(ARenderNode* node, IRenderItem* item) const {
  const IRenderGeom* const geometry = item ? item->RenderGeometry() : nullptr;
  return Match(item ? item->EffectInst() : nullptr, node ? node->LocalGraphicScheme() : nullptr,
               node ? node->Style() : nullptr, geometry ? geometry->VertexFormat() : nullptr,
               geometry ? geometry->PrimitiveType() : kNoPrimitives);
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

// The cells' own bit among a node's flags: it has changed and stayed.
constexpr unsigned kChangedInPlace = 1u << 31;

constexpr unsigned kChangeLook = kChangeEffects | kChangeScheme | kChangeSelect | kChangeDeselect;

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
      const int i = isDrawnOnly ? apart[mNext++] : mNext++;
      if (i >= all.Size()) continue;  // the cell was split since it was merged
      if (ARenderNode* node = isDrawnOnly ? all.At(i) : all.Meet(i)) return node;
    }
    if (mNext < items + merged) return meet(mCell->MergedNodes(), mNext++ - items);
    while (mNext < items + merged + 2)
      if (BSPCell* child = mCell->Child(mNext++ - items - merged)) return child;
    return nullptr;
  }
  void Delete() override {
    mCell->EndWalk();
    mCell = nullptr;
    Pool<CellIterator>::GiveBack(this);
  }

  AutoPtr<BSPCell> mCell;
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

// Where to part centres along an axis: up to there lie those below the median, or those up to it,
// whichever parts more evenly. It is one of the centres, since between two neighbouring numbers
// there is none. Nothing if that parts off few: it would make a deep tree of tiny cells.
std::optional<double> findPlane(std::vector<vec3<double>>& centers, int axis) {
  constexpr int kSmallestShare = 8;
  const auto along = [axis](const vec3<double>& center) { return center[axis]; };
  const auto half = centers.begin() + std::ptrdiff_t(centers.size() / 2);
  std::ranges::nth_element(centers, half, {}, along);
  const double median = along(*half);
  double nextBelow = median;
  std::size_t below = 0, above = 0;
  for (const double center : centers | std::views::transform(along)) {
    if (center < median) nextBelow = below++ ? std::max(nextBelow, center) : center;
    above += center > median;
  }
  if (std::max(below, above) * kSmallestShare < centers.size()) return std::nullopt;
  return below >= above ? nextBelow : median;
}

float largest(const mat4<float>& place, int begin, int end) {
  float size = 0;
  for (int i = begin; i < end; ++i) size = std::max(size, std::abs(place[i]));
  return size;
}

void collect(BSPCell& cell, std::vector<AutoPtr<ARenderNode>>& nodes) {
  for (ARenderNode* node : cell.Items().All())
    if (node) nodes.emplace_back(node);
  for (const int i : {0, 1})
    if (BSPCell* child = cell.Child(i)) collect(*child, nodes);
}

}  // namespace

BSPCell::~BSPCell() = default;

IWorldIterator* BSPCell::GetIterator(ESceneFilter filter) {
  CellIterator* iterator = Pool<CellIterator>::Take();
  iterator->mCell = this;
  BeginWalk();
  iterator->mFilter = filter;
  iterator->mNext = 0;
  return iterator;
}

void BSPCell::Changed() {
  for (BSPCell* cell = this; cell; cell = cell->mParent)
    cell->mMergedValid = cell->mBoxValid = false;
}

// Where few nodes are left in its parts, the cell takes them back: the small cells of a large scene
// would leave nothing to merge in the one that follows it. Within another walk through the cell it
// waits for the next one, since the other may be in the parts.
void BSPCell::PrepareToDraw() {
  if (mMergedValid) return;
  const bool takesBack = mChildren[0] && Count() < int(msMeanWidthMinCellCapacity);
  if (takesBack && mWalks > 1) return;
  mMergedValid = true;
  mWaitsForMerging = false;
  if (takesBack) {
    std::vector<AutoPtr<ARenderNode>> nodes;
    collect(*this, nodes);
    for (auto& child : mChildren) child = nullptr;
    for (ARenderNode* node : nodes) Hold(node);
  }
  mMerged = mergeNodes(mItems.All(), mKey);
  mMergedAt.clear();
  mApart.clear();
  for (int i = 0; i < mItems.Size(); ++i)
    if (mItems.At(i) && !(mItems.At(i)->Flags() & kNodeMerged)) mApart.push_back(i);
  if (mMerged.empty()) return;
  mMergedAt.resize(mItems.Size());
  for (int i = 0; i < mItems.Size(); ++i)
    if (mItems.At(i)) mMergedAt[i] = {placeOf(*mItems.At(i))};
}

bool BSPCell::ChangedInPlace(ARenderNode& node, unsigned changes) {
  if (!mMergedValid || mMerged.empty()) return false;
  node.SetFlag(kChangedInPlace);
  mLooksNew |= bool(changes & kChangeLook);
  if (changes & kChangeMatrix) {
    FollowMotion(node);
    for (BSPCell* cell = this; cell; cell = cell->mParent) cell->mBoxValid = false;
  }
  mHasChanged = true;
  return true;
}

// Tells whether one motion takes all nodes from where they were merged to where they are now. Each
// is compared as it moves, while its matrix is still in the processor's cache. The first of an
// update sets the motion: when a node comes again, the next update has begun.
void BSPCell::FollowMotion(ARenderNode& node) {
  constexpr double kRounding = 4e-7;  // of four matrices in single precision
  Place& place = mMergedAt[mItems.PlaceOf(&node)];
  const mat4<float>&then = place.matrix, &now = placeOf(node);
  const float shift = std::max(largest(then, 12, 15), largest(now, 12, 15));
  if (mMovedCount == 0 || place.motion == mMotionNumber) {
    ++mMotionNumber;
    mMovedCount = 0;
    mMovesAsOne = !isFlat(then);
    mMotion = inverse(widen(then)) * widen(now);
    mReach = shift;
  }
  place.motion = mMotionNumber;
  ++mMovedCount;
  if (!mMovesAsOne) return;
  const mat4<double> expected = widen(then) * mMotion;
  const float turn = largest(now, 0, 12), reach = std::max(mReach, shift);
  for (int k = 0; k < 15; ++k)
    mMovesAsOne &= std::abs(expected[k] - now[k]) <= kRounding * (k < 12 ? turn : reach);
}

// Whether some of what is drawn by itself looks alike by now.
bool BSPCell::CouldMergeMore() const {
  std::vector<ARenderNode*> apart;
  for (const int i : mApart)
    if (mItems.At(i)) apart.push_back(mItems.At(i));
  return couldMergeMore(mMerged, apart, *mKey);
}

void BSPCell::Settle(std::vector<AutoPtr<ARenderNode>>& leaving) {
  for (const auto& child : mChildren)
    if (child) child->Settle(leaving);
  if (!std::exchange(mHasChanged, false)) return;
  const int moved = std::exchange(mMovedCount, 0);
  const bool looksNew = std::exchange(mLooksNew, false);
  const bool follow = mMergedValid && (moved == 0 || (mMovesAsOne && moved == mItems.Count())) &&
                      (!looksNew || arePartsAlike(mMerged));
  if (follow) {
    for (ARenderNode* node : mMerged) followParts(*node, looksNew);
    if (looksNew) mWaitsForMerging = CouldMergeMore();
  }
  const unsigned settled = mWaitsForMerging ? kChangedInPlace : kChangedInPlace | kNodeChanged;
  for (int i = 0; i < mItems.Size(); ++i)
    if (ARenderNode* node = mItems.Meet(i); node && (node->Flags() & kChangedInPlace))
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
    cell = cell->mChildren[node->WorldBox().Center()[cell->mAxis] > cell->mPlane];
  cell->Hold(node);
  cell->Changed();
  if (isDueForSplit(cell->mItems.Count())) cell->Split();
}

void BSPCell::Hold(ARenderNode* node) {
  node->mCell = this;
  mItems.Add(node);
}

// Splits the cell across the axis on which the centres of its nodes spread most, of those on which
// they can be parted. Nodes in one place stay together.
void BSPCell::Split() {
  std::vector<vec3<double>> centers;
  SBox3 spread;
  for (ARenderNode* node : mItems.All())
    if (node) {
      const vec3<double> center = centers.emplace_back(node->WorldBox().Center());
      spread.IncludePoint(center.x, center.y, center.z);
    }
  int axes[] = {0, 1, 2};
  std::ranges::stable_sort(axes, std::greater(),
                           [&](int axis) { return spread.mMax[axis] - spread.mMin[axis]; });
  std::optional<double> plane;
  for (int i = 0; i < 3 && !plane; ++i) plane = findPlane(centers, mAxis = axes[i]);
  if (!plane) return;
  mPlane = *plane;
  for (auto& child : mChildren) {
    child = new BSPCell;
    child->mParent = this;
    child->mWorld = mWorld;
    child->mKey = mKey;
  }
  for (ARenderNode* node : mItems.TakeAll())
    if (node) mChildren[node->WorldBox().Center()[mAxis] > mPlane]->Add(node);
  mMerged.clear();
}

void BSPCell::Remove(ARenderNode* node) {
  node->mCell = nullptr;
  node->ClearFlag(kNodeMerged);
  mItems.SoftRemove(node);
  Changed();
}

void BSPCell::Clear() {
  for (ARenderNode* node : mItems.TakeAll())
    if (node) {
      node->ClearFlag(kNodeMerged);
      node->mCell = nullptr;
    }
  mMerged.clear();
  for (auto& child : mChildren) {
    if (child) child->Clear();
    child = nullptr;
  }
  mMovedCount = 0;
  mBoxValid = mMergedValid = mHasChanged = mLooksNew = false;
}

LODConsolidatedWorld::LODConsolidatedWorld(BaseBucketKey* prototype)
    : mKey(prototype ? prototype : new BaseBucketKey) {
  mStatic->mWorld = this;
  mStatic->mKey = mKey.get();
  mAgents.AddAgent(Intern(u"LODAgent"));
}
LODConsolidatedWorld::~LODConsolidatedWorld() { LODConsolidatedWorld::Clear(); }

int LODConsolidatedWorld::Count() {
  return mNodes.Count() + mOccurrences.Count() + mStatic->Count();
}

IWorldIterator* LODConsolidatedWorld::GetIterator(ESceneFilter filter) {
  if (filter != kStoredOrder) Settle();
  WorldIterator* iterator = Pool<WorldIterator>::Take();
  iterator->mStatic = mStatic;
  iterator->mLists[0] = &mNodes;
  iterator->mLists[1] = &mOccurrences;
  iterator->mPart = iterator->mNext = 0;
  return iterator;
}

SBox3 LODConsolidatedWorld::WorldBox(double) {
  SBox3 box = mStatic->WorldBox();
  for (const RenderNodeList* list : {&mNodes, &mOccurrences})
    for (int i = 0; i < list->Size(); ++i)
      if (ARenderNode* node = list->At(i)) box.IncludeBox(node->WorldBox());
  return box;
}

void LODConsolidatedWorld::Clear() {
  mStatic->Clear();
  mNodes.Clear();
  mOccurrences.Clear();
}

// A cell's box would cull a node without a box, and what a billboard shows beyond its box. So both
// stay out of the cells.
RenderNodeList* LODConsolidatedWorld::ListFor(ARenderNode& node) {
  if (node.Flags() & (kNodeNeverConsolidate | kNodeConsolidationOff)) return &mNodes;
  if (node.Flags() & kNodeChanged) return &mOccurrences;
  const bool hasBillboard = node.Flags() & kNodeHasBillboard;
  return hasBillboard || node.WorldBox().IsEmpty() ? &mNodes : nullptr;
}

void LODConsolidatedWorld::Place(ARenderNode* node) {
  node->ClearFlag(kChangedInPlace);
  if (RenderNodeList* const list = ListFor(*node))
    list->Add(node);
  else
    mStatic->Add(node);
}

BSPCell* LODConsolidatedWorld::CellOf(const ARenderNode& node) const {
  return node.Cell() && node.Cell()->mWorld == this ? node.Cell() : nullptr;
}

bool LODConsolidatedWorld::AddNode(ARenderNode* node) {
  const bool isHere =
      !node || CellOf(*node) || mNodes.Contains(node) || mOccurrences.Contains(node);
  if (!isHere) Place(node);
  return !isHere;
}

bool LODConsolidatedWorld::RemoveNode(ARenderNode* node) { return Take(node); }

bool LODConsolidatedWorld::Take(ARenderNode* node) {
  if (BSPCell* cell = node ? CellOf(*node) : nullptr) {
    cell->Remove(node);
    return true;
  }
  return mNodes.SoftRemove(node) || mOccurrences.SoftRemove(node);
}

void LODConsolidatedWorld::Settle() {
  if (std::exchange(mIsSettled, true)) return;
  std::vector<AutoPtr<ARenderNode>> leaving;
  mStatic->Settle(leaving);
  for (ARenderNode* node : leaving)
    if (Take(node)) Place(node);
}

void LODConsolidatedWorld::NodeChanged(ISpatialNode* changed, unsigned changes) {
  if (!changed || changed->IsCell()) return;
  auto* node = static_cast<ARenderNode*>(changed);
  const RenderNodeList* list = ListFor(*node);
  if (list && list->Contains(node)) return;
  const AutoPtr<ARenderNode> hold(node);
  BSPCell* const cell = CellOf(*node);
  const unsigned change = changes & ~kChangeConsolidation;
  const bool isInPlace = list != &mNodes && change && !(change & ~(kChangeMatrix | kChangeLook));
  if (isInPlace && cell && cell->ChangedInPlace(*node, change))
    mIsSettled = false;
  else if (!list && cell && !IChangePacket::AffectsWorldBox(changes))
    cell->Changed();
  else if (Take(node))
    Place(node);
}

}  // namespace QVR::Graphics
