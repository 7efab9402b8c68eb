#include "drawbridge/nodes/RenderItems.h"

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
  device.PushRasterizerState();
  device.RasterizerState(withCulling(sBackFaces, current, isMirrored ? kCullBack : kCullFront));
  QVR::Devices::RenderItem::Draw(context, flag);

  context.Invalidate(2);
  context.ActiveEffectInstance(effect);
  device.RasterizerState(withCulling(sFrontFaces, current, isMirrored ? kCullFront : kCullBack));
  QVR::Devices::RenderItem::Draw(context, flag);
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
