/*
 * Checks the drawing agents by running them in a real pipeline over a small world. The first test
 * puts a listing agent behind those under test and compares the object ids that reach it. The
 * other two render whole frames: one counts how often levels of detail are computed, the other
 * reads which level a group ends up with under ray tracing.
 */
#include <gtest/gtest.h>

#include "viewing/agents/LodAgent.h"
#include "viewing/viewer/TestViewer.h"

namespace krViewing::stage {
namespace {

class Agents : public Stage {
 protected:
  // Shows the world to the agents, and tells the object ids of the items that come through.
  std::vector<int> itemsAfter(ListOfAgents& agents, IWorld* world) {
    struct Listing : AAgent {
      IClone* Clone() override { return nullptr; }
      EAgentControl Visit(ADrawContext&, TraversalState* state, IWorldIterator**) override {
        for (int i = 0; i < state->ItemCount(); ++i) ids.push_back(state->Item(i)->ObjectID());
        return kNextAgent;
      }
      std::vector<int> ids;
    };
    auto* const listing = new Listing;
    // The listing takes the place of a named agent at the end of the list, so it sees what the
    // agents before it have left in the state.
    agents.AddAgent(Intern(u"DrawAgent"));
    agents.Replace(agents.Count() - 1, listing);
    APipeline pipeline;
    pipeline.Agents(agents);
    pipeline.Run(context(), TraversalState::NewTraversalState(), world);
    return listing->ids;
  }
  NativeRenderer& renderer() { return *static_cast<NativeRenderer*>(viewer.getImplementation()); }
  ADrawContext& context() { return *renderer().getScriptInterpreter()->DrawContext(); }
};

TEST_F(Agents, EachPassGetsItsItems) {
  struct Node : krDrawBridge::RenderNode {
    Node(int id, EffectInstance* effect, EffectInstance* substitute) {
      // The id goes to the node and not to its item, though the listing reads items.
      ObjectID(id);
      auto* const item = new RenderItem;
      item->EffectInst(effect);
      addItem(item);
      // One substitute serves for the highlight and both normal effects, so the same five nodes
      // can test three agents.
      SelectionEffectInst(substitute);
      SSAONormalDepthInst(substitute);
      NPRNormalDepthIDInst(substitute);
    }
    RenderNode* Clone() override { return nullptr; }
    void RealizeNode(ADrawContext&, TraversalState&, IWorldIterator**) override {}
    SBox3 ComputeWorldBox() override { return {}; }
  };
  ARenderEffect* const solid = AcquireEffect(context().VirtualDevice(), Intern(u"Stock_Solid"));
  const AutoPtr<EffectInstance> opaque(solid->NewInstance()), glass(solid->NewInstance());
  glass->IsTransparent(true);
  const AutoPtr<ARenderList> world(new ARenderList);
  // Nodes 1 to 3 have a substitute, and their own effects are opaque, transparent and missing; 4
  // and -1 are opaque without a substitute.
  for (Node* node :
       {new Node(1, opaque, opaque), new Node(2, glass, opaque), new Node(3, nullptr, opaque),
        new Node(4, opaque, nullptr), new Node(-1, opaque, nullptr)})
    world->AddNode(node);

  // The highlight needs a substitute, hence 1, 2 and 3. The normals for occlusion also need an
  // opaque item, which leaves 1. The depth pass drops just the transparent 2. The opacity filter
  // drops the opaque 1 and 4, but keeps -1 for its id and 3 for its lack of an effect.
  const std::pair<const char16_t*, std::vector<int>> cases[] = {
      {u"SelectionSwapAgent", {1, 2, 3}},
      {u"ClipNormalDepthAgent", {1}},
      {u"ClipNormalDepthObjectIDAgent", {1, 2, 3}},
      {u"CutPSworkloadAgent", {1, 3, 4, -1}},
      {u"SwapAgent,FilterOpacityAgent", {2, 3, -1}}};
  // Gives the agents that suspend the pass's effect something to put back, which is checked after
  // each run.
  context().OverrideEffectInstance(opaque);
  for (const auto& [names, ids] : cases) {
    ListOfAgents agents(names);
    EXPECT_EQ(itemsAfter(agents, world), ids) << QVR::OS::wcstombs(names);
    EXPECT_EQ(context().OverrideEffectInstance(), opaque.Get());
  }
  context().OverrideEffectInstance(nullptr);

  // The id -1 is compared as a plain number, so it counts as less than 2.
  const std::pair<int, std::vector<int>> comparedWithTwo[] = {
      {kLess, {1, -1}}, {kEqual, {2}}, {kGreater, {3, 4}}, {kNotEqual, {1, 3, 4, -1}}};
  for (const auto& [condition, ids] : comparedWithTwo) {
    ListOfAgents agents(u"ObjectIDFilterAgent,SwapAgent");
    // Must be set before the run, because the agent copies its inputs when a pass begins.
    agents.At(0)->Inputs().Get(Intern(u"ObjectID_Condition"))->AsInt(condition);
    agents.At(0)->Inputs().Get(Intern(u"ObjectID_Reference"))->AsInt(2);
    EXPECT_EQ(itemsAfter(agents, world), ids) << condition;
  }
}

TEST_F(Agents, LevelsAreChosenOnceInAFrame) {
  struct Counting : krDrawBridge::GlobalLODStrategy {
    void ComputeLOD(TraversalState*, int) override { ++nodes; }
    int nodes = 0;
  };
  frame();
  const AutoPtr<Counting> strategy(new Counting);
  renderer().setLODStrategy(strategy);
  renderer().setMPAALevel(3);
  renderer().renderScene();
  // Choosing again in a later pass of the same frame would raise this count.
  EXPECT_EQ(strategy->nodes, 2);
  LodAgent::Enable(false);
  renderer().renderScene();
  // The switch holds for the whole process, so it must be on again for the tests that follow.
  LodAgent::Enable(true);
  renderer().renderScene();
  // The render with the agent off adds nothing, and the one after it adds 2 again: 2 + 0 + 2.
  EXPECT_EQ(strategy->nodes, 4);
  renderer().setLODStrategy(nullptr);
}

TEST_F(Agents, RayTracingTakesTheFinestLevel) {
  auto& monitor = krSupport::PerformanceMonitor::instance();
  monitor.setQualityMode(krSupport::PerformanceMonitor::kFixedQuality);
  monitor.setQualityLevel(0);
  viewer.setPositionAndSize(0, 0, 16, 12);
  const Ref<krScene::LodGroup> group = new krScene::LodGroup;
  group->setProperty(krScene::Node::kOriginal, true);
  for (const double size : {2, 4, 16}) group->insertChild(makeSquare(size, 5));
  group->setMaterial(green->getAppearance()->getMaterial());
  root->insertChild(group);
  Display::setBackgroundColor(0, 0, 1, 1);
  for (int i = 0; i < 4; ++i) frame();
  // Shows that the fixed quality of 0 holds the group at its first level, so the later change is
  // due to ray tracing.
  EXPECT_EQ(group->getCurrentLevel(), 0);

  viewer.setEnableRT(true);
  for (int i = 0; i < 4; ++i) frame();
  // The last of three children, 3 - 1 = 2, is the square of size 16; it covers the blue background
  // entirely.
  EXPECT_EQ(group->getCurrentLevel(), 2);
  EXPECT_EQ(frame().count(kBlue), 0);
}

}  // namespace
}  // namespace krViewing::stage
