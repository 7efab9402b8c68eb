// Lights, their selection and summing, and the terms of the microfacet highlight.
#include "drawbridge/fragments/FragmentCatalogue.h"
#include "qvr/Fragments.h"

namespace krDrawBridge::fragments {
namespace {

// clang-format off
// "attenuation" holds the range, the exponent of the fall-off over it, and the exponent of the
// cosine to a spot's axis; "coneCosIO" the cosines of the inner and outer cone. Bases of powers
// stay above 0, since 0 to the power of 0 is undefined.
void addLights(Catalogue& catalogue) {
  const InputSetting color{kColor, {1, 1, 1}, kNotSharable};
  const InputSetting position{kLightPosition, {0, 0, 0}, kNotSharable};
  const InputSetting direction{kLightDirection, {0, 0, 1}, kNotSharable};
  const InputSetting attenuation{kLightAttenuation, {100, 2, 0}, kNotSharable};
  catalogue.add({
    // Its diffuse 1 is what a shadow darkens.
    {kNullLightPlaceHolder, R"(irradiance krNullLight() {
       return irradiance(float3(1.0), float3(0.0), float3(0.0, 0.0, 1.0));
     })"},
    {kDirectionalLight, R"(irradiance krDirectionalLight(float3 color, float3 direction) {
       return irradiance(color, color, unit(direction));
     })", {color, direction}},
    {kPointLight,
     R"(irradiance krPointLight(float3 color, float3 position, float3 attenuation, float3 Pw) {
       float3 toLight = position - Pw;
       float reach = max(length(toLight) / attenuation.x, 1e-30);
       float3 light = color * saturate(1.0 - pow(reach, attenuation.y));
       return irradiance(light, light, unit(toLight));
     })", {color, position, attenuation}},
    {kSpotLight,
     R"(irradiance krSpotLight(float3 color, float3 position, float3 direction, float2 coneCosIO,
                               float3 attenuation, float3 Pw) {
       float3 toLight = position - Pw;
       float3 L = unit(toLight);
       float cosine = saturate(dot(L, -direction));
       float cone = coneCosIO.x > coneCosIO.y ? smoothstep(coneCosIO.y, coneCosIO.x, cosine)
                                              : float(cosine > coneCosIO.y);
       float reach = max(length(toLight) / attenuation.x, 1e-30);
       float share = saturate(1.0 - pow(reach, attenuation.y));
       float3 light = color * saturate(share * cone * pow(max(cosine, 0.0001), attenuation.z));
       return irradiance(light, light, L);
     })", {color, position, direction, {kLightConeCosIO, {0, 0}, kNotSharable}, attenuation}},
    {kNullContributionPlaceHolder,
     "float3 krNullContribution(float3 lightColor) { return lightColor; }",
     {{kLightColor, {0, 0, 0}}}},
    {kLightContribution,
     R"(float3 krLightContribution(float coefficient, float3 lightColor, float gain) {
       return coefficient * lightColor * gain;
     })", {{kCoefficient, {0}}, {kLightColor, {0, 0, 0}}, {kGain, {1}}}},
  });
}

