/*
 * Requests a recompile of the meshes it reaches, and makes the current level of a LodGroup pending
 * before it goes on to the children.
 */
#include "scene/visitors/ReloadVisitor.h"

#include "scene/geometry/MeshGeometry.h"
#include "scene/lod/LodCollapse.h"

namespace krScene {

void ReloadVisitor::apply(MeshGeometry& mesh) { mesh.requestRecompile(); }

void ReloadVisitor::apply(LodGroup& group) {
  group.makeCurrentLevelPending();
  NodeVisitor::apply(group);
}

// The cast selects the LodGroup overload; without it the function would call itself endlessly. A
// node that isn't collapsed just gets the dirty flag, and its children are not visited.
void ReloadVisitor::apply(LodCollapse& node) {
  if (node.isCollapsed())
    apply(static_cast<LodGroup&>(node));
  else
    node.setDirty(LodCollapse::kDirtyLodCollapse);
}

}  // namespace krScene
