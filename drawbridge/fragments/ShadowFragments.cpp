// How shadows get into a material. A shadow is the share of the light that arrives.
#include "drawbridge/fragments/FragmentCatalogue.h"
#include "krOS/AppOutput.h"
#include "qvr/FragmentLanguage.h"

namespace krDrawBridge::fragments {
namespace {

// The shadower of the environment light: its map holds the finished shadow, not depths.
void addEnvironmentShadower(Catalogue& catalogue) {
  UString* const lookupName = Intern(u"krShadowELGS");
  // clang-format off
  catalogue.add(Function{lookupName,
    R"(float krShadowSimple(texture2D shadowMap, sampler2D shadowSamp, float4 Pl) {
       float3 p = Pl.xyz / Pl.w;
       float shadow = tex2D(shadowSamp, float2(0.5, -0.5) * p.xy + 0.5).r;
       return abs(p.x) < 1.0 && abs(p.y) < 1.0 && p.z > 0.0 && p.z < 1.0 ? shadow : 1.0;
     })", {}, kCgTarget});
  // clang-format on

  UString* const positionName = Intern(u"lightSpacePosition");
  if (!ObjModel::Factory().Contains(positionName)) {
    krOS::AppOutput::getInstance().error(
        "The graphics toolkit is not started, \"krShadowerELGS\" is left out.\n");
    return;
  }
  const krQVR::krFragment position(positionName), lookup(lookupName), color(kShadowColorCombine);
  position[0] >> lookup(Intern(u"Pl"));
  lookup[0] >> color(kShadowIn);
  FragmentGraph* const graph = Catalogue::addGraph(kShadowerELGS, *color, true);
  graph->KindNumber(kBuildingBlockKind);
  graph->AddKeyword(Intern(u"light"));
  graph->AddKeyword(Intern(u"shadowShader"));
}

}  // namespace

void addShadowFragments(Catalogue& catalogue) {
  // clang-format off
  catalogue.add({
    // Keeps a shadow inside the cone of its spot light.
    {kSpotShadowAtten,
     R"(float krSpotShadowAtten(float shadowAttenIn, float3 position, float3 direction,
                                float2 coneCosIO, float3 Pw) {
       float cosine = saturate(dot(unit(position - Pw), -direction));
       float cone = coneCosIO.x > coneCosIO.y ? smoothstep(coneCosIO.y, coneCosIO.x, cosine)
                                              : float(cosine > coneCosIO.y);
       return 1.0 - cone * (1.0 - shadowAttenIn);
     })", {{kShadowAttenIn, {1}, kNotSharable}, {kLightPosition, {0, 0, 0}, kNotSharable},
           {kLightDirection, {0, 0, 1}, kNotSharable}, {kLightConeCosIO, {0, 0}}}},
    // In ground shadow mode 2 the shadow is left out.
    {kShadowToAlpha,
     R"(float4 krShadowToAlpha(float3 shadowIn, float4 color, float groundshadowmode) {
       float light = groundshadowmode == 2.0 ? 1.0 : dot(shadowIn, float3(0.299, 0.587, 0.114));
       return float4(color.rgb, 1.0 - light);
     })", {{kShadowIn, {1, 1, 1}, kNotSharable}, {kColor, {0, 0, 0, 1}, kNotSharable}}},
    // In mode 1 only the shadow is drawn, with its strength as alpha.
    {kCombineGroundColor,
     R"(float4 krGroundColorSelector(float groundshadowmode, float3 color,
                                     float3 GPUenvShadowColor, float factor) {
       if (groundshadowmode == 1.0) return float4(GPUenvShadowColor, factor);
       return float4(lerp(color, GPUenvShadowColor, factor), 1.0);
     })", {{kGPUEnvShadowColor, {0, 0, 0}}}},
  });
  // clang-format on
  addEnvironmentShadower(catalogue);
}

}  // namespace krDrawBridge::fragments
