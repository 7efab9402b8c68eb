/*
 * Decides which nodes may be merged and keeps count of them. A key records what a RenderNode adds
 * to the base key; keys are compared with each other by `MatchKey` and with a node by `Fits`, and
 * both go through `match`, so they agree. The world hands its switch to a node as a flag before
 * the base class deals with the node. It keeps its statistics until a node comes, goes or changes
 * in a way that affects them, and then walks again on request.
 */
#include "drawbridge/mirror/Consolidation.h"

#include <algorithm>

#include "drawbridge/nodes/LodNode.h"
#include "drawbridge/nodes/MeshNode.h"
#include "qvr/Convert.h"
#include "qvr/WorldWalk.h"

namespace krDrawBridge {

// For a node of another kind the fields keep their defaults: no effects, no shadow ids and
// kNoObjectID.
BucketKey::BucketKey(ARenderNode* node, IRenderItem* item) : BaseBucketKey(node, item) {
  const auto* own = queryAs<RenderNode>(node);
  if (!own) return;
  m_selectionEffect = own->SelectionEffectInst();
  m_normalDepthEffect = own->SSAONormalDepthInst();
  m_shadowIds = own->ShadowIds();
  m_objectId = own->ObjectID();
}

BaseBucketKey* BucketKey::GenerateKey(ARenderNode* node, IRenderItem* item) {
  return new BucketKey(node, item);
}

bool BucketKey::match(EffectInstance* selection, EffectInstance* normalDepth,
                      const ShadowIdSet& shadowIds, int objectId) const {
  return Compare(m_selectionEffect, selection) && Compare(m_normalDepthEffect, normalDepth) &&
         Compare(m_shadowIds, shadowIds) && m_objectId == objectId;
}

bool BucketKey::MatchKey(const BaseBucketKey* other) const {
  if (!BaseBucketKey::MatchKey(other)) return false;
  const auto* key = dynamic_cast<const BucketKey*>(other);
  return key &&
         match(key->m_selectionEffect, key->m_normalDepthEffect, key->m_shadowIds, key->m_objectId);
}

// A node of another kind is compared with the defaults that the constructor would leave in its
// key, so both ways give one answer.
bool BucketKey::Fits(ARenderNode* node, IRenderItem* item) const {
  if (!BaseBucketKey::Fits(node, item)) return false;
  const auto* own = queryAs<RenderNode>(node);
  return own ? match(own->SelectionEffectInst(), own->SSAONormalDepthInst(), own->ShadowIds(),
                     own->ObjectID())
             : match(nullptr, nullptr, {}, kNoObjectID);
}

std::uint64_t BucketKey::HashCode() const {
  std::uint64_t hash = BaseBucketKey::HashCode();
  // The factor makes the order count, so swapped effects hash differently. Shadow ids are left
  // out: keys that differ just in them share a hash, and `MatchKey` tells them apart.
  for (const EffectInstance* effect : {SelectionEffect(), NormalDepthEffect()})
    hash = hash * 37 + (effect ? effect->InstanceValue() : 0);
  return hash * 37 + m_objectId;
}

bool BucketKey::HasShadowId(const IString& id) const {
  return m_shadowIds.contains(krQVR::AssignUString(id));
}

// A set holds no duplicates, so equal sizes and one-way containment are enough.
bool BucketKey::Compare(const ShadowIdSet& a, const ShadowIdSet& b) {
  return a.size() == b.size() &&
         std::all_of(a.begin(), a.end(), [&](UString* id) { return b.contains(id); });
}

std::uint64_t BucketKey::ComputeHashCode(const vec4<float>& color) {
  std::uint32_t hash = 0;
  // Eight bits for each part, the first on top: (1, 0.5, 0, 1) gives 0xFF7F00FF. Negative parts
  // and NaN fail the comparison and count as 0, and parts above 1 count as 1.
  for (int i = 0; i < 4; ++i)
    hash = hash << 8 | (color[i] > 0 ? unsigned(std::min(color[i], 1.0f) * 255) : 0);
  return hash;
}

// The viewer's "LodAgent" takes the place of the graphics layer's.
ConsolidatedWorld::ConsolidatedWorld(BaseBucketKey* prototype) : LODConsolidatedWorld(prototype) {
  for (int i = 0; i < mAgents.Count(); ++i)
    if (mAgents.At(i) && mAgents.At(i)->GetInterface(Intern(u"LODAgent"))) {
      mAgents.Replace(i, ObjModel::Factory().CreateAs<AAgent>(Intern(u"LodAgent")));
      break;
    }
}

void ConsolidatedWorld::passSwitchTo(ARenderNode* node) const {
  if (node)
    m_enabled ? node->ClearFlag(kNodeConsolidationOff) : node->SetFlag(kNodeConsolidationOff);
}

bool ConsolidatedWorld::isExcluded(ISpatialNode* node) {
  const auto* own = queryAs<ARenderNode>(node);
  return own && (own->Flags() & kNodeNeverConsolidate);
}

bool ConsolidatedWorld::AddNode(ARenderNode* node) {
  m_statistics.reset();
  // Done before the base class takes the node, so that it finds the flag there.
  passSwitchTo(node);
  return LODConsolidatedWorld::AddNode(node);
}

bool ConsolidatedWorld::RemoveNode(ARenderNode* node) {
  m_statistics.reset();
  return LODConsolidatedWorld::RemoveNode(node);
}

void ConsolidatedWorld::NodeAboutToChange(ISpatialNode* node, unsigned) {
  // Kept for `NodeChanged`, which can no longer see the former state. There is one field for it,
  // so the two calls for a node must follow each other without another node's in between.
  m_wasExcluded = isExcluded(node);
}

void ConsolidatedWorld::NodeChanged(ISpatialNode* node, unsigned changes) {
  // A new geometry or level changes the bytes, and a change of exclusion changes the counts. Other
  // changes leave the sums valid.
  if ((changes & (kChangeGeometry | kChangeLevel)) || isExcluded(node) != m_wasExcluded)
    m_statistics.reset();
  passSwitchTo(queryAs<ARenderNode>(node));
  // The scene asks for the box soon. Now the matrix is still in the processor's cache.
  if (node && IChangePacket::AffectsWorldBox(changes)) node->WorldBox();
  LODConsolidatedWorld::NodeChanged(node, changes);
}

namespace {

// All nodes below the cell, or those that wait there to be merged with more.
void collectCell(BSPCell* cell, ListOfNodes& nodes, bool onlyWaiting) {
  if (!cell) return;
  // A cell that does not wait is passed over, but its children are still visited, as they may
  // wait.
  if (!onlyWaiting || cell->WaitsForMerging())
    for (ARenderNode* node : cell->Items().All())
      if (node && (!onlyWaiting || (node->Flags() & kNodeChanged))) nodes.Add(node);
  collectCell(cell->Child(0), nodes, onlyWaiting);
  collectCell(cell->Child(1), nodes, onlyWaiting);
}

std::uint64_t bufferBytes(IRenderGeom* geometry) {
  const auto* mesh = queryAs<SimpleMesh>(geometry);
  if (!mesh) return 0;
  return (mesh->VertexBuffer() ? mesh->VertexBuffer()->Size() : 0) +
         (mesh->IndexBuffer() ? mesh->IndexBuffer()->Size() : 0);
}

// A node has no items until it is merged or drawn for the first time.
std::uint64_t bufferBytes(ARenderNode& node) {
  const CacheContainer* items = node.Attributes()->GetCacheContainer(
      AttributeLODList::BaseDataID(), AttributeLODList::UnstylizedID(), 15);
  std::uint64_t bytes = 0;
  for (int i = 0; items && i < items->Count(); ++i)
    bytes += bufferBytes(items->At(i)->RenderGeometry());
  // What the items hold is the answer. Adding the node's own list could count the same buffers
  // twice.
  if (items && items->Count() > 0) return bytes;
  kr::Reference<SharedGeomList> list;
  if (const auto* mesh = queryAs<MeshNode>(&node)) list = mesh->RenderGeoms();
  if (const auto* levels = queryAs<LodNode>(&node))
    list = levels->GetClosestDetail(levels->GetCurrentLevel());
  for (int i = 0; list && i < list->Count(); ++i) bytes += bufferBytes(list->At(i));
  return bytes;
}

}  // namespace

void ConsolidatedWorld::collectNodes(ListOfNodes& nodes, bool fromStaticScene) {
  Settle();
  collectCell(queryAs<BSPCell>(StaticScene()), nodes, !fromStaticScene);
  if (fromStaticScene) return;
  for (RenderNodeList* list : {&mNodes, &mOccurrences}) {
    list->Compress();
    for (int i = 0; i < list->Size(); ++i) nodes.Add(list->At(i));
  }
}

ConsolidatedWorld::Statistics ConsolidatedWorld::collectStatistics() {
  if (m_statistics) return *m_statistics;
  Statistics sum;
  krQVR::forEachNode(this, [&](ARenderNode& node) {
    // The world's switch plays no part in the sums, which is why setting it need not discard them.
    if (queryAs<RenderNode>(&node) && !(node.Flags() & kNodeNeverConsolidate)) {
      ++sum.consolidated;
      sum.bytes += bufferBytes(node);
    } else {
      ++sum.excluded;
    }
  });
  return m_statistics.emplace(sum);
}

}  // namespace krDrawBridge
