#pragma once

#include "modelbase/scene/scene_leaves.h"

namespace krModelDefn {

// Calls visit(style) for both sides of the node, and of those of its faces that have styles of
// their own, without rules. A style may be null.
template <class Visit>
void forEachSideStyle(const scene_node& node, Visit visit) {
  const auto* const shell = dynamic_cast<const scene_shell*>(&node);
  for (const bool front : {true, false}) {
    visit(node.getSurfaceStyle(front));
    for (int face = 0; shell && face < shell->numFaceStyles(front); ++face)
      visit(shell->getOwnFaceStyle(face, front));
  }
}

}  // namespace krModelDefn