// "NL_NV_NH_VH" holds the cosines between normal, light, view and half vector.
void addHighlightTerms(Catalogue& catalogue) {
  const std::string geometricTerm = R"((float4 NL_NV_NH_VH) {
       float NL = NL_NV_NH_VH.x, NV = NL_NV_NH_VH.y, NH = NL_NV_NH_VH.z, VH = NL_NV_NH_VH.w;
       float masking = max(min(NL, NV), 0.5 * VH / (NH + 0.0001));
       float term = min(NL / (NV + 0.0001), 1.0) / max(masking, 1e-20);)";
  catalogue.add({
    {kShaderGeom, R"(float4 krShaderGeom(float3 Nw, float3 Lw, float3 Vw, float3 Hw) {
       return float4(saturate(dot(Nw, Lw)), dot(Nw, Vw), saturate(dot(Nw, Hw)),
                     saturate(dot(Vw, Hw)));
     })"},
    {kDisableBackfaceLighting,
     R"(float4 krDisableBackfaceLighting(float4 NL_NV_NH_VH, float krFace) {
       return float4(krFace < 0.0 ? 0.0 : NL_NV_NH_VH.x, NL_NV_NH_VH.yzw);
     })"},
    // The least roughness keeps the centre of a perfectly sharp highlight from being 0 / 0.
    {kMicrofacetDistribution,
     R"(float krMicrofacetDistribution(float4 NL_NV_NH_VH, float eccentricity) {
       float roughness = max(eccentricity * eccentricity, 1e-6);
       float d = roughness / (1.0 - (1.0 - roughness) * NL_NV_NH_VH.z * NL_NV_NH_VH.z);
       return d * d;
     })", {{kEccentricity, {1}}}},
    {kGeometricTerm, "float krGeometricTerm" + geometricTerm + " return term; }"},
    {kGeometricTermSaturate,
     "float krGeometricTermSaturate" + geometricTerm + " return saturate(term); }"},
    {kFresnelTerm, R"(float krFresnelTerm(float4 NL_NV_NH_VH, float rolloff) {
       float grazing = 1.0 - NL_NV_NH_VH.w;
       float f = grazing * grazing * grazing;
       return f + (1.0 - f) * rolloff;
     })", {{kSpecRollOff, {0}}}},
    {kDGF, "float krDGF(float Din, float Gin, float Fin) { return max(Din * Gin * Fin, 0.0); }"},
  });
}

// Rounding takes the cosine of head-on pixels beyond 1, and a negative base has no power.
void addReflectionTerms(Catalogue& catalogue) {
  catalogue.add({
    // "fresnel" holds base, scale, exponent and maximum.
    {kCustomReflectionTerm, R"(float3 krCustomReflectionTerm(float3 Nw, float3 Vw, float4 fresnel) {
       float grazing = max(1.0 - abs(dot(Nw, Vw)), 1e-30);
       return float3(clamp(fresnel.x + fresnel.y * pow(grazing, fresnel.z), 0.0, fresnel.w));
     })", {{kReflectionTermParameters, {0, 1, 3, 1}}}},
    {kGlossyReflectionTerm, R"(float3 krGlossyReflectionTerm(float3 Nw, float3 Vw) {
       float grazing = saturate(1.0 - abs(dot(Nw, Vw)));
       return float3(min(1.0, 0.17 + 0.83 * pow(grazing, 1.17)));
     })"},
    {kReflectVector,
     "float3 krReflectVector(float3 Nw, float3 Vw) { return 2.0 * dot(Vw, Nw) * Nw - Vw; }"},
    {kUseAnotherGlossCutOff, R"(float krUseAnotherGlossCutOff(float value) {
       return max(1.0 - 5.0 * value, 5.0 / 9.0 * (1.0 - value));
     })"},
  });
}
// clang-format on

void addLightSelector(UString* name, int firstLight) {
  const AutoPtr<AFragment> unusedInstance(
      krQVR::CreateSelectorFragment(name, AParameter::kStruct, "irradiance", u"light", 32,
                                    Intern(u"plumbing"), u"Selects one light from 32", firstLight));
}

}  // namespace

void addLightingFragments(Catalogue& catalogue) {
  addLights(catalogue);
  addHighlightTerms(catalogue);
  addReflectionTerms(catalogue);
  addLightSelector(kLightSelector32, 0);
  addLightSelector(kExtraLightSelector32, 1);  // light 0 is the environment's
  catalogue.addAccumulator(kLightAccumulator,
                           {kScaledDiffuse, kScaledSpecular, kScaledSpecular2, kScaledReflect},
                           AParameter::kFloat3);
}

}  // namespace krDrawBridge::fragments
