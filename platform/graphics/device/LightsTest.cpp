/*
 * Draws with lights that have shaders of their own and checks the pictures, the reuse of a program
 * when lights are added, and the values that clones keep. Most lights come from pointLight, whose
 * brightness doesn't fall with distance, so expected colours are plain sums. A scheme holds the
 * lights and reaches the drawing through the context.
 */
#include <gtest/gtest.h>

#include "platform/graphics/device/DeviceData.h"
#include "platform/graphics/library/Builder.h"
#include "platform/graphics/test/Pictures.h"

namespace QVR::Devices {
namespace {

using namespace Test;

// Diffuse light of all lights, cut where any clip plane says so.
EffectInstance* litEffect() {
  const AutoPtr<AFragment> sum = diffuseLight();

  const AutoPtr<AFragment> planes = selector(u"clips", u"clip", 4, AParameter::kFloat);
  // A plane cuts where the dot product plus w is negative: the first where x is above 0.6, the
  // second where z is above 0.7.
  const vec4<float> cuts[] = {{-1, 0, 0, 0.6f}, {0, 0, -1, 0.7f}};
  AutoPtr<AFragment> cutters[2];
  for (int i = 0; i < 2; ++i) {
    // Both fragments are made from the same text, so each gets a name of its own. Their inputs are
    // both called cut but differ in value, and are therefore marked as not to be shared.
    cutters[i] = fragment(u"plane", R"(float plane(float3 Pw, float4 cut) {
  return dot(Pw, cut.xyz) + cut.w < 0.0 ? 1.0 : 0.0;
})");
    cutters[i]->Name(Intern(i ? u"second" : u"first"));
    cutters[i]->Input(Intern(u"cut"))->IsNotSharableParam(true);
    cutters[i]->Input(Intern(u"cut"))->AsFloat4(cuts[i]);
    connect(cutters[i], nullptr, planes, i ? u"clip1" : u"clip0");
  }
  const AutoPtr<AFragment> outside = accumulator(u"clips", AParameter::kFloat);
  connect(planes, nullptr, outside, u"value");

  // The clip keeps a pixel while its argument isn't negative: no plane gives 0.5 and it stays, one
  // gives -0.5 and it goes.
  const AutoPtr<AFragment> result =
      fragment(u"result", R"(float3 result(float3 light, float outside, float3 tint) {
  clip(0.5 - outside);
  return light * tint;
})");
  result->Input(Intern(u"tint"))->AsFloat3({0.9f, 0.8f, 0.7f});
  connect(sum, nullptr, result, u"light");
  connect(outside, nullptr, result, u"outside");
  return effect(result);
}

// Every light gets all properties, whether its shader has inputs for them or not.
LightInstance* light(const char16_t* name, const char* text, const vec3<float>& color,
                     const vec3<float>& position) {
  auto* made = new LightInstance(kOwnLightKind);
  AutoPtr<ShadeFragment> shader(FragmentBuilder(name, text).Fragment());
  made->ShaderFragment(shader);
  made->LightProperties()->Color(color);
  made->LightProperties()->Position(position);
  // Aims the light at the origin: one at (0, 0, 1) shines along (0, 0, -1).
  made->LightProperties()->Direction(-normalize(position));
  made->LightProperties()->SpotlightCone({0.3f, 0.35f});
  return made;
}

// The full colour arrives from any distance, and only the direction depends on the position.
LightInstance* pointLight(const vec3<float>& color, const vec3<float>& position) {
  return light(u"pointLight", R"(irradiance pointLight(float3 color, float3 position, float3 Pw) {
  return irradiance(color, color, unit(position - Pw));
})",
               color, position);
}

TEST(Lights, LightAndCutABall) {
  const AutoPtr<GraphicScheme> scheme(new GraphicScheme);
  scheme->AddInstance(light(u"sky", R"(irradiance sky(float3 color, float3 Nw) {
  return irradiance(color * (0.6 + 0.4 * Nw.z), float3(0.0), Nw);
})",
                            {0.2f, 0.25f, 0.3f}, {0, 0, 1}));
  scheme->AddInstance(pointLight({0.7f, 0, 0}, {4, 0, 2}));
  scheme->AddInstance(pointLight({0, 0.7f, 0}, {0, -4, 2}));
  // The light fades between the two limits of the cone, from none at its outer edge to full at its
  // inner one.
  scheme->AddInstance(light(u"spot",
                            R"(irradiance spot(float3 color, float3 position, float3 direction,
    float2 coneCosIO, float3 Pw) {
  float3 L = unit(position - Pw);
  return irradiance(color * smoothstep(coneCosIO.y, coneCosIO.x, dot(-L, direction)), color, L);
})",
                            {0.4f, 0.4f, 0.4f}, {3, -3, 0.5f}));
  scheme->AddInstance(pointLight({0, 0, 0.9f}, {2, -2, -4}));

  const AutoPtr<ADrawContext> context(new ADrawContext(device()));
  const AutoPtr<ARenderCamera> view(camera({3, -2, 1.5f}));
  const AutoPtr<RenderItem> item(new RenderItem);
  item->RenderGeometry(ball());
  item->EffectInst(litEffect());
  context->ActiveEffectInstance(item->EffectInst());
  context->GlobalGraphicScheme(scheme);
  // Kept beyond the first canvas to be compared with the program of the second drawing.
  GlProgram* program;
  {
    Canvas canvas(kFormatBGRA8, 4);
    view->Activate(*context);
    item->Draw(*context, true);
    program = device()->Data().mActiveProgram;
    expectPicture(*canvas.color, "lights");
  }
  // A further point light makes the ball brighter, with the same program.
  Canvas canvas(kFormatBGRA8, 4);
  // Three lights with this shader are there already. A fourth must only change the data, not lead
  // to another program.
  scheme->AddInstance(pointLight({0.2f, 0.2f, 0.2f}, {3, -2, 1.5f}));
  // Read before the ball is drawn, to have something to compare with.
  const Pixel background = pixelAt(*canvas.color, 80, 60);
  item->Draw(*context, true);
  EXPECT_EQ(device()->Data().mActiveProgram, program);
  EXPECT_NE(pixelAt(*canvas.color, 80, 60), background);
  EXPECT_EQ(glGetError(), GLenum(GL_NO_ERROR));
}

