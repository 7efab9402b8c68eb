#include <gtest/gtest.h>

#include "platform/graphics/test/Pictures.h"

namespace QVR::Graphics {
namespace {

using namespace Test;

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
  graph->Input(Intern(u"renderer"))->AsRenderer(surfaceRenderer(false));
  const AutoPtr<ADrawContext> context(new ADrawContext(device()));
  const AutoPtr<ARenderCamera> view(camera({2, -4, 3}));
  ScriptInterpreter interpreter(context);
  Canvas canvas(kFormatBGRA8, 4);
  ASSERT_TRUE(interpreter.RenderFragment(graph, view, world, canvas.color));
  expectPicture(*canvas.color, "occlusion");

  AFragment* const pass = graph->Fragment(0);
  OutParameter* const margin = pass->Output(Intern(u"TileMargin"));
  ASSERT_TRUE(margin && graph->Interpret(interpreter, margin));
  EXPECT_EQ(margin->AsFloat2(), (vec2<float>{0, 0}));
  EXPECT_FALSE(graph->Interpret(interpreter, scene->Output(Intern(u"nothing"))));
}

}  // namespace
}  // namespace QVR::Graphics
