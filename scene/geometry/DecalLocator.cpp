#include "scene/geometry/DecalLocator.h"

#include "scene/node/NodeVisitor.h"

namespace krScene {

using krString::IString;

const IString& DecalLocator::theGeometryId = *new IString(u"__kDecalGeometry__");

void DecalLocator::setLabel(const IString& label) {
  if (m_baseMaterial)
    m_baseMaterial->setLabel(label);
  else
    Node::setLabel(label);
}

IString DecalLocator::getLabel() const {
  return m_baseMaterial ? m_baseMaterial->getLabel() : Node::getLabel();
}

bool DecalLocator::isDisplayed() const {
  if (!Locator::isDisplayed()) return false;
  const kr::Reference<Node> model = getNodeById(m_modelNodeId);
  return model && model != this && model->isWorldVisible();
}

void DecalLocator::accept(NodeVisitor& visitor) { visitor.apply(*this); }

}  // namespace krScene
