/*
 * Tests how the values of named parameters reach fragments, textures and shaders, from plain
 * number conversion up to drawn pixels. Conversions by target type run through the fixture's
 * assigned(), which hands back the written target for a closer look. The last two cases go
 * further: one draws a node with global values, the other drives a ParameterProxy through its
 * updates. The linearizing switch and the globals outlive a test, so a test's changes to them must
 * be undone at its end.
 */
#include <gtest/gtest.h>

#include <climits>

#include "krOS/TestFolder.h"
#include "qvr/Constants.h"
#include "qvr/FragmentBuilders.h"
#include "qvr/Fragments.h"
#include "qvr/Globals.h"
#include "qvr/ParameterProxy.h"
#include "qvr/TestValues.h"
#include "qvr/Textures.h"
#include "support/application/SystemInformation.h"

namespace krQVR {
namespace {

using namespace Test;

ValueRef value(const char16_t* name, Parameter::Type type, const IString& text) {
  return new krSupport::ValueParameter(name, type, text);
}

// The linearizing switch belongs to the whole process, so the destructor restores it even when a
// failed assertion has ended the test early.
struct Parameters : testing::Test {
  static void linearize(bool on) {
    krSupport::SystemInformation::instance().setConfigSwitch(u"LinearizeInput", on);
  }
  ~Parameters() override { linearize(before); }

