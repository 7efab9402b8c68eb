/*
 * Draws a box over a ground with shadows made in four ways, and compares the pictures with stored
 * ones. A test settles the light's camera, runs a pass that fills the map from that camera, then
 * installs the shadow term that reads the map and renders the scene from a fixed eye. Pass and
 * term share no settings by themselves: matrices, depth curves and map size have to agree, or the
 * term compares depths that do not belong together.
 */
#include <gtest/gtest.h>

#include "QVR/FrameScripts.h"
#include "platform/graphics/test/Pictures.h"

namespace QVR::Graphics {
namespace {

using namespace Test;

constexpr int kSize = 256;

// A box above a ground, under one light with a shadow.
struct Shadows : testing::Test {
  Shadows() {
    device();
    const AutoPtr<EffectInstance> orange(matt(1, 0.6f, 0.3f)), white(matt(1, 1, 1));
    casters->AddNode(node(box(), orange, {0, 0, 0.6f}, 0.8f));
    scene->AddNode(casters->Nodes().At(0));
    receivers->AddNode(node(square(), white, {-0.3f, 0, 0}, 1.6f));
    scene->AddNode(receivers->Nodes().At(0));
    // A light from above, behind the eye; its view looks along its rays.
    const vec3<float> z = normalize(vec3<float>{-1, 0.3f, -1}), x = normalize(cross(z, {0, 0, 1}));
    // The eye lies six units back along the rays, so the world's origin has depth 6 in this view.
    // As cross(x, y) is -z, the view is a mirrored one.
    const vec3<float> y = cross(x, z), eye = z * -6.0f;
    lightView = new ARenderCamera(
        new SharedMatrix(ADevMatrix(mat4<float>{{x.x, y.x, z.x, 0, x.y, y.y, z.y, 0, x.z, y.z, z.z,
                                                 0, -dot(x, eye), -dot(y, eye), -dot(z, eye), 1}})),
        nullptr);
    light->ShaderFragment(LightInstance::CreateStandardLightFragment(3));
    light->LightProperties()->Kind(3);
    light->LightProperties()->Direction(-z);
    scheme->AddInstance(new LightInstance(kOwnLightKind));  // no environment light
    scheme->AddInstance(light);
  }

  // A camera that sees the casters, with the depths of the receivers.
  void FitToCasters() {
    // The second fit replaces only near and far, so it has to come last. Ground beyond the far
    // plane would count as lit, while a box before the near plane is still drawn, as the pass
    // widens its own range.
    SBox3 boxes[] = {casters->WorldBox(0), receivers->WorldBox(0)};
    for (SBox3& box : boxes) box.TransformAndRebox(*lightView->ViewMatrix());
    ASSERT_TRUE(Utilities::ViewHelper::FitToBox(*lightView, boxes[0], false));
    ASSERT_TRUE(Utilities::ViewHelper::FitNearFarToBox(*lightView, boxes[1], false));
    const AutoPtr<SharedMatrix> smaller(new SharedMatrix(lightView->ProjMatrix()->mMatrix));
    // These elements make clip x and y; depth and w stay. A box edge at x = 1 moves to 0.9, or
    // 0.95 in the map, so the casters keep clear of the 0.05 wide border in which Install lets
    // shadows fade.
    for (const int i : {0, 1, 4, 5, 8, 9, 12, 13}) smaller->mMatrix.mMatrix.m[i] *= 0.9f;
    lightView->ProjMatrix(smaller);
  }

  // Reads both matrices of lightView, so its camera must be settled before. Their product is the
  // one that the single-camera pass draws with, hence the depths compare.
  AShadower& Install(const char16_t* fragment, ATarget* map, const char16_t* sampler) {
    const AutoPtr<AFragment> shader(ObjModel::Factory().CreateAs<AFragment>(Intern(fragment)));
    shader->Input(Intern(u"shadowSamp"))->AsSampler(AcquireSamplerState(device(), Intern(sampler)));
    auto* shadower = new ShadowMapShadower;
    shadower->ShaderFragment(shader);
    light->Shadower(shadower);
    light->LightProperties()->ShadowMap(new TextureInstance(map));
    light->LightProperties()->ShadowMapTransform(
        ADevMatrix::Multiply(lightView->ViewMatrix()->mMatrix, lightView->ProjMatrix()->mMatrix)
            .mMatrix);
    AParameterSet& values = shadower->Parameters(0);
    // Not all terms have a size or a border: the one for exponential maps asks the texture for its
    // size. The density is set unchecked, so a term without it cannot be installed here.
    if (AParameter* size = values.Get(Intern(u"shadowMapSize"))) size->AsInt(kSize);
    if (AParameter* border = values.Get(Intern(u"border"))) border->AsFloat(0.05f);
    // With the shadow's colour left black, a wholly hidden place keeps 1 - 0.8 = 0.2 of this
    // light.
    values.Get(Intern(u"shadowDensity"))->AsFloat(0.8f);
    return *shadower;
  }

