#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "qvr/raytracing/MultiWorld.h"

namespace krQVR {
namespace {

using testing::ElementsAre;

TEST(MultiWorld, IsWalkedWorldByWorld) {
  const AutoPtr<ARenderList> empty(new ARenderList), first(new ARenderList),
      second(new ARenderList);
  auto* const group = new GroupNode;
  ARenderNode *const a = new GeometryNode, *const b = new GeometryNode, *const c = new GeometryNode;
  group->World(new ARenderList);
  group->World()->Add(a);
  first->Add(group);
  first->Add(b);
  second->Add(c);
  MultiWorld all;
  for (IWorld* world : {empty.Get(), second.Get(), first.Get(), second.Get()}) all.Add(world);
  all.Remove(second);
  EXPECT_EQ(all.Count(), 3);

  const auto met = [&](const WorldWalk& walk) {
    std::vector<ARenderNode*> nodes;
    forEachNode(
        &all, [&](ARenderNode& node) { nodes.push_back(&node); }, walk);
    return nodes;
  };
  EXPECT_THAT(met({}), ElementsAre(group, a, b, c));
  EXPECT_THAT(met({.breadthFirst = true, .leavesOnly = true}), ElementsAre(b, c, a));

  const IteratorPtr nodes(all.GetIterator());
  for (int walk = 0; walk < 2; ++walk) {
    nodes->MoveFirst({});
    EXPECT_EQ(nodes->MoveNext(), group);
  }
}

TEST(MultiWorld, AsksItsMembersInTheOrderWanted) {
  struct Member : ARenderList {
    IWorldIterator* GetIterator(ESceneFilter filter) override {
      return ARenderList::GetIterator(asked = filter);
    }
    ESceneFilter asked = kStoredOrder;
  } member;
  MultiWorld all;
  all.Add(&member);
  forEachNode(&all, [](ARenderNode&) {}, {.filter = kDrawingOrder});
  EXPECT_EQ(member.asked, kDrawingOrder);
}

}  // namespace
}  // namespace krQVR
