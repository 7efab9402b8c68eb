/*
 * Follows a handle through files, the death of its entity and its model, and use in another
 * model's file. The tests ask a model for an entity's handle, save to a temporary folder and read
 * the file into a second model. What links the two is the UUID, as the numbers of handles belong
 * to the file written or read last. Where references are reset, the order matters, since a lookup
 * finds only what is still alive.
 */
#include <gtest/gtest.h>

#include "modelbase/measure/measure_value.h"
#include "modelbase/model/TestModels.h"
#include "modelbase/model/TestOutput.h"
#include "modelbase/model/model_registry.h"

namespace krModelDefn {
namespace {

TEST(persistent_entity, KeepsIdentityAndVersionAcrossFiles) {
  const krOS::TestFolder folder;
  const kr::Reference<model> m = new model;
  kr::vector<kr::Reference<length_measure>> things;
  for (int i = 0; i < 2500; ++i) {  // several packets
    things.append(new length_measure(i));
    m->persistent.createPersistent(things.back().get());
  }
  persistent_entity* const last = m->persistent.getPersistent(things.back().get());
  // Two edits before each saving raise the version once: the first makes it 1, the second finds it
  // risen already, and only after the saving can an edit make it 2.
  for (const int version : {1, 2}) {
    things.back()->set(1);
    things.back()->set(2);
    EXPECT_EQ(last->getVersion(), version);
    ASSERT_TRUE(save(*m, folder.path(u"m.tpf")));
  }
  EXPECT_EQ(m->persistent.getPersistentFromERef(last->getEntityReference()), last);

  const kr::Reference<model> read = readModel(folder.path(u"m.tpf"));
  // getUUID() makes a UUID if there is none, so a handle that was saved without one would not be
  // found here.
  for (const auto& thing : things)
    ASSERT_TRUE(read->uuid.getEntity(m->persistent.getPersistent(thing.get())->getUUID()));
  const persistent_entity* const again = read->uuid.getEntity(last->getUUID());
  EXPECT_EQ(again->getVersion(), 2);
  EXPECT_EQ(read->persistent.getPersistentFromPRef(last->getPersistentReference()), again);
  EXPECT_TRUE(read->persistent.getPersistent(read.get()));
}

TEST(persistent_entity, OutlivesEntityAndModel) {
  const int numModels = model_registry::getInstance().numModels();
  kr::Reference<model> m = new model;
  kr::Reference<entity> first = new label("a"), twin = new label("b");
  const kr::Reference<persistent_entity> handle = m->persistent.createPersistent(first.get());
  const krOS::Uuid id = handle->getUUID();
  EXPECT_FALSE(handle->setUUID(id.get(), 3));
  // The twin had no UUID, so it may take one that is in use. Its death must then leave the entry
  // of the first.
  EXPECT_TRUE(m->persistent.createPersistent(twin.get())->setUUID(id.get(), 3));
  twin.reset();
  EXPECT_EQ(model_registry::getInstance().findEntity(id), handle.get());

  first.reset();
  EXPECT_FALSE(handle->getEntity() || model_registry::getInstance().findEntity(id));
  m.reset();
  EXPECT_FALSE(handle->getModel() || handle->createEntityLOD());
  EXPECT_EQ(model_registry::getInstance().numModels(), numModels);
}

TEST(persistent_entity, NodeOfADeadEntityLeavesTheFileReadable) {
  const krOS::TestFolder folder;
  const kr::Reference<model> m = new model;
  // The temporary reference is all that keeps the label alive, so it dies with this statement
  // while the node stays.
  FixedTree::giveTo(
      *m, [](FixedTree& tree) { return tree->newNull(kr::Reference(new label("gone")).get()); });
  ASSERT_TRUE(save(*m, folder.path(u"m.tpf")));
  const kr::Reference<model> read = readModel(folder.path(u"m.tpf"));
  ASSERT_TRUE(read);
  EXPECT_TRUE(read->sceneGraph.getGraph()->getRootNode()->getEntity());
}

TEST(persistent_entity, OneOfAnotherModelIsFoundOnlyWhileThatLives) {
  const krOS::TestFolder folder;
  kr::Reference<model> m = new model, other = new model;
  FixedTree::giveTo(*other, [](FixedTree& tree) { return tree->newNull(tree.thing()); });
  scene_node* const foreign = other->sceneGraph.getGraph()->getRootNode();
  FixedTree::giveTo(*m, [&](FixedTree&) { return foreign; });
  ASSERT_TRUE(save(*m, folder.path(u"m.tpf")));
  m.reset();
  EXPECT_EQ(readModel(folder.path(u"m.tpf"))->sceneGraph.getGraph()->getRootNode()->getEntity(),
            foreign->getEntity());

  other.reset();
  // Stands before the reading, to catch what that reports.
  const TestOutput output;
  EXPECT_FALSE(readModel(folder.path(u"m.tpf")));
  EXPECT_TRUE(output.has("its definition\n   was not found."));
}

}  // namespace
}  // namespace krModelDefn
