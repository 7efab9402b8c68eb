/*
 * Draws a small scene through the proxies' graphs and counts the pixels that change from one
 * setting to the next, so no stored pictures are needed. The fixture's constructor sets up the
 * scene, the light and the renderers. Its draw brings a proxy up to date, gives its graph the
 * inputs, runs it and reads the pixels back. A proxy keeps its settings between draws, so what a
 * test compares depends on the order of its steps.
 */
#include <gtest/gtest.h>

#include "qvr/FragmentBuilders.h"
#include "qvr/Fragments.h"
#include "qvr/TestValues.h"
#include "qvr/styles/StyleProxy.h"

namespace krQVR {
namespace {

using namespace Test;
using Pixels = std::vector<Pixel>;

// Only green is compared, and a step of up to 8 counts as equal: 100 and 108 match, 100 and 109 do
// not. Both pictures must have the same size, as the loop runs over the first.
int numDifferent(const Pixels& a, const Pixels& b) {
  int count = 0;
  for (std::size_t i = 0; i < a.size(); ++i) count += std::abs(a[i].green - b[i].green) > 8;
  return count;
}

// A box and a ball on a floor. The scene's script and the agents that draw normals and depths are
// the viewer's, so the test brings its own.
struct Styles : testing::Test {
  Styles() {
    const AutoPtr<EffectInstance> white(matt(0.3f, 0.3f, 0.3f)), orange(matt(0.4f, 0.2f, 0.05f));
    world->AddNode(node(square(), white, {0, 0, 0}, 1.5f));
    world->AddNode(node(box(), orange, {0.2f, 0, 0.5f}));
    world->AddNode(node(ball(), white, {-0.8f, -0.5f, 0.5f}, 0.5f));
    // The cast is unchecked, so each node added above has to be a GeometryNode.
    for (int i = 0; i < 3; ++i)
      static_cast<GeometryNode&>(*world->Nodes().At(i)).RenderItem()->ObjectID(i + 1);
    auto* const light = new LightInstance(kDirectionalLightKind);
    light->LightProperties()->Direction({-0.5f, -0.6f, 0.8f});
    // The light is added through the context, so the scheme has to be there first.
    context->GlobalGraphicScheme(new GraphicScheme);
    context->GlobalGraphicScheme()->AddInstance(light);

    ScriptFragmentBuilder builder;
    builder.start(kSceneScript);
    builder.createInParameter(kDrawTransparency, AParameter::kBool, true, "", 0)->AsBool(true);
    builder.createOutParameter(Intern(u"output"), AParameter::kTarget, "");
    builder.addScript(R"(SetRenderer ScriptPipeRenderer @drawAgents
AssignTarget target @final @finalDesc
SetTarget 0 target
SetDepthStencil @depthstencil
SetCamera @camera
Render @world
SetParameter @output target)");
    builder.create();
    auto* const surfaces =
        dynamic_cast<AFragment*>(ObjModel::Factory().Find(Intern(u"VE_ItemBufferRender")));
    setInput(surfaces, kRenderer, surfaceRenderer(true));
  }

  // With a style, the strokes are prepared before the graph runs and cleared after it, so none are
  // left for the next draw. Without one, as for SSAOProxy, only the graph runs.
  Pixels draw(ParameterProxy& proxy, StyleProxy* style = nullptr) {
    EXPECT_TRUE(proxy.update());
    // Taken after update, which may put another graph in place; for the same reason the inputs are
    // set again at each draw.
    AFragment* const graph = proxy.getFragment();
    setInput(graph, u"NormalDepthIDRenderer", AutoPtr(surfaceRenderer(true)));
    setInput(graph, u"NormalDepth32Renderer", AutoPtr(surfaceRenderer(false)));
    setInput(graph, u"FilterOpacityDrawAgent", u"DrawFilterAgent");  // nothing is transparent
    Canvas beauty(kFormatRGBA16F), canvas;
    setInput(graph, u"depthstencil", canvas.depth);
    if (style) {
      EXPECT_TRUE(style->getBeautyPassTarget());
      setIfChanged(style->getBeautyPassTarget(), beauty.color);
      style->prepareScannedStrokeStyle(world, canvas.color, nullptr, view);
    }
    EXPECT_TRUE(interpreter.RenderFragment(graph, view, world, canvas.color));
    if (style) style->clearScannedStrokeStyleData(world);
    const Pixels result = pixels(*canvas.color);
    return result;
  }
  Pixels draw() { return draw(*style, style.get()); }

