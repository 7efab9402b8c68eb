#include <gtest/gtest.h>

#include "platform/graphics/library/Builder.h"
#include "platform/graphics/test/Pictures.h"

namespace QVR::Graphics {
namespace {

using namespace Test;

// Draws a world with one effect that tells its normals and depths.
class SurfaceRenderer : public ARenderer {
 public:
  SurfaceRenderer() {
    const AutoPtr<AFragment> normal(
        FragmentBuilder(u"normal", R"(float4 normal(float3 Nw, float4x4 view) {
  return float4(0.5 + 0.5 * mul(view, float4(Nw, 0.0)).xyz, 0.0);
})")
            .Semantic("view")
            .Fragment());
    const AutoPtr<AFragment> depth(
        FragmentBuilder(u"depth", R"(float4 depth(float3 Pw, float4x4 view) {
  return mul(view, float4(Pw, 1.0)).zzzz;
})")
            .Semantic("view")
            .Fragment());
    const AutoPtr<AFragment> both(ObjModel::Factory().CreateAs<AFragment>(Intern(u"multiOut2")));
    connect(normal, nullptr, both, u"value0");
    connect(depth, nullptr, both, u"value1");
    mEffect = effect(both);
  }
  void Render(ADrawContext& context, IWorld* world) override {
    context.OverrideEffectInstance(mEffect);
    mRenderer->Render(context, world);
    context.OverrideEffectInstance(nullptr);
  }

 private:
  AutoPtr<EffectInstance> mEffect;
  AutoPtr<ScriptPipeRenderer> mRenderer{new ScriptPipeRenderer(u"SwapAgent,DrawAgent")};
};

TEST(Occlusion, DarkensCorners) {
  const AutoPtr<ARenderList> world(new ARenderList);
  const AutoPtr<EffectInstance> white(solid(0.9f, 0.9f, 0.9f));
  world->AddNode(node(square(), white, {0, 0, 0}, 1.5f));
  world->AddNode(node(box(), white, {0, 0, 0.5f}));
  world->AddNode(node(ball(), white, {-0.9f, -0.6f, 0.4f}, 0.4f));

  const AutoPtr<ScriptFragment> scene(script(u"scene", R"(SetRenderer ScriptPipeRenderer @drawAgents
AssignTarget target @final @finalDesc
SetTarget 0 target
SetCamera @camera
Render @world
SetParameter @output target
)",
                                             {}));
  Utilities::GraphBuildState state;
  state.mVisualEffects.mSSAO = true;
  const AutoPtr<FragmentGraph> graph(
      Utilities::ScriptFragmentHelper::AppendSSAOGraph(state, scene));
  graph->Input(Intern(u"renderer"))->AsRenderer(new SurfaceRenderer);
  const AutoPtr<ADrawContext> context(new ADrawContext(device()));
  const AutoPtr<ARenderCamera> view(camera({2, -4, 3}));
  ScriptInterpreter interpreter(context);
  Canvas canvas(kFormatBGRA8, 4);
  ASSERT_TRUE(interpreter.RenderFragment(graph, view, world, canvas.color));
  expectPicture(*canvas.color, "occlusion");

  AFragment* const pass = graph->Fragment(0);
  OutParameter* const margin = pass->Output(Intern(u"TileMargin"));
  ASSERT_TRUE(margin && graph->Interpret(interpreter, margin));
  EXPECT_EQ(margin->AsFloat2(), (vec2<float>{67, 67}));
  EXPECT_FALSE(graph->Interpret(interpreter, scene->Output(Intern(u"nothing"))));
}

}  // namespace
}  // namespace QVR::Graphics
