#pragma once

// For tests: groups with levels, and a folder for occlusion files.

#include "krOS/TestFolder.h"
#include "scene/TestScene.h"
#include "scene/lod/LodGroup.h"
#include "support/application/ApplicationSettings.h"

namespace krScene::test {

// Level i is compiled and has one triangle of size i + 1.
inline Ref<LodGroup> makeLevels(int count, const krLinear::AffineMatrix& matrix = {}) {
  const Ref<LodGroup> group = new LodGroup;
  group->setProperty(Node::kOriginal, true);
  group->setMatrix(matrix);
  for (int i = 0; i < count; ++i) {
    const Ref<MeshGeometry> mesh = makeMesh(i + 1);
    mesh->setId(Node::generateUniqueId(u"level"));
    mesh->setState(MeshGeometry::kCompiled);
    group->insertChild(mesh);
  }
  return group;
}

inline MeshGeometry& levelOf(const Node& group, int level) {
  return dynamic_cast<MeshGeometry&>(*group.getChild(level));
}

struct WorkingFolder : krOS::TestFolder {
  WorkingFolder() { krSupport::ApplicationSettings::instance().setWorkingDirectory(path()); }
};

}  // namespace krScene::test