  // Order counts: interpreter and style are built from context, so it stands above them and is
  // destroyed after them.
  const AutoPtr<ADrawContext> context{new ADrawContext(device())};
  const AutoPtr<ARenderList> world{new ARenderList};
  const AutoPtr<ARenderCamera> view{camera({2, -4, 3})};
  ScriptInterpreter interpreter{context};
  kr::Reference<StyleProxy> style{new StyleProxy(context, true)};
};

TEST_F(Styles, EachLookDiffersFromTheOthers) {
  std::vector<Pixels> looks;
  for (const char16_t* name : {u"REALISTICEDGES", u"TECH", u"SCANNEDSTROKE", u"STROKEANDPENCIL"}) {
    EXPECT_EQ(StyleProxy::getStyleString(style->setStyleName(name)), name);
    const Pixels look = draw();
    for (const Pixels& other : looks) EXPECT_GT(numDifferent(look, other), 200);
    looks.push_back(look);
    EXPECT_GT(style->getTileMargin(&interpreter), 0);
  }
  style = new StyleProxy(context, false);  // finds the graph built, but needs strokes of its own
  style->setStyleType(kStyleScannedStroke);
  // looks[2] is SCANNEDSTROKE, the third name in the list above.
  EXPECT_EQ(numDifferent(draw(), looks[2]), 0);

  EXPECT_EQ(style->setStyleName(u"unknown"), kStyleOff);
  EXPECT_FALSE(style->isEnabled());
}

TEST_F(Styles, SettingsShowAndOnlySomeNeedAnotherGraph) {
  style->setStyleType(kStyleRealisticEdges);
  // The bool tells whether the change must bring another graph. Changes add up, so each picture is
  // compared with the one just before it.
  const std::pair<std::function<void()>, bool> changes[] = {{[&] { style->setEdgeWidth(5); }, false},
                                                            {[&] { style->setPhysicalScale(2500); }, false},
                                                            {[&] { style->setIsSSAOEnabled(true); }, true},
                                                            {[&] { style->setCompositeFactor(8); }, false},
                                                            {[&] { style->setIsToneEnabled(false); }, true},
                                                            {[&] { style->setBlurWidth(6); }, true}};
  Pixels before = draw();
  for (const auto& [change, needsGraph] : changes) {
    // Keeps the old graph alive, so that a new one can't get the same address and pass for it.
    const AutoPtr<AFragment> graph(style->getFragment());
    change();
    const Pixels after = draw();
    EXPECT_GT(numDifferent(after, before), 50) << &change - &changes[0].first;
    EXPECT_EQ(style->getFragment() != graph, needsGraph);
    before = after;
  }
  EXPECT_EQ(UStringToIString(style->getFragment()->Name()),
            u"NPR_REALISTICEDGES_nonMlaa_ssao_noPencilBlur_pastelBlur_0<dilateRadius<=1");
}

TEST_F(Styles, OcclusionDarkensCorners) {
  const kr::Reference<SSAOProxy> occlusion(new SSAOProxy(context, true));
  const Pixels dark = draw(*occlusion);
  // With white the occlusion should leave no trace, so the count below is of the pixels it
  // changed: more than 50, but under a quarter of the picture.
  occlusion->setCompositeColor({1, 1, 1});
  const Pixels plain = draw(*occlusion);
  EXPECT_GT(numDifferent(dark, plain), 50);
  EXPECT_LT(numDifferent(dark, plain), kWidth * kHeight / 4);
}

TEST_F(Styles, TheToneCurveStaysFinite) {
  // With the default settings 1 passes the gamma and shadow steps unchanged, the highlight step
  // gives sqrt(0.01) = 0.1, and dividing by the exposure of about 5.279 gives 0.0189431.
  EXPECT_NEAR(style->reversePhotographicToneMappingIntensity(1), 0.0189431, 1e-6);
  EXPECT_EQ(style->reversePhotographicToneMappingIntensity(-1), 0);

  const float white[] = {0, 0.5f, 2};
  // Shutter, f-number and the first white component are 0 here, as is the physical scale below, so
  // the divisions must run on the floor of 1e-6.
  style->setPhotographicToneMappingParams(true, 0, 0, 100, 0.01f, 0.5f, 0.5f, 1, true, 0, white, 0,
                                          2.2f);
  style->setPhysicalScale(0);
  EXPECT_TRUE(std::isfinite(style->reversePhotographicToneMappingIntensity(0.5f)));
  const AutoPtr<AFragment> mapper(CreateFragment(Intern(u"VE_PhotographicToneMapping")));
  style->applyToneMappingParams(mapper);
  EXPECT_EQ(mapper->Input(kWhitePoint)->AsFloat4(), (vec4<float>{1e-6f, 0.5f, 2, 1}));
  EXPECT_TRUE(std::isfinite(mapper->Input(kCameraShutter)->AsFloat()));
}

}  // namespace
}  // namespace krQVR
