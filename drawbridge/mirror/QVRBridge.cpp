#include "drawbridge/mirror/QVRBridge.h"

#include <typeinfo>

#include "drawbridge/nodes/LodNode.h"

namespace krDrawBridge {

QVRBridge::QVRBridge(krScene::Node& sceneNode, ARenderNode& renderNode)
    : m_renderNode(&renderNode), m_sceneNode(&sceneNode) {
  renderNode.Owner(this);
}

QVRBridge::~QVRBridge() {
  sendDeletionSignal();
  if (m_manager) m_manager->onDeleted(this);
  m_renderNode->Owner(nullptr);
}

// Nearly all are of this very class, which is told much faster than whether one derives from it.
QVRBridge* QVRBridge::of(const krScene::Node& node) {
  krScene::Bridge* const bridge = node.getBridge().get();
  if (bridge && typeid(*bridge) == typeid(QVRBridge)) return static_cast<QVRBridge*>(bridge);
  return dynamic_cast<QVRBridge*>(bridge);
}

krSupport::BoundingBox QVRBridge::getBoundingBox() {
  const SBox3 box = m_renderNode->WorldBox();
  if (box.IsEmpty()) return {};
  return {{box.mMin[0], box.mMin[1], box.mMin[2]}, {box.mMax[0], box.mMax[1], box.mMax[2]}};
}

void QVRBridge::onUnlinked() {
  m_outdated = true;
  if (m_manager) m_manager->onUnlinked(*m_renderNode);
}

int QVRLodBridge::getCurrentLevel() const {
  const auto* node = queryAs<LodNode>(getRenderNode());
  return node ? node->GetCurrentLevel() : -1;
}

}  // namespace krDrawBridge
