#include <gtest/gtest.h>

#include "drawbridge/fragments/TestDrawing.h"
#include "drawbridge/mirror/Consolidation.h"
#include "drawbridge/nodes/MeshNode.h"
#include "drawbridge/nodes/RPCNode.h"
#include "drawbridge/nodes/RenderItems.h"

namespace krDrawBridge {
namespace {

AutoPtr<EffectInstance> instanceOf(const char16_t* effect) {
  return AcquireEffect(drawing::device(), Intern(effect))->NewInstance();
}

// Its colour is an input of that name.
AutoPtr<EffectInstance> effectThatReads(UString* name) {
  drawing::device();
  AFragment* fragment = krQVR::CreateFragment(kFloat3Pass, {name});
  auto* graph = new FragmentGraph;
  graph->AddGraph(fragment->Output(0), false);
  return drawing::effectOf(graph);
}

TEST(RenderNode, IsMergedOnlyIfThatChangesNothing) {
  const auto solid = instanceOf(u"Stock_Solid"), glass = instanceOf(u"Stock_Solid");
  glass->IsTransparent(true);
  const struct {
    const char* name;
    AutoPtr<EffectInstance> effect;
    float scaleX;
    bool merged;
  } cases[] = {
      {"mirrored", solid, -1, false},
      {"flat", solid, 0, true},
      {"transparent", glass, 1, false},
      {"layered", instanceOf(u"Stock_Layered"), 1, false},
      {"projected in its own space", effectThatReads(kPm), 1, false},
      {"projected in the world", effectThatReads(kPw), 1, true},
  };
  const AutoPtr<MeshNode> node = new MeshNode;
  for (const auto& c : cases) {
    node->EffectInst(c.effect);
    node->WorldMatrix(new SharedMatrix, true);
    node->WorldMatrix()->M11(c.scaleX);
    node->UpdateConsolidationFlag(kChangeEffects | kChangeMatrix);
    EXPECT_EQ(!(node->Flags() & kNodeNeverConsolidate), c.merged) << c.name;
  }
}

TEST(RenderNode, SharesABucketOnlyWithItsLikes) {
  const AutoPtr<MeshNode> a = new MeshNode, b = new MeshNode;
  const auto match = [&] {
    const std::unique_ptr<BaseBucketKey> keyA(BucketKey().GenerateKey(a, nullptr));
    const std::unique_ptr<BaseBucketKey> keyB(BucketKey().GenerateKey(b, nullptr));
    EXPECT_EQ(keyA->Fits(b, nullptr), keyA->MatchKey(keyB.get()));
    return keyA->MatchKey(keyB.get());
  };
  const auto marked = instanceOf(u"Stock_Solid");
  const std::function<void(MeshNode&)> differences[] = {
      [](MeshNode& node) { node.ObjectID(3); },
      [](MeshNode& node) { node.AddShadowId(u"sun"); },
      [&](MeshNode& node) { node.SelectionEffectInst(marked); },
      [&](MeshNode& node) { node.SSAONormalDepthInst(marked); },
  };
  for (const auto& give : differences) {
    give(*a);
    EXPECT_FALSE(match());
    give(*b);
    EXPECT_TRUE(match());
  }
}

TEST(RenderNode, OfRPCContentDrawsItsItemsOnceInEveryFrame) {
  struct Content : RPC::ARPCNode {
    void RealizeNode(ADrawContext&, QVR::Graphics::TraversalState&, IWorldIterator**) override {}
  };
  const AutoPtr<IRenderItem> item = new PooledRenderItem;
  item->EffectInst(instanceOf(u"Stock_Solid"));
  const AutoPtr<RPCNode> node = new RPCNode;
  node->setRPCNode(new Content);
  node->getRPCNode()->Attributes(new AttributeCache);
  UString *data = AttributeLODList::BaseDataID(), *style = AttributeLODList::UnstylizedID();
  node->getRPCNode()->Attributes()->AddCache(data, style, item, 15, 0);
  node->ObjectID(4);

  ADrawContext context;
  QVR::Graphics::TraversalState state;
  for (int frame = 0; frame < 2; ++frame) node->RealizeNode(context, state, nullptr);
  const CacheContainer& items = *node->Attributes()->GetCacheContainer(data, style, 15);
  ASSERT_EQ(items.Count(), 1);
  EXPECT_EQ(items.At(0)->EffectInst(), item->EffectInst());
  EXPECT_EQ(items.At(0)->ObjectID(), 4);
}

}  // namespace
}  // namespace krDrawBridge
