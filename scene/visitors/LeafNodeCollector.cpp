#include "scene/visitors/LeafNodeCollector.h"

#include "scene/light/Light.h"

namespace krScene {

void LeafNodeCollector::reset() {
  m_leafNodes.clear();
  m_includeLights = false;
}

void LeafNodeCollector::apply(Node& node) {
  if (node.isLeafNode())
    m_leafNodes.append(&node);
  else
    node.traverse(*this);
}

void LeafNodeCollector::apply(Light& light) {
  if (m_includeLights) m_leafNodes.append(&light);
}

}  // namespace krScene
