#pragma once

#include <cstdint>
#include <optional>

#include "drawbridge/nodes/RenderNode.h"

// The main world merges render items that are drawn alike, so that many small meshes cost one call.
namespace krDrawBridge {

// Keeps items apart that differ in what a RenderNode adds. A merged node carries its key as the
// attachment BaseBucketKey::InterfaceID().
class BucketKey : public BaseBucketKey {
 public:
  QVR_INTERFACE(BucketKey, BaseBucketKey, u"krDrawBridge.BucketKey")
  BucketKey() = default;

  BaseBucketKey* NewKey() override { return new BucketKey; }
  BaseBucketKey* GenerateKey(ARenderNode* node, IRenderItem* item) override;
  bool MatchKey(const BaseBucketKey* other) const override;
  bool Fits(ARenderNode* node, IRenderItem* item) const override;
  std::uint64_t HashCode() const override;

  EffectInstance* SelectionEffect() const { return m_selectionEffect; }
  EffectInstance* NormalDepthEffect() const { return m_normalDepthEffect; }
  int ObjectID() const { return m_objectId; }
  bool HasShadowId(const IString& id) const;

  using BaseBucketKey::Compare;
  static bool Compare(const ShadowIdSet& a, const ShadowIdSet& b);
  static bool Compare(const vec4<float>& a, const vec4<float>& b) { return a == b; }
  static std::uint64_t ComputeHashCode(const vec4<float>& color);

 protected:
  BucketKey(ARenderNode* node, IRenderItem* item);

 private:
  bool match(EffectInstance* selection, EffectInstance* normalDepth, const ShadowIdSet& shadowIds,
             int objectId) const;

  AutoPtr<EffectInstance> m_selectionEffect, m_normalDepthEffect;
  ShadowIdSet m_shadowIds;
  int m_objectId = kNoObjectID;
};

// A merging world with a switch, which is off at first. A node follows the switch when it is added
// or changed.
class ConsolidatedWorld : public LODConsolidatedWorld {
 public:
  QVR_INTERFACE(ConsolidatedWorld, LODConsolidatedWorld, u"krDrawBridge.ConsolidatedWorld")
  explicit ConsolidatedWorld(BaseBucketKey* prototype = nullptr);  // takes it over

  struct Statistics {
    std::uint64_t bytes = 0;  // that merging would copy
    std::uint64_t consolidated = 0, excluded = 0;
  };

  void setConsolidationEnabled(bool on) { m_enabled = on; }
  // The nodes that lie in the cells, where they are merged, or those that don't.
  void collectNodes(ListOfNodes& nodes, bool fromStaticScene);
  Statistics collectStatistics();  // walks the world only if they may have changed

  bool AddNode(ARenderNode* node) override;
  bool RemoveNode(ARenderNode* node) override;
  void NodeAboutToChange(ISpatialNode* node, unsigned changes) override;
  void NodeChanged(ISpatialNode* node, unsigned changes) override;

 private:
  void passSwitchTo(ARenderNode* node) const;
  static bool isExcluded(ISpatialNode* node);

  bool m_enabled = false;
  bool m_wasExcluded = false;  // the node that is changing
  std::optional<Statistics> m_statistics;
};

}  // namespace krDrawBridge
