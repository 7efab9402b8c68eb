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

MeshForm formOf(const IRenderItem& item) {
  auto* const mesh = dynamic_cast<SimpleMesh*>(item.RenderGeometry());
  return mesh ? mesh->Form() : MeshForm();
}

double sizeOf(const SBox3& box) {
  double size = 0;
  for (int i = 0; i < 3 && !box.IsEmpty(); ++i) size += box.mMax[i] - box.mMin[i];
  return size;
}

// But for the rounding of a matrix. What reaches to infinity isn't.
bool isFlat(const SBox3& box, int axis) {
  return !box.IsEmpty() && box.mMax[axis] - box.mMin[axis] < 1e-6 * sizeOf(box);
}

// How far it reaches to that side, 1 or -1.
double endOf(const SBox3& box, int axis, int side) {
  return box.IsEmpty() ? HUGE_VAL : side < 0 ? -box.mMin[axis] : box.mMax[axis];
}

// Whether a plane there lies behind what is on its other side.
bool isBehind(const IRenderCamera& camera, int axis, int side, double end) {
  const vec3<float> direction = transformVector({0, 0, 1}, camera.WorldMatrix()->mMatrix.mMatrix);
  return camera.IsPerspective() ? side * camera.Position()[axis] < end : side * direction[axis] > 0;
}

// Whether the front of a flat thing looks along the axis, 1, or the other way, -1.
int frontOf(const TraversalStateList::Entry& entry, int axis) {
  auto* const mesh = dynamic_cast<SimpleMesh*>(entry.item->RenderGeometry());
  unsigned corners[3];
  for (int i = 0; mesh && i < mesh->PrimitiveCount(); ++i) {
    if (!mesh->Triangle(i, corners)) continue;
    vec3<float> p[3];
    for (int k = 0; k < 3; ++k) {
      std::copy_n(mesh->Position(corners[k]), 3, &p[k].x);
      if (entry.matrix) p[k] = transformPoint(p[k], entry.matrix->mMatrix.mMatrix);
    }
    const float along = cross(p[1] - p[0], p[2] - p[0])[axis];
    if (along != 0) return along > 0 ? 1 : -1;
  }
  return 1;
}

// Of flat things in one plane, the ranks decide which lies farther along the axis, as they do for
// ClearSurfaces.
double heightInPlane(const TraversalStateList::Entry& entry, int axis) {
  return unsigned(frontOf(entry, axis) * entry.rank);
}

// Places may stretch a sleeve along its axis, as they do where all are made of one mesh. The middle
// one of the three scales is then that of its width.
float widthScaleOf(const SharedMatrix& place) {
  const auto scale = [&](const vec3<float>& axis) {
    return length(transformVector(axis, place.mMatrix.mMatrix));
  };
  const float x = scale({1, 0, 0}), y = scale({0, 1, 0}), z = scale({0, 0, 1});
  return std::max(std::min(x, y), std::min(std::max(x, y), z));
}

// What decides within a layer. Of equally wide sleeves the longer one is around the other.
double extentOf(const TraversalStateList::Entry& entry, const MeshForm& form) {
  const double size = sizeOf(entry.box);
  if (form.layer != MeshForm::kSleeve) return size;
  return (entry.matrix ? widthScaleOf(*entry.matrix) : 1) * form.girth + 1e-4 * size;
}

// The higher one is around the other where things touch. Of one layer it is the larger one. A full
// glass is as large as its drink, but less full. No size outweighs a layer. That of sleeves is 0,
// where numbers are fine enough for their lengths. A place that is no number would disorder all
// other things.
float rankOf(const TraversalStateList::Entry& entry) {
  const MeshForm form = formOf(*entry.item);
  const double extent = std::fmax(extentOf(entry, form), 0);
  const int layer = form.layer - MeshForm::kSleeve;
  return float(100 * layer + std::log(extent) - 0.01 * form.fullness);
}

}  // namespace

