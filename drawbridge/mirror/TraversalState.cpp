#include "drawbridge/mirror/TraversalState.h"

namespace krDrawBridge {

using krScene::Node;

namespace {

constexpr Node::DirtyFlag kInheritedFlags[] = {Node::kDirtyMatrix,    Node::kDirtyAppearance,
                                               Node::kDirtyIsVisible, Node::kDirtyIsSelected,
                                               Node::kDirtyNodeFlag2, Node::kDirtyNodeFlag3};

constexpr int kEnvironmentObjectID = 0;

}  // namespace

void TraversalState::push(Node& node) {
  const bool belowOnlyParent = top().node && node.parentCount() == 1;
  Frame& frame = m_frames.emplace_back(Frame(top()));
  frame.node = &node;
  frame.dirty |= inheritedFlagsOf(node);
  if (node.parentCount() > 1) setAllDirty();  // it may have been reached another way before

  if (belowOnlyParent) {
    krLinear::AffineMatrix local;
    node.getMatrix(local);
    frame.world.preMult(local);
    if (node.hasNamedMatrices()) node.adjustMatrixByNamed(frame.world);
  } else {
    node.getWorldTransform(frame.world, true);
  }

  frame.visible = frame.visible && node.isDisplayed() && !node.getIsDeleted();
  frame.selected |= node.hasProperty(Node::kSelected);
  frame.highlighted |= node.hasProperty(Node::kNodeFlag2);
  frame.affected |= node.hasProperty(Node::kNodeFlag3);
  if (node.hasMaterial()) frame.appearanceOwner = &node;
  if (node.hasProperty(Node::kEnvironment)) frame.objectId = kEnvironmentObjectID;
}

void TraversalState::pushTransform(const krLinear::AffineMatrix& first) {
  Frame& frame = m_frames.emplace_back(Frame(top()));
  frame.world.preMult(first);
  frame.dirty |= 1u << Node::kDirtyMatrix;
}

void TraversalState::setAllDirty() {
  Frame& frame = m_frames.empty() ? m_aboveRoot : m_frames.back();
  for (const int flag : kInheritedFlags) frame.dirty |= 1u << flag;
}

unsigned TraversalState::inheritedFlagsOf(const Node& node) {
  unsigned flags = 0;
  for (const int flag : kInheritedFlags) flags |= unsigned(node.isDirty(flag)) << flag;
  return flags;
}

kr::Reference<krScene::Appearance> TraversalState::getAppearance() const {
  return top().appearanceOwner ? top().appearanceOwner->getAppearance() : nullptr;
}

// The walk never goes below such a group.
krScene::LodGroup* TraversalState::getLodGroup() const {
  return dynamic_cast<krScene::LodGroup*>(top().node);
}

bool TraversalState::getOcclusionTexture(IString& path) const {
  const krScene::LodGroup* group = getLodGroup();
  const auto properties = group ? group->getAppearance()->getObjectProperties() : nullptr;
  return properties && properties->getOcclusionTexture(path);
}

IString TraversalState::getOcclusionAttribute(int level) const {
  IString file;
  const Node& node = *top().node;
  if (!getLodGroup() && !node.hasMaterial()) return file;
  const auto properties = node.getAppearance()->getObjectProperties();
  if (!properties || !properties->hasOcclusionPerVertexData()) return file;
  if (getLodGroup())
    properties->getOcclusionAttributesIndexed(level, file);
  else
    properties->getOcclusionAttributes(file);
  return file;
}

}  // namespace krDrawBridge
