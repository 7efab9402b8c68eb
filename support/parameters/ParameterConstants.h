/*
 * Maps integer indices to the texts by which parameters and their values are known, so that code
 * can name a word by enumerator instead of spelling it out. An index goes in through `getValue` or
 * `operator[]`, which pick the text from one array held by the single shared instance.
 * ParameterGroup finds parameters by such an index, and ValueParameter.cpp builds its tables of
 * special names from the enumerators. The computed textures and the file name separator are static
 * and stand apart from that array, so they have no index here.
 */
#pragma once

#include <array>

#include "krString/IString.h"
#include "support/objects/Singleton.h"

namespace krSupport {

// The vocabulary of materials and environments: names of parameters and the words that their
// values use. Hosts keep the indices, so an entry never moves. Any thread may read it.
class ParameterConstants : public Singleton<ParameterConstants> {
 public:
  // Each is its text with a "k" in front and a capital first letter.
  // clang-format off
  enum Index {
    /*   0 */ kAlpha, kAutomatic, kAutomatic2, kAutomaticReversed, kBackplateCloseUp, kBackplateFov,
              // The number at the left of a row is the index of its first entry, and full rows
              // hold ten: kBackplateGainValue is 6 and kBackplateRotation is 9. The compiler does
              // not check these numbers. An entry put in the middle would shift all later ones,
              // and indices kept by a host would then mean other words.
              kBackplateGainValue, kBackplateHorizon, kBackplateHorizontalOffset,
              kBackplateRotation,
    /*  10 */ kBackplateMapping, kBackplateSkyOffset, kBackplateSkyScale, kBackplateSkyTexture,
              kBackplateSunExponent, kBackplateSunTexture, kBackplateTexture, kBackplateTransform,
              kBackplateUVMatrix, kBilinear,
    /*  20 */ kBlendDst, kBlendSrc, kBloomEnable, kBloomIntensity, kBloomSize, kBloomThreshold,
              kBox, kBump, kBumpAngularRepeat, kBumpMap,
    /*  30 */ kBumpProjection, kBumpProjMatrix, kBumpProjMatrixWE, kBumpRepeatU, kBumpRepeatV,
              kBumpScale, kBumpSource, kBumpSwatchSize, kBumpTexture, kBumpUVMatrix,
    /*  40 */ kBumpUVOffset, kBumpUVScale, kCastsShadows, kClamp, kClipbox, kClipplane,
              kClipAxisMajor, kClipAxisMinor, kClipDirection, kClipPosition,
    /*  50 */ kColor, kColorMap, kCompositeColor, kConeAngle, kChecker, kCube, kCustom, kCylinder,
              kDecal, kDecalAngularRepeat,
    /*  60 */ kDecalColor, kDecalInvertTexture, kDecalProjection, kDecalProjMatrix,
              kDecalProjMatrixWE, kDecalRepeatU, kDecalRepeatV, kDecalSource, kDecalSwatchSize,
              kDecalTexture,
    /*  70 */ kDecalUVMatrix, kDiffuse, kDiffuseAngularRepeat, kDiffuseColor, kDiffuseIBL,
              kDiffuseIBLChannelContrastPivot, kDiffuseIBLChannelContrastValue,
              kDiffuseIBLChannelExposureValue, kDiffuseIBLChannelGainColor,
              kDiffuseIBLChannelGainSource,
    /*  80 */ kDiffuseIBLChannelGainValue, kDiffuseIBLChannelGammaValue, kDiffuseIBLChannelSatValue,
              kDiffuseIBLContrastPivot, kDiffuseIBLContrastValue, kDiffuseIBLGainColor,
              kDiffuseIBLGainSource, kDiffuseIBLGainValue, kDiffuseIBLMap, kDiffuseIBLSource,
    /*  90 */ kDiffuseIBLTexture, kDiffuseLight, kDiffuseLightGainValue, kDiffuseProjection,
              kDiffuseProjMatrix, kDiffuseProjMatrixWE, kDiffuseRepeatU, kDiffuseRepeatV,
              kDiffuseSource, kDiffuseSwatchSize,
    /* 100 */ kDiffuseTexture, kDiffuseTextureContrastPivot, kDiffuseTextureContrastValue,
              // kDiffuseTextureGainColor (103) and kDiffuseTextureTintColor (107) are listed in
              // kColorChannelNames of ValueParameter.cpp. A parameter gets its color channel flag
              // there by comparing its name with the word stored here, so a changed word changes
              // which parameters are flagged.
              kDiffuseTextureGainColor, kDiffuseTextureGainSource, kDiffuseTextureGainValue,
              kDiffuseTextureSatValue, kDiffuseTextureTintColor, kDiffuseToneMap, kDiffuseUVMatrix,
    /* 110 */ kDiffuseUVOffset, kDiffuseUVScale, kDirectional, kEccentricity, kEccentricity2,
              kEnvironmentMap, kEquirectangular, kExplicitLightType, kExplicitClipType, kFalse,
    /* 120 */ kFilter, kFlakeColor, kFlakeColor2, kFresnel, kClearCoatFresnel, kGlobal,
              kGlobalAccentLightIntensity, kGlobalIBLContrastPivot, kGlobalIBLContrastValue,
              kGlobalIBLExposureValue,
    /* 130 */ kGlobalIBLGainColor, kGlobalIBLGainSource, kGlobalIBLGainValue, kGlobalIBLGammaValue,
              kGlobalIBLMatrix, kGlobalIBLSatValue, kGlobalPhysicalScale, kGradient, kIbl,
              kIblAndLight,
    /* 140 */ kIblContribution, kIblTone, kImageColor, kImageMapping, kImageTransform, kLatLong,
              kLight, kLightAxisMajor, kLightAxisMinor, kLightColor,
    /* 150 */ kLightDirection, kLightFalloffRange, kLightFalloffRate, kLightingContribution,
              kLightIntensity, kLightIntensityDependency, kLightPosition, kLightVisible, kLinear,
              kLinearMipMapLinear,
    /* 160 */ kLinearMipMapNearest, kLinearizeInput, kLineWeight, kLinkTextures, kLocal, kMagFilter,
              kMarble, kMetallic, kMinFilter, kMirror,
    /* 170 */ kMixed, kNearest, kNearestMipMapLinear, kNoise, kNone, kNoParameters, kNormal,
              kNormalMap, kOcclusionEnable, kOcclusionAttributes,
    /* 180 */ kOcclusionColor, kOcclusionFactor, kOcclusionSource, kOcclusionTexture, kOutlineColor,
              kOutlineEnable, kParameterEditOverride, kPatchState, kPatchStateNotUsed,
              kPatchStateSource,
    /* 190 */ kPatchStateDestination, kPenumbraAngle, kPlanar, kPoint, kNacreneProjection,
              kNacreneProjMatrix, kRadialDropOff, kRayTracingCastShadow,
              // The benchmark names its parameters with the indices 0 to 199, so
              // kRayTracingLightSize, at 199, is the last word it uses.
              kRayTracingLightIllumination, kRayTracingLightSize,
    /* 200 */ kRayTracingMaterialHint, kRayTracingReflectIBLMaps, kRtreceiveshadow, kReflect,
              kReflectAbsorbance, kReflectGlossyRoughness, kReflectGlossyRoughnessEnable,
              kReflectIBLChannelContrastPivot, kReflectIBLChannelContrastValue,
              kReflectIBLChannelExposureValue,
    /* 210 */ kReflectIBLChannelGainColor, kReflectIBLChannelGainSource,
              kReflectIBLChannelGainValue, kReflectIBLChannelGammaValue, kReflectIBLChannelSatValue,
              kReflectIBLGainColor, kReflectIBLGainSource, kReflectIBLGainValue, kReflectIBLMap,
              kReflectIBLSource,
    /* 220 */ kReflectIBLTexture, kReflectReflectLight, kReflectSource, kReflectTexture,
              kReflectType, kReflectValue, kReflectOverride, kRepeat, kReverse, kRolloff,
    /* 230 */ kRolloff2, kRTambientTraceDistance, kRTglobalIlluminationIntensity,
              kShaderImplementation, kShaderType, kShadowReceiveType, kShadowReceiveEnv,
              kShadowReceiveObj, kSided, kSingle,
    /* 240 */ kSolidTechnique, kSolidTechniqueOcclusion, kSourceImage, kSpeckle, kSpecular,
              kSpecularAngularRepeat, kSpecularColor, kSpecularIBL,
              kSpecularIBLChannelContrastPivot, kSpecularIBLChannelContrastValue,
    /* 250 */ kSpecularIBLChannelExposureValue, kSpecularIBLChannelGainColor,
              kSpecularIBLChannelGainSource, kSpecularIBLChannelGainValue,
              kSpecularIBLChannelGammaValue, kSpecularIBLChannelSatValue, kSpecularIBLContrastPivot,
              kSpecularIBLContrastValue, kSpecularIBLGainColor, kSpecularIBLGainSource,
    /* 260 */ kSpecularIBLGainValue, kSpecularIBLMap, kSpecularIBLSource, kSpecularIBLTexture,
              kSpecularLight, kSpecularLightGainValue, kSpecularProjection, kSpecularProjMatrix,
              kSpecularProjMatrixWE, kSpecularRepeatU,
    /* 270 */ kSpecularRepeatV, kSpecularSource, kSpecularSwatchSize, kSpecularTexture,
              kSpecularUVMatrix, kSpecularUVOffset, kSpecularUVScale, kSpecular2, kSpecular2Color,
              kSpecular2Light,
    /* 280 */ kSpecular2LightGainValue, kSpecular2Projection, kSpecular2Source, kSpecular2Texture,
              // kSpecular2Texture, at 283 just above, is in both name tables of
              // ValueParameter.cpp, so a parameter of that name counts as a mipmap name and as a
              // color channel name.
              kSpecular2UVMatrix, kSpecular2UVOffset, kSpecular2UVScale, kSphere, kSpot, kSrc,
    /* 290 */ kTexture, kTile, kTime, kToggle, kTransparency, kTransparencyAbsorbance,
              kTransparencyAbsorbanceColor, kTransparencyAbsorbanceEnabled,
              kTransparencyAbsorbanceOverride, kTransparencyAngularRepeat,
    /* 300 */ kTransparencyColor, kTransparencyInvertTexture, kTransparencyNoHighlights,
              kTransparencyProjection, kTransparencyProjMatrix, kTransparencyProjMatrixWE,
              kTransparencyRefractiveIndex, kTransparencyRepeatU, kTransparencyRepeatV,
              kTransparencySimulateThickness,
    /* 310 */ kTransparencySource, kTransparencySwatchSize, kTransparencyTexture,
              kTransparencyUVMatrix, kTransparencyUVOffset, kTransparencyUVScale,
              kTransparentTechnique, kTransparentTechniqueOcclusion, kTrilinear, kTriplanar,
    /* 320 */ kTrue, kUnifiedBitmap, kUvUnit, kValue, kWave, kWood, kWrapMode, kXriteDiffuse,
              // This row is short, and its last entry, kXriteIsSolid, is 328. A new word can go
              // only after it, as 329, since the earlier indices must stay.
              kXriteIsSolid,
    // Follows the last word and so equals the number of words, 329, as long as no entry is given
    // an explicit value. It is also the position of the spare empty text in `m_words`.
    kCount
  };
  // clang-format on

