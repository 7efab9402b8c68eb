#pragma once

#include <memory>

#include "drawbridge/Types.h"
#include "kr/unordered_map.h"

namespace krDrawBridge {

using ShadowIdSet = kr::unordered_set<UString*>;

constexpr int kNoObjectID = -1000;

// Base of the render nodes that are drawn with the effects of an appearance. Once a node is in a
// world it is changed through packets (ChangePackets.h), so that the world hears of it.
class RenderNode : public ARenderNode {
 public:
  QVR_INTERFACE(RenderNode, ARenderNode, u"krDrawBridge.RenderNode")
  RenderNode();

  // Shares geometry, matrices and effects, but is neither selected nor part of a shadow.
  virtual RenderNode* Clone() = 0;

  const IString& getName() const { return m_name; }
  void setName(const IString& name) { m_name = name; }
  int ObjectID() const { return m_objectId; }
  void ObjectID(int id) { m_objectId = id; }
  ARenderNode* getParent() const { return m_parent; }  // the group it is in; not counted
  void setParent(ARenderNode* parent) { m_parent = parent; }

  EffectInstance* EffectInst() const { return m_effect; }
  void EffectInst(EffectInstance* instance);
  EffectInstance* SelectionEffectInst() const { return m_selectionEffect; }
  void SelectionEffectInst(EffectInstance* instance) { m_selectionEffect = instance; }
  EffectInstance* SSAONormalDepthInst() const { return m_normalDepthEffect; }
  void SSAONormalDepthInst(EffectInstance* instance) { m_normalDepthEffect = instance; }
  EffectInstance* NPRNormalDepthIDInst() const { return m_normalDepthIdEffect; }
  void NPRNormalDepthIDInst(EffectInstance* instance) { m_normalDepthIdEffect = instance; }

  // The shadows that the node casts.
  const ShadowIdSet& ShadowIds() const;
  void AddShadowId(const IString& id);
  void RemoveShadowId(const IString& id);
  bool HasShadowId(const IString& id) const;

  SharedMatrix* PathMatrix() const { return m_pathMatrix; }
  void PathMatrix(SharedMatrix* matrix) { m_pathMatrix = matrix; }

  using ARenderNode::WorldBox;
  SBox3 WorldBox() override;  // an empty one is computed again at the next call

  virtual int GetRenderItemIndex(IRenderItem*) { return -1; }

  // Decides anew whether the node may be merged with others; `changes` (of EChanges) tells which
  // reasons to look at.
  virtual void UpdateConsolidationFlag(unsigned changes);

 protected:
  enum Blocker : unsigned { kMirrored = 1, kEffectNeedsNode = 2, kGeometryTooLarge = 4 };

  RenderNode(const RenderNode& other);

  virtual SBox3 ComputeWorldBox() = 0;
  SBox3 toWorld(SBox3 modelBox);
  static void ValidateRenderItem(IRenderItem* item);
  void setBlocker(Blocker blocker, bool on);

  const CacheContainer* items() const;  // null before the first was added
  void addItem(IRenderItem* item);      // gives it the node's object id
  void dropItems();

 private:
  AutoPtr<EffectInstance> m_effect, m_selectionEffect, m_normalDepthEffect, m_normalDepthIdEffect;
  std::unique_ptr<ShadowIdSet> m_shadowIds;  // null until the first, as few cast shadows
  AutoPtr<SharedMatrix> m_pathMatrix;
  unsigned m_blockers = 0;
  int m_objectId = kNoObjectID;
  IString m_name;
  ARenderNode* m_parent = nullptr;
};

}  // namespace krDrawBridge
