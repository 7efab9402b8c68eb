#pragma once

#include "scene/node/Node.h"

namespace krScene {

// A node with children. Copies and assignment leave the children out.
class Group : public Node {
 public:
  Group() = default;
  Group(const Group&) = default;
  Group& operator=(const Group&) = default;
  ~Group() override;

  // Returns where the child stands: at the end for an index outside the list. A node may stand
  // there twice. -1, and no change, for null and for a node that this group is in or below.
  virtual int insertChildAtIndex(kr::Reference<Node> child, int index);
  virtual int insertChild(kr::Reference<Node> child) {
    return insertChildAtIndex(std::move(child), -1);
  }
  virtual int removeChild(kr::Reference<Node> child);  // where its first entry stood, or -1
  virtual int removeAllChildren();                     // how many there were

  void accept(NodeVisitor& visitor) override;
  bool isLeafNode() const override { return false; }
  bool getIsRelativeToOriginal() const override { return true; }
  void setCollapseRoot(Group* root) override;  // for the whole subgraph
  // kDirtyMatrix also goes down, as far as it isn't set yet.
  void setDirty(int flag, bool on = true, bool propagate = true, Node* source = nullptr) override;

 protected:
  void parentVisibilityChanged(bool areShown) override;
  // For nodes that take their visibility from this group, unless they have another place.
  void tellIfShown(Node& below, bool isShown) const;
  // The union of the children that have a box and are neither deleted nor collapsed; hidden ones
  // count. Without any it is the origin, which adds nothing to the groups above.
  krSupport::BoundingBox calculateBoundingBox(bool useBridge) const override;

 private:
  void link(Node& child);
  bool unlink(Node& child);
  int releaseChildren(bool announce);
};

}  // namespace krScene
