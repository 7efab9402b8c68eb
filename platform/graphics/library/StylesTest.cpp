#include <gtest/gtest.h>

#include "platform/graphics/test/Pictures.h"

namespace QVR::Graphics {
namespace {

using namespace Test;

struct Styles : testing::Test {
  Styles() {
    const AutoPtr<EffectInstance> white(matt(0.9f, 0.9f, 0.9f)), orange(matt(1, 0.6f, 0.2f));
    world->AddNode(node(square(), white, {0, 0, 0}, 1.5f));
    world->AddNode(node(box(), orange, {0.2f, 0, 0.5f}));
    world->AddNode(node(ball(), white, {-0.8f, -0.5f, 0.5f}, 0.5f));
    for (int i = 0; i < 3; ++i)
      static_cast<GeometryNode&>(*world->Nodes().At(i)).RenderItem()->ObjectID(i + 1);
    const AutoPtr<GraphicScheme> scheme(new GraphicScheme);
    const AutoPtr<LightInstance> light(new LightInstance(kOwnLightKind));
    light->ShaderFragment(LightInstance::CreateStandardLightFragment(3));
    light->LightProperties()->Direction({-0.5f, -0.6f, 0.8f});
    scheme->AddInstance(light);
    context->GlobalGraphicScheme(scheme);
  }

  AutoPtr<FragmentGraph> Graph(const Utilities::GraphBuildState& state) {
    using Helper = Utilities::ScriptFragmentHelper;
    const AutoPtr<ScriptFragment> scene(script(u"scene",
                                               R"(SetRenderer ScriptPipeRenderer @drawAgents
AssignTarget target @final @finalDesc
SetTarget 0 target
Clear 1,1,1,1 1
SetCamera @camera
Render @world
SetParameter @output target
)",
                                               {}));
    const AutoPtr<FragmentGraph> beauty(
        Helper::FragmentToFragmentGraph(scene, Intern(u"QVR_SFH_Beauty")));
    AutoPtr<FragmentGraph> graph(Helper::AppendNPRGraph(state, beauty));
    EXPECT_TRUE(beauty->Input(Intern(u"QVR_SFH_Beauty_final")));
    graph->Input(Intern(u"renderer"))->AsRenderer(surfaceRenderer(true));
    return graph;
  }

  AutoPtr<ARenderList> world{new ARenderList};
  AutoPtr<ARenderCamera> view{camera({2, -4, 3})};
  AutoPtr<ADrawContext> context{new ADrawContext(device())};
  ScriptInterpreter interpreter{context};
};

TEST_F(Styles, EdgesToonAndPencil) {
  for (const char* name : {"style-edges", "style-toon", "style-pencil"}) {
    Utilities::GraphBuildState state;
    state.mEdges.mMLAA = true;
    state.mFill.mToon = name == std::string("style-toon");
    state.mImage.mPencil = name == std::string("style-pencil");
    const AutoPtr<FragmentGraph> graph = Graph(state);
    graph->Input(Intern(u"steps"))->AsFloat(4);
    graph->Input(Intern(u"primaryHue2"))->AsFloat(27);
    graph->Input(Intern(u"pencilColor_02"))->AsFloat3({0.98f, 0.52f, 0.16f});
    Canvas canvas(kFormatBGRA8, 4);
    ASSERT_TRUE(interpreter.RenderFragment(graph, view, world, canvas.color));
    expectPicture(*canvas.color, name);
  }
}

// The lines of the scene, found on the processor, as strokes.
TEST_F(Styles, Strokes) {
  ClassFactory& factory = ObjModel::Factory();
  const auto make = [&](const char16_t* name) {
    return AutoPtr<AFragment>(factory.CreateAs<AFragment>(Intern(name)));
  };
  const AutoPtr<AFragment> convert(make(u"ToStylizationDataTypeFragment"));
  const AutoPtr<AFragment> overshoot(make(u"OvershootFragment")), ribbon(make(u"SausageFragment"));
  FragmentGraph::Connect(convert->Output(StyleFragment::OutputCacheID()),
                         overshoot->Input(StyleFragment::InputCacheID()));
  FragmentGraph::Connect(overshoot->Output(StyleFragment::OutputCacheID()),
                         ribbon->Input(StyleFragment::InputCacheID()));
  const AutoPtr<FragmentGraph> strokes(new FragmentGraph);
  strokes->AddGraph(ribbon->Output(StyleFragment::OutputCacheID()), false);
  StyleFragment::BuildCacheDependency(strokes);
  strokes->Input(Intern(u"SausageFragment_lineWeight"))->AsFloat(2);
  strokes->Input(Intern(u"SausageFragment_strokeColor"))->AsFloat3({0.2f, 0.1f, 0.4f});
  strokes->Input(Intern(u"OvershootFragment_isScreenPoint"))->AsBool(false);
  strokes->Input(Intern(u"minVisibleLength"))->AsFloat(3);
  strokes->Input(Intern(u"fullVisibleLength"))->AsFloat(6);
  strokes->Input(Intern(u"extLength"))->AsFloat(4);

  // The surfaces that hide lines are drawn by the fragment that the factory holds.
  const AutoPtr<AFragment> surfaces(make(u"VE_ItemBufferRender"));
  surfaces->Input(Intern(u"renderer"))->AsRenderer(surfaceRenderer(true));
  factory.ReplaceObject(Intern(u"VE_ItemBufferRender"), dynamic_cast<IClone*>(surfaces->Clone()));
  const AutoPtr<ItemBufferStage> stage(new ItemBufferStage(device(), &interpreter));
  stage->Initialize(true);

  Canvas canvas(kFormatBGRA8, 4);
  ListOfAgents agents(KString(u"RealizeBoxAgent,FrustumAgent,SwapAgent"));
  agents.At(2)->Inputs().Get(Intern(u"StyleGraph"))->AsFragment(make(u"GetEdgeGraph"));
  APipeline pipeline;
  pipeline.Agents(agents);
  view->Prepare(*context, canvas.color, canvas.depth);
  pipeline.Run(*context, TraversalState::NewTraversalState(), world);
  stage->Arguments().Get(Intern(u"World"))->AsWorld(world);
  stage->Arguments().Get(Intern(u"Target"))->AsTarget(canvas.color);
  stage->Arguments().Get(Intern(u"Camera"))->AsCamera(view);
  stage->Arguments().Get(Intern(u"lineInputType"))->AsString(u"ExtractedLines");
  ASSERT_TRUE(stage->Run(0, nullptr));

  Utilities::GraphBuildState state;
  state.mEdges.mStrokeGraph = strokes;
  const AutoPtr<FragmentGraph> graph = Graph(state);
  ASSERT_TRUE(interpreter.RenderFragment(graph, view, world, canvas.color));
  expectPicture(*canvas.color, "style-strokes");
}

}  // namespace
}  // namespace QVR::Graphics
