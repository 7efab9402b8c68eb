#include "drawbridge/nodes/RenderNode.h"

#include "drawbridge/fragments/Names.h"
#include "qvr/Convert.h"

namespace krDrawBridge {

namespace {

constexpr int kAnyLevel = 15;

// Merged geometry has lost its own space, its second coordinates and its place in the depth order.
bool needsNodeOfItsOwn(EffectInstance* instance) {
  if (!instance) return false;
  const AParameterSet& parameters = instance->Effect()->Parameters();
  return instance->ClassName() == LayeredEffectInstance::InterfaceID() ||
         parameters.Find(kPm) >= 0 || parameters.Find(kOcclusionTexture) >= 0 ||
         instance->IsTransparent(ADrawContext(), nullptr);
}

bool mirrors(const SharedMatrix* matrix) {
  return matrix && QVR::determinant(matrix->mMatrix.mMatrix) < 0;
}

}  // namespace

RenderNode::RenderNode() { Attributes(new AttributeCache); }

RenderNode::RenderNode(const RenderNode& other)
    : ARenderNode(other),
      m_effect(other.m_effect),
      m_normalDepthEffect(other.m_normalDepthEffect),
      m_normalDepthIdEffect(other.m_normalDepthIdEffect),
      m_pathMatrix(other.m_pathMatrix),
      m_blockers(other.m_blockers),
      m_objectId(other.m_objectId),
      m_name(other.m_name),
      m_parent(other.m_parent) {
  Attributes(new AttributeCache);
}

void RenderNode::EffectInst(EffectInstance* instance) {
  m_effect = instance;
  ClearFlag(kNodeItemsReady);
}

const ShadowIdSet& RenderNode::ShadowIds() const {
  static const ShadowIdSet sNone;
  return m_shadowIds ? *m_shadowIds : sNone;
}

void RenderNode::AddShadowId(const IString& id) {
  if (!m_shadowIds) m_shadowIds = std::make_unique<ShadowIdSet>();
  m_shadowIds->insert(krQVR::AssignUString(id));
}

void RenderNode::RemoveShadowId(const IString& id) {
  if (m_shadowIds) m_shadowIds->eraseMatching(krQVR::AssignUString(id));
}

bool RenderNode::HasShadowId(const IString& id) const {
  return ShadowIds().contains(krQVR::AssignUString(id));
}

SBox3 RenderNode::WorldBox() {
  if (Flags() & kNodeBoxValid) return ARenderNode::WorldBox();
  const SBox3 box = ComputeWorldBox();
  if (!box.IsEmpty()) WorldBox(box);
  return box;
}

SBox3 RenderNode::toWorld(SBox3 modelBox) {
  if (const SharedMatrix* matrix = WorldMatrix()) modelBox.TransformAndRebox(*matrix);
  return modelBox;
}

void RenderNode::UpdateConsolidationFlag(unsigned changes) {
  if (changes & kChangeEffects) setBlocker(kEffectNeedsNode, needsNodeOfItsOwn(m_effect));
  if (changes & kChangeMatrix) setBlocker(kMirrored, mirrors(WorldMatrix()));
  m_blockers ? SetFlag(kNodeNeverConsolidate) : ClearFlag(kNodeNeverConsolidate);
}

void RenderNode::setBlocker(Blocker blocker, bool on) {
  m_blockers = on ? m_blockers | blocker : m_blockers & ~blocker;
}

void RenderNode::ValidateRenderItem(IRenderItem* item) {
  auto* mesh = queryAs<SimpleMesh>(item->RenderGeometry());
  EffectInstance* instance = item->EffectInst();
  if (mesh && instance) mesh->RequiredFormat(instance->Effect()->RequiredVertexFormat(instance));
}

const CacheContainer* RenderNode::items() const {
  return Attributes()->GetCacheContainer(AttributeLODList::BaseDataID(),
                                         AttributeLODList::UnstylizedID(), kAnyLevel);
}

void RenderNode::addItem(IRenderItem* item) {
  if (m_objectId != kNoObjectID) item->ObjectID(m_objectId);
  Attributes()->AddCache(AttributeLODList::BaseDataID(), AttributeLODList::UnstylizedID(), item,
                         kAnyLevel, 0);
}

void RenderNode::dropItems() {
  Attributes()->InvalidateInputData(AttributeLODList::BaseDataID(), nullptr, kAnyLevel);
}

}  // namespace krDrawBridge
