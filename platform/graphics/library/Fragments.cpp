// The registered fragments that are no passes: lighting, surroundings, selection, plain colours.
#include "platform/graphics/library/Builder.h"
#include "platform/graphics/library/Library.h"

namespace QVR::Devices {
namespace {

// Names the fields of the structure that all light fragments give.
void registerIrradiance() {
  const AutoPtr<ShadeFragment> fragment(new ShadeFragment);
  fragment->Name(Intern(u"irradiance"));
  fragment->FragmentType(kStructureFragment);
  auto* input = new InParameter(fragment, Intern(u"irradiance"), AParameter::kStruct, 0);
  input->StructName("irradiance");
  fragment->AddInput(input);
  fragment->AddOutput(new AliasParameter(fragment, input));
  for (const char16_t* field : {u"diffuseI", u"specularI", u"L"})
    fragment->AddOutput(new OutParameter(fragment, Intern(field), AParameter::kFloat3, 0));
  ObjModel::Factory().AddObject(fragment.Get());
}

// Writes its inputs to as many targets.
void registerOutputs(const char16_t* name, int count) {
  static const char16_t* const inputs[] = {u"value0", u"value1", u"value2"};
  const AutoPtr<ShadeFragment> fragment(new ShadeFragment);
  fragment->Name(Intern(name));
  fragment->FragmentType(kOutputsFragment);
  for (int i = 0; i < count; ++i)
    fragment->AddInput(new InParameter(fragment, Intern(inputs[i]), AParameter::kFloat4, 0));
  fragment->AddOutput(new OutParameter(fragment, fragment->Name(), AParameter::kFloat4, 0));
  ObjModel::Factory().AddObject(fragment.Get());
}

void registerComponents() {
  const struct {
    const char16_t* name;
    const char* text;
  } components[] = {
      {u"xOfFloat4", "float xOfFloat4(float4 value) { return value.x; }"},
      {u"yOfFloat4", "float yOfFloat4(float4 value) { return value.y; }"},
      {u"zOfFloat4", "float zOfFloat4(float4 value) { return value.z; }"},
      {u"wOfFloat4", "float wOfFloat4(float4 value) { return value.w; }"},
      {u"F3ToF4", "float4 F3ToF4(float3 f3) { return float4(f3, 1.0); }"},
  };
  for (const auto& [name, text] : components) FragmentBuilder(name, text).Register();
}

void registerLighting() {
  FragmentBuilder(u"HVector", "float3 HVector(float3 Lw, float3 Vw) { return unit(Lw + Vw); }")
      .Register();
  FragmentBuilder(u"glossPassThrough", "float glossPassThrough(float gloss) { return gloss; }")
      .Default("gloss", {1})
      .Register();
  FragmentBuilder(u"nullLight", R"(irradiance nullLight() {
  return irradiance(float3(0.0), float3(0.0), float3(0.0, 0.0, 1.0));
})")
      .Register();
  FragmentBuilder(u"standardDirectionalLight",
                  R"(irradiance standardDirectionalLight(float3 color, float3 specularColor,
                                    float3 direction) {
  return irradiance(color, specularColor, unit(direction));
})")
      .Default("color", {1, 1, 1})
      .Default("specularColor", {1, 1, 1})
      .Default("direction", {0, 0, 1})
      .NotSharable({"color", "specularColor", "direction"})
      .Register();
}

void registerEnvironment() {
  FragmentBuilder(u"adjustGain",
                  "float3 adjustGain(float3 map, float3 gain) { return map * gain; }")
      .Default("gain", {1, 1, 1})
      .NotSharable({"gain"})
      .Register();
  FragmentBuilder sample(
      u"sampleLatLongNormal",
      R"(float3 sampleLatLongNormal(texture2D tex, sampler2D samp, float4x4 transform, float3 Nw) {
  float3 n = unit(mul(transform, float4(Nw, 0.0)).xyz);
  float latitude = 0.5 - asin(clamp(n.y, -1.0, 1.0)) / 3.141592654;
  float longitude = 0.5 - atan2(n.z, n.x) / 6.283185307;
  return tex2D(samp, float2(longitude + 0.25, latitude)).rgb;
})",
      kTextureFunctionFragment);
  sample.NotSharable({"tex", "samp", "transform"}).Register();
  FragmentBuilder reflect(
      u"reflectSharp",
      R"(float3 reflectSharp(textureCUBE cube, samplerCUBE samp, float4x4 transform,
                    float reflectionCoeff, float3 Vw, float3 Nw) {
  float3 t = mul(transform, float4(2.0 * dot(Vw, Nw) * Nw - Vw, 0.0)).xyz;
  return reflectionCoeff * texCUBE(samp, float3(-t.x, t.y, t.z)).rgb;
})",
      kTextureFunctionFragment);
  reflect.Default("reflectionCoeff", {1}).NotSharable({"cube", "samp", "transform"}).Register();
}

// A flat face along planes of the grid has no lines of theirs, or it would flash as a whole. The
// normals of curved ones change by more than rounding does.
void registerSelection() {
  FragmentBuilder(u"SelectionStyle_Grid_for_Decal",
                  R"(float4 selectionGrid(float3 Pw, float4 brightColor, float selectiongridoffset,
                     float selectiongridscale, float gridWidth, float3 Nw) {
  float3 t = Pw * selectiongridscale + selectiongridoffset;
  float3 b = abs(gridWidth - frac(t)) / gridWidth * sign(selectiongridscale);  // at 0 all is line
  float3 aside = abs(Nw.yzx) + abs(Nw.zxy), turn = abs(ddx(Nw)) + abs(ddy(Nw));
  if (turn.x + turn.y + turn.z < 1e-6) b = max(b, float3(lessThan(aside, float3(1e-4))));
  return float4(brightColor.rgb, max(1.0 - min(min(b.x, b.y), b.z), 0.0));
})")
      .Default("brightColor", {1, 1, 0, 1})
      .Default("gridWidth", {0.03f})
      .Semantic("selectiongridoffset")
      .Semantic("selectiongridscale")
      .Register();
}

