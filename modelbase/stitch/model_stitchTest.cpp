/*
 * Runs auto-stitch on small models of unit squares and checks which of them are joined, how the
 * meshes come out and when results are dropped. The table test changes a row of four squares in
 * one way per case and compares the sizes of the partitions left. The StitchedRow tests share one
 * row with a reversed, a mirrored and a remote square, and follow it through tessellation,
 * unloading and changes to its members.
 */
#include <gtest/gtest.h>

#include "modelbase/entity/dump_file.h"
#include "modelbase/stitch/TestFits.h"
#include "modelbase/stitch/stitch_partition.h"

namespace krModelDefn {
namespace {

using krLinear::AffineMatrix;
using krTess::test::rectangle;

// The last three numbers are the shift, so x becomes scale * x + shift: alongX(-1, 14) takes 10 to
// 4 and 11 to 3.
AffineMatrix alongX(double scale, double shift) {
  const double rows[] = {scale, 0, 0, 0, 1, 0, 0, 0, 1, shift, 0, 0};
  return AffineMatrix(rows);
}

std::vector<int> partitionSizes(const model& m) {
  std::vector<int> sizes;
  for (int i = 0; i < m.stitch.getNumPartitions(); ++i) {
    sizes.push_back(m.stitch.getPartition(i)->getNumEntities());
    EXPECT_TRUE(m.stitch.getPartition(i)->verifyFaceCount());
  }
  return sizes;
}

TEST(model_stitch, JoinsOnlyWhatBelongsTogether) {
  using Nodes = std::vector<scene_node*>;
  const struct {
    const char* name;
    // May replace or extend the list; what it leaves there is what goes into the root group.
    void (*change)(FixedTree&, Nodes&);  // of four squares in a row
    std::vector<int> sizes;
  } cases[] = {
      {"all alike", [](FixedTree&, Nodes&) {}, {4}},
      {"one hidden", [](FixedTree&, Nodes& n) { n[3]->setVisible(false); }, {3}},
      {"two layers",
       [](FixedTree&, Nodes& n) { n[2]->setLayerIndex(1), n[3]->setLayerIndex(1); },
       {2, 2}},
      {"layers ignored",
       [](FixedTree& t, Nodes& n) {
         n[2]->setLayerIndex(1);
         t.getModel()->stitch.setSeparateLayers(false);
       },
       {4}},
      {"two choices",
       [](FixedTree& t, Nodes& n) {
         scene_node_switch* const choices = t->newNodeSwitch(t.thing());
         choices->addItem(groupOf(t, {n[0], n[1]}));
         choices->addItem(groupOf(t, {n[2], n[3]}));
         // The squares now hang below the switch alone; left in the list, they would be met
         // outside it as well.
         n = {choices};
       },
       {2, 2}},
      {"two far away",
       [](FixedTree& t, Nodes& n) {
         // The second pair moves to x = 11 and 12. That leaves a gap of 9 after the first pair,
         // whose box is 2 long and reaches only 0.2.
         n = {n[0], n[1], placed(t, groupOf(t, {n[2], n[3]}), alongX(1, 9))};
       },
       {2, 2}},
      {"a second instance",
       [](FixedTree& t, Nodes& n) { n.push_back(placed(t, n[3], alongX(1, 1))); },
       {4}},
      {"a gap wider than the tolerance",
       [](FixedTree& t, Nodes& n) {
         // The last square now starts at 3.01, ten times the tolerance away. Alone in its
         // partition it has no twin edges, so just the three others are left.
         n[3] = placed(t, n[3], alongX(1, 0.01));
         t.getModel()->stitch.setTolerance(0.001);
       },
       {3}},
      {"a ball and a node without fit",
       [](FixedTree& t, Nodes& n) {
         const double centre[3] = {};
         n.push_back(shellNode(t, {nq_face_srf(nq_srf_sph(centre, 1, nullptr))}));
         // Its entity has no fit, so it never becomes a member.
         n.push_back(t->newSurface(t.thing()));
       },
       {4}},
  };
  for (const auto& c : cases) {
    // A new model for each case keeps changed settings from reaching the next one.
    const kr::Reference<model> m = new model;
    FixedTree::giveTo(*m, [&](FixedTree& tree) {
      Nodes nodes{squareAt(tree, 0), squareAt(tree, 1), squareAt(tree, 2), squareAt(tree, 3)};
      c.change(tree, nodes);
      return groupOf(tree, nodes);
    });
    m->stitch.performAutoStitch();
    EXPECT_EQ(partitionSizes(*m), c.sizes) << c.name;
  }
}

// In a row along x: two squares, one that faces down, a mirrored one, and a shell of two faces of
// which the second lies apart.
class StitchedRow : public testing::Test {
 protected:
  StitchedRow() {
    FixedTree::giveTo(*m, [this](FixedTree& tree) {
      first = squareAt(tree, 0);
      down = squareAt(tree, 2, false);
      mirrored = squareAt(tree, 10);
      shell = shellNode(tree, {rectangle(4, 0), rectangle(4, 3)});
      // The mirrored square fills the gap from 3 to 4 between `down` and the shell. The one at 100
      // is out of reach, which forces the partition to be split.
      return groupOf(tree, {first, squareAt(tree, 1), down, placed(tree, mirrored, alongX(-1, 14)),
                            shell, squareAt(tree, 100)});
    });
  }

