#pragma once

#include "drawbridge/nodes/GeomListNode.h"

namespace krDrawBridge {

// Draws a mesh geometry, or the only level of a level-of-detail group.
class MeshNode : public GeomListNode {
 public:
  QVR_INTERFACE(MeshNode, RenderNode, u"krDrawBridge.MeshNode")
  MeshNode() = default;

  kr::Reference<SharedGeomList> RenderGeoms() const { return m_geometry; }
  void RenderGeoms(kr::Reference<SharedGeomList> list);

  MeshNode* Clone() override { return new MeshNode(*this); }
  IChangePacket* NewChangePacket() override;
  void RealizeNode(ADrawContext&, QVR::Graphics::TraversalState&, IWorldIterator**) override;
  void UpdateConsolidationFlag(unsigned changes) override;

 protected:
  MeshNode(const MeshNode&) = default;
  SBox3 ComputeWorldBox() override { return toWorld(m_modelBox); }

 private:
  kr::Reference<SharedGeomList> m_geometry;
  SBox3 m_modelBox;  // kept here, as moves ask for it and would wait for the geometry's memory
};

}  // namespace krDrawBridge