  void ExpectPicture(const char* name) {
    Canvas canvas(kFormatBGRA8, 4);
    const AutoPtr<ADrawContext> drawing(new ADrawContext(device()));
    const AutoPtr<ARenderCamera> view(camera({1, -5, 4}));
    view->Activate(*drawing);
    drawing->GlobalGraphicScheme(scheme);
    const AutoPtr<ScriptPipeRenderer> renderer(new ScriptPipeRenderer(u"SwapAgent,DrawAgent"));
    renderer->Render(*drawing, scene);
    expectPicture(*canvas.color, name);
  }

  AutoPtr<ARenderList> scene{new ARenderList}, casters{new ARenderList}, receivers{new ARenderList};
  AutoPtr<LightInstance> light{new LightInstance(kOwnLightKind)};
  AutoPtr<GraphicScheme> scheme{new GraphicScheme};
  AutoPtr<ARenderCamera> lightView;
  // Must stay above the interpreter, which is built from it: members are initialised in the order
  // of their declaration.
  AutoPtr<ADrawContext> context{new ADrawContext(device())};
  ScriptInterpreter interpreter{context};
};

TEST_F(Shadows, Sharp) {
  FitToCasters();
  ATarget* const map = Utilities::ShadowHelper::CreateShadowMap(device(), 0, 3, kSize);
  const AutoPtr<AFragment> pass(
      Utilities::ScriptFragmentHelper::AcquireFragment(Intern(u"VE_SharpShadowMap")));
  pass->Input(Intern(u"lightCamera"))->AsCamera(lightView);
  ASSERT_TRUE(interpreter.RenderFragment(pass, lightView, casters, map));
  Install(u"shadowerPCF4", map, u"PointBorderWhite");
  ExpectPicture("shadow-sharp");
}

TEST_F(Shadows, Soft) {
  FitToCasters();
  ATarget* const map = Utilities::ShadowHelper::CreateShadowMap(device(), 2, 3, kSize);
  const AutoPtr<AFragment> pass(
      Utilities::ScriptFragmentHelper::AcquireFragment(Intern(u"VE_SoftShadows_Map")));
  // ExpFactor stays at its default of 40 and 5, as does expFactor in the term. Whoever changes one
  // must change the other, since both bend the depths by these curves.
  pass->Input(Intern(u"Exponential"))->AsBool(true);
  pass->Input(Intern(u"SoftenFlag"))->AsBool(true);
  // Blurs over 14 texels to either side, 29 samples along x and then 29 along y.
  pass->Input(Intern(u"Softness"))->AsInt(14);
  ASSERT_TRUE(interpreter.RenderFragment(pass, lightView, scene, map));  // receivers cast too
  AShadower& shadower = Install(u"shadowerExpVar4", map, u"LinearBorderWhite");
  // Light up to 0.15 counts as none and the rest is stretched: 0.575 becomes 0.425 / 0.85 = 0.5.
  shadower.Parameters(0).Get(Intern(u"threshold"))->AsFloat(0.15f);
  ExpectPicture("shadow-soft");
}

TEST_F(Shadows, InCascades) {
  // The same eye as in ExpectPicture, so the cascades are fitted to the view that is compared.
  const AutoPtr<ARenderCamera> eye(camera({1, -5, 4}));
  CameraList cameras(4);
  float splits[5];
  ASSERT_TRUE(Utilities::ShadowHelper::FitLight(*lightView, *eye, casters->WorldBox(0),
                                                receivers->WorldBox(0), cameras, splits, {}));
  EXPECT_TRUE(std::is_sorted(splits, splits + 5));
  ATarget* const map = Utilities::ShadowHelper::CreateShadowMap(device(), 0, 3, kSize);
  const AutoPtr<AFragment> pass(
      Utilities::ScriptFragmentHelper::AcquireFragment(Intern(u"VE_SharpShadowMap")));
  pass->Input(Intern(u"useCascades"))->AsBool(true);
  mat4<float> matrices[4];
  // Camera and matrix must share their index, as it also picks the quarter: the pass draws camera
  // 2 into the lower left one, and the term looks for it around (0.25, 0.75).
  for (int i = 0; i < 4; ++i) {
    pass->Input(Intern(u"lightCameras"))->SetAt(i, cameras[i]);
    matrices[i] =
        cameras[i]->ViewMatrix()->mMatrix.mMatrix * cameras[i]->ProjMatrix()->mMatrix.mMatrix;
  }
  ASSERT_TRUE(interpreter.RenderFragment(pass, lightView, casters, map));
  Install(u"shadowerCSM4", map, u"PointBorderWhite")
      .Parameters(0)
      .Get(Intern(u"lightViewProj"))
      ->SetArray(matrices, 4);
  ExpectPicture("shadow-cascades");
}

// The light of an environment: the farther the box is from the ground, the softer its shadow.
TEST_F(Shadows, OfTheEnvironment) {
  const float near = 4.5f, far = 9;
  lightView->ProjMatrix(
      new SharedMatrix(ADevMatrix::ComputeFOVProjection(0.5f, 1, near, far, true)));
  ATarget* const map = Utilities::ShadowHelper::CreateShadowMap(device(), 0, 3, kSize);
  const std::initializer_list<ScriptInput> inputs{
      {u"lightCamera", AParameter::kCamera},
      {u"inputTexture", AParameter::kTarget},
      {u"shadowMapTarget", AParameter::kTarget},
      {u"depthRangeInfo", AParameter::kFloat4},
      {u"shadowParameters", AParameter::kFloat4},
      {u"applyExtraSmoothing", AParameter::kBool},
      {u"kernel9sArray", AParameter::kFloat2, 9},
      {u"kernel25sArray", AParameter::kFloat2, 25},
      {u"scaledKernel25sArray", AParameter::kFloat2, 25}};
  const AutoPtr<ScriptFragment> passes[] = {
      script(u"depth", FrameScripts::kCastersDepthText, inputs),
      script(u"shadow", FrameScripts::kShadowTextureText, inputs)};
  vec2<float> kernel[25], scaled[25];  // a spiral over the unit circle
  for (int i = 0; i < 25; ++i) {
    // The root spreads the points evenly by area, from 0.14 to 0.99 of the radius. The first nine,
    // which serve as the smaller kernel, reach 0.58.
    const float out = std::sqrt((i + 0.5f) / 25), round = 2.4f * i;
    kernel[i] = {out * std::cos(round), out * std::sin(round)};
    scaled[i] = kernel[i] * (2.2f / kSize);
  }
  for (const auto& pass : passes) {
    pass->Input(Intern(u"lightCamera"))->AsCamera(lightView);
    pass->Input(Intern(u"shadowMapTarget"))->AsTarget(map);
    pass->Input(Intern(u"inputTexture"))->AsTarget(map);
    // Depth runs from 0 at 4.5 to 1 at 9, so the origin, at 6, gets 0.333. The last value is the
    // depth taken for the middle of the casters.
    pass->Input(Intern(u"depthRangeInfo"))->AsFloat4({far - near, 1 / (far - near), near, 6});
    // The third value sets the blur: a receiver at 0.3 whose casters average 0.1 gets 0.22 * 0.2 /
    // 1.1 = 0.04 of the map, some 10 texels.
    pass->Input(Intern(u"shadowParameters"))->AsFloat4({1, 1, 0.22f, 0.9f});
    pass->Input(Intern(u"applyExtraSmoothing"))->AsBool(true);
    pass->Input(Intern(u"kernel9sArray"))->SetArray(kernel, 9);
    pass->Input(Intern(u"kernel25sArray"))->SetArray(kernel, 25);
    pass->Input(Intern(u"scaledKernel25sArray"))->SetArray(scaled, 25);
  }
  // The order matters: the second pass reads the casters' depths from the map and leaves the share
  // of light in their place.
  ASSERT_TRUE(interpreter.RenderFragment(passes[0], lightView, casters, map));
  ASSERT_TRUE(interpreter.RenderFragment(passes[1], lightView, receivers, map));

  const AutoPtr<AFragment> term = fragment(u"shadowTerm", R"(float3 shadowTerm(texture2D shadowMap,
    sampler2D shadowSamp, float3 Pw, float4x4 shadowMapTransform, float shadowDensity) {
  float4 p = mul(shadowMapTransform, float4(Pw, 1.0));
  return tex2D(shadowSamp, float2(0.5, -0.5) * p.xy / p.w + 0.5).rrr;
})");
  // Install creates its fragment by name, so the term has to be registered first.
  ObjModel::Factory().AddObject(Intern(u"shadowTerm"), term);
  Install(u"shadowTerm", map, u"LinearBorderWhite");
  ExpectPicture("shadow-environment");

