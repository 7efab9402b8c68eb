// Measured paints, and the sparkle of metallic flakes.
#include "drawbridge/fragments/FragmentCatalogue.h"

namespace krDrawBridge::fragments {
namespace {

// clang-format off
void addMeasuredPaint(Catalogue& catalogue) {
  catalogue.add({
    // Measured paint has no direction of its own, so its tangents follow the view.
    {kXRiteTangent, R"(float3 xriteTangent(float3 Nm, float4x4 viewinverse) {
       return unit(cross(Nm, viewinverse[0].xyz));
     })", {}, kCgTarget},
    {kXRiteBinormal, "float3 xriteBinormal(float3 Nm, float3 Tm) { return cross(Nm, Tm); }"},
    {kXRiteFresnel,
     R"(float xriteFresnel(float4 fresnel, float3 Tm, float3 Bm, float3 Nm, float3 Pm,
                           float3 worldcameraposition, float4x4 worldinverse) {
       float3 toEye = mul(worldinverse, float4(worldcameraposition, 1.0)).xyz - Pm;
       float3 local = unit(float3(dot(toEye, Tm), dot(toEye, Bm), dot(toEye, Nm)));
       float grazing = max(1.0 - saturate(local.z), 1e-30);
       return min(fresnel.w, fresnel.x + pow(grazing, fresnel.z) * fresnel.y);
     })", {}, kCgTarget},
    {kNormalizedM2W, R"(float3 normalizedM2W(float3 f3, float4x4 world) {
       return unit(mul(world, float4(f3, 0.0)).xyz);
     })", {}, kCgTarget},
    // The same function as the next, for a picture that stays linear.
    {kXRiteR709,
     R"(float3 xriteR709tosRGB(float3 envDiffuse, float3 xriteDiffuse, float diffIntensity) {
       return envDiffuse * xriteDiffuse * diffIntensity;
     })", {{kDiffIntensity, {1}}}},
    {kXRiteR709tosRGB,
     R"(float3 xriteR709tosRGB(float3 envDiffuse, float3 xriteDiffuse, float diffIntensity) {
       float3 light = envDiffuse * xriteDiffuse * diffIntensity;
       float3 curved = 1.055 * pow(max(light, 0.0), float3(1.0 / 2.4)) - 0.055;
       return lerp(curved, 12.92 * light, step(light, float3(0.0031308)));
     })", {{kDiffIntensity, {1}}}},
    {kXRiteCombine,
     R"(float4 xriteCombine(float3 flakeContrib, float3 exrad, float3 reflectedColor, float fres,
                            float exposure) {
       return float4(lerp(exrad + flakeContrib, reflectedColor, fres) * exposure, 1.0);
     })", {{kFlakeContrib, {0, 0, 0}}, {kExposure, {1}}}},
  });
}

// Takes the mean over the grid of flakes that a pixel covers; the first row and column count only
// in part. Each flake mirrors the environment about a normal from the flake texture. `area` gives
// the pixel's size in flakes, `counts` the cells along each side from the size `covered`.
Function flakeGenerator(UString* name, const std::string& area, const std::string& counts) {
  return {name,
    R"(float3 flakeGenerator(textureCUBE specularCube, samplerCUBE specularCubeSampler,
                             textureCUBE reflectCube, samplerCUBE reflectCubeSampler,
                             texture2D flakeNormalTexture, sampler2D flakeNormalTextureSampler,
                             float3 Pm, float3 Tw, float3 Bw, float3 Nw, float fres, float3 Pw,
                             float3 worldcameraposition, float4 flakeColor, float4 flakeColor2,
                             float flakeFactor, float flakeSize, float maxFlakes,
                             float dd2ByFlakeSize, float coarseness, float specIntensity,
                             float diffIntensity, float contributionFactor, float4x4 world,
                             float4x4 worldview) {)" + area + R"(
       float2 covered = min(area, maxFlakes) * flakeFactor;
       float2 firstShare = frac(covered);
       float2 counts = )" + counts + R"(;
       float2 origin = float2(Pw.x, floor(Pw.y * 128.0) / 8.0 + frac(Pw.z)) * flakeFactor;
       float3 toEye = worldcameraposition - Pw;
       float3 specular = float3(0.0), diffuse = float3(0.0);
       float total = 0.0;
       for (float x = 0.0; x < counts.x; x += 1.0)
         for (float y = 0.0; y < counts.y; y += 1.0) {
           float weight = (x == 0.0 ? firstShare.x : 1.0) * (y == 0.0 ? firstShare.y : 1.0);
           total += weight;
           float2 uv = origin + float2(x, y) * flakeSize;
           float3 n = tex2D(flakeNormalTextureSampler, float2(uv.x, 1.0 - uv.y)).rgb;
           n = n * float3(2.0, 2.0, 1.0) - float3(1.0, 1.0, 0.0);
           float3 R = -reflect(toEye, n.x * Tw + n.y * Bw + n.z * Nw);
           float3 direction = float3(R.x, R.z, -R.y);

           float3 sharp = texCUBE(reflectCubeSampler, direction).rgb * specIntensity;
           float mean = (sharp.r + sharp.g + sharp.b) / 3.0;
           float3 glint = mean <= 1.0 ? float3(mean * mean * mean * mean) : sharp;
           if (n.z > contributionFactor) specular += weight * glint;

           float3 blurred = texCUBE(specularCubeSampler, direction).rgb;
           mean = min((blurred.r + blurred.g + blurred.b) / 3.0, 1.0);
           diffuse += weight * mean * mean * mean * mean;
         }
       if (total == 0.0) return float3(0.0);
       float throughCoat = 1.0 - fres;
       specular *= flakeColor.rgb * throughCoat * throughCoat * throughCoat;
       diffuse *= flakeColor2.rgb * diffIntensity;
       return lerp(diffuse, specular, coarseness) / total;
     })",
    {{kDD2ByFlakeSize, {3.6203866f}}, {kDiffIntensity, {1}}, {kContributionFactor, {0.75}}},
    kCgTarget};
}
// clang-format on

}  // namespace

void addFlakeFragments(Catalogue& catalogue) {
  addMeasuredPaint(catalogue);
  catalogue.add(
      flakeGenerator(kFlakeGenerator, "float2 area = float2(dd2ByFlakeSize);", "float2(4.0)"));
  // The numbers come from files, so the loops are cut at 64 flakes a side, as in the ray tracer.
  catalogue.add(flakeGenerator(kFlakeGeneratorFull, R"(
       float2 inView = mul(float3x3(worldview), Pm).xy;
       float2 area = 0.4 * float2(length(ddx(inView)), length(ddy(inView))) / flakeSize;)",
                               "min(ceil(covered), 64.0)"));
}

}  // namespace krDrawBridge::fragments