  // Empty text for an index outside the table.
  const krString::IString& getValue(int index) const {
    // An index from 0 to 328 selects its own word; anything else, such as -1 or 329, is turned
    // into 329, the spare slot. The reference is therefore valid for every int, but a caller that
    // must tell a bad index from a good one has to check the range itself.
    return m_words[index >= 0 && index < kCount ? index : kCount];
  }
  // Goes through the same range check as `getValue`, unlike the subscript of a plain array.
  // `ParameterGroup::getParameterByConstant` passes its index on unchecked and relies on this.
  const krString::IString& operator[](int index) const { return getValue(index); }
  krString::IString getValueLowerCase(int index) const;

  // The textures that are computed, not read from a file. Case matters.
  static constexpr int procedureMapsNumber = 8;
  // Belongs to the class and not to the instance, so it can be used without calling `instance()`.
  // Its length is fixed by the constant above, which has to grow with the list.
  static const krString::IString procedureMaps[procedureMapsNumber];
  static int getProcedureIndex(const krString::IString& name);  // -1 for any other name
  // Zero is a valid index, so the test is for not negative; treating the index itself as a truth
  // value would reject the first map and accept -1.
  static bool isProcedureMap(const krString::IString& name) { return getProcedureIndex(name) >= 0; }

  // Stands between the file names of one value.
  static const krString::IString theFilenameSeparator;
  // Hands out a reference to the static text, so nothing is copied and no instance is needed.
  static const krString::IString& getFilenameSeparator() { return theFilenameSeparator; }

 private:
  // The constructor and destructor are private, so the base needs this to create and destroy the
  // one instance. Other code cannot make a second table.
  friend Singleton;

  // The words must land at the positions of their enumerators, because lookups go by position
  // alone and nothing compares a word with its enumerator.
  ParameterConstants();
  ~ParameterConstants() = default;

  // Holds 330 texts: the words at 0 to 328 and the spare at 329. Without the spare, `getValue`
  // would have no element to refer to for a bad index. The public methods are const or static, so
  // none of them alters the table once it is built.
  std::array<krString::IString, kCount + 1> m_words;  // the last one stays empty
};

}  // namespace krSupport