  // Below a box that stands on the ground it is darkest, also if that is a mirrored one.
  for (const float width : {1.0f, -1.0f}) {
    const AutoPtr<ARenderList> standing(new ARenderList);
    standing->AddNode(node(box(), AutoPtr<EffectInstance>(solid(1, 1, 1)), {}));
    // A width of -1 turns the winding of the faces, which the depth pass must undo to find
    // undersides. One that touches ground at 0.333 is stored as 0.329, before the receiver's
    // 0.331, and so hides it.
    standing->Nodes().At(0)->WorldMatrix(
        new SharedMatrix(
            ADevMatrix(mat4<float>{{width, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0.5f, 1}})),
        true);
    ASSERT_TRUE(interpreter.RenderFragment(passes[0], lightView, standing, map));
    ASSERT_TRUE(interpreter.RenderFragment(passes[1], lightView, receivers, map));
    const auto* lit = static_cast<const float*>(map->Surface(0)->Lock(kLockRead, nullptr));
    // The light's axis passes through the origin, so the middle texel shows the ground below the
    // box. An EXPECT lets the test go on to Unlock if it fails.
    EXPECT_LT(lit[kSize / 2 * kSize + kSize / 2], 0.15f) << width;
    map->Surface(0)->Unlock();
  }
}

}  // namespace
}  // namespace QVR::Graphics
