#include "drawbridge/nodes/RPCNode.h"

#include "drawbridge/fragments/Names.h"
#include "drawbridge/mirror/QVRBridge.h"
#include "drawbridge/nodes/ChangePackets.h"

namespace krDrawBridge {

TextureInstance* RPCNode::FindSharpMap(GraphicScheme& scheme) {
  for (int i = scheme.InstanceCount() - 1; i >= 0; --i) {
    EnvironmentInstance* instance = scheme.Instance(i);
    if (instance->Name() != kSharpEnv && !queryAs<IBLInstance>(instance)) continue;
    const AParameter* map = instance->Parameters().Get(kReflectCube);
    if (map && map->Type() == AParameter::kTextureCube) return map->AsTexture();
  }
  return nullptr;
}

IChangePacket* RPCNode::NewChangePacket() { return new RPCNodeChangePacket(this); }

void RPCNode::WorldBox(const SBox3& box) {
  m_content->WorldBox(box);
  SetFlag(kNodeBoxValid);
}

void RPCNode::WorldMatrix(SharedMatrix* matrix, bool) {
  m_content->WorldMatrix(matrix, true);
  ClearFlag(kNodeBoxValid);
}

EWorldBoxStatus RPCNode::RealizeWorldBox(ADrawContext& context,
                                         QVR::Graphics::TraversalState& state) {
  return m_content->RealizeWorldBox(context, state);
}

void RPCNode::RealizeNode(ADrawContext& context, QVR::Graphics::TraversalState& state,
                          IWorldIterator** children) {
  m_content->RealizeNode(context, state, children);

  bool layered = false;
  if (const QVRBridge* bridge = QVRBridge::of(*this)) {
    const auto appearance = bridge->getSceneNode()->getAppearance();
    if (!appearance->isValid() && !appearance->isOnlyStylistic()) {
      layered = appearance->getLayerMaterialCount() > 0;
      if (!layered) EffectInst(nullptr);
    }
  }

  CacheContainer entries;
  if (!AttributeLODList::GetClosestCacheContainer(m_content->Attributes(), entries,
                                                  AttributeLODList::BaseDataID(),
                                                  AttributeLODList::UnstylizedID(), 15))
    return;
  dropItems();
  for (int i = 0; i < entries.Count(); ++i) {
    const IRenderItem& entry = *entries.At(i);
    if (auto* material = queryAs<BasicMaterialEffectInstance>(entry.EffectInst())) {
      material->SpecularColor(0.5f, 0.5f, 0.5f);
      material->EnvironmentTexture(m_environmentMap);
      material->ReflectionBlend(0.2f);
    }
    auto* item = new QVR::Devices::RenderItem;
    item->RenderGeometry(entry.RenderGeometry());
    item->EffectInst(effectFor(entry.EffectInst(), layered));
    ValidateRenderItem(item);
    addItem(item);
  }
}

// The node's layers are shared with others, so the content goes below a copy of them.
EffectInstance* RPCNode::effectFor(EffectInstance* ofContent, bool layered) const {
  auto* layers = layered ? queryAs<LayeredEffectInstance>(EffectInst()) : nullptr;
  if (!layers) return EffectInst() ? EffectInst() : ofContent;
  auto* copy = static_cast<LayeredEffectInstance*>(layers->Clone());
  copy->InsertLayer(0, ofContent);
  return copy;
}

}  // namespace krDrawBridge
