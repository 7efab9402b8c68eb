/*
 * Tests the scene graph from outside: how much work refresh() does after each kind of change, how
 * changes in an external model reach the model that shows it, and what survives saving and
 * reading. Further tests cover the dump and trees that are too deep, heavily shared or circular.
 * Scenes are put together with TestScene, whose reread() yields the model as it comes back from a
 * file, or null if that failed.
 */
#include <gmock/gmock.h>

#include "modelbase/entity/dump_file.h"
#include "modelbase/model/TestModels.h"
#include "modelbase/scene/TestScene.h"
#include "modelbase/scene/scene_graph_traversal.h"
#include "modelbase/style/substitution.h"

namespace krModelDefn {
namespace {

using testing::HasSubstr;

TEST(scene_graph, RefreshDoesOnlyWhatAChangeCallsFor) {
  // Writes each call into a log, in which refreshed(), connected to graphModified, adds the
  // outcome. `keeps` is the answer that the graph gets when it asks whether the tree can stay.
  struct Builder : scene_graph_builder {
    using scene_graph_builder::scene_graph_builder;
    bool refresh(scene_node*) override {
      log += "asked ";
      return keeps;
    }
    scene_node* create() override {
      log += "built ";
      return getAllocator()->newNull();
    }
    void refreshed(bool kept) { log += kept ? "kept" : "new"; }
    std::string log;
    bool keeps = true;
  };
  const kr::Reference<model> m = new model;
  auto* builder = new Builder(m.get(), new scene_node_simple_allocator(m.get()));
  // With a null allocator the graph takes over the builder's, so it owns both objects that are
  // made above.
  scene_graph graph(m.get(), builder, nullptr);
  graph.graphModified.addCallback(new krRTB::MemberFunction(builder, &Builder::refreshed));
  // Marks that only the initialization and the substitutions wipe out.
  const auto refresh = [&] {
    // A box of finite size and layer 3 are put on the root beforehand. If the box is unbounded
    // afterwards, the initializer has run; if the layer index is negative, the appearances have
    // been applied. The log is handed out and emptied, so each check sees one refresh only.
    if (scene_node* root = graph.getRootNode()) {
      root->getBoundingBox().set(1, 1, 1);
      root->setLayerOverrideIndex(3);
    }
    graph.refresh();
    if (graph.getRootNode()->getBoundingBox().isUnbounded()) builder->log += " boxes";
    if (graph.getRootNode()->getLayerIndex() < 0) builder->log += " looks";
    return std::exchange(builder->log, {});
  };

  // There is no root yet, so the graph builds without asking.
  EXPECT_EQ(refresh(), "built new boxes looks");
  const scene_node* first = graph.getRootNode();
  EXPECT_EQ(refresh(), "kept");
  m->announceAppearanceChange();
  EXPECT_EQ(refresh(), "kept looks");
  m->announceValueChange();
  // The tree stays, but a changed value still calls for new boxes and looks.
  EXPECT_EQ(refresh(), "asked kept boxes looks");
  builder->keeps = false;
  m->announceValueChange();
  EXPECT_EQ(refresh(), "asked built new boxes looks");
  // Equal addresses therefore don't prove that a tree was kept; the log has to tell.
  EXPECT_EQ(graph.getRootNode(), first) << "the memory is used again";
  EXPECT_EQ(graph.getNodeAllocator()->numNodesAllocated(), 1);
}

TEST(scene_graph, FollowsAnExternalModelUnderADisabledChoice) {
  TestScene wheel, car;
  scene_node* tyre = wheel.square(500);
  wheel.setRoot(wheel.part(0.001, tyre));
  scene_node_switch* variants = car.choice({car.external(wheel)});
  variants->disableAll();
  car.setRoot(car.part(1, variants));
  // The wheel is measured in units of 0.001 and the car in units of 1, so 500 becomes 500 * 0.001
  // / 1 = 0.5. The box covers the item although it is disabled.
  EXPECT_DOUBLE_EQ(variants->getBoundingBox().max.x, 0.5);

  addSquare(tyre, "larger", 800);
  // The wheel goes first, as the car takes its box from the wheel's finished tree. The car's own
  // model is not edited here; it has to learn of the change through the signals of the external
  // shape. 800 * 0.001 gives 0.8.
  wheel.graph()->refresh();
  car.graph()->refresh();
  EXPECT_DOUBLE_EQ(variants->getBoundingBox().max.x, 0.8);

  variants->enableAll();
  EXPECT_FALSE(car.graph()->hasLayerSymmetry(true));
  wheel.graph()->createLayers(1)->setSymmetric(true);
  EXPECT_TRUE(car.graph()->hasLayerSymmetry(true));
  // The symmetric layer is in the wheel's table, and the car's own table has none.
  EXPECT_FALSE(car.graph()->hasLayerSymmetry(false));
}

TEST(scene_graph, LayersAndCategoriesComeBackAsTheyWere) {
  TestScene s;
  const float rgba[] = {0.1f, 0.2f, 0.3f, 0.4f};
  const krLinear::Normal direction(1, 2, 0.3);
  // Layer 0 keeps its defaults, to show that a number and a colour that were never set are still
  // unset after reading.
  scene_graph_layer* layers = s.graph()->createLayers(2);
  layers[1].initialize(new label("half"), new text("left"), false, 12);
  // A negative number is not taken over: the layer read back below still has 12.
  layers[1].setNumber(-3);
  layers[1].setColour(rgba);
  layers[1].setUUID({1, 2, 3, 4});
  layers[1].setSymmetric(true);
  layers[1].setSymmetricInfo({1, 2, 3}, direction);
  // The name exists, so its index comes back and the other arguments are ignored; the checks below
  // still find the layer hidden and with number 12.
  EXPECT_EQ(s.graph()->createLayer(new label("half"), nullptr, true, 5), 1);
  s.graph()->createCategories(2)[1].initialize(new label("both"), nullptr, {1, 0});
  s.setRoot(s.point());

  const kr::Reference<model> read = s.reread();
  ASSERT_TRUE(read);
  const scene_graph& graph = *read->sceneGraph.getGraph();
  ASSERT_EQ(graph.getNumLayers(), 2);
  EXPECT_FALSE(graph.getLayer(0)->hasNumber() || graph.getLayer(0)->hasColour());
  ASSERT_EQ(graph.getLayerIndex(u"half"), 1);
  const scene_graph_layer& half = *graph.getLayer(1);
  float colour[4];
  half.getColour(colour);
  EXPECT_THAT(colour, testing::ElementsAreArray(rgba));
  EXPECT_TRUE(half.isSymmetric() && half.hasNumber() && !half.getIsVisible());
  EXPECT_EQ(half.getNumber(), 12);
  EXPECT_EQ(half.getUUID(), krOS::Uuid(1, 2, 3, 4));
  EXPECT_EQ(half.getSymmetricDirection(), direction);
  ASSERT_EQ(graph.getCategoryIndex(u"both"), 1);
  EXPECT_EQ(graph.getCategory(0)->getNumLayers(), 0);
  // The category lists its layers as {1, 0}, and this order has to survive, so the first one is
  // layer 1.
  EXPECT_EQ(graph.getCategory(1)->getLayer(0), 1);
}

TEST(scene_graph, DumpCountsNodesPathByPath) {
  TestScene s;
  scene_brep* solid = s->newBrep(s.thing());
  solid->addShell(s->newShell(s.thing()));
  // The same solid is item 0 and item 2. It is one node in memory, but the dump counts it once for
  // each path, which gives 2 breps.
  scene_node_switch* variants = s.choice({solid, s.point(), solid});
  variants->setEnabled(1, false);
  s.setRoot(s.group({variants, s->newLight(s.thing())}));

  const krOS::TestFolder folder;
  dump_file file;
  file.open(folder.path(u"dump"));
  s.graph()->dump(file, 0);
  file.close();
  const std::string text = krOS::readFile(folder.path(u"dump"));
  for (const char* part : {"num breps = 2  (bytes", "num switchs = 1 ", "total nodes = 4 total",
                           "scene_node class krModelDefn::scene_shell (ptr", "Light not set.",
                           "enabled = false value = 1.000000"})
    EXPECT_THAT(text, HasSubstr(part));
}

// 2^29 paths: whatever went path by path would take minutes. With more, a host's own walk would
// never end.
TEST(scene_graph, MuchSharedTreeIsRefreshedSavedAndRead) {
  for (const int numLevels : {29, 30}) {
    TestScene s;
    scene_node* top = s.square(1);
    for (int i = 0; i < numLevels; ++i) top = s.group({s.part(1 + i % 2, top), s.part(3, top)});
    // A rule is added so that the refresh has to apply substitutions to the shared tree as well.
    s.owner->style.addSubstitution(new layer_substitute_all(u"all", true));
    s.setRoot(top);
    const kr::Reference<model> read = s.reread();
    ASSERT_EQ(bool(read), numLevels == 29);
    if (!read) continue;
    // Each of the 29 levels adds a group and two parts, and the square is one more: 29 * 3 + 1 =
    // 88. Shared nodes must not be multiplied by reading.
    EXPECT_EQ(read->sceneGraph.getGraph()->getNodeAllocator()->numNodesAllocated(), 88);
  }
}

TEST(scene_graph, FileCannotMakeARing) {
  TestScene s;
  scene_node_switch* root = s.choice({});
  // The root is set while it is still empty; only then does the loop make it an item of itself.
  s.setRoot(root);
  for (scene_node* item : {static_cast<scene_node*>(root), static_cast<scene_node*>(s.point())})
    root->setValue(root->addItem(item), item == root ? 10 : 20);

  const kr::Reference<model> read = s.reread();
  ASSERT_TRUE(read);
  auto* copy = dynamic_cast<scene_node_switch*>(read->sceneGraph.getGraph()->getRootNode());
  ASSERT_EQ(copy->getNumItems(), 1);
  // The item that would close the ring is dropped together with its value 10, so the point moves
  // from index 1 to 0 and must bring its own 20 along.
  EXPECT_EQ(copy->getValue(0), 20);
}

TEST(scene_graph, TreeIsSavedWholeOrNotAtAll) {
  const krOS::TestFolder folder;
  const krString::IString path = folder.path(u"deep.tpf");
  // The refused depth comes first: both rounds use one path, and a file left by the 1000 levels
  // would make the check for 1001 fail.
  for (const int numLevels : {1001, 1000}) {
    TestScene s;
    scene_node* chain = s.point();
    for (int i = 0; i < numLevels; ++i) chain = s->newNodeReference(s.thing(), chain);
    s.setRoot(chain);
    EXPECT_EQ(save(*s.owner, path), numLevels == 1000);
    EXPECT_EQ(krOS::doesFileExist(path), numLevels == 1000);
  }
  const kr::Reference<model> read = readModel(path);
  ASSERT_TRUE(read);
  int depth = 0;
  const scene_node* node = read->sceneGraph.getGraph()->getRootNode();
  // Steps down one reference at a time and ends at the first node that is not one. The count must
  // be 1000 and that node the point, so nothing was cut off on the way.
  for (; auto* const reference = dynamic_cast<const scene_node_reference*>(node); ++depth)
    node = reference->getItem();
  EXPECT_EQ(depth, 1000);
  EXPECT_TRUE(dynamic_cast<const scene_point*>(node));
}

}  // namespace
}  // namespace krModelDefn
