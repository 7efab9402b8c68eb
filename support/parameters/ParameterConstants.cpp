#include "support/parameters/ParameterConstants.h"

#include <algorithm>

namespace krSupport {

using krString::IString;

namespace {

// clang-format off
constexpr const char16_t* kWords[] = {
  /*   0 */ u"alpha", u"automatic", u"automatic2", u"automaticReversed", u"backplateCloseUp",
            u"backplateFov", u"backplateGainValue", u"backplateHorizon",
            u"backplateHorizontalOffset", u"backplateRotation",
  /*  10 */ u"backplateMapping", u"backplateSkyOffset", u"backplateSkyScale",
            u"backplateSkyTexture", u"backplateSunExponent", u"backplateSunTexture",
            u"backplateTexture", u"backplateTransform", u"backplateUVMatrix", u"bilinear",
  /*  20 */ u"blendDst", u"blendSrc", u"bloomEnable", u"bloomIntensity", u"bloomSize",
            u"bloomThreshold", u"box", u"bump", u"bumpAngularRepeat", u"bumpMap",
  /*  30 */ u"bumpProjection", u"bumpProjMatrix", u"bumpProjMatrixWE", u"bumpRepeatU",
            u"bumpRepeatV", u"bumpScale", u"bumpSource", u"bumpSwatchSize", u"bumpTexture",
            u"bumpUVMatrix",
  /*  40 */ u"bumpUVOffset", u"bumpUVScale", u"castsShadows", u"Clamp", u"clipbox", u"clipplane",
            u"clipAxisMajor", u"clipAxisMinor", u"clipDirection", u"clipPosition",
  /*  50 */ u"color", u"colorMap", u"CompositeColor", u"coneAngle", u"Checker", u"cube", u"custom",
            u"cylinder", u"decal", u"decalAngularRepeat",
  /*  60 */ u"decalColor", u"decalInvertTexture", u"decalProjection", u"decalProjMatrix",
            u"decalProjMatrixWE", u"decalRepeatU", u"decalRepeatV", u"decalSource",
            u"decalSwatchSize", u"decalTexture",
  /*  70 */ u"decalUVMatrix", u"diffuse", u"diffuseAngularRepeat", u"diffuseColor", u"diffuseIBL",
            u"diffuseIBLChannelContrastPivot", u"diffuseIBLChannelContrastValue",
            u"diffuseIBLChannelExposureValue", u"diffuseIBLChannelGainColor",
            u"diffuseIBLChannelGainSource",
  /*  80 */ u"diffuseIBLChannelGainValue", u"diffuseIBLChannelGammaValue",
            u"diffuseIBLChannelSatValue", u"diffuseIBLContrastPivot", u"diffuseIBLContrastValue",
            u"diffuseIBLGainColor", u"diffuseIBLGainSource", u"diffuseIBLGainValue",
            u"diffuseIBLMap", u"diffuseIBLSource",
  /*  90 */ u"diffuseIBLTexture", u"diffuseLight", u"diffuseLightGainValue", u"diffuseProjection",
            u"diffuseProjMatrix", u"diffuseProjMatrixWE", u"diffuseRepeatU", u"diffuseRepeatV",
            u"diffuseSource", u"diffuseSwatchSize",
  /* 100 */ u"diffuseTexture", u"diffuseTextureContrastPivot", u"diffuseTextureContrastValue",
            u"diffuseTextureGainColor", u"diffuseTextureGainSource", u"diffuseTextureGainValue",
            u"diffuseTextureSatValue", u"diffuseTextureTintColor", u"diffuseToneMap",
            u"diffuseUVMatrix",
  /* 110 */ u"diffuseUVOffset", u"diffuseUVScale", u"directional", u"eccentricity",
            u"eccentricity2", u"environmentMap", u"equirectangular", u"explicitLightType",
            u"explicitClipType", u"false",
  /* 120 */ u"filter", u"flakeColor", u"flakeColor2", u"fresnel", u"clearCoatFresnel", u"global",
            u"globalAccentLightIntensity", u"globalIBLContrastPivot", u"globalIBLContrastValue",
            u"globalIBLExposureValue",
  /* 130 */ u"globalIBLGainColor", u"globalIBLGainSource", u"globalIBLGainValue",
            u"globalIBLGammaValue", u"globalIBLMatrix", u"globalIBLSatValue",
            u"globalPhysicalScale", u"Gradient", u"ibl", u"iblAndLight",
  /* 140 */ u"iblContribution", u"iblTone", u"imageColor", u"imageMapping", u"imageTransform",
            u"latLong", u"light", u"lightAxisMajor", u"lightAxisMinor", u"lightColor",
  /* 150 */ u"lightDirection", u"lightFalloffRange", u"lightFalloffRate", u"lightingContribution",
            u"lightIntensity", u"lightIntensityDependency", u"lightPosition", u"lightVisible",
            u"Linear", u"LinearMipMapLinear",
  /* 160 */ u"LinearMipMapNearest", u"LinearizeInput", u"lineWeight", u"linkTextures", u"local",
            u"magFilter", u"Marble", u"metallic", u"minFilter", u"Mirror",
  /* 170 */ u"mixed", u"Nearest", u"NearestMipMapLinear", u"Noise", u"none", u"noParameters",
            u"normal", u"normalMap", u"occlusionEnable", u"occlusionAttributes",
  /* 180 */ u"occlusionColor", u"occlusionFactor", u"occlusionSource", u"occlusionTexture",
            u"outlineColor", u"outlineEnable", u"parameterEditOverride", u"patchState",
            u"patchStateNotUsed", u"patchStateSource",
  /* 190 */ u"patchStateDestination", u"penumbraAngle", u"planar", u"point", u"nacreneProjection",
            u"nacreneProjMatrix", u"radialDropOff", u"RayTracingCastShadow",
            u"RayTracingLightIllumination", u"RayTracingLightSize",
  /* 200 */ u"RayTracingMaterialHint", u"RayTracingReflectIBLMaps", u"rtreceiveshadow", u"reflect",
            u"reflectAbsorbance", u"reflectGlossyRoughness", u"reflectGlossyRoughnessEnable",
            u"reflectIBLChannelContrastPivot", u"reflectIBLChannelContrastValue",
            u"reflectIBLChannelExposureValue",
  /* 210 */ u"reflectIBLChannelGainColor", u"reflectIBLChannelGainSource",
            u"reflectIBLChannelGainValue", u"reflectIBLChannelGammaValue",
            u"reflectIBLChannelSatValue", u"reflectIBLGainColor", u"reflectIBLGainSource",
            u"reflectIBLGainValue", u"reflectIBLMap", u"reflectIBLSource",
  /* 220 */ u"reflectIBLTexture", u"reflectReflectLight", u"reflectSource", u"reflectTexture",
            u"reflectType", u"reflectValue", u"reflectOverride", u"Repeat", u"reverse", u"rolloff",
  /* 230 */ u"rolloff2", u"RTambientTraceDistance", u"RTglobalIlluminationIntensity",
            u"shaderImplementation", u"shaderType", u"shadowReceiveType", u"shadowReceiveEnv",
            u"shadowReceiveObj", u"sided", u"single",
  /* 240 */ u"SolidTechnique", u"SolidTechniqueOcclusion", u"sourceImage", u"Speckle", u"specular",
            u"specularAngularRepeat", u"specularColor", u"specularIBL",
            u"specularIBLChannelContrastPivot", u"specularIBLChannelContrastValue",
  /* 250 */ u"specularIBLChannelExposureValue", u"specularIBLChannelGainColor",
            u"specularIBLChannelGainSource", u"specularIBLChannelGainValue",
            u"specularIBLChannelGammaValue", u"specularIBLChannelSatValue",
            u"specularIBLContrastPivot", u"specularIBLContrastValue", u"specularIBLGainColor",
            u"specularIBLGainSource",
  /* 260 */ u"specularIBLGainValue", u"specularIBLMap", u"specularIBLSource", u"specularIBLTexture",
            u"specularLight", u"specularLightGainValue", u"specularProjection",
            u"specularProjMatrix", u"specularProjMatrixWE", u"specularRepeatU",
  /* 270 */ u"specularRepeatV", u"specularSource", u"specularSwatchSize", u"specularTexture",
            u"specularUVMatrix", u"specularUVOffset", u"specularUVScale", u"specular2",
            u"specular2Color", u"specular2Light",
  /* 280 */ u"specular2LightGainValue", u"specular2Projection", u"specular2Source",
            u"specular2Texture", u"specular2UVMatrix", u"specular2UVOffset", u"specular2UVScale",
            u"sphere", u"spot", u"src",
  /* 290 */ u"texture", u"Tile", u"time", u"toggle", u"transparency", u"transparencyAbsorbance",
            u"transparencyAbsorbanceColor", u"transparencyAbsorbanceEnabled",
            u"transparencyAbsorbanceOverride", u"transparencyAngularRepeat",
  /* 300 */ u"transparencyColor", u"transparencyInvertTexture", u"transparencyNoHighlights",
            u"transparencyProjection", u"transparencyProjMatrix", u"transparencyProjMatrixWE",
            u"transparencyRefractiveIndex", u"transparencyRepeatU", u"transparencyRepeatV",
            u"transparencySimulateThickness",
  /* 310 */ u"transparencySource", u"transparencySwatchSize", u"transparencyTexture",
            u"transparencyUVMatrix", u"transparencyUVOffset", u"transparencyUVScale",
            u"TransparentTechnique", u"TransparentTechniqueOcclusion", u"trilinear", u"triplanar",
  /* 320 */ u"true", u"UnifiedBitmap", u"uvUnit", u"value", u"Wave", u"Wood", u"wrapMode",
            u"xriteDiffuse", u"xriteIsSolid",
};
// clang-format on
static_assert(std::size(kWords) == ParameterConstants::kCount);

}  // namespace

const IString ParameterConstants::procedureMaps[] = {u"Checker", u"Gradient", u"Marble", u"Noise",
                                                     u"Speckle", u"Tile",     u"Wave",   u"Wood"};
const IString ParameterConstants::theFilenameSeparator = u"|";

ParameterConstants::ParameterConstants() { std::ranges::copy(kWords, m_words.begin()); }

IString ParameterConstants::getValueLowerCase(int index) const {
  return IString(getValue(index)).toLowerCase();
}

int ParameterConstants::getProcedureIndex(const IString& name) {
  for (int i = 0; i < procedureMapsNumber; ++i)
    if (name == procedureMaps[i]) return i;
  return -1;
}

}  // namespace krSupport