// Effects that draw by one colour; SolidEffectInstance knows their inputs.
void registerSolid() {
  FragmentBuilder(u"solidColor", "float4 solidColor(float4 color) { return color; }")
      .Default("color", {1, 1, 1, 1})
      .Register();
  // "strokeColor" draws wide lines in one colour: its name brings their geometry shader along.
  FragmentBuilder(u"strokeColor", "float4 strokeColor(float4 color) { return color; }")
      .Default("color", {1, 1, 1, 1})
      .Register();
  FragmentBuilder(u"solidTexture",
                  R"(float4 solidTexture(float4 color, texture2D map, sampler2D samp,
    bool useAlpha, float3 U0) {
  float4 texel = tex2D(samp, U0.xy);
  return float4(color.rgb * texel.rgb, color.a * (useAlpha ? texel.a : 1.0));
})")
      .Default("color", {1, 1, 1, 1})
      .Register();
}

// What passes over a whole picture draw with.
void registerPictureEffects() {
  FragmentBuilder(u"weighedCopy",
                  R"(float4 weighedCopy(texture2D source, sampler2D samp, float weight, float3 U0) {
  return tex2D(samp, U0.xy) * weight;
})")
      .Default("weight", {1})
      .Register();
  FragmentBuilder(u"ZelvinBloomHotspot",
                  R"(float4 hotspot(texture2D gSceneMap, sampler2D gSceneSampler,
    float gThreshold, float gIntensity, float3 U0) {
  return float4(max(tex2D(gSceneSampler, U0.xy).rgb - gThreshold, 0.0) * gIntensity, 0.0);
})")
      .Register();
  // The samples of the convolution would show copies of a light where they lie far apart. So the
  // spots are spread first, by a tent that reaches from each sample to the next. The map has half
  // the size of the picture. More than 32 steps would take too long.
  FragmentBuilder(
      u"ZelvinBloomSpread",
      R"(float4 spread(texture2D gHotspotMap, sampler2D gHotspotSampler, float2 gSampleArray[15],
    float gTexelScale, float2 gTexelSize, bool gHorizontal, float3 U0) {
  float2 axis = gHorizontal ? float2(gTexelSize.x, 0.0) : float2(0.0, gTexelSize.y);
  float gap = (gSampleArray[1].x - gSampleArray[0].x) * gTexelScale;
  float steps = gap > 4.0 ? min(ceil(gap / 2.0), 32.0) : 1.0;
  float4 color = float4(0.0);
  for (float i = 1.0 - steps; i < steps; ++i)
    color += (steps - abs(i)) / (steps * steps) *
             tex2D(gHotspotSampler, U0.xy + i / steps * gap * axis);
  return color;
})")
      .Register();
  FragmentBuilder(
      u"ZelvinBloomConvolution",
      R"(float4 convolution(texture2D gSrcMap, sampler2D gSrcSampler, texture2D gHotspotMap,
    sampler2D gHotspotSampler, float2 gSampleArray[15], float gTexelScale, float2 gTexelSize,
    bool gHorizontal, float3 U0) {
  float2 axis = gHorizontal ? float2(gTexelSize.x, 0.0) : float2(0.0, gTexelSize.y);
  float4 color = tex2D(gSrcSampler, U0.xy);
  for (int i = 0; i < 15; ++i)
    color.rgb += gSampleArray[i].y *
                 tex2D(gHotspotSampler, U0.xy + gSampleArray[i].x * gTexelScale * axis).rgb;
  return color;
})")
      .Register();
}

class SolidEffect : public AFragmentEffect {
 public:
  using AFragmentEffect::AFragmentEffect;
  EffectInstance* NewInstance() override {
    return new SolidEffectInstance(this, NextInstanceNumber());
  }
};

}  // namespace

void registerFragments() {
  registerIrradiance();
  registerOutputs(u"multiOut2", 2);
  registerOutputs(u"multiOut3", 3);
  registerComponents();
  registerLighting();
  registerEnvironment();
  registerSelection();
  registerSolid();
  registerPictureEffects();
}

ARenderEffect* makeEffect(AVirtualDevice& device, UString* name) {
  static UString* const layered = Intern(u"Stock_Layered");
  static UString* const solid = Intern(u"Stock_Solid");
  static UString* const textured = Intern(u"Stock_SolidT");
  static UString* const stroke = Intern(u"Stock_Stroke");
  if (name == layered) return new LayeredEffect(&device);
  const char16_t* const fragment = name == solid      ? u"solidColor"
                                   : name == textured ? u"solidTexture"
                                   : name == stroke   ? u"strokeColor"
                                                      : nullptr;
  if (!fragment) return nullptr;
  auto* effect = new SolidEffect(&device);
  effect->Initialize(ObjModel::Factory().CreateAs<AFragment>(Intern(fragment)), nullptr, nullptr,
                     nullptr, nullptr);
  return effect;
}

ARenderEffect* fragmentEffect(AVirtualDevice& device, UString* name) {
  EffectCache& effects = *device.Caches()->Effects();
  if (ARenderEffect* known = effects.Acquire(name)) return known;
  const AutoPtr<AFragment> fragment(ObjModel::Factory().CreateAs<AFragment>(name));
  if (!fragment) return nullptr;
  auto* made = new AFragmentEffect(&device);
  made->Initialize(fragment, nullptr, nullptr, nullptr, nullptr);
  made->Name(name);
  effects.Add(made, true);
  return made;
}

}  // namespace QVR::Devices
