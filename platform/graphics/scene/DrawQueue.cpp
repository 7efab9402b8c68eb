#include "platform/graphics/scene/DrawQueue.h"

#include <algorithm>
#include <cstring>

#include "kr/fetch.h"
#include "platform/graphics/objects/Widen.h"
#include "platform/graphics/scene/Pick.h"

namespace QVR::Graphics {

void drawItem(ADrawContext& context, IRenderItem& item, SharedMatrix* matrix,
              GraphicScheme* scheme) {
  EffectInstance* effect =
      context.OverrideEffectInstance() ? context.OverrideEffectInstance() : item.EffectInst();
  if (!effect || !item.RenderGeometry()) return;
  context.WorldMatrix(matrix);
  context.LocalGraphicScheme(scheme);
  context.ActiveItem(&item);
  context.ActiveEffectInstance(effect);
  item.Draw(context, true);
}

namespace {
// Leaves nothing of the last item in the context.
void finish(ADrawContext& context) {
  context.TerminateEffect();
  context.ActiveItem(nullptr);
  context.ActiveGeometry(nullptr);
  context.ActiveEffectInstance(nullptr);
  context.LocalGraphicScheme(nullptr);
  context.WorldMatrix(nullptr);
}
}  // namespace

void DrawQueue::Begin(ADrawContext& context) {
  Clear();
  mContext = &context;
  AVirtualDevice* device = context.VirtualDevice();
  mSorts = device && device->IsOpen() && device->DepthStencilState()->DepthEnable() &&
           device->DepthStencilState()->DepthWriteEnable() && !device->BlendState()->BlendEnable(0);
  const mat4<float> view =
      context.ViewMatrix() ? context.ViewMatrix()->mMatrix.mMatrix : mat4<float>();
  mDepthPlane = {view.m[2], view.m[6], view.m[10], view.m[14]};
}

void DrawQueue::Add(IRenderItem* item, SharedMatrix* matrix, GraphicScheme* scheme,
                    const SBox3& box) {
  EffectInstance* effect =
      mContext->OverrideEffectInstance() ? mContext->OverrideEffectInstance() : item->EffectInst();
  if (!effect) return;
  const vec3<double> center = box.IsEmpty() ? vec3<double>() : box.Center();
  const float depth = float(center.x) * mDepthPlane.x + float(center.y) * mDepthPlane.y +
                      float(center.z) * mDepthPlane.z + mDepthPlane.w;
  effect->Values().Observer(this);
  mEntries.push_back({item, effect, matrix, scheme, depth});
}

// Puts the near bands first, since what is hidden costs little, and within a band sorts by effect,
// textures and instance, since changing these costs most.
void DrawQueue::Sort() {
  float near = 1e30f, far = -1e30f;
  for (const Entry& entry : mEntries) {
    near = std::min(near, entry.depth);
    far = std::max(far, entry.depth);
  }
  const float scale = far > near ? 1 / (far - near) : 0;
  mOrder.clear();
  for (std::size_t i = 0; i < mEntries.size(); ++i) {
    const float depth = (mEntries[i].depth - near) * scale;
    const std::uint64_t band = std::uint64_t(std::clamp(depth * 8, 0.0f, 7.0f));
    const std::uint64_t fine = std::uint64_t(std::clamp(depth * 65535, 0.0f, 65535.0f));
    mOrder.emplace_back(band << 61 | mEntries[i].effect->SortKey() << 16 | fine, int(i));
  }
  std::sort(mOrder.begin(), mOrder.end());
}

// What a draw reads lies all over the memory, each object found through the one before. So each is
// asked for some draws after that one.
void DrawQueue::FetchAhead(std::size_t next) const {
  constexpr std::size_t kDistance = 4;
  const auto ahead = [&](std::size_t steps) -> const Entry* {
    const std::size_t i = next + steps * kDistance;
    return i < mEntries.size() ? &At(i) : nullptr;
  };
  const auto geometryAhead = [&](std::size_t steps) -> const IRenderGeom* {
    const Entry* const entry = ahead(steps);
    return entry ? entry->item->RenderGeometry() : nullptr;
  };
  if (const Entry* entry = ahead(4)) kr::fetch(entry->item.Get()), kr::fetch(entry->matrix.Get());
  kr::fetch(geometryAhead(3));
  if (const IRenderGeom* geometry = geometryAhead(2)) geometry->FetchBuffers();
  if (const IRenderGeom* geometry = geometryAhead(1)) geometry->FetchCopies();
}

void DrawQueue::Draw() {
  if (mEntries.empty()) return;
  for (const Entry& entry : mEntries) entry.effect->Values().Observer(nullptr);
  if (mSorts) Sort();
  for (std::size_t i = 0; i < mEntries.size(); ++i) {
    FetchAhead(i);
    const Entry& entry = At(i);
    drawItem(*mContext, *entry.item, entry.matrix, entry.scheme);
  }
  finish(*mContext);
  mEntries.clear();
}

void DrawQueue::Clear() {
  for (const Entry& entry : mEntries) entry.effect->Values().Observer(nullptr);
  mEntries.clear();
}

namespace {

vec3<float> centerOf(const SBox3& box) {
  const vec3<double> center = box.IsEmpty() ? vec3<double>() : box.Center();
  return {float(center.x), float(center.y), float(center.z)};
}

// At least as much as it is long in any direction.
float sizeOf(const SBox3& box) {
  float size = 0;
  for (int i = 0; i < 3; ++i) size += float(box.mMax[i] - box.mMin[i]);
  return size;
}

// Things often stand on the same ground as their cover. So they may touch a side of its box, as
// exactly as turned and moved parts do, but not lie in it, as labels may.
bool holds(const SBox3& outer, const SBox3& inner) {
  constexpr double kExactness = 1e-5;
  const double slack = kExactness * sizeOf(outer);
  for (int i = 0; i < 3; ++i) {
    if (inner.mMin[i] < outer.mMin[i] - slack || outer.mMax[i] + slack < inner.mMax[i])
      return false;
    if (inner.mMax[i] < outer.mMin[i] + slack || outer.mMax[i] - slack < inner.mMin[i])
      return false;
  }
  return !inner.IsEmpty();
}

// An entry's mesh, for rays in the world.
class Target {
 public:
  Target(const TraversalStateList::Entry& entry, int& testsLeft)
      : mMesh(dynamic_cast<SimpleMesh*>(entry.item->RenderGeometry())), mTestsLeft(testsLeft) {
    if (mMesh && (!mMesh->VertexBuffer() || mMesh->PrimitiveType() == kLineList)) mMesh = nullptr;
    if (entry.matrix) mToMesh = inverse(widen(entry.matrix->mMatrix.mMatrix));
  }
  MetRange Meet(const vec3<double>& from, const vec3<double>& to) const {
    if (!mMesh) return {};
    const vec3<double> start = transformPoint(from, mToMesh);
    return meet(start, transformPoint(to, mToMesh) - start, *mMesh, mTestsLeft);
  }

