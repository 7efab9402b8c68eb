#include "drawbridge/nodes/RenderItems.h"

#include <algorithm>

#include "drawbridge/effects/TwoPassTransparencyEffect.h"

namespace krDrawBridge {

bool RenderItem::setDepthEnable(_State state) {
  m_depthEnable = state;
  return true;
}

bool RenderItem::setDepthWriteEnable(_State state) {
  m_depthWriteEnable = state;
  return true;
}

DepthStencilValues RenderItem::wantedDepthValues(const AVirtualDevice& device) const {
  DepthStencilValues values = device.DepthStencilState()->Values();
  if (m_depthEnable != kUnchanged) values.depthEnable = m_depthEnable != kOff;
  if (m_depthWriteEnable != kUnchanged) values.depthWriteEnable = m_depthWriteEnable != kOff;
  return values;
}

bool RenderItem::needDepthStateChange(ADrawContext& context) const {
  const AVirtualDevice& device = *context.VirtualDevice();
  return wantedDepthValues(device) != device.DepthStencilState()->Values();
}

void RenderItem::Draw(ADrawContext& context, bool flag) {
  AVirtualDevice& device = *context.VirtualDevice();
  const bool changesDepth = needDepthStateChange(context);
  if (m_blendState) {
    device.PushBlendState();
    device.BlendState(m_blendState);
  }
  if (changesDepth) {
    device.PushDepthStencilState();
    device.DepthStencilState(device.Caches()->RenderStates()->Acquire(wantedDepthValues(device)));
  }
  QVR::Devices::RenderItem::Draw(context, flag);
  if (m_blendState) device.PopBlendState();
  if (changesDepth) device.PopDepthStencilState();
}

namespace {

AutoPtr<ARasterizerState> sBackFaces, sFrontFaces;

// The two follow the device's state in all but the culling, so that wireframes stay wireframes.
ARasterizerState* withCulling(AutoPtr<ARasterizerState>& kept, RasterizerValues values,
                              ECullMode mode) {
  values.cullMode = mode;
  if (!kept || kept->Values() != values) kept = new ARasterizerState(values);
  return kept;
}

bool isLiquid(EffectInstance* effect) {
  const auto* const clear = queryAs<TwoPassTransparencyEffectInstance>(effect);
  return clear && clear->IsLiquid();
}

// A liquid leaves no air before the wall that it stands against, which therefore hides its back
// faces. As both meshes miss the surface between them, they cross. So this projection gives what is
// in the box a greater depth, by more than they miss, and leaves it in its place of the picture.
AutoPtr<SharedMatrix> projectionIntoWalls(const ADrawContext& context, SBox3 box) {
  // Of the least extent: an open sheet, which has none, stays before what it covers. A round wall
  // of 24 flat parts misses by 0.004 of its breadth, and by several times that where it is grazed.
  constexpr double kDeeper = 0.04;
  const AutoPtr<SharedMatrix> projection(new SharedMatrix(context.ProjMatrix()->mMatrix));
  if (context.WorldMatrix()) box.TransformAndRebox(*context.WorldMatrix());
  const double extent =
      std::min({box.mMax[0] - box.mMin[0], box.mMax[1] - box.mMin[1], box.mMax[2] - box.mMin[2]});
  if (!(extent > 0)) return projection;
  box.TransformAndRebox(*context.ViewMatrix());
  const double farthest = std::max(box.mMax[2], extent);
  float* const m = projection->mMatrix.mMatrix.m;
  const double w = farthest * m[11] + m[15], depth = (farthest * m[10] + m[14]) / w;
  const double deeper = kDeeper * extent * (m[10] - depth * m[11]);
  m[14] += float(std::min(deeper, std::max(0., (1 - depth) * w)));  // not beyond the view's end
  return projection;
}

}  // namespace

void BackFrontRenderItem::ClearStates() { sBackFaces = sFrontFaces = nullptr; }

void BackFrontRenderItem::Draw(ADrawContext& context, bool flag) {
  EffectInstance* const active = context.ActiveEffectInstance();
  if (!active || !active->IsTransparent(context, context.PassData()))
    return QVR::Devices::RenderItem::Draw(context, flag);

  const AutoPtr<EffectInstance> effect = active;  // drawing its layers makes those active
  AVirtualDevice& device = *context.VirtualDevice();
  const RasterizerValues current = device.RasterizerState()->Values();
  const SharedMatrix* const world = context.WorldMatrix();
  const bool isMirrored = world && determinant(world->mMatrix.mMatrix) < 0;
  const ECullMode front = isMirrored ? kCullBack : kCullFront;
  const ECullMode back = isMirrored ? kCullFront : kCullBack;
  device.PushRasterizerState();
  if (current.cullMode != back) {
    device.RasterizerState(withCulling(sBackFaces, current, front));
    const AutoPtr<SharedMatrix> projection(context.ProjMatrix());
    const bool reachesIntoWalls = isLiquid(effect) && projection && context.ViewMatrix();
    if (reachesIntoWalls)
      context.ProjMatrix(projectionIntoWalls(context, RenderGeometry()->ModelBox()));
    QVR::Devices::RenderItem::Draw(context, flag);
    if (reachesIntoWalls) context.ProjMatrix(projection);
    context.Invalidate(2);
    context.ActiveEffectInstance(effect);
  }
  if (current.cullMode != front) {
    device.RasterizerState(withCulling(sFrontFaces, current, back));
    QVR::Devices::RenderItem::Draw(context, flag);
  }
  device.PopRasterizerState();
}

void* PooledRenderItem::operator new(std::size_t size) {
  if (size != sizeof(PooledRenderItem)) return ObjModel::QVRNew(size);

  constexpr unsigned kBlocksAtOnce = 32;
  static IFixedBlockAllocator* sPool = nullptr;  // the graphics layer's, until it shuts down
  static int sReleaseCount = 0;
  if (!sPool || sReleaseCount != ObjModel::ReleaseCount()) {
    sPool = ObjModel::CreateFixedBlockAllocator(nullptr, size, kBlocksAtOnce, ~0u);
    sReleaseCount = ObjModel::ReleaseCount();
  }
  return sPool->Allocate();
}

}  // namespace krDrawBridge
