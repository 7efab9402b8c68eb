#include <gtest/gtest.h>

#include "platform/graphics/device/DeviceData.h"
#include "platform/graphics/library/Builder.h"
#include "platform/graphics/test/Pictures.h"

namespace QVR::Devices {
namespace {

using namespace Test;

void connect(const AutoPtr<AFragment>& from, const AutoPtr<AFragment>& to, const char16_t* input) {
  FragmentGraph::Connect(from->Output(0), to->Input(Intern(input)));
}

std::string inputNames(AFragment& fragment) {
  std::string names;
  for (int i = 0; i < fragment.InputCount(); ++i)
    names += (i ? " " : "") + OS::wcstombs(fragment.Input(i)->Name()->String());
  return names;
}

// The colour that a fragment gives on a square.
Pixel colorOf(AFragment* fragment, GraphicScheme* scheme = nullptr) {
  Canvas canvas;
  const AutoPtr<ADrawContext> context(new ADrawContext(device()));
  const AutoPtr<ARenderCamera> view(camera({0, -0.001f, 2}));
  view->Activate(*context);
  context->GlobalGraphicScheme(scheme);
  const AutoPtr<RenderItem> item(new RenderItem);
  item->RenderGeometry(square());
  item->EffectInst(effect(fragment));
  context->ActiveEffectInstance(item->EffectInst());
  item->Draw(*context, true);
  EXPECT_EQ(glGetError(), GLenum(GL_NO_ERROR));
  return pixelAt(*canvas.color, kWidth / 2, kHeight / 2);
}

TEST(Fragments, GraphsNameTheirInputs) {
  const auto reflection = [](const char16_t* name, const char16_t* rename, const char* text) {
    const AutoPtr<AFragment> inner(
        FragmentBuilder(name, text).NotSharable({"tex", "samp"}).Fragment());
    const AutoPtr<FragmentGraph> graph(new FragmentGraph);
    graph->AddGraph(inner->Output(0), true);
    graph->Name(Intern(u"Plain"));
    EXPECT_EQ(inputNames(*graph).substr(0, 8), "tex samp");
    AutoPtr<AFragment> clone(dynamic_cast<AFragment*>(graph->Clone()));
    clone->Name(Intern(rename));
    return clone;
  };
  const AutoPtr<AFragment> sharp(reflection(u"sharp", u"Sharp", R"(float3 sharp(texture2D tex,
    sampler2D samp, float4x4 transform, float3 Vw, float3 Nw) { return Nw; })"));
  const AutoPtr<AFragment> glossy(reflection(u"glossy", u"Glossy", R"(float3 glossy(texture3D tex,
    sampler3D samp, float4x4 transform, float3 Vw, float3 Nw, float gloss) { return Nw; })"));
  const AutoPtr<AFragment> normal(
      fragment(u"normal", "float3 normal(float3 shadingNormal) { return shadingNormal; }"));
  const AutoPtr<AFragment> blend(
      FragmentBuilder(u"blend", R"(float3 blend(float gloss, float maxGloss, float3 glossyEnv,
    float3 sharpEnv) { return lerp(glossyEnv, sharpEnv, gloss); })")
          .NotSharable({"maxGloss"})
          .Fragment());
  connect(normal, sharp, u"Nw");
  connect(normal, glossy, u"Nw");
  connect(sharp, blend, u"sharpEnv");
  connect(glossy, blend, u"glossyEnv");
  const AutoPtr<FragmentGraph> mixed(new FragmentGraph);
  mixed->AddGraph(blend->Output(0), false);
  EXPECT_EQ(inputNames(*mixed),
            "gloss blend_maxGloss Glossy_tex Glossy_samp transform Vw shadingNormal Sharp_tex "
            "Sharp_samp");

  // One value for all that share the input, and a clone has its own.
  mixed->Input(Intern(u"gloss"))->AsFloat(0.25f);
  EXPECT_EQ(blend->Input(Intern(u"gloss"))->AsFloat(), 0.25f);
  const AutoPtr<AFragment> clone(dynamic_cast<AFragment*>(mixed->Clone()));
  clone->Input(Intern(u"gloss"))->AsFloat(1);
  EXPECT_EQ(blend->Input(Intern(u"gloss"))->AsFloat(), 0.25f);
  EXPECT_EQ(inputNames(*clone), inputNames(*mixed));