 private:
  SimpleMesh* mMesh;
  int& mTestsLeft;
  mat4<double> mToMesh;
};

// Rounding must not tell apart faces that are shared, as by water and its glass.
constexpr double kSame = 2e-7;

// Which of the three lists something at this place of a line of sight belongs to. In an open cover
// the line may meet only one wall, the far or the near one. What lies before a far one or behind a
// near one is between the two, as its neighbours are.
int listAt(double place, const MetRange& wall) {
  const bool isOne = wall.last < wall.first + kSame;
  if (place > wall.last + kSame) return isOne && wall.lastSide < 0 ? 1 : 0;
  return place < wall.first - kSame && !(isOne && wall.lastSide > 0) ? 2 : 1;
}

// How far a box reaches from its middle along a ray, as a share of that.
double reachOf(const SBox3& box, const vec3<double>& ray) {
  const auto reach = [&](int i) { return (box.mMax[i] - box.mMin[i]) / (2 * std::abs(ray[i])); };
  return std::min({reach(0), reach(1), reach(2)});
}

// Which of the three lists of an entry of this size another one belongs to, or -1. A line of sight
// through the other's box tells. The other's place on it is the middle between its own sides: that
// of a label on a bottle is on the label, while the middle of its box may be in the bottle.
int placeWithin(const Target& outer, float size, const TraversalStateList::Entry& inner,
                const vec4<double>& eye, int& testsLeft) {
  // A little aside, since shapes often have a corner just where the line of sight meets them, and a
  // card has a side of both its triangles in its middle.
  constexpr vec3<double> kAside{0.013, 0.007, 0.011};
  const vec3<double> center = inner.box.Center() + kAside * double(sizeOf(inner.box));
  const vec3<double> fromEye = center * eye.w - vec3<double>{eye.x, eye.y, eye.z};
  const vec3<double> ray = (normalize(fromEye) + kAside) * (2. * size);
  // Places on the line are counted from the center, as shares of the ray.
  const auto meet = [&](const Target& target, double from) {
    const MetRange met = target.Meet(center + ray * from, center + ray);
    return MetRange{from + met.first * (1 - from), from + met.last * (1 - from), met.lastSide};
  };
  // Walls behind the eye hide nothing. In a parallel view it is infinitely far away.
  const double eyePlace = -length(fromEye) / std::abs(eye.w) / (2. * size);
  const MetRange wall = meet(outer, std::max(-1., eyePlace));
  if (wall.IsEmpty()) {
    // What is seen from within through an opening goes with what has the far wall behind it.
    const MetRange behind = meet(outer, -1);
    return behind.IsEmpty() ? -1 : behind.lastSide < 0 ? 1 : 2;
  }
  const auto isBetween = [&](double reach) { return wall.first < -reach && reach < wall.last; };
  // Few others are so near to the wall that their own sides must be found.
  if (isBetween(sizeOf(inner.box) / (3.5 * size))) return 1;
  const MetRange own = meet(Target(inner, testsLeft), -1);
  // Through the hole of a ring its box tells.
  if (own.IsEmpty()) return isBetween(reachOf(inner.box, ray)) ? 1 : -1;
  const bool isAround = own.first < wall.first - kSame && wall.last + kSame < own.last;
  if (isAround) return -1;
  // A vase on the floor of its case may be met only where both have a face, as may a cup on the
  // table that it stands on. Then the middle of its box tells, at 0.
  const double place = (own.first + own.last) / 2;
  const bool isShared = std::abs(place - wall.first) < kSame || std::abs(place - wall.last) < kSame;
  return listAt(isShared ? 0 : place, wall);
}

// The far side of an item, or its near one.
void drawSide(ADrawContext& context, const TraversalStateList::Entry& entry, bool isNear) {
  AVirtualDevice& device = *context.VirtualDevice();
  const bool isMirrored = entry.matrix && determinant(entry.matrix->mMatrix.mMatrix) < 0;
  RasterizerValues values = device.RasterizerState()->Values();
  values.cullMode = isNear == isMirrored ? kCullFront : kCullBack;
  device.PushRasterizerState();
  device.RasterizerState(device.Caches()->RenderStates()->Acquire(values));
  drawItem(context, *entry.item, entry.matrix, entry.scheme);
  device.PopRasterizerState();
}

}  // namespace

void TraversalStateList::SortByDepth(const IRenderCamera& camera) {
  const mat4<float>& view = camera.ViewMatrix()->mMatrix.mMatrix;
  mOrder.clear();
  for (int i = 0; i < Count(); ++i)
    mOrder.emplace_back(-transformPoint(centerOf(mEntries[i].box), view).z, i);
  std::sort(mOrder.begin(), mOrder.end());  // the place decides between equal depths
  mSorted.clear();
  for (const auto& [depth, i] : mOrder) mSorted.push_back(std::move(mEntries[i]));
  mEntries.swap(mSorted);
  mSorted.clear();
  FindWithin(camera);
}

// Only the largest items can hold others. The smallest of them chooses first, so each item goes to
// the one next around it. Among many bent panels, each in the boxes of most, and in very large
// meshes it gives up after some milliseconds, and the rest keeps its order.
void TraversalStateList::FindWithin(const IRenderCamera& camera) {
  constexpr int kMost = 100, kMostTests = 1000000;
  mLargest.clear();
  for (int i = 0; i < Count(); ++i) {
    mEntries[i].nesting = {};
    mLargest.emplace_back(sizeOf(mEntries[i].box), i);
  }
  const int count = std::min(Count(), kMost);
  std::partial_sort(mLargest.begin(), mLargest.begin() + count, mLargest.end(), std::greater());

  const vec4<double> eye = eyeOf(camera);
  int testsLeft = kMostTests;
  for (int k = count; k-- > 0;) {
    const auto [size, holder] = mLargest[k];
    Entry& outer = mEntries[holder];
    const Target target(outer, testsLeft);
    const float depth = mOrder[holder].first;
    const auto nearest =
        std::upper_bound(mOrder.begin(), mOrder.end(), std::pair(depth + size / 2, Count()));
    for (int i = int(nearest - mOrder.begin()); i-- > 0 && mOrder[i].first >= depth - size / 2;) {
      Entry& inner = mEntries[i];
      if (testsLeft <= 0) return;
      // The order decides between equal boxes, as of a glass that is full.
      const bool isLess = std::pair(sizeOf(inner.box), i) < mLargest[k];
      if (inner.nesting.isWithin || !isLess || !holds(outer.box, inner.box)) continue;
      const int place = placeWithin(target, size, inner, eye, testsLeft);
      if (place < 0) continue;
      inner.nesting.next = std::exchange(outer.nesting.within[place], i);
      inner.nesting.isWithin = true;
    }
  }
}

void TraversalStateList::Draw(ADrawContext& context) {
  for (const Entry& entry : mEntries)
    if (!entry.nesting.isWithin) Draw(context, entry);
  finish(context);
}

void TraversalStateList::Draw(ADrawContext& context, const Entry& entry) {
  const auto& [behind, between, before] = entry.nesting.within;
  if (std::max({behind, between, before}) < 0)
    return drawItem(context, *entry.item, entry.matrix, entry.scheme);
  DrawList(context, behind);
  drawSide(context, entry, false);
  DrawList(context, between);
  drawSide(context, entry, true);
  DrawList(context, before);
}

void TraversalStateList::DrawList(ADrawContext& context, int first) {
  for (int i = first; i >= 0; i = mEntries[i].nesting.next) Draw(context, mEntries[i]);
}

}  // namespace QVR::Graphics