void TraversalStateList::SortByDepth(const IRenderCamera& camera) {
  const auto order = [&](const auto& keyOf) {
    mOrder.clear();
    for (int i = 0; i < Count(); ++i) mOrder.emplace_back(keyOf(mEntries[i]), i);
    std::sort(mOrder.begin(), mOrder.end());  // the place decides between equal ones
  };
  order(rankOf);
  for (int i = 0; i < Count(); ++i) {
    Entry& entry = mEntries[mOrder[i].second];
    const float scale = entry.matrix ? std::cbrt(determinant(entry.matrix->mMatrix.mMatrix)) : 1;
    entry.rank = scale < 0 ? -i - 1 : i + 1;
    entry.sag = std::abs(scale) * formOf(*entry.item).sag;
  }

  const mat4<float>& view = camera.ViewMatrix()->mMatrix.mMatrix;
  order([&](const Entry& entry) { return -transformPoint(centerOf(entry.box), view).z; });
  mSorted.clear();
  for (const auto& [depth, i] : mOrder) mSorted.push_back(std::move(mEntries[i]));
  mEntries.swap(mSorted);
  mSorted.clear();
  SetApart(camera);
}

// Flat things that have all others on one side, as grounds, lie behind or before them. They go to
// the ends of the list and need no sorting at each pixel.
void TraversalStateList::SetApart(const IRenderCamera& camera) {
  mFirst = 0, mLast = Count();
  double size = 0;
  for (Entry& entry : mEntries) {
    // The node's box doesn't follow what turns to the viewer.
    entry.box = entry.item->RenderGeometry() ? entry.item->RenderGeometry()->ModelBox() : SBox3();
    if (entry.matrix) entry.box.TransformAndRebox(*entry.matrix);
    size = std::max(size, sizeOf(entry.box));
  }
  for (const int axis : {0, 1, 2})
    for (const int side : {-1, 1}) SetApart(camera, axis, side, 1e-6 * size + 1e-300);
}

void TraversalStateList::SetApart(const IRenderCamera& camera, int axis, int side,
                                  double rounding) {
  const auto first = mEntries.begin() + mFirst, last = mEntries.begin() + mLast;
  const auto end = [&](const Entry& entry) { return endOf(entry.box, axis, side); };
  double others = -HUGE_VAL;
  for (auto at = first; at != last; ++at)
    if (!isFlat(at->box, axis)) others = std::max(others, end(*at));
  const auto rest = std::remove_if(first, last, [&](const Entry& entry) {
    const bool isApart = isFlat(entry.box, axis) && end(entry) >= others;
    if (isApart) mSorted.push_back(entry);
    return isApart;
  });

  // The outermost first.
  std::sort(mSorted.begin(), mSorted.end(), [&](const Entry& a, const Entry& b) {
    const double x = std::round(end(a) / rounding), y = std::round(end(b) / rounding);
    return x != y ? x > y : side * heightInPlane(a, axis) > side * heightInPlane(b, axis);
  });
  const auto near = std::partition_point(mSorted.begin(), mSorted.end(), [&](const Entry& entry) {
    return isBehind(camera, axis, side, end(entry));
  });
  const int numBehind = int(near - mSorted.begin());
  std::rotate(first, rest, rest + numBehind);
  std::copy(mSorted.begin(), near, first);
  std::reverse_copy(near, mSorted.end(), rest + numBehind);
  mFirst += numBehind, mLast -= int(mSorted.end() - near);
  mSorted.clear();
}

void TraversalStateList::Draw(ADrawContext& context) {
  if (!context.VirtualDevice() || !context.VirtualDevice()->IsOpen()) return;
  ClearSurfaces& surfaces = context.VirtualDevice()->Data().mClearSurfaces;
  const auto draw = [&](int from, int to) {
    for (int i = from; i < to; ++i) {
      const Entry& entry = mEntries[i];
      surfaces.Next(entry.rank, entry.sag);
      drawItem(context, *entry.item, entry.matrix, entry.scheme);
    }
    finish(context);
  };
  draw(0, mFirst);
  if (mFirst < mLast) surfaces.Blend([&] { draw(mFirst, mLast); });
  draw(mLast, Count());
}

}  // namespace QVR::Graphics
