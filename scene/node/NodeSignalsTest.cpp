/*
 * Tests which changes of a node its listeners hear, how often, and what a handler may do to the
 * graph during the call. Handlers record what they hear or alter nodes, and the tests then compare
 * the record and the number of nodes still watched.
 */
#include <string>

#include "scene/TestScene.h"

namespace krScene::test {
namespace {

struct OnBox : NodeBoundingBoxListener {
  void onNodeBoundingBoxChanged(Node* node) override { call(node); }
  std::function<void(Node*)> call;
};

TEST(NodeSignals, DirtyComesFromTheNodeUpwardsUnlessItIsQuiet) {
  const auto leaf = make(u"leaf ");
  const auto root = make<Group>(u"root ");
  root->insertChild(leaf);
  std::string heard;
  OnDirty listener([&](Node* node) { heard += node->getId().asUTF8(); });
  EXPECT_TRUE(listener.monitorDirty(*leaf) && listener.monitorDirty(*root));
  EXPECT_FALSE(listener.monitorDirty(*leaf));
  // New nodes are still quiet, so this change isn't heard; after clean the next one is.
  leaf->setIsVisible(false);
  EXPECT_EQ(heard, "");
  clean(*root);
  leaf->setIsVisible(true);
  EXPECT_EQ(heard, "leaf root ");
}

TEST(NodeSignals, ADyingNodeHasItsIdButCannotBeFound) {
  int calls = 0;
  OnDeleted listener([&](Node* node) {
    ++calls;
    EXPECT_EQ(node->getUniqueId(), u"dying");
    EXPECT_FALSE(Node::getNodeById(u"dying"));
  });
  // The temporary reference is the only one, so the node dies at the end of this statement.
  listener.monitorDeletion(*make(u"dying"));
  EXPECT_EQ(calls, 1);
  EXPECT_EQ(listener.getMonitoredDeletionCount(), 0);
}

TEST(NodeSignals, AHandlerMayEndTheNodeWhoseMaterialIsChanging) {
  const auto material = makeValues(u"a", u"b");
  const auto root = groupOf({groupOf({make()}), make()});
  root->getChild(0)->getChild(0)->setMaterial(material);
  root->getChild(1)->setMaterial(material);
  clean(*root);
  // The graph alone holds both owners of the material, so this ends them while dirtyOwners is
  // still running.
  OnDirty listener([&](Node*) { root->removeAllChildren(); });
  listener.monitorDirty(*root);
  material->dirtyOwners();
  EXPECT_EQ(material->getOwnerCount(), 0);
}

TEST(NodeSignals, ABoxListenerWaitsForARealBoxAndMayMoveTheNode) {
  const auto model = groupOf({}), root = groupOf({model});
  OnBox listener;
  listener.call = [](Node* node) { node->setMatrix(shift(-1)); };
  listener.monitorBoundingBox(*model);
  // The empty group has a zero box, which the listener refuses without using up its one shot.
  root->updateBoundingBox(true);
  EXPECT_EQ(listener.getMonitoredBoundingBoxCount(), 1);
  model->insertChild(makeMesh(2));
  // The handler moves the model during this update, and the root's box already shows it.
  EXPECT_EQ(root->updateBoundingBox(true).min.x, -1);
  EXPECT_EQ(listener.getMonitoredBoundingBoxCount(), 0);
}

TEST(NodeSignals, BridgeAndTriggerReachTheirListeners) {
  struct Listener : NodeBridgeChangedListener, Node3dTriggerListener {
    void onNodeBridgeChanged(Node*) override { heard += "bridge "; }
    void onNode3dTrigger(Node*) override { heard += "trigger "; }
    std::string heard;
  } listener;
  const auto node = make();
  listener.monitorBridge(*node);
  listener.monitor3dTrigger(*node);
  // Clearing the bridge isn't reported and the listener keeps watching. The first real bridge uses
  // up its one shot, so the second isn't heard.
  node->setBridge(nullptr);
  EXPECT_TRUE(node->send3DTriggerSignal());
  node->setBridge(new BoundingBoxBridge);
  node->setBridge(new BoundingBoxBridge);
  listener.clearMonitored3dTriggers();
  EXPECT_FALSE(node->send3DTriggerSignal());
  EXPECT_EQ(listener.heard, "trigger bridge ");
}

}  // namespace
}  // namespace krScene::test
