#include <gtest/gtest.h>

#include "QVR/FrameScripts.h"
#include "platform/graphics/test/Pictures.h"

#ifndef __SANITIZE_ADDRESS__
static thread_local int sAllocations = 0;

void* operator new(std::size_t size) {
  ++sAllocations;
  if (void* block = std::malloc(size ? size : 1)) return block;
  throw std::bad_alloc();
}
void operator delete(void* block) noexcept { std::free(block); }
void operator delete(void* block, std::size_t) noexcept { std::free(block); }
#endif

namespace QVR::Graphics {
namespace {

using namespace Test;

AutoPtr<ScriptFragment> script(const char16_t* name, const char* text) {
  return Test::script(name, text,
                      {{u"isWireframe", AParameter::kBool},
                       {u"drawTransparency", AParameter::kBool},
                       {u"disableColorWrite", AParameter::kBool},
                       {u"scenetexture", AParameter::kTarget},
                       {u"threshold", AParameter::kFloat},
                       {u"intensity", AParameter::kFloat},
                       {u"texelsize", AParameter::kFloat2},
                       {u"sampleArray", AParameter::kFloat2, 15}});
}

struct Scripts : testing::Test {
  Scripts() {
    context = new ADrawContext(device());
    view = camera({3, -4, 2.5f});
    // Opaque boxes, two transparent balls that stand in the wrong order, and a selected box.
    scene = new ARenderList;
    selection = new ARenderList;
    overlay = new ARenderList;
    const AutoPtr<SimpleMesh> cube(box()), round(ball()), plate(square());
    const AutoPtr<EffectInstance> green(solid(0, 0.6f, 0.2f)), grey(solid(0.6f, 0.6f, 0.6f));
    const AutoPtr<EffectInstance> red(solid(1, 0, 0, 0.5f)), blue(solid(0, 0, 1, 0.5f));
    const AutoPtr<EffectInstance> yellow(solid(1, 1, 0, 0.4f)), white(solid(1, 1, 1, 0.7f));
    scene->AddNode(node(round, red, {0.5f, -1, 0}, 0.5f));
    scene->AddNode(node(round, blue, {0.1f, -0.3f, 0.2f}, 0.6f));
    scene->AddNode(node(cube, green, {-0.7f, 0.3f, 0}));
    scene->AddNode(node(cube, grey, {0.8f, 0.5f, 0}));
    selection->AddNode(node(cube, yellow, {0.8f, 0.5f, 0}));
    overlay->AddNode(node(plate, white, {-0.5f, -0.5f, 0}, 0.3f));
  }
  AutoPtr<ADrawContext> context;
  AutoPtr<ARenderCamera> view;
  AutoPtr<ARenderList> scene, selection, overlay;
};

TEST_F(Scripts, DrawSceneSelectionAndOverlay) {
  const AutoPtr<ScriptFragment> drawScene(script(u"scene", FrameScripts::kSceneText));
  const AutoPtr<ScriptFragment> drawSelection(script(u"selection", FrameScripts::kSelectionText));
  const AutoPtr<ScriptFragment> drawOverlay(script(u"overlay", FrameScripts::kOverlayText));
  drawScene->Input(Intern(u"drawTransparency"))->AsBool(true);
  drawSelection->Input(Intern(u"drawAgents"))
      ->AsString(u"DrawFilterAgent,RealizeBoxAgent,FrustumAgent,SwapAgent,DrawAgent");
  drawOverlay->Input(Intern(u"drawAgents"))
      ->AsString(u"DrawFilterAgent,RealizeBoxAgent,SwapAgent,TextureAgent,DrawAgent");
  const AutoPtr<ARenderCamera> flat(new ARenderCamera);
  flat->ProjMatrix(new SharedMatrix(ADevMatrix::ComputeOrthoProjection(2, 2, -1, 1, true)));

  Canvas canvas(kFormatBGRA8, 4);
  for (const auto& fragment : {drawScene, drawSelection})
    fragment->Input(Intern(u"depthstencil"))->AsTarget(canvas.depth);
  ScriptInterpreter interpreter(context);
  EXPECT_TRUE(interpreter.RenderFragment(drawScene, view, scene, canvas.color));
  EXPECT_TRUE(interpreter.RenderFragment(drawSelection, view, selection, canvas.color));
  EXPECT_TRUE(interpreter.RenderFragment(drawOverlay, flat, overlay, canvas.color));
  EXPECT_EQ(drawOverlay->Output(0)->AsTarget(), canvas.color);
  EXPECT_TRUE(device()->DepthStencilState()->DepthWriteEnable());  // as before
  expectPicture(*canvas.color, "scripts");
}

// Bright spots glow; what is darker stays as it is.
TEST_F(Scripts, Bloom) {
  const AutoPtr<ScriptFragment> bloom(script(u"bloom", FrameScripts::kBloomText));
  Canvas light(kFormatRGBA32F), canvas;
  device()->Clear(kClearColor, {0.1f, 0.1f, 0.1f, 1}, 1, 0);
  float spot[20 * 20 * 4];
  for (int i = 0; i < 20 * 20 * 4; ++i) spot[i] = i % 4 == 2 ? 0.5f : 1.5f;
  light.color->Write(spot, 30, 50, 20, 20);
  for (float& value : spot) value = 0.6f;
  light.color->Write(spot, 110, 50, 20, 20);
  vec2<float> samples[15];
  for (int i = 0; i < 15; ++i) {
    const float place = float(i - 7) / 7;
    samples[i] = {place * 6, 0.104f * std::exp(-2 * place * place)};
  }
  bloom->Input(Intern(u"final"))->AsTarget(canvas.color);
  bloom->Input(Intern(u"scenetexture"))->AsTarget(light.color);
  bloom->Input(Intern(u"viewport"))->AsFloat4({0, 0, 1, 1});
  bloom->Input(Intern(u"threshold"))->AsFloat(0.8f);
  bloom->Input(Intern(u"intensity"))->AsFloat(1);
  bloom->Input(Intern(u"texelsize"))->AsFloat2({1.0f / kWidth, 1.0f / kHeight});
  bloom->Input(Intern(u"sampleArray"))->SetArray(samples, 15);
  ScriptInterpreter interpreter(context);
  EXPECT_TRUE(interpreter.RenderFragment(bloom));
  expectPicture(*canvas.color, "bloom");
}

TEST_F(Scripts, MistakesAreReportedOnceAndSkipped) {
  class Counts : public IErrorHandler {
    void LogError(KString*, KString*, KString*, KString*, const char16_t*, int) override {
      ++count;
    }

   public:
    int count = 0;
  } counts;
  IErrorHandler* const before = ObjModel::ErrorHandler();
  ObjModel::ErrorHandler(&counts);
  const AutoPtr<ScriptFragment> broken(script(u"broken", R"(EndIf
Else
NoSuchCommand 1 2
If @noSuchParameter
	Clear 1,0,0,1
EndIf
SetStateCommand SetStateParameter s NoSuchState 1
SetStateCommand SetRenderState s NoSuchState
SetStateCommand
SetEffect process NoSuchEffect
SetTexture process map PointClamp @final
SetEffectParameter process value 1
SetEffect solid Stock_Solid
SetEffectParameter solid noSuchInput 1
RestoreOverrideEffect
SetTarget 9 @final
SetTarget
AcquireTarget t EFORMAT_R16G16_FLOAT @finalDesc.size 0.5,0.5
SetTarget 0 t
Render Quad
Render
Render noSuchList
Call VE_SortRenderListByZ noSuchList @camera
SetCamera @camera
Render @world
SetTarget 0 @final
Clear 0,1,0,1 1
SetParameter @output @final
If @isWireframe
)"));
  Canvas canvas;
  ScriptInterpreter interpreter(context);
  for (int i = 0; i < 2; ++i) {
    EXPECT_TRUE(interpreter.RenderFragment(broken, nullptr, nullptr, canvas.color));
    EXPECT_EQ(pixelAt(*canvas.color, 5, 5), (Pixel{0, 255, 0, 255}));
    EXPECT_EQ(counts.count, 6);
  }
  for (int i = 0; i < 2; ++i)
    FragmentGraph::Connect(broken->Output(0), broken->Input(Intern(u"noSuchInput")));
  EXPECT_EQ(counts.count, 7);
  ObjModel::ErrorHandler(before);
  EXPECT_FALSE(interpreter.RenderFragment(nullptr));
  const AutoPtr<ShadeFragment> shade(new ShadeFragment);
  EXPECT_FALSE(interpreter.RenderFragment(shade));
  EXPECT_FALSE(ScriptInterpreter(nullptr).RenderFragment(broken));
}

// Where nothing says what to draw into, a script makes a target and keeps it for the caller.
TEST_F(Scripts, GraphsHandTargetsOn) {
  const auto make = [&](const char16_t* name) {
    return AutoPtr<AFragment>(Utilities::ScriptFragmentHelper::AcquireFragment(Intern(name)));
  };
  const AutoPtr<AFragment> clear(make(u"VE_ClearFragment")),
      tone(make(u"VE_PhotographicToneMapping"));
  clear->Input(Intern(u"clearColor"))->AsFloat4({0.3f, 0.3f, 0.3f, 0.5f});
  clear->Input(Intern(u"final"))->IsNotSharableParam(true);  // a target of its own
  FragmentGraph::Connect(clear->Output(0), tone->Input(Intern(u"input")));
  const AutoPtr<FragmentGraph> graph(
      Utilities::ScriptFragmentHelper::FragmentToFragmentGraph(tone, Intern(u"graph")));
  Canvas canvas;
  graph->Input(Intern(u"finalDesc"))->AsTarget(canvas.color);
  ScriptInterpreter interpreter(context);
  ASSERT_TRUE(interpreter.RenderFragment(graph, nullptr, nullptr, canvas.color));
  EXPECT_EQ(pixelAt(*canvas.color, 50, 50), (Pixel{73, 73, 73, 128}));
  ASSERT_TRUE(interpreter.RenderFragment(graph));
  ATarget* const made = graph->Output(0)->AsTarget();
  ASSERT_TRUE(made);
  EXPECT_NE(made, canvas.color);
  EXPECT_EQ(pixelAt(*made, 50, 50), (Pixel{73, 73, 73, 128}));
}

#ifndef __SANITIZE_ADDRESS__
TEST_F(Scripts, SteadyFramesAllocateNothing) {
  const AutoPtr<ScriptFragment> drawScene(script(u"scene", FrameScripts::kSceneText));
  drawScene->Input(Intern(u"drawTransparency"))->AsBool(true);
  Canvas canvas;
  drawScene->Input(Intern(u"depthstencil"))->AsTarget(canvas.depth);
  ScriptInterpreter interpreter(context);
  for (int frame = 0; frame < 5; ++frame) {  // drivers still compile shaders in the third one
    sAllocations = 0;
    interpreter.RenderFragment(drawScene, view, scene, canvas.color);
  }
  EXPECT_EQ(sAllocations, 0);
}
#endif

}  // namespace
}  // namespace QVR::Graphics
