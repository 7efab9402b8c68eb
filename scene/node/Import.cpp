#include "scene/node/Import.h"

#include "scene/node/NodeVisitor.h"

namespace krScene {

Import::Import(const krString::IString& filename) : m_filename(filename) {
  setProperty(kImport, true);
}

void Import::accept(NodeVisitor& visitor) { visitor.apply(*this); }

bool Import::needToMaintainSceneHierarchy() const {
  if (childCount() != 1) return true;
  const kr::Reference<Node> child = getChild(0);
  return child->getModelId() != getModelId() || child->getMaintainSceneHierarchy();
}

}  // namespace krScene