  // A renamed input is still found by its first name.
  InParameter* const texture = mixed->Input(Intern(u"Glossy_tex"));
  texture->Name(Intern(u"environment"));
  EXPECT_EQ(mixed->Input(Intern(u"tex")), texture);
}

TEST(Fragments, ConnectionsConvert) {
  const struct {
    const char *from, *to;
    Pixel color;
  } cases[] = {
      {"float4 a() { return float4(1.0, 0.2, 0.4, 0.6); }",
       "float3 b(float3 v) { return v; }",
       {255, 51, 102, 255}},
      {"float a() { return 0.2; }", "float3 b(float3 v) { return v; }", {51, 51, 51, 255}},
      {"float3 a() { return float3(1.0, 0.2, 0.4); }",
       "float4 b(float4 v) { return v; }",
       {255, 51, 102, 255}},
      {"float2 a() { return float2(0.2, 0.4); }",
       "float b(float v) { return v; }",
       {51, 51, 51, 255}},
      {"int a() { return 1; }", "float4 b(float4 v) { return v * 0.2; }", {51, 51, 51, 51}},
      {"bool a() { return true; }", "float b(float v) { return v; }", {255, 255, 255, 255}},
  };
  for (const auto& [from, to, color] : cases) {
    const AutoPtr<AFragment> a(fragment(u"a", from)), b(fragment(u"b", to));
    connect(a, b, u"v");
    EXPECT_EQ(colorOf(b), color) << from;
  }
}

TEST(Fragments, FunctionsOfOneNameStayApart) {
  const AutoPtr<AFragment> red(fragment(u"red", "float f() { return 1.0; }"));
  const AutoPtr<AFragment> green(fragment(u"green", "float f() { return 0.2; }"));
  const AutoPtr<AFragment> both(
      fragment(u"both", "float3 f(float r, float g) { return float3(r, g, 0.0); }"));
  connect(red, both, u"r");
  connect(green, both, u"g");
  EXPECT_EQ(colorOf(both), (Pixel{255, 51, 0, 255}));
}

TEST(Fragments, VertexValuesAndSystemValues) {
  const struct {
    const char* text;
    Pixel color;
  } cases[] = {
      {"float3 f(float3 Nw) { return Nw * 0.4; }", {0, 0, 102, 255}},
      {"float3 f(float3 Vw) { return Vw * 0.4; }", {0, 0, 102, 255}},
      {"float3 f(float3 Tw) { return Tw * 0.4; }", {102, 0, 0, 255}},
      {"float3 f(float3 Bw) { return -Bw * 0.4; }", {0, 102, 0, 255}},  // v grows downwards here
      {"float3 f(float3 U0) { return U0 * 0.4; }", {51, 51, 0, 255}},
      {"float4 f(float4 C_4F) { return C_4F * 0.4; }", {102, 102, 102, 102}},
      {"float f(float facingFactor) { return facingFactor * 0.4; }", {102, 102, 102, 255}},
  };
  for (const auto& [text, color] : cases) {
    const Pixel drawn = colorOf(fragment(u"f", text));
    for (const auto channel : {&Pixel::red, &Pixel::green, &Pixel::blue, &Pixel::alpha})
      EXPECT_NEAR(drawn.*channel, color.*channel, 2) << text;
  }
  const AutoPtr<AFragment> eye(
      FragmentBuilder(u"eye",
                      "float3 f(float3 worldcameraposition) { return worldcameraposition * 0.1; }")
          .Semantic("worldcameraposition")
          .Fragment());
  EXPECT_EQ(colorOf(eye), (Pixel{0, 0, 51, 255}));
}

// A registered function that runs for each vertex feeds inputs of its name.
TEST(Fragments, VertexFragments) {
  device();
  FragmentBuilder perVertex(u"heightOfVertex",
                            "float heightOfVertex(float value) { return value * 0.5; }",
                            kVertexFragment);
  perVertex.Fragment()->Implementation(0)->AlternateSource(
      0, "float iheightOfVertex(float3 Pm) { return 0.4 + Pm.z; }");
  const AutoPtr<ShadeFragment> made(perVertex.Fragment());
  made->RemoveInput(0);
  made->AddInput(new InParameter(made, Intern(u"Pm"), AParameter::kFloat3, 0));
  perVertex.Register();
  EXPECT_EQ(colorOf(fragment(u"f", "float f(float heightOfVertex) { return heightOfVertex; }")),
            (Pixel{51, 51, 51, 255}));
}

TEST(Fragments, SelectorsAloneAndWithoutLights) {
  const AutoPtr<ShadeFragment> selector(new ShadeFragment);
  selector->Name(Intern(u"selector"));
  selector->FragmentType(kSelectorFragment);
  for (const char16_t* name : {u"value0", u"value1"})
    selector->AddInput(new InParameter(selector, Intern(name), AParameter::kFloat3, 0));
  auto* index = new InParameter(selector, Intern(u"selectionIndex"), AParameter::kInt, 0);
  index->AsInt(1);
  selector->AddInput(index);
  selector->AddOutput(new OutParameter(selector, Intern(u"selected"), AParameter::kFloat3, 0));
  const AutoPtr<AFragment> red(fragment(u"red", "float3 f() { return float3(1.0, 0.0, 0.0); }"));
  const AutoPtr<AFragment> green(
      fragment(u"green", "float3 f() { return float3(0.0, 1.0, 0.0); }"));
  connect(red, AutoPtr<AFragment>(selector.Get()), u"value0");
  connect(green, AutoPtr<AFragment>(selector.Get()), u"value1");
  EXPECT_EQ(colorOf(selector), (Pixel{0, 255, 0, 255}));

  // Without a light there is none, whether there is a scheme or not.
  const AutoPtr<AFragment> environment(
      fragment(u"f", "float3 f(float3 AmbientEnv) { return AmbientEnv; }"));
  const AutoPtr<GraphicScheme> scheme(new GraphicScheme);
  EXPECT_EQ(colorOf(environment), (Pixel{0, 0, 0, 255}));
  EXPECT_EQ(colorOf(environment, scheme), (Pixel{0, 0, 0, 255}));
}

TEST(Fragments, WriteSeveralTargets) {
  Canvas canvas, second;
  ATarget* targets[] = {canvas.color, second.color};
  device()->SetTargets(2, targets, canvas.depth);
  const AutoPtr<AFragment> outputs(ObjModel::Factory().CreateAs<AFragment>(Intern(u"multiOut2")));
  const AutoPtr<AFragment> red(
      fragment(u"red", "float4 f() { return float4(1.0, 0.0, 0.0, 1.0); }"));
  const AutoPtr<AFragment> blue(fragment(u"blue", "float3 f() { return float3(0.0, 0.0, 1.0); }"));
  connect(red, outputs, u"value0");
  connect(blue, outputs, u"value1");
  const AutoPtr<ADrawContext> context(new ADrawContext(device()));
  Graphics::ScriptInterpreter(context).DrawQuad(effect(outputs));
  EXPECT_EQ(pixelAt(*canvas.color, 9, 9), (Pixel{255, 0, 0, 255}));
  EXPECT_EQ(pixelAt(*second.color, 9, 9), (Pixel{0, 0, 255, 255}));
}

// Nothing is drawn, or a part of it, and the error handler hears of it.
TEST(Fragments, BrokenGraphsDoNoHarm) {
  const AutoPtr<AFragment> wrong(fragment(u"wrong", "float3 f() { return this is wrong; }"));
  const Pixel background = colorOf(wrong);
  EXPECT_EQ(colorOf(wrong), background);
  EXPECT_EQ(background, (Pixel{51, 51, 64, 255}));

  const AutoPtr<AFragment> a(fragment(u"a", "float f(float v) { return v + 0.2; }"));
  const AutoPtr<AFragment> b(fragment(u"b", "float f(float v) { return v + 0.2; }"));
  connect(a, b, u"v");
  connect(b, a, u"v");  // round in a circle
  EXPECT_EQ(colorOf(a), (Pixel{102, 102, 102, 255}));

  const AutoPtr<AFragment> ring(new ShadeFragment);  // hands on what it gets from itself
  ring->AddInput(new InParameter(ring, Intern(u"in"), AParameter::kTexture2D, 0));
  ring->AddOutput(new AliasParameter(ring, ring->Input(0)));
  const AutoPtr<AFragment> reader(fragment(
      u"reader", "float4 f(texture2D map, sampler2D samp) { return tex2D(samp, float2(0.5)); }"));
  connect(ring, ring, u"in");
  connect(ring, reader, u"map");
  EXPECT_EQ(colorOf(reader), (Pixel{0, 0, 0, 255}));

  const AutoPtr<ShadeFragment> empty(new ShadeFragment);
  empty->AddOutput(new OutParameter(empty, Intern(u"nothing"), AParameter::kFloat3, 0));
  EXPECT_EQ(colorOf(empty), (Pixel{0, 0, 0, 255}));
  AFragmentEffect effect(device());
  EXPECT_FALSE(effect.Initialize(nullptr, nullptr, nullptr, nullptr, nullptr));
}

TEST(Fragments, TheLibraryCompiles) {
  device();
  for (const char16_t* name : {u"xOfFloat4",
                               u"yOfFloat4",
                               u"zOfFloat4",
                               u"wOfFloat4",
                               u"F3ToF4",
                               u"HVector",
                               u"glossPassThrough",
                               u"nullLight",
                               u"standardDirectionalLight",
                               u"adjustGain",
                               u"sampleLatLongNormal",
                               u"reflectSharp",
                               u"SelectionStyle_Grid_for_Decal",
                               u"shadowColorCombine",
                               u"lightSpacePosition",
                               u"solidColor",
                               u"solidTexture",
                               u"photographicToneCurve",
                               u"weighedCopy",
                               u"ZelvinBloomHotspot",
                               u"ZelvinBloomConvolution",
                               u"shadowDepth",
                               u"shadowBlur",
                               u"CastersDepthMap",
                               u"ComputeBlurRadius",
                               u"BlurTheRadius",
                               u"BlurTheShadow",
                               u"SmoothTheShadow",
                               u"shadowerPCF4",
                               u"shadowerCSM4",
                               u"shadowerExpVar4",
                               u"ambientOcclusion",
                               u"occlusionBlur",
                               u"occlusionComposite",
                               u"styleEdges",
                               u"styleFill",
                               u"strokeInk"}) {
    const AutoPtr<AFragment> made(ObjModel::Factory().CreateAs<AFragment>(Intern(name)));
    ASSERT_TRUE(made) << OS::wcstombs(name);
    FragmentCompiler compiler(device());
    int length = 0;
    ASSERT_TRUE(compiler.CompileShader(3, true, InternA("f"), made->Output(0)));
    const char* text = compiler.FxFullSource(&length);
    EXPECT_TRUE(device()->CompileEffect(text, length, 0, 0)) << OS::wcstombs(name);
  }
}

}  // namespace
}  // namespace QVR::Devices
