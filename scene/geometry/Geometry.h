#pragma once

#include "scene/node/Node.h"
#include "scene/node/NodeVisitor.h"

namespace krScene {

// Base of the leaves that are drawn.
class Geometry : public Node {
 public:
  void accept(NodeVisitor& visitor) override { visitor.apply(*this); }
};

}  // namespace krScene