  const kr::Reference<model> m = new model;
  scene_node *first, *down, *mirrored, *shell;
};

TEST_F(StitchedRow, MembersGetMeshesInTheirOwnSpaceThatFaceOneWay) {
  // With nothing in memory at the start, stitching and tessellation have to load what they need,
  // and the checks below expect it to be unloaded again.
  m->unload.unloadEverything();
  m->stitch.performAutoStitch();
  // Three squares, the mirrored one and the shell; the square at 100 is dropped, having nothing to
  // join.
  ASSERT_EQ(partitionSizes(*m), std::vector{5});
  EXPECT_EQ(m->stitch.getPartition(0)->getNumShells(), 1);  // a member's faces stay together
  // The row has four joints, at x = 1, 2, 3 and 4, each with two twin edges.
  EXPECT_EQ(m->stitch.getPartition(0)->getNumTwinEdges(), 8);

  EXPECT_TRUE(m->lod.createLevel(levelNamed(*m, "level")));
  EXPECT_FALSE(m->stitch.getPartition(0)->getStitchShell(0)->isLoaded());
  EXPECT_FALSE(first->getEntity()->getEntitySplineFit()->isLoaded());
  EXPECT_FALSE(detailOf(first).isLoaded());
  // `down` was made facing down, so an area of +1 shows that it was turned over to agree with its
  // neighbours.
  for (scene_node* const node : {first, down, mirrored}) EXPECT_NEAR(areaFacingUp(node), 1, 1e-5);
  EXPECT_NEAR(areaFacingUp(shell), 2, 1e-5);
  // In its own space the mirrored square still starts at 10, although it is shown from 3 to 4.
  EXPECT_NEAR(detailOf(mirrored).getBoundingBox().min.x, 10, 1e-5);

  EXPECT_TRUE(m->unload.areAnyAutoStitchShellsUnloaded());
  const krOS::TestFolder folder;
  ASSERT_TRUE(save(*m, folder.path(u"row.tpf")));
  EXPECT_EQ(readModel(folder.path(u"row.tpf"))->stitch.getNumPartitions(), 0);
  EXPECT_TRUE(m->unload.loadEverything());
  dump_file dump;
  dump.open(folder.path(u"dump"));
  m->stitch.dump(dump, 0);
  dump.close();
  // The four squares give faces 0 to 3 and the shell, member 4, gives faces 4 and 5; that makes
  // the six counted below.
  EXPECT_NE(krOS::readFile(folder.path(u"dump")).find("entity index 5 = 4"), std::string::npos);
  EXPECT_EQ(nq_count(m->stitch.getPartition(0)->getStitchShell(0)->getShell()), 6);
}

TEST_F(StitchedRow, PreservedNormalsSurviveTheSplitOfAPartition) {
  m->stitch.setPreserveNormalAssignments(true);
  m->stitch.performAutoStitch();
  // `down` can't be turned, so it stays a shell of its own and parts the two squares before it
  // from the mirrored one and the shell after it.
  EXPECT_EQ(m->stitch.getPartition(0)->getNumShells(), 3);
  m->lod.createLevel(levelNamed(*m, "level"));
  EXPECT_NEAR(areaFacingUp(down), -1, 1e-5);
}

TEST_F(StitchedRow, AMemberKeepsOneDetailForEachLevel) {
  tessellation_settings* const level = levelNamed(*m, "level");
  // Comes before stitching, so the members already have a detail for this level when the stitched
  // meshes arrive.
  m->lod.createLevel(level);
  m->stitch.performAutoStitch();
  // Now one member lacks the detail while the others have it; both cases have to end with exactly
  // one, which detailOf checks for `down`.
  first->getEntity()->getEntityLOD()->getMeshLevels()->removeDetail(0);
  int meshes, triangles;
  m->stitch.createLevel(level, meshes, triangles);
  // One mesh for each of the six faces in the row.
  EXPECT_EQ(meshes, 6);
  EXPECT_NEAR(areaFacingUp(down), 1, 1e-5);
  // The same level again finds nothing left to do.
  m->stitch.createLevel(level, meshes, triangles);
  EXPECT_EQ(meshes, 0);
}

TEST_F(StitchedRow, ResultsGoWhenAMemberOrTheFitsChange) {
  m->stitch.performAutoStitch();
  int partition, member;
  ASSERT_TRUE(m->stitch.lookupEntity(down->getEntity(), partition, member));
  // Members count from 0 in the order of the walk, and `down` is the third item of the group.
  EXPECT_EQ(member, 2);
  down->getEntity()->getEntity()->sendEntityAttributeAssignment(nullptr);
  EXPECT_FALSE(m->stitch.lookupEntity(down->getEntity(), partition, member));
  EXPECT_FALSE(m->stitch.hasBeenPerformed());

  // The change above dropped the results, so a new run is needed before the fit's own update can
  // be seen to drop them.
  m->stitch.performAutoStitch();
  const krNQ::NQSharedHandle wider = rectangle(2, 0, 2);
  down->getEntity()->getEntitySplineFit()->update(0.01, new krNQ::nqCompactSurface(wider->srf),
                                                  false);
  EXPECT_EQ(m->stitch.getNumPartitions(), 0);
}

}  // namespace
}  // namespace krModelDefn
