// From surface colours to pixel colours: combining, scaling, transparency and adjustments.
#include "drawbridge/fragments/FragmentCatalogue.h"
#include "qvr/FragmentLanguage.h"

namespace krDrawBridge::fragments {
namespace {

// clang-format off
// "isDiscard" is never read: connecting it makes the clipping fragments part of the graph.
void addCombinations(Catalogue& catalogue) {
  // The texts branch on isTransparency because the flag decides what the decal scales. With colour
  // 0.8, opacity 0.5 and decal 0.5, a flag of 1 gives colour 0.4 and alpha 0.25; with 0 the colour
  // stays 0.8 and only alpha drops to 0.25. krCombineExtraColor adds colours but keeps the first
  // alpha. The weights of krCombineColors need not sum to 1: the default of 1 and 1 is a plain
  // sum. A name in a defaults list has to be a parameter of its function, or the check in
  // applySettings fails.
  catalogue.add({
    {kCombine,
     R"(float4 krCombine(float3 finalColor, float opacity, float scDecal, float isTransparency) {
       if (isTransparency == 1.0) return float4(finalColor, opacity) * scDecal;
       return float4(finalColor, opacity * scDecal);
     })", {{kFinalColor, {0, 0, 0}}, {kOpacity, {1}}, {kDecal, {1}}, {kIsTransparency, {0}}}},
    {kCombineNacrene,
     R"(float4 krCombineNacrene(float4 finalColor, float scDecal, float isTransparency) {
       if (isTransparency == 1.0) return finalColor * scDecal;
       return float4(finalColor.rgb, finalColor.a * scDecal);
     })", {{kFinalColor, {0, 0, 0, 1}}, {kDecal, {1}}, {kIsTransparency, {0}}}},
    {kPixelColor, R"(float4 krPixelColor(float4 finalPixelColor, float isDiscard) {
       return finalPixelColor;
     })", {{kFinalPixelColor, {0, 0, 0, 1}}}},
    {kCombineExtraColor,
     R"(float4 krCombineExtraColor(float4 finalPixelColor, float4 finalExtraColor,
                                   float isDiscard) {
       return float4(finalPixelColor.rgb + finalExtraColor.rgb, finalPixelColor.a);
     })", {{kFinalPixelColor, {0, 0, 0, 1}}, {kFinalExtraColor, {0, 0, 0, 1}}}},
    {kCombineColors, R"(float3 krCombineColors(float3 scColor1, float3 scColor2, float2 scWeight) {
       return scColor1 * scWeight.x + scColor2 * scWeight.y;
     })", {{kColor1, {0, 0, 0}}, {kColor2, {0, 0, 0}}, {kWeight, {1, 1}}}},
    {kAddColorContribution,
     R"(float3 krAddColorContribution(float3 surfaceContrib, float3 lightContrib,
                                      float3 accumContrib) {
       return accumContrib + surfaceContrib * lightContrib;
     })", {{kSurfaceContrib, {1, 1, 1}}, {kLightContrib, {0, 0, 0}}, {kAccumContrib, {0, 0, 0}}}},
    {kSurfaceColor, "float4 krSurfaceColor(float3 color) { return float4(color, 1.0); }",
     {{kColor, {1, 1, 1}}}},
    {Intern(u"ColorRed"), "float4 krColorRed() { return float4(1.0, 0.0, 0.0, 1.0); }"},
    {Intern(u"ColorBlue"), "float4 krColorBlue() { return float4(0.0, 0.0, 1.0, 1.0); }"},
  });
}

