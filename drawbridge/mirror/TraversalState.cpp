/*
 * Tracks what a node inherits during a depth-first walk of the scene. push() copies the frame
 * above and merges in the node's own state, so pop() restores the former state just by dropping a
 * frame. World transforms lie on a second stack that is filled only on demand and is never longer
 * than the stack of frames.
 */
#include "drawbridge/mirror/TraversalState.h"

namespace krDrawBridge {

using krScene::Node;

namespace {

constexpr unsigned kInheritedFlags = 1 << Node::kDirtyMatrix | 1 << Node::kDirtyAppearance |
                                     1 << Node::kDirtyIsVisible | 1 << Node::kDirtyIsSelected |
                                     1 << Node::kDirtyNodeFlag2 | 1 << Node::kDirtyNodeFlag3;

constexpr int kEnvironmentObjectID = 0;

}  // namespace

void TraversalState::push(Node& node) {
  Frame& frame = m_frames.emplace_back(Frame(top()));
  frame.node = &node;
  frame.dirty |= inheritedFlagsOf(node);
  // The flags of this one path may then not tell all that changed, so everything inherited counts
  // as dirty, for the nodes below too.
  if (node.parentCount() > 1) setAllDirty();  // it may have been reached another way before

  // Once false, it stays false for everything below, whereas the marks that follow stay true once
  // set.
  frame.visible = frame.visible && node.isDisplayed() && !node.getIsDeleted();
  frame.selected |= node.hasProperty(Node::kSelected);
  frame.highlighted |= node.hasProperty(Node::kNodeFlag2);
  frame.affected |= node.hasProperty(Node::kNodeFlag3);
  if (node.hasMaterial()) frame.appearanceOwner = &node;
  if (node.hasProperty(Node::kEnvironment)) frame.objectId = kEnvironmentObjectID;
}

void TraversalState::pop() {
  m_frames.pop_back();
  // With three frames and one computed transform, nothing is dropped here; with three of each, the
  // third goes.
  if (m_worldTransforms.size() > m_frames.size()) m_worldTransforms.pop_back();
}

void TraversalState::pushTransform(const krLinear::AffineMatrix& first) {
  // Must precede the new frame. getWorldTransform() fills the stack up to the present frames, and
  // this entry then belongs to the frame added next. That frame copies the node, whose matrix
  // would otherwise be applied twice. It needs a pop() of its own.
  m_worldTransforms.push_back(first * getWorldTransform());
  m_frames.emplace_back(Frame(top())).dirty |= 1u << Node::kDirtyMatrix;
}

const krLinear::AffineMatrix& TraversalState::getWorldTransform() const {
  // Catches up from the first frame without a transform. The result refers into the vector, so it
  // holds only until the next push or pop.
  while (m_worldTransforms.size() < m_frames.size()) {
    const Node& node = *m_frames[m_worldTransforms.size()].node;
    krLinear::AffineMatrix world;
    // The first node has no parent transform on the stack, and a node with several parents isn't
    // placed by the path walked, so both ask the node itself.
    if (!m_worldTransforms.empty() && node.parentCount() == 1) {
      node.getMatrix(world);
      world *= m_worldTransforms.back();
      if (node.hasNamedMatrices()) node.adjustMatrixByNamed(world);
    } else {
      node.getWorldTransform(world, true);
    }
    m_worldTransforms.push_back(world);
  }
  return m_worldTransforms.empty() ? krLinear::AffineMatrix::Identity : m_worldTransforms.back();
}

void TraversalState::setAllDirty() {
  // Before the first push the mark goes to m_aboveRoot, as there is no frame yet.
  Frame& frame = m_frames.empty() ? m_aboveRoot : m_frames.back();
  frame.dirty |= kInheritedFlags;
}

unsigned TraversalState::inheritedFlagsOf(const Node& node) {
  return unsigned(node.getDirtyMask()) & kInheritedFlags;
}

// Comes from the nearest node with a material, this one or one above it; null if there is none.
kr::Reference<krScene::Appearance> TraversalState::getAppearance() const {
  return top().appearanceOwner ? top().appearanceOwner->getAppearance() : nullptr;
}

// The walk never goes below such a group.
krScene::LodGroup* TraversalState::getLodGroup() const {
  return dynamic_cast<krScene::LodGroup*>(top().node);
}

// False, with path untouched, when the current node isn't a LodGroup.
bool TraversalState::getOcclusionTexture(IString& path) const {
  const krScene::LodGroup* group = getLodGroup();
  const auto properties = group ? group->getAppearance()->getObjectProperties() : nullptr;
  return properties && properties->getOcclusionTexture(path);
}

// Needs a pushed node. The level matters only for a LodGroup, and the result is empty when there
// is no per-vertex data.
IString TraversalState::getOcclusionAttribute(int level) const {
  IString file;
  const Node& node = *top().node;
  if (!node.hasAppearance()) return file;
  const auto properties = node.getAppearance()->getObjectProperties();
  if (!properties || !properties->hasOcclusionPerVertexData()) return file;
  if (getLodGroup())
    properties->getOcclusionAttributesIndexed(level, file);
  else
    properties->getOcclusionAttributes(file);
  return file;
}

}  // namespace krDrawBridge
