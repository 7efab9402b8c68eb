#pragma once

#include "scene/node/NodeVisitor.h"

namespace krScene {

// Has the renderer build the meshes of a subgraph again, after their data was replaced.
class ReloadVisitor : public NodeVisitor {
 public:
  using NodeVisitor::apply;
  void apply(MeshGeometry& mesh) override;
  void apply(LodGroup& group) override;
  void apply(LodCollapse& node) override;
};

}  // namespace krScene
