/*
 * Checks which level a LodGroup shows and which it keeps pending, and how the box, patch lookup,
 * removal, reloading and copying follow from that. The tests start from the same two meshes: the
 * coarse one is compiled and shown, the fine one isn't compiled yet. They then change mesh states
 * or the graph and look at the levels, boxes and marks that result.
 */
#include <gmock/gmock.h>

#include "scene/TestScene.h"
#include "scene/lod/LodGroup.h"
#include "scene/visitors/ReloadVisitor.h"

namespace krScene::test {
namespace {

class LodGroupTest : public testing::Test {
 protected:
  LodGroupTest() {
    group->insertChild(coarse);
    group->insertChild(fine);
    coarse->setState(MeshGeometry::kCompiled);
    group->setCurrentLevel(0);
  }

  std::pair<int, int> currentAndPending() const {
    return {group->getCurrentLevel(), group->getPendingLevel()};
  }

  const Ref<LodGroup> group = new LodGroup;
  const Ref<MeshGeometry> coarse = makeMesh(1), fine = makeMesh(2);
};

TEST_F(LodGroupTest, ShowsAndMeasuresOnlyCompiledLevels) {
  // The last request names the fine mesh, which isn't compiled: it waits as pending level 1 while
  // level 0 stays current.
  for (int level : {2, -2, 1}) group->setCurrentLevel(level);
  EXPECT_EQ(currentAndPending(), std::pair(0, 1));
  EXPECT_TRUE(group->isDirty(LodGroup::kDirtyLodPendingLevel));
  EXPECT_EQ(group->updateBoundingBox(true).max.x, 1);
  fine->setState(MeshGeometry::kCompiled);
  EXPECT_EQ(group->updateBoundingBox(true).max.x, 2);
  group->setCurrentLevel(1);
  fine->getPatchMap() = {{{0, 7}}};
  EXPECT_EQ(group->convertOptimizedPatchIndex(0, 0), 7);

  struct Renderer : BoundingBoxBridge, LodBridgeMixin {
    int getCurrentLevel() const override { return -1; }
  };
  // The bridge's level now counts instead of the group's own 1, and -1 leaves no mesh whose map
  // could answer.
  group->setBridge(new Renderer);
  EXPECT_EQ(group->convertOptimizedPatchIndex(0, 0), -1);
}

TEST_F(LodGroupTest, RemovingTheShownLevelLeavesNoneThatIsGone) {
  fine->setState(MeshGeometry::kCompiled);
  group->setCurrentLevel(1);
  // With no compiled mesh left the removal can't fall back on the coarse level, which becomes
  // pending instead.
  coarse->setState(MeshGeometry::kUncompiled);
  // A second holder keeps the mesh unselectable after the first removal; it is selectable again
  // once both groups have let go.
  const auto other = make<LodGroup>();
  other->insertChild(fine);
  group->removeChild(fine);
  EXPECT_EQ(currentAndPending(), std::pair(-1, 0));
  EXPECT_FALSE(fine->hasProperty(Node::kSelectable));
  other->removeAllChildren();
  EXPECT_TRUE(fine->hasProperty(Node::kSelectable));
}

TEST_F(LodGroupTest, ReloadingMakesTheShownLevelPending) {
  const auto root = groupOf({group});
  clean(*root);
  ReloadVisitor reload;
  root->accept(reload);
  EXPECT_EQ(currentAndPending(), std::pair(-1, 0));
  EXPECT_TRUE(group->isDirty(LodGroup::kDirtyLodPreload));
  EXPECT_EQ(coarse->getState(), MeshGeometry::kNeedsRecompile);
  EXPECT_EQ(fine->getState(), MeshGeometry::kUncompiled);
}

TEST_F(LodGroupTest, CopiesShareTheSurfacesAndKeepTheirOwnLevels) {
  group->setPatchesOneDeleted(40, true);
  const Ref<LodGroup> copy = new LodGroup(*group), assigned = new LodGroup;
  assigned->insertChild(makeMesh());
  // Held here so that the owner count can still be read after the assignment.
  const auto former = assigned->getSurfaceData();
  *assigned = *group;
  EXPECT_EQ(former->getOwnerCount(), 0);
  EXPECT_EQ(assigned->getDetailInfo(0)->getVertexCount(), 3);
  EXPECT_TRUE(copy->getStatistics().detailInfos.isEmpty());
  for (const auto& other : {copy, assigned}) {
    EXPECT_TRUE(other->getPatchesDeleted()[40]);
    clean(*other);
    group->getSurfaceData()->dirtyOwners();
    EXPECT_THAT(flagsOf(*other), testing::ElementsAre(Node::kDirtyStructure));
  }
}

}  // namespace
}  // namespace krScene::test
