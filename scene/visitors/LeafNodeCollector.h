#pragma once

#include "scene/node/Node.h"
#include "scene/node/NodeVisitor.h"

namespace krScene {

// Gathers the leaves in the order of the walk, once for each path. A LodGroup is one leaf.
class LeafNodeCollector : public NodeVisitor {
 public:
  void includeLights(bool on) { m_includeLights = on; }  // off at first and after reset
  kr::vector<kr::Reference<Node>>& leafNodes() { return m_leafNodes; }
  void reset();

  using NodeVisitor::apply;
  void apply(Node& node) override;
  void apply(Light& light) override;

 private:
  kr::vector<kr::Reference<Node>> m_leafNodes;
  bool m_includeLights = false;
};

}  // namespace krScene
