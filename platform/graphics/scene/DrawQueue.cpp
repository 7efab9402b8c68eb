#include "platform/graphics/scene/DrawQueue.h"

#include <algorithm>
#include <cstring>

#include "kr/fetch.h"
#include "platform/graphics/device/DeviceData.h"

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

// Within a thousandth, so that rounding doesn't tell the sizes of a full glass and its drink apart.
float sizeClass(const SBox3& box) {
  double size = 0;
  for (int i = 0; i < 3 && !box.IsEmpty(); ++i) size += box.mMax[i] - box.mMin[i];
  return size > 0 ? float(std::round(1000 * std::log(size))) : -HUGE_VALF;
}

}  // namespace

void TraversalStateList::SortByDepth(const IRenderCamera& camera) {
  const auto order = [&](const auto& keyOf) {
    mOrder.clear();
    for (int i = 0; i < Count(); ++i) mOrder.emplace_back(keyOf(mEntries[i].box), i);
    std::sort(mOrder.begin(), mOrder.end());  // the place decides between equal ones
  };
  order(sizeClass);
  for (int i = 0; i < Count(); ++i) mEntries[mOrder[i].second].rank = i + 1;

  const mat4<float>& view = camera.ViewMatrix()->mMatrix.mMatrix;
  order([&](const SBox3& box) { return -transformPoint(centerOf(box), view).z; });
  mSorted.clear();
  for (const auto& [depth, i] : mOrder) mSorted.push_back(std::move(mEntries[i]));
  mEntries.swap(mSorted);
  mSorted.clear();
  mIsSorted = true;
}

void TraversalStateList::Draw(ADrawContext& context) {
  if (!context.VirtualDevice() || !context.VirtualDevice()->IsOpen()) return;
  ClearSurfaces& surfaces = context.VirtualDevice()->Data().mClearSurfaces;
  const auto draw = [&] {
    for (const Entry& entry : mEntries) {
      const bool isMirrored = entry.matrix && determinant(entry.matrix->mMatrix.mMatrix) < 0;
      surfaces.Next(isMirrored ? -entry.rank : entry.rank);
      drawItem(context, *entry.item, entry.matrix, entry.scheme);
    }
    finish(context);
  };
  mIsSorted && Count() > 0 ? surfaces.Blend(std::ref(draw)) : draw();
}

}  // namespace QVR::Graphics
