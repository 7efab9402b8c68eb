#pragma once

#include "drawbridge/nodes/RenderNode.h"
#include "krAbsent/Imports.h"

namespace krDrawBridge {

// Wraps the render node that an outside library makes of RPC content, and draws its items with a
// reflection of the environment and the layers of the scene node's appearance. Matrix and box are
// the content's, so that has to be set before the node is used.
class RPCNode : public RenderNode {
 public:
  QVR_INTERFACE(RPCNode, RenderNode, u"krDrawBridge.RPCNode")
  RPCNode() { SetFlag(kNodeNeverConsolidate); }

  RPC::ARPCNode* getRPCNode() const { return m_content; }
  void setRPCNode(RPC::ARPCNode* content) { m_content = content; }
  TextureInstance* getEnvMapInst() const { return m_environmentMap; }
  void setEnvMapInst(TextureInstance* map) { m_environmentMap = map; }

  // The cube map of sharp reflections of the last instance that has one, or null.
  static TextureInstance* FindSharpMap(GraphicScheme& scheme);

  RPCNode* Clone() override { return new RPCNode(*this); }
  IChangePacket* NewChangePacket() override;
  SBox3 WorldBox() override { return m_content->WorldBox(); }
  void WorldBox(const SBox3& box) override;
  SharedMatrix* WorldMatrix() override { return m_content->WorldMatrix(); }
  void WorldMatrix(SharedMatrix* matrix, bool) override;
  EWorldBoxStatus RealizeWorldBox(ADrawContext& context,
                                  QVR::Graphics::TraversalState& state) override;
  void RealizeNode(ADrawContext& context, QVR::Graphics::TraversalState& state,
                   IWorldIterator** children) override;

 protected:
  RPCNode(const RPCNode&) = default;
  SBox3 ComputeWorldBox() override { return {}; }

 private:
  EffectInstance* effectFor(EffectInstance* ofContent, bool layered) const;

  AutoPtr<RPC::ARPCNode> m_content;
  AutoPtr<TextureInstance> m_environmentMap;
};

}  // namespace krDrawBridge
