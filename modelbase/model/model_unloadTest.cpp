/*
 * Tests that mesh data survives the way out of memory and back: after a failed write, in an
 * assembly with more parts than files may be open, on several threads, and around a
 * parameterization. The models come from squareModel, and one vertex coordinate tells whether the
 * right data came back. The last test deletes levels and checks when their common record goes.
 */
#include <gtest/gtest.h>

#include <thread>

#include "modelbase/model/TestModels.h"

namespace krModelDefn {
namespace {

// One node with two levels. The 2 given for the fine one is the value that the tests expect at
// index 3 of its raw vertices.
kr::Reference<model> squareModel() {
  const kr::Reference<model> m = new model;
  FixedTree::giveTo(*m, [](FixedTree& tree) {
    scene_node* const node = tree->newMesh(tree.thing());
    addSquare(node, "coarse", 1);
    addSquare(node, "fine", 2);
    return node;
  });
  return m;
}

// Loads the level if it is unloaded, so a call can change what the next check sees. Null if the
// loading fails.
krGeom::CompactMesh* meshOf(model& m, int level) {
  mesh_detail* const detail = m.lod.getAllDetails()[level];
  return detail->load() ? detail->getMeshData()->getMesh(0)->getMesh() : nullptr;
}

TEST(model_unload, DataStaysInMemoryUnlessItWasWritten) {
  const kr::Reference<model> m = squareModel();
  EXPECT_FALSE(m->unload.unload(m->lod.getAllDetails()[0]));  // there is no file yet
  m->unload.open();
  {
    const FullDisk fullDisk(0);
    // The first call answers false, so || makes the second as well. This shows that a failed
    // attempt doesn't leave a record that passes for written.
    EXPECT_FALSE(m->unload.unloadEverything() || m->unload.unloadEverything());
  }
  EXPECT_FALSE(m->unload.areAnyEntitiesUnloaded());
  EXPECT_TRUE(m->unload.unloadEverything() && m->unload.areAnyLevelsOfDetailUnloaded());
  m->unload.close();
  // Loaded after close, so the data must still be reachable through the record itself.
  EXPECT_EQ(meshOf(*m, 1)->getVerticesRaw()[3], 2);
}

TEST(model_unload, AnAssemblyMayHaveMorePartsThanAProcessMayOpenFiles) {
  constexpr int kNumParts = 100;
  // Half as many files as parts, so the test fails if each part keeps a file open.
  const krOS::OpenFileLimit limit(50);
  const krOS::TestFolder folder;
  const auto nameOf = [](int i) { return label::append_("part", i); };
  for (int i = 0; i < kNumParts; ++i) {
    const kr::Reference<model> part = squareModel();
    // The remainders by 2 and 3 mix the cases: part 0 is loaded and saved as a package, 1 unloaded
    // and in place, 2 loaded and in place, 3 unloaded and as a package.
    if (i % 2) part->unload.unloadEverything();  // then its file keeps the meshes
    ASSERT_TRUE(save(*part, folder.path(nameOf(i)), i % 3 ? kInPlace : kPackage));
  }
  kr::Reference<model> top = new model;
  FixedTree::giveTo(*top, [&](FixedTree& tree) {
    scene_node_group* const group = tree->newNodeGroup(tree.thing());
    for (int i = 0; i < kNumParts; ++i)
      group->addItem(tree->newExternalModel(
          tree.thing(), new external_shape(tree.getModel(), new label(nameOf(i)))));
    return group;
  });
  top->file.setFilename(folder.path(u"top.tpf"));
  top->unload.open();
  ASSERT_TRUE(top->unload.loadEverything() && top->unload.unloadEverything());
  ASSERT_TRUE(save(*top, folder.path(u"package"), kPackage));

  top = readModel(folder.path(u"package"));
  ASSERT_TRUE(top->unload.loadEverything());
  int numMeshes = 0;
  forEachLoadedModel(*top, [&](model& m) {
    // Adds 1 for each part whose fine square came back. The top model has no mesh of its own and
    // is left out.
    if (&m != top.get()) numMeshes += meshOf(m, 1)->getVerticesRaw()[3] == 2;
  });
  EXPECT_EQ(numMeshes, kNumParts);
}

TEST(model_unload, AModelThatHasLeftItsAssemblyMayGoToAnotherThread) {
  const krOS::TestFolder folder;
  for (const char16_t* const name : {u"a.tpf", u"b.tpf", u"c.tpf"})
    ASSERT_TRUE(save(*squareModel(), folder.path(name)));
  const kr::Reference<model> top = modelShowing({u"a.tpf", u"b.tpf", u"c.tpf"});
  top->file.setFilename(folder.path(u"top.tpf"));
  ASSERT_TRUE(top->unload.loadEverything() && top->unload.unloadEverything());
  // Declared after the folder and the top model, so the threads are joined before either of them
  // goes.
  std::vector<std::jthread> threads;
  for (const kr::Reference<external_shape>& shape : top->sceneGraph.getExternalShapes()) {
    // Taken before the shape lets go of the model, which might otherwise be deleted with it. The
    // thread's copy then keeps it alive.
    const kr::Reference<model> part = shape->getModel();
    shape->releaseExternalModel();
    threads.emplace_back([part] {
      // Each thread loads and unloads a level of its own part; what they share is the file.
      for (int i = 0; i < 200; ++i) {
        const krGeom::CompactMesh* const mesh = meshOf(*part, 1);
        ASSERT_TRUE(mesh && mesh->getVerticesRaw()[3] == 2);
        mesh_detail* const detail = part->lod.getAllDetails()[1];
        ASSERT_TRUE(part->unload.unload(detail) && !detail->isLoaded());
      }
    });
  }
}

TEST(model_parameterize, ItsResultSurvivesUnloadingInAModelFromAFile) {
  const krOS::TestFolder folder;
  for (const bool savedUnloaded : {false, true}) {
    kr::Reference<model> m = squareModel();
    if (savedUnloaded) m->unload.unloadEverything();
    ASSERT_TRUE(save(*m, folder.path(u"m.tpf")));
    m = readModel(folder.path(u"m.tpf"));
    ASSERT_TRUE(m->unload.unloadEverything() && m->unload.loadEverything());
    // So the parameterization starts once from data in memory and once from unloaded data.
    if (savedUnloaded) m->unload.unloadEverything();

    m->parameterize.do_it();
    ASSERT_TRUE(m->unload.unloadEverything());
    // Read back after unloading, so the new UVs must have been written too, and not replaced by
    // the older data in the model's file. Just the fine level gets them.
    EXPECT_FALSE(meshOf(*m, 0)->getUVs());
    EXPECT_TRUE(meshOf(*m, 1)->getUVs());
  }
}

TEST(model_lod, RecordGoesWithItsLastLevel) {
  const kr::Reference<model> m = squareModel();
  const auto deleteLevel = [&](const char* name) {
    return m->lod.deleteLevel(m->tessellationSettings.createTessellationSettings(new label(name)));
  };
  // The call makes settings named "other", but no level uses them, so nothing is deleted.
  EXPECT_EQ(deleteLevel("other"), 0);
  EXPECT_EQ(deleteLevel("fine"), 1);
  // The coarse level still needs the record, which goes only with that one.
  EXPECT_EQ(m->lod.getNumLODEntities(), 1);
  EXPECT_EQ(deleteLevel("coarse"), 1);
  EXPECT_EQ(m->lod.getNumLODEntities(), 0);
  m->sceneGraph.required(false);
  EXPECT_FALSE(m->sceneGraph.getGraph()->getRootNode()->getEntityLOD());
}

}  // namespace
}  // namespace krModelDefn