  // What a parameter of that type holds afterwards; null when the value is refused.
  AutoPtr<AParameter> assigned(const ValueRef& from, AParameter::EType type,
                               const GroupRef& group = nullptr) {
    const AutoPtr<AParameter> target(new AParameter(Intern(u"target"), nullptr, type, false, 0));
    const bool done = AssignParameter(from, device(), target, nullptr, 0, nullptr, group);
    EXPECT_EQ(target->IsSet(), done);
    return done ? target : nullptr;
  }
  const bool before = isLinearizingInput();
};

TEST_F(Parameters, WholeNumbersAreCutAndClamped) {
  // Cutting goes towards zero, so -1.7 gives -1 and not the -2 of rounding down. 1e30 is beyond an
  // int and stops at INT_MAX; NAN becomes 0.
  const std::pair<double, int> cases[] = {{-1.7, -1}, {0.4, 0}, {1e30, INT_MAX}, {NAN, 0}};
  for (const auto& [number, expected] : cases) {
    const ValueRef parameter = value(u"n", Parameter::kDouble, u"");
    parameter->setValueAsDouble(0, number);
    int whole;
    bool flag;
    GetParameterValue(parameter, whole);
    GetParameterValue(parameter, flag);
    EXPECT_EQ(whole, expected);
    EXPECT_EQ(flag, expected != 0);
  }
}

TEST_F(Parameters, OnlyFittingTypesAreAssigned) {
  const ValueRef point = value(u"p", Parameter::kDouble3, u"1 2 3");
  const ValueRef matrix = value(u"m", Parameter::kAffineMatrix, u"1 0 0 0 1 0 0 0 1 7 8 9");
  const ValueRef text = value(u"t", Parameter::kString, u"PointClamp");
  EXPECT_EQ(assigned(point, AParameter::kFloat4)->AsFloat4(), (vec4<float>{1, 2, 3, 0}));
  // The twelve numbers are four rows of three, but the matrix has four elements per row: 8 is the
  // second of the last row, so 3 * 4 + 1 = 13.
  EXPECT_EQ(assigned(matrix, AParameter::kMatrix)->AsMatrix()[13], 8);
  EXPECT_EQ(assigned(text, AParameter::kSampler)->AsSampler()->Name(), kPointClamp);
  EXPECT_FALSE(assigned(point, AParameter::kString));
  EXPECT_FALSE(assigned(matrix, AParameter::kFloat4));
  EXPECT_FALSE(assigned(text, AParameter::kFloat));
  // The type would fit here, but no texture is found by this name, which is refused as well.
  EXPECT_FALSE(assigned(value(u"t", Parameter::kString, u"mem:none"), AParameter::kTexture2D));
  EXPECT_FALSE(assigned(value(u"f", Parameter::kFile, u"a.png"), AParameter::kString));
}

TEST_F(Parameters, OnlyColorsBecomeLinear) {
  const unsigned pixel = 0;
  ASSERT_TRUE(SetDynamicTexture(device(), u"mem:grey", 1, 1, kFormatRGBA8, &pixel));
  for (const bool on : {false, true}) {
    linearize(on);
    const ValueRef color = value(u"diffuseColor", Parameter::kDouble4, u"0.5 0.5 0.5 0.5");
    const vec4<float> light = assigned(color, AParameter::kFloat4)->AsFloat4();
    // The sRGB curve takes 0.5 to ((0.5 + 0.055) / 1.055) ^ 2.4, about 0.214. Alpha is no light
    // and stays 0.5.
    EXPECT_NEAR(light.z, on ? 0.214 : 0.5, 1e-3);
    EXPECT_EQ(light.w, 0.5);
    EXPECT_EQ(assigned(value(u"size", Parameter::kDouble, u"0.5"), AParameter::kFloat)->AsFloat(),
              0.5);
    for (const char16_t* name : {u"diffuseTexture", u"bumpTexture"}) {
      const ValueRef texture = value(name, Parameter::kString, u"mem:grey");
      // Only diffuseTexture starts with d; bumpTexture holds no colours and must stay unconverted
      // even while linearizing is on.
      EXPECT_EQ(assigned(texture, AParameter::kTexture2D)->AsTexture()->LinearizeSRGB(),
                on && name[0] == u'd');
    }
  }
}

TEST_F(Parameters, TextureFilesGetTheShapeThatTheirUseNeeds) {
  const krOS::TestFolder folder;
  const IString file = writePicture(folder.path(u"light.hdr"), 16, 8, 1);
  const auto shape = [&](const char16_t* name, AParameter::EType type, const char16_t* filter) {
    const auto target = assigned(value(name, Parameter::kString, file), type,
                                 group({{u"minFilter", Parameter::kString, filter}}));
    return static_cast<ASimpleTexture*>(target->AsTexture()->TheTexture())->TheShape();
  };
  // Levels need both a suitable name and a mip map filter; each of the next two lines takes one of
  // them away.
  EXPECT_TRUE(shape(u"diffuseTexture", AParameter::kTexture2D, u"LinearMipMapLinear").makeLevels);
  EXPECT_FALSE(shape(u"diffuseTexture", AParameter::kTexture2D, u"LINEAR").makeLevels);
  EXPECT_FALSE(shape(u"map", AParameter::kTexture2D, u"LinearMipMapLinear").makeLevels);
  EXPECT_EQ(shape(u"map", AParameter::kTextureCube, u"").kind, ASimpleTexture::kCube);
}

TEST_F(Parameters, GlobalValuesReachShaders) {
  device();
  const GroupRef globals = Globals::instance().getGlobalParameters();
  ShadeFragmentBuilder builder;
  AFragment* const shader = builder.start(Intern(u"showGlobals"), kFunctionFragment);
  builder.implement(
      "float4 f(float scale, float sense) { return float4(scale, sense, -sense, 1.0); }");
  for (UString* name : {kSelectionGridScale, kMirrorSense}) {
    builder.addSemantic(name);
    builder.setInputParameter(name, false);
  }
  // Declared after `globals` and so destroyed before it: the context doesn't keep the attached
  // parameters alive, their group does.
  const AutoPtr<ADrawContext> context(new ADrawContext(device()));
  AttachSystemShaderParameters(context, globals);
  // Set after attaching, yet it has to reach the shader, since the parameter is read for each
  // pass.
  setGroupValue(globals, kSelectionGridScale->String(), 0.2f);
  const AutoPtr<EffectInstance> instance(effect(shader));
  const AutoPtr<ARenderCamera> view(camera({0, -1, 4}));
  // A negative size mirrors the node, which turns kMirrorSense from 1 to -1.
  for (const float size : {1, -1}) {
    Canvas canvas;
    const AutoPtr<ARenderList> world(new ARenderList);
    world->AddNode(node(square(), instance, {}, size));
    view->Prepare(*context, canvas.color, canvas.depth);
    ScriptInterpreter(context).Renderer(u"")->Render(*context, world);
    // 0.2 * 255 is 51. Sense 1 gives full green, and blue at -1 is clamped to 0; mirrored, the two
    // change places.
    EXPECT_EQ(pixelAt(*canvas.color, kWidth / 2, kHeight / 2),
              (Pixel{51, size > 0 ? 255 : 0, size > 0 ? 0 : 255, 255}));
  }
  Globals::destruct();
}

TEST_F(Parameters, AProxyWritesOnlyAfterAChange) {
  const kr::Reference<ParameterProxy> proxy(new ParameterProxy);
  proxy->setParameters(
      group({{u"size", Parameter::kDouble, u"3"}, {u"other", Parameter::kDouble, u"1"}}));
  EXPECT_TRUE(proxy->update());
  proxy->enable(true);
  EXPECT_FALSE(proxy->update());

  proxy->setFragment(fragment(u"sized", "float f(float size) { return size; }"));
  InParameter* const input = proxy->getFragment()->Input(0);
  // A new fragment counts as a change, because its input hasn't received the 3 yet.
  EXPECT_TRUE(proxy->update());
  EXPECT_EQ(input->AsFloat(), 3);
  EXPECT_TRUE(proxy->isActive(u"other"));
  EXPECT_FALSE(setIfChanged(input, 3.0f));
  EXPECT_TRUE(setIfChanged(input, 4.0f));
  // The 4 was written past the proxy. As no parameter has changed, this update must not bring the
  // 3 back.
  proxy->update();
  EXPECT_EQ(input->AsFloat(), 4);
}

}  // namespace
}  // namespace krQVR
