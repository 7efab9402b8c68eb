// Reflections of an environment that is stored as a latitude-longitude picture with y as its pole:
// one picture for sharp reflections, a stack of ever less blurred ones for glossy reflections.
#include "drawbridge/fragments/FragmentCatalogue.h"
#include "qvr/FragmentLanguage.h"

namespace krDrawBridge::fragments {
namespace {

using krQVR::krFragment;

const std::string kReflected = R"(
       float3 R = mul(transform, float4(2.0 * dot(Vw, Nw) * Nw - Vw, 0.0)).xyz;)";

// From the direction R to the place `uv` in the picture. Rounding takes R.y beyond 1 at the poles.
const std::string kLatLong = R"(
       const float pi = 3.141592654;
       float2 uv = float2(0.75 - atan2(R.z, R.x) / (2.0 * pi),
                          0.5 - asin(clamp(R.y, -1.0, 1.0)) / pi);)";

std::vector<InputSetting> lookupInputs(std::initializer_list<InputSetting> others) {
  std::vector<InputSetting> inputs = {
      {kLookUpTexture, {}, kNotSharable},
      {kSampler, {}, kNotSharable},
      {kLookUpTransform, {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1}, kNotSharable},
      {kNw, {}, kVarying}};
  inputs.insert(inputs.end(), others);
  return inputs;
}

// clang-format off
void addLookups(Catalogue& catalogue) {
  const InputSetting coefficient{kReflectionCoeff, {1}}, view{kVw, {}, kVarying};

  // The gradients are given, since the jump of the longitude would choose the coarsest level.
  catalogue.addTextureFunction({kReflectSharpLatLong2D,
    R"(float3 krReflectSharpLatLong2D(texture2D tex, sampler2D samp, float4x4 transform,
                                      float reflectionCoeff, float3 Vw, float3 Nw) {)" +
       kReflected + kLatLong + R"(
       float2 dx = float2(length(ddx(R.xz)) / (2.0 * pi), ddx(uv.y));
       float2 dy = float2(length(ddy(R.xz)) / (2.0 * pi), ddy(uv.y));
       return reflectionCoeff * tex2D(samp, uv, dx, dy).rgb;
     })", lookupInputs({coefficient, view})},
    {u"texture", u"specular"},
    u"sample a reflection 2D latlong texture in reflect direction, no Fresnel");

  catalogue.addTextureFunction({Intern(u"krSampleLatLongNormal"),
    R"(float3 krSampleLatLongNormal(texture2D tex, sampler2D samp, float4x4 transform, float3 Nw) {
       float3 R = unit(mul(transform, float4(Nw, 0.0)).xyz);)" + kLatLong + R"(
       return tex2D(samp, uv).rgb;
     })", lookupInputs({})},
    {u"texture"}, u"Sample a Lat_Long texture using the normal direction.");

  catalogue.addTextureFunction({Intern(u"krReflectSharpLatLong3D"),
    R"(float3 krReflectSharpLatLong3D(texture3D tex, sampler3D samp, float4x4 transform,
                                      float reflectionCoeff, float3 Vw, float3 Nw, float gloss) {)" +
       kReflected + kLatLong + R"(
       return reflectionCoeff * tex3D(samp, float3(uv, gloss)).rgb;
     })", lookupInputs({coefficient, view, {kGloss, {1}, kNotSharable}})},
    {u"texture", u"specular"},
    u"sample a 3D reflection Lat_Long texture in reflect direction, no Fresnel");
}

