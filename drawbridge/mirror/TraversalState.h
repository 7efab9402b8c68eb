#pragma once

#include <vector>

#include "drawbridge/Types.h"
#include "drawbridge/nodes/RenderNode.h"
#include "scene/lod/LodGroup.h"

namespace krDrawBridge {

// What the nodes on the way from the root pass down to the node that the UpdateVisitor is at. The
// nodes are borrowed. (The graphics layer has a class of this name for its own walks.)
class TraversalState {
 public:
  void push(krScene::Node& node);
  void pop();
  void reset() { m_frames.clear(), m_worldTransforms.clear(); }
  void pushTransform(const krLinear::AffineMatrix& first);  // counts as a move
  void popTransform() { pop(); }

  // Whether anything has changed for the node, which is the current one or a child of it.
  bool shouldTraverse(const krScene::Node& node) const {
    return (top().dirty || node.isDirty()) && !node.hasProperty(krScene::Node::kCollapsed);
  }

  // For the flags that are inherited: matrix, appearance, visibility and the three of selection.
  bool isDirty(int flag) const { return top().dirty >> flag & 1; }
  void setAllDirty();
  // Those that a node has itself, as bits. With any of them its next visit changes its render node.
  static unsigned inheritedFlagsOf(const krScene::Node& node);

  const krLinear::AffineMatrix& getWorldTransform() const;  // good until the next push or pop
  bool isVisible() const { return top().visible; }
  bool isSelected() const { return top().selected; }
  bool isHighlighted() const { return top().highlighted; }
  bool isAffected() const { return top().affected; }
  int getObjectID() const { return top().objectId; }
  bool hasAppearance() const { return top().appearanceOwner; }
  kr::Reference<krScene::Appearance> getAppearance() const;  // the nearest valid one, or null

  krScene::LodGroup* getLodGroup() const;  // null outside one
  // False, or empty, without such baked occlusion. A single mesh has only values at its vertices.
  bool getOcclusionTexture(IString& path) const;
  IString getOcclusionAttribute(int level) const;

 private:
  struct Frame {
    krScene::Node* node = nullptr;
    const krScene::Node* appearanceOwner = nullptr;
    unsigned dirty = 0;
    int objectId = kNoObjectID;
    bool visible = true, selected = false, highlighted = false, affected = false;
  };

  const Frame& top() const { return m_frames.empty() ? m_aboveRoot : m_frames.back(); }

  Frame m_aboveRoot;  // apart, so that an update with nothing to visit takes no memory
  std::vector<Frame> m_frames;
  // Of the first frames, as far down as one was asked for: most changes leave all places alone.
  mutable std::vector<krLinear::AffineMatrix> m_worldTransforms;
};

}  // namespace krDrawBridge