// The float4 versions scale only rgb and hand alpha on, so they can sit anywhere before the final
// combining without changing coverage. None of them clamps, so factors above 1 give colours above
// 1.
void addScaling(Catalogue& catalogue) {
  // krApplyTransparencyColor works on the complement: a channel of 0.25 with a factor of 0.8 gives
  // 0.8 * 0.75 = 0.6, and a channel of 1 gives 0. krMultiplyAlphaToRGB leaves alpha as it was, so
  // a second pass would darken the colour again.
  catalogue.add({
    {kScaleRGB, R"(float4 krScaleRGB(float4 color, float scScale) {
       return float4(color.rgb * scScale, color.a);
     })", {{kScale, {1}}}},
    {kTintRGB, R"(float4 krTintRGB(float4 scColor1, float3 scColor2) {
       return float4(scColor1.rgb * scColor2, scColor1.a);
     })", {{kColor2, {1, 1, 1}}}},
    {kScaleColor, "float3 krScaleColor(float3 color, float3 scScale) { return scScale * color; }",
     {{kColor, {0, 0, 0}}, {kScale, {1, 1, 1}}}},
    {kInvertColor, "float3 krInvertColor(float3 color) { return 1.0 - color; }"},
    {kApplyColorFactor, R"(float4 krApplyFactor(float4 color, float3 colorFactor) {
       return float4(color.rgb * colorFactor, color.a);
     })"},
    // A surface gives back of its own colour what it doesn't let through, channel by channel.
    {kApplyTransparencyColor, R"(float4 krApplyTransparencyColor(float4 color, float3 colorFactor) {
       return float4(colorFactor * (1.0 - color.rgb), color.a);
     })"},
    {kMultiplyAlphaToRGB, R"(float4 krMultiplyAlphaToRGB(float4 color) {
       return float4(color.rgb * color.a, color.a);
     })"},
  });
}

// These convert between a transparency with one value per channel and a colour with a single
// alpha. Several differ only in what they put into alpha, so swapping one for another changes the
// blending and not the visible hue.
void addTransparency(Catalogue& catalogue) {
  // Value and hue split a transparency so that it can be rebuilt: (0.2, 0.5, 0.3) has the strength
  // 0.5, which gives alpha 0.5 and the hue (0.4, 1, 0.6), and hue times strength is the colour
  // again. krTransparencyDecal fades to white, meaning fully clear, where the decal is absent: a
  // channel of 0.2 at decal alpha 0.25 gives 0.75 + 0.05 = 0.8. BlendReflectAlpha reads only the x
  // of the reflectivity; 0.5 and 0.4 give 1 - 0.5 * 0.6 = 0.7. The smallest channel in
  // krInvertColorMinAlpha equals 1 minus the largest inverted one.
  catalogue.add({
    {kTransparencyValue, R"(float4 krTransparencyValue(float4 color) {
       return float4(color.rgb, 1.0 - max(max(color.r, color.g), color.b));
     })"},
    {kTransparencyValueAlpha,
     "float4 krTransparencyValueAlpha(float4 color) { return float4(color.rgb, 1.0); }"},
    // The colour at full strength; white for black.
    {kTransparencyHue, R"(float4 krTransparencyHue(float4 color) {
       float strength = max(max(color.r, color.g), color.b);
       return float4(strength > 0.0 ? color.rgb / strength : float3(1.0), 1.0);
     })"},
    {kTransparencyDecal,
     R"(float4 krTransparencyDecal(float4 transparencyFinalColor, float decalAlpha) {
       return float4(1.0 - decalAlpha + decalAlpha * transparencyFinalColor.rgb, 1.0);
     })", {{kTransparencyFinalColor, {1, 1, 1, 1}}, {kDecalAlpha, {1}}}},
    {kBlendReflectAlpha, R"(float BlendReflectAlpha(float3 reflectivity, float diffuseAlpha) {
       return 1.0 - (1.0 - reflectivity.x) * (1.0 - diffuseAlpha);
     })", {{kReflectivityFactor, {1, 1, 1}}, {kDiffuseAlpha, {1}}}},
    {kInvertColorAlpha, "float4 krInvertColorAlpha(float4 color) { return 1.0 - color; }"},
    {kInvertColorMinAlpha, R"(float4 krInvertColorMinAlpha(float4 color) {
       return float4(1.0 - color.rgb, min(min(color.r, color.g), color.b));
     })"},
    {kColorMultiAlpha,
     "float4 krColorMultiAlpha(float4 color) { return float4(color.rgb * color.a, color.a); }"},
    {kInvertAlpha,
     "float4 krInvertAlpha(float4 color) { return float4(color.rgb, 1.0 - color.a); }"},
    {kAlphaToOne, "float4 krAlphaToOne(float4 color) { return float4(color.rgb, 1.0); }"},
  });
}