void addGlossyLookups(Catalogue& catalogue) {
  const InputSetting gloss{kGloss, {1}}, maxGloss{Intern(u"maxGloss"), {0.9f}};

  catalogue.addTextureFunction({Intern(u"krBlendGlossySharp"),
    R"(float3 krBlendGlossySharp(float gloss, float maxGloss, float3 glossyEnv, float3 sharpEnv) {
       float f = saturate((gloss - maxGloss) / (1.0 - maxGloss));
       return lerp(glossyEnv, sharpEnv, f * f);
     })", {gloss, maxGloss, {Intern(u"glossyEnv"), {0, 0, 0}}, {Intern(u"sharpEnv"), {0, 0, 0}}}},
    {u"texture"}, u"Pass through gloss value to surface shader or lighting shader.");

  // The pictures are small, so they are enlarged by a bicubic B-spline filter, which four bilinear
  // fetches give (Sigg and Hadwiger).
  catalogue.addTextureFunction({kReflectSharpLatLong3D,
    R"(float3 krReflectGlossyLatLong3D(texture3D tex, sampler3D samp, float4x4 transform,
                                       float reflectionCoeff, float3 Vw, float3 Nw, float gloss,
                                       float minGloss, float maxGloss, float2 textureSize,
                                       float2 texelSizeX, float2 texelSizeY) {)" +
       kReflected + kLatLong + R"(
       float level = saturate((gloss - minGloss) / (maxGloss - minGloss));
       float2 f = frac(uv * textureSize - 0.5), g = 1.0 - f;
       float2 w0 = g * g * g / 6.0, w1 = 2.0 / 3.0 - 0.5 * f * f * (2.0 - f);
       float2 w3 = f * f * f / 6.0, w2 = 2.0 / 3.0 - 0.5 * g * g * (2.0 - g);
       float2 farShare = w2 + w3;
       float2 back = 1.0 - w1 / (w0 + w1) + f, ahead = 1.0 + w3 / farShare - f;
       float2 left = uv - back.x * texelSizeX, right = uv + ahead.x * texelSizeX;
       float2 up = -back.y * texelSizeY, down = ahead.y * texelSizeY;
       float3 leftColor = lerp(tex3D(samp, float3(left + up, level)).rgb,
                               tex3D(samp, float3(left + down, level)).rgb, farShare.y);
       float3 rightColor = lerp(tex3D(samp, float3(right + up, level)).rgb,
                                tex3D(samp, float3(right + down, level)).rgb, farShare.y);
       return reflectionCoeff * lerp(leftColor, rightColor, farShare.x);
     })", lookupInputs({{kReflectionCoeff, {1}}, {kVw, {}, kVarying}, gloss,
                        {Intern(u"minGloss"), {0}}, maxGloss,
                        {Intern(u"textureSize"), {256, 128}, kNotSharable},
                        {Intern(u"texelSizeX"), {1.0 / 256, 0}, kNotSharable},
                        {Intern(u"texelSizeY"), {0, 1.0 / 128}, kNotSharable}})},
    {u"texture", u"specular"},
    u"sample a reflection Lat_Long texture in reflect direction, no Fresnel");
}
// clang-format on

void addTextureGraph(UString* name, krFragment root, bool plainNames) {
  FragmentGraph* const graph = Catalogue::addGraph(name, *root, plainNames);
  graph->KindNumber(kBuildingBlockKind);
  graph->AddKeyword(kTexture);
}

krFragment withSharedTransform(krFragment lookup) {
  (*lookup(kLookUpTransform))->IsNotSharableParam(false);
  return lookup;
}

// Up to this gloss the blurred pictures serve alone; above it the sharp one is blended in.
krFragment withGlossLimit(krFragment fragment) {
  InParameter* const limit = *fragment(Intern(u"maxGloss"));
  limit->AsFloat(0.5);
  limit->IsNotSharableParam(true);
  return fragment;
}

void addMixedReflection() {
  UString *const sharpName = Intern(u"SharpG"), *const glossyName = Intern(u"GlossyG");
  addTextureGraph(sharpName, withSharedTransform(kReflectSharpLatLong2D), true);
  addTextureGraph(glossyName, withGlossLimit(withSharedTransform(kReflectSharpLatLong3D)), true);

  const krFragment sharp(sharpName), glossy(glossyName), normal(Intern(u"krNormalPassThrough"));
  const krFragment blend = withGlossLimit(Intern(u"krBlendGlossySharp"));
  (*sharp)->Name(Intern(u"Sharp"));
  (*glossy)->Name(Intern(u"Glossy"));
  normal[0] >> sharp(kNw);
  normal[0] >> glossy(kNw);
  sharp[0] >> blend(Intern(u"sharpEnv"));
  glossy[0] >> blend(Intern(u"glossyEnv"));
  addTextureGraph(kMixedReflection, blend, false);
}

}  // namespace

void addReflectionFragments(Catalogue& catalogue) {
  addLookups(catalogue);
  addGlossyLookups(catalogue);
  addMixedReflection();
}

}  // namespace krDrawBridge::fragments
