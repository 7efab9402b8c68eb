#include "scene/visitors/ReloadVisitor.h"

#include "scene/geometry/MeshGeometry.h"
#include "scene/lod/LodGroup.h"

namespace krScene {

void ReloadVisitor::apply(MeshGeometry& mesh) { mesh.requestRecompile(); }

void ReloadVisitor::apply(LodGroup& group) {
  group.makeCurrentLevelPending();
  NodeVisitor::apply(group);
}

}  // namespace krScene