// Apart from krDesaturate, the defaults here leave a colour between 0 and 1 as it is, so an
// adjustment with nothing connected to its settings has no effect.
void addAdjustments(Catalogue& catalogue) {
  // Both occlusion functions work on the distance to white: colour 0.4 with occlusion colour 0.5,
  // or with factor 0.5, becomes 0.7. Contrast moves a colour away from the pivot: 0.6 with pivot
  // 0.5 and factor 2 gives 0.7, and factor 0 gives the flat pivot. The luminance factors sum to 1,
  // so greys keep their brightness. krSaturate needs the grey version as a second input; a
  // saturation of 0 gives that grey, and above 1 it overshoots the original colour.
  catalogue.add({
    {kAdjustOcclusionColor, R"(float3 krAdjustOcclusionColor(float3 color, float3 occlusionColor) {
       return 1.0 - (1.0 - occlusionColor) * (1.0 - color);
     })", {{kOcclusionColor, {0, 0, 0}}}},
    {kAdjustOcclusionFactor,
     R"(float3 krAdjustOcclusionFactor(float3 color, float occlusionFactor) {
       return saturate(1.0 - occlusionFactor * (1.0 - color));
     })", {{kOcclusionFactor, {1}}}},
    // The contrast is a pivot and a factor.
    {kApplyContrast, R"(float3 krApplyContrast(float3 color, float2 contrast) {
       return lerp(contrast.rrr, color, contrast.y);
     })", {{kContrast, {0.5, 1}}}},
    {kApplyGain, "float3 krApplyGain(float3 color, float3 gain) { return color * gain; }",
     {{kGain, {1, 1, 1}}}},
    // The default is the luminance of Rec. 709.
    {kDesaturate, R"(float3 krDesaturate(float3 color, float3 luminanceFactors) {
       return float3(dot(color, luminanceFactors));
     })", {{kLuminanceFactors, {0.2125f, 0.7154f, 0.0721f}}}},
    {kSaturate, R"(float3 krSaturate(float3 color, float3 desaturatedColor, float saturation) {
       return lerp(desaturatedColor, color, saturation);
     })", {{kSaturation, {1}}}},
  });
}

// Fades from the scene to a picture or a colour.
void addFadeOut(Catalogue& catalogue) {
  // The same pointers name the fragments in the table and find them again for the graph below.
  UString *const textureName = Intern(u"krFadeTexture"), *const blendName = Intern(u"krFadeBlend");
  // A fadeFactor of 0 keeps the scene and 1 shows only the target: scene 0.2, target 1 and factor
  // 0.25 give 0.4. The result is opaque whatever alpha the scene holds.
  catalogue.add({
    {textureName,
     R"(float3 krFadeTexture(float3 U0, texture2D fadeOutMap, sampler2D fadeOutSampler) {
       return tex2D(fadeOutSampler, U0.xy).rgb;
     })", {}, kCgTarget},
    {blendName,
     R"(float4 krFadeBlend(float3 U0, texture2D sceneMap, sampler2D sceneSampler,
                           float3 fadeTextureChannel, float3 fadeOutColor, bool useFadeColor,
                           float fadeFactor) {
       float3 target = useFadeColor ? fadeOutColor : fadeTextureChannel;
       return float4(lerp(tex2D(sceneSampler, U0.xy).rgb, target, fadeFactor), 1.0);
     })", {}, kCgTarget},
  });
  // These refer to the fragments by name, so both have to be in the catalogue by now.
  const krQVR::krFragment texture(textureName), blend(blendName);
  // The text has to match the parameter name in the source of krFadeBlend, since inputs are named
  // after the parameters.
  texture[0] >> blend(Intern(u"fadeTextureChannel"));
  // The blend is the root and the picture is reached only through the connection above, so that
  // has to be made first.
  Catalogue::addGraph(kFadeOut, *blend, false);
}
// clang-format on

}  // namespace

// None of these groups connects to a fragment of another, so a new one can go anywhere in the
// list.
void addColorFragments(Catalogue& catalogue) {
  addCombinations(catalogue);
  addScaling(catalogue);
  addTransparency(catalogue);
  addAdjustments(catalogue);
  addFadeOut(catalogue);
}

}  // namespace krDrawBridge::fragments
