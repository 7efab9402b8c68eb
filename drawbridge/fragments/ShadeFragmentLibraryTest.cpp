#include "drawbridge/fragments/TestDrawing.h"
#include "qvr/FragmentLanguage.h"
#include "qvr/Textures.h"

namespace krDrawBridge::drawing {
namespace {

using krQVR::krFragment;
using krQVR::krFragOutput;

constexpr Color kDiscarded{-7, -7, -7, -7};

std::string nameOf(const UString* name) { return QVR::OS::wcstombs(name->String()); }

// Records can't be drawn, so one of their fields stands for them.
krFragOutput drawable(krFragment fragment, UString* field = nullptr) {
  const OutParameter& output = **fragment[0];
  if (output.Type() != AParameter::kStruct) return fragment[0];
  const krFragment fields = fragment[0] >> krFragment(Intern(output.StructName()))(0);
  return field ? fields[field] : fields[1];
}

Color draw(krFragOutput output) {
  auto* const graph = new FragmentGraph;
  graph->AddGraph(*output, false);
  Canvas canvas(kDiscarded);
  canvas.fill(effectOf(graph));
  return canvas.pixels()[5];
}

struct Value {
  UString* input;
  std::vector<float> numbers;
};

// Inputs are renamed first, so that those which vertices or the viewer feed take the value too.
void set(krFragment fragment, const Value& value) {
  InParameter* const input = *fragment(value.input);
  ASSERT_TRUE(input) << nameOf(value.input);
  input->Name(Intern(("given" + nameOf(value.input)).c_str()));
  input->Semantic(nullptr);
  QVR::mat4<float> numbers{};
  std::ranges::copy(value.numbers, numbers.m);
  input->AsMatrix(numbers);
}

TEST(ShadeFragmentLibrary, EveryTextCompiles) {
  device();
  const int pixelInputs = FragmentInputs::mPixelInputs.Count();
  buildShadeFragmentLibrary();
  EXPECT_EQ(FragmentInputs::mPixelInputs.Count(), pixelInputs);

  std::set<UString*> names = {
#define KR_NAME(constant, text) constant,
#define KR_APPEARANCE_NAME(constant, entry)
#include "drawbridge/fragments/NameList.h"
  };
  std::erase_if(names, [](UString* name) { return !ObjModel::Factory().Contains(name); });
  for (const char* name :
       {"krShadowELGS", "krFadeTexture", "krFadeBlend", "ColorRed", "ColorBlue", "krDrawDummy",
        "krCutOut", "krNormalPassThrough", "krSampleLatLongNormal", "krReflectSharpLatLong3D",
        "krBlendGlossySharp", "SharpG", "GlossyG"})
    names.insert(Intern(name));
  EXPECT_GE(names.size(), 173u);
  for (UString* name : names) {
    SCOPED_TRACE(nameOf(name));
    const krFragment fragment(name);
    ASSERT_TRUE(*fragment);
    const AutoPtr<FragmentGraph> graph(new FragmentGraph);
    graph->AddGraph(*drawable(fragment), false);
    if (name == kBumpAxes || name == kNormalDepthObjectID || name == kClipNormalDepthID)
      continue;  // they can't stand alone: see the next test
    EXPECT_TRUE(krQVR::ValidateShader(*device(), graph->Output(0), name, true));
  }
}

TEST(ShadeFragmentLibrary, RecordsAndMatricesPassBetweenFragments) {
  device();
  const krFragment compute(kComputeNormalDepthID);
  set(compute, {kObjectID, {1, 0, 0, 0}});
  // The normal is (0, 0, 1) and comes through the per-vertex function.
  expectColor(draw(drawable(compute[0] >> krFragment(kClipNormalDepthID)(0), kNormalNPR)),
              {0.5, 0.5, 1, 1});
  expectColor(draw(krFragment(kNormalAndDepth)), {0, 0, 1, 0.5});

  const krFragment axes(kBumpAxes), tangent(kTriPlanarTangent);
  set(axes, {kBumpProjMatrixMod, {0, 1, 0, 0, 0, 0, 1, 0, 1, 0, 0, 0, 0, 0, 0, 1}});  // z to x
  set(tangent, {kBumpMatrixInv, {2, 0, 0, 0, 0, 3, 0, 0, 0, 0, 4, 0, 0, 0, 0, 1}});
  expectColor(draw(axes[0] > tangent(kBumpAxesIndex)), {0, 3, 0, 1});
}

TEST(ShadeFragmentLibrary, Values) {
  device();
  const std::vector<float> quarterTurn = {0, 1, 0, 0, -1, 0, 0, 0, 0, 0, 1, 0, 5, 6, 7, 1};
  const Value above{kLightPosition, {0, 0, 5}}, origin{kPw, {0, 0, 0}};
  const Value down{kLightDirection, {0, 0, -1}};
  const Value headOn{kVw, {0, 0, 1.00001f}}, up{kNw, {0, 0, 1}}, tilted{kNw, {0, 0.001f, 1}};
  const Value inGridPlane{kPw, {0.5f, 0.5f, 3.03f}}, scale{Intern(u"selectiongridscale"), {1}};
  UString* const inside = Intern(u"PwInside");
  const struct {
    UString* name;
    std::vector<Value> inputs;
    std::vector<float> expected;  // the first channels
  } cases[] = {
      {kFloat3Minus, {{kValue0, {5, 5, 5}}, {kValue1, {1, 2, 3}}}, {4, 3, 2}},
      {kJoin13, {{kValue0, {1}}, {kValue1, {2, 3, 4}}}, {1, 2, 3, 4}},
      {kCombine,
       {{kFinalColor, {1, 1, 0}}, {kOpacity, {0.5}}, {kDecal, {0.5}}, {kIsTransparency, {1}}},
       {0.5, 0.5, 0, 0.25}},
      {kTransparencyDecal, {{kTransparencyFinalColor, {0, 0, 0, 0}}, {kDecalAlpha, {0}}}, {1, 1}},
      {kLineStipple, {}, {1, 1, 1, 1}},
      {kSelectionGrid, {inGridPlane, tilted, scale}, {1, 1, 0, 1}},
      {kSelectionGrid, {inGridPlane, up, scale}, {1, 1, 0, 0}},
      {kPointLight, {above, origin, {kLightAttenuation, {10, 2, 0}}}, {0.75}},
      {kPointLight, {origin}, {1}},
      {kSpotLight, {above, down, origin, {kLightConeCosIO, {0.9, 0.9}}}, {0.9975}},
      {kSpotLight, {above, down, {kPw, {5, 0, 0}}, {kLightConeCosIO, {0.9, 0.8}}}, {0}},
      {kSpotShadowAtten,
       {above, down, origin, {kLightConeCosIO, {0.9, 0.9}}, {kShadowAttenIn, {0.25}}},
       {0.25}},
      {kMicrofacetDistribution, {{kNL_NV_NH_VH, {1, 1, 0.5, 1}}, {kEccentricity, {0.5}}}, {0.0947}},
      {kGeometricTerm, {{kNL_NV_NH_VH, {0, 0, 0, 0}}}, {0}},
      {kCustomReflectionTerm, {headOn, up, {kFresnel, {0.2, 1, 2.5, 1}}}, {0.2}},
      {kGlossyReflectionTerm, {headOn, up}, {0.17}},
      {kClipPlane, {{inside, {0, 0, 0}}}, {0}},
      {kClipPlane, {{inside, {0, 0, 1}}}, {kDiscarded.x}},
      {kClipBox, {{inside, {1, 0, 1}}}, {0}},
      {kClipBox, {{inside, {1, 1, 1}}}, {kDiscarded.x}},
      {kTextureDiscard, {{kSampleColor, {3, 3, 3, 3}}, {kTexCoordTest, {1.000001}}}, {3}},
      {kTextureDiscard, {{kSampleColor, {3, 3, 3, 3}}, {kTexCoordTest, {-0.000001}}}, {3}},
      {kTextureDiscard, {{kTexCoordTest, {1.001}}}, {kDiscarded.x}},
      {kTextureDiscardZ, {{kSampleColor, {3, 3, 3, 3}}, {kTexCoordTest, {-1.000001}}}, {3}},
      {kTextureClamp, {{kSampleColor, {3, 3, 3, 3}}, {kTexCoordTest, {-0.000001}}}, {3}},
      {kTextureDiscardZ, {{kTexCoordTest, {-1.5}}}, {kDiscarded.x}},
      {kProjectPosition, {{kPm, {1, 0, 0}}, {kProjMatrix, quarterTurn}}, {5, 7, 7}},
      {kTransformVectorTranspose, {{kVector, {1, 0, 0}}, {kTransform, quarterTurn}}, {0, -1, 0}},
      {kTriPlanarProjY, {{kProjPos, {1, 2, 3}}, {kProjNormal, {-1, 0, 0}}}, {3, 2, 0.5}},
      {kTriPlanarProjZ, {{kProjPos, {1, 2, 3}}, {kProjNormal, {0, 1, 0}}}, {1, 3, 0.5}},
      {kCylindricalProj, {{kProjPos, {1, 0.5, 0.2}}, {kAngularRepeat, {2}}}, {1.5, 0.2, 0.5}},
      {kEquirectangularProj, {{kProjPos, {0.5, 1, 1}}}, {0, 0.75, 0.5}},
      {kBumpMap,
       {{kBumpAmount, {1, 0.5, 1}}, {kTw, {1, 0, 1}}, {kBw, {0, 1, 0}}},
       {-0.7071, 0, 0.7071}},
      {kBumpMap, {}, {0, 0, 1}},  // a mesh without coordinates has no tangents
      {kDiagnosticTextureUnit, {}, {0.7887, 0.7887, 0.7887, 1}},
      {kDiagnosticTextureUnit, {{kDataIndex, {22}}, {kScaleValue, {2, 2, 2}}}, {0, 0, 2}},
      {kShowNormals, {headOn, {kNormalOrientation, {-1}}}, {1, 1, 0, 1}},
      {kXRiteR709tosRGB,
       {{kEnvDiffuse, {0.002, 0.5, 1}}, {kXRiteDiffuse, {1, 1, 1}}},
       {0.0258, 0.7354, 1}},
      {kFlakeGeneratorFull, {{kFlakeSize, {1}}}, {0, 0, 0}},
      {kFlakeGeneratorFull, {{kFlakeSize, {1}}, {kMaxFlakes, {9}}, {kFlakeFactor, {1e9}}}, {0}},
  };
  for (const auto& [name, inputs, expected] : cases) {
    SCOPED_TRACE(nameOf(name));
    const krFragment fragment(name);
    for (const Value& value : inputs) set(fragment, value);
    const Color color = draw(drawable(fragment));
    for (int i = 0; i < int(expected.size()); ++i) EXPECT_NEAR(color[i], expected[i], 1e-3) << i;
  }
}

// The texture's red and green are the place that was read, to the nearest of four texels.
TEST(ShadeFragmentLibrary, PlacesThatTexturesAreReadAt) {
  Color texels[16];
  for (int i = 0; i < 16; ++i) texels[i] = {float(i % 4), float(i / 4), 0, 1};
  const AutoPtr<TextureInstance> texture(new TextureInstance(
      krQVR::CreateTexture(device(), 4, 4, kFormatRGBA32F, texels, EResourceUsage{})));
  texture->Sampler(AcquireSamplerState(device(), Intern(u"PointClamp")));
  const struct {
    UString* name;
    std::vector<Value> inputs;
    float column, row;
  } cases[] = {
      {kTexture2D, {{kTexCoord, {0.3, 0.3}}}, 1, 2},
      {kTextureLatLong, {{kTexCoord, {0.01, -0.01, 1.0001}}}, 1, 0},
      {Intern(u"krSampleLatLongNormal"), {{kNw, {-1, -0.1, 1}}}, 1, 2},
      {kReflectSharpLatLong2D, {{kNw, {0, 1, 0}}, {kVw, {-0.01, 1.0001, -0.01}}}, 2, 0},
  };
  for (const auto& [name, inputs, column, row] : cases) {
    SCOPED_TRACE(nameOf(name));
    const krFragment fragment(name);
    (*fragment(0))->AsTexture(texture);
    for (const Value& value : inputs) set(fragment, value);
    expectColor(draw(fragment), {column, row, 0, 1});
  }
}

TEST(ShadeFragmentLibrary, MixedReflectionSharesAllButItsPictures) {
  device();
  const AutoPtr<AFragment> graph(krQVR::CreateFragment(kMixedReflection));
  std::multiset<std::string> names;
  for (int i = 0; i < graph->InputCount(); ++i) names.insert(nameOf(graph->Input(i)->Name()));
  for (const char* name : {"Nw", "Vw", "transform", "gloss", "Sharp_tex", "Glossy_tex"})
    EXPECT_EQ(names.count(name), 1u) << name;
  EXPECT_EQ(graph->Input(Intern(u"Glossy_maxGloss"))->AsFloat(), 0.5);
}

}  // namespace
}  // namespace krDrawBridge::drawing
