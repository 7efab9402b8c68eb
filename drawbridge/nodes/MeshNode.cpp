#include "drawbridge/nodes/MeshNode.h"

#include "drawbridge/nodes/ChangePackets.h"

namespace krDrawBridge {

void MeshNode::RenderGeoms(kr::Reference<SharedGeomList> list) {
  if (list == m_geometry) return;
  m_geometry = std::move(list);
  m_modelBox = modelBox(m_geometry.get());
  dropItems();
  ClearFlag(kNodeItemsBuilt | kNodeBoxValid);
}

IChangePacket* MeshNode::NewChangePacket() { return new MeshNodeChangePacket(this); }

void MeshNode::RealizeNode(ADrawContext&, QVR::Graphics::TraversalState&, IWorldIterator**) {
  if (!(Flags() & kNodeItemsBuilt)) buildItems(m_geometry.get());
  giveItemsTheirEffect();
}

void MeshNode::UpdateConsolidationFlag(unsigned changes) {
  if (changes & kChangeGeometry)
    setBlocker(kGeometryTooLarge, !m_geometry || isTooLargeToMerge(m_geometry.get()));
  RenderNode::UpdateConsolidationFlag(changes);
}

}  // namespace krDrawBridge