// Each drawing of a world takes the lights as they are then, also within one frame.
TEST(Lights, ChangeBetweenTwoPictures) {
  const AutoPtr<GraphicScheme> scheme(new GraphicScheme);
  const AutoPtr<ARenderList> world(new ARenderList);
  world->AddNode(node(square(), matt(1, 1, 1)));
  const AutoPtr<ADrawContext> context(new ADrawContext(device()));
  context->GlobalGraphicScheme(scheme);
  const AutoPtr<ARenderCamera> view(camera({0.1f, 0, 4}));
  view->Activate(*context);
  const AutoPtr<ScriptPipeRenderer> renderer(new ScriptPipeRenderer(u"SwapAgent,DrawAgent"));
  Canvas canvas;
  // All pictures go to the same canvas through the same renderer, so data kept from the picture
  // before would show in the next.
  const auto drawn = [&] {
    renderer->Render(*context, world);
    return pixelAt(*canvas.color, 80, 60);
  };
  // From so far away the light falls almost straight on the white square, which gives the full
  // 255.
  scheme->AddInstance(pointLight({1, 0, 0}, {0, 0, 1000}));
  EXPECT_EQ(drawn(), (Pixel{255, 0, 0, 255}));
  // Changes the light itself while the scheme keeps the same instances, so watching only the list
  // would miss it.
  static_cast<LightInstance*>(scheme->Instance(0))->LightProperties()->Color({0, 1, 0});
  EXPECT_EQ(drawn(), (Pixel{0, 255, 0, 255}));
  scheme->AddInstance(pointLight({0, 0, 1}, {0, 0, 1000}));  // no longer the only one of its kind
  EXPECT_EQ(drawn(), (Pixel{0, 255, 255, 255}));
  scheme->RemoveAll();
  // Without lights the square is still drawn, in black.
  EXPECT_EQ(drawn(), (Pixel{0, 0, 0, 255}));
  // 1/256 is exact in a float, so 256 lamps add up to 1 and give 255. A lamp left out would make
  // it darker.
  for (int i = 0; i < 256; ++i) scheme->AddInstance(pointLight({1 / 256.f, 0, 0}, {0, 0, 1000}));
  EXPECT_EQ(drawn(), (Pixel{255, 0, 0, 255}));  // all lamps of a hall
}

// Also when they get the fragment that they have, as callers do.
TEST(Lights, ClonesKeepTheirValues) {
  const AutoPtr<LightInstance> sun(light(
      u"sun", "irradiance sun(float strength) { return irradiance(strength); }", {}, {0, 0, 1}));
  // The strength is this shader's only input that is a parameter, so it is at place 0.
  sun->Parameters().At(0)->AsFloat(3);
  const AutoPtr<LightInstance> clone(dynamic_cast<LightInstance*>(sun->Clone()));
  EXPECT_EQ(clone->Parameters().At(0)->AsFloat(), 3);
  // Checks the other direction: a change to the clone must not reach the original.
  clone->Parameters().At(0)->AsFloat(4);
  EXPECT_EQ(sun->Parameters().At(0)->AsFloat(), 3);

  const AutoPtr<ShadowMapShadower> shadower(new ShadowMapShadower);
  // The light's fragment serves here only as one that has a parameter.
  shadower->ShaderFragment(sun->ShaderFragment());
  shadower->Parameters(0).At(0)->AsFloat(5);
  const AutoPtr<AShadower> other(dynamic_cast<AShadower*>(shadower->Clone()));
  // The clone has this fragment already. Setting it again must keep the 5 and not go back to the
  // fragment's own value.
  other->ShaderFragment(shadower->ShaderFragment());
  EXPECT_EQ(other->Parameters(0).At(0)->AsFloat(), 5);
}

}  // namespace
}  // namespace QVR::Devices
