#include "drawbridge/effects/workers/EFWorker.h"

#include <algorithm>
#include <cmath>

#include "base/krLinear/tolerances.h"

namespace krDrawBridge {
namespace {

constexpr NamedCode kNormalModes[] = {{u"reverse", code::kReverse},
                                      {u"automatic", code::kAutomatic},
                                      {u"automaticreversed", code::kAutomatic}};
constexpr NamedCode kSides[] = {{u"single", code::kFalse}};
constexpr NamedCode kLightTypes[] = {{u"none", code::kNone},
                                     {u"point", code::kPoint},
                                     {u"spot", code::kSpot},
                                     {u"linear", code::kLinear}};
constexpr NamedCode kClipKinds[] = {{u"clipbox", code::kClipBox}};

void classifyOcclusion(EffectCreationData& data, const ParametersRef& values) {
  const float factor = groupValueOr(values, u"occlusionFactor", 1.f);
  const auto color = groupValueOr(values, u"occlusionColor", vec3<float>{0, 0, 0});
  const bool darkens =
      lookupCode(values, u"occlusionEnable", kBooleans, code::kTrue) == code::kTrue &&
      factor != 0 && color != vec3<float>{1, 1, 1};
  const int source =
      darkens ? lookupCode(values, u"occlusionSource", kSources, code::kNone) : code::kNone;
  data.setChannelValue(channel::kOcclusion, property::kSource, source);
  data.setChannelValue(channel::kOcclusion, property::kHasFactor, source && factor != 1);
  data.setChannelValue(channel::kOcclusion, property::kHasColor,
                       source && color != vec3<float>{0, 0, 0});
}

void classifyClips(EffectCreationData& data, const ParametersRef& values) {
  const int count = std::clamp(groupValueOr(values, u"totalClipLights", 0), 0, channel::kMaxClips);
  data.setChannelValue(setting::kClipCount, count);
  for (int i = 0; i < count; ++i)
    data.setChannelValue(
        channel::kFirstClip + i, property::kClipKind,
        lookupCode(values, withTwoDigits(u"explicitClipType", i), kClipKinds, code::kClipPlane));
}

void classifyTone(EffectCreationData& data, const ParametersRef& values) {
  data.setChannelValue(setting::kEnvironmentTone, code::kTrue);
  for (const int index :
       {channel::kDiffuseTone, channel::kDiffuse, channel::kSpecular, channel::kReflect}) {
    const IString& name = getChannelName(index);
    const float contrast = groupValueOr(values, name + u"IBLContrast", vec2<float>{1, 1}).y;
    data.setChannelValue(index, property::kHasContrast,
                         std::abs(contrast - 1) >= krLinear::epsilonTolFlt);
    data.setChannelValue(index, property::kHasGain, true);
    data.setChannelValue(index, property::kColorize,
                         groupValueOr(values, name + u"IBLColorize", false));
    data.setChannelValue(index, property::kHasSaturation,
                         groupValueOr(values, name + u"IBLSaturation", 1.f) != 1);
  }
}

}  // namespace

krScene::Appearance::Material EFWorker::layerMaterial(const krScene::Appearance& appearance,
                                                      int layer) {
  if (layer == 0) return appearance.getMaterial();
  return appearance.isLayerVisible(layer - 1) ? appearance.getLayerMaterial(layer - 1) : nullptr;
}

bool EFWorker::isAssetType(const IString& materialType) {
  return viewOf(materialType).find(u"NcrMaterial") != std::u16string_view::npos;
}

bool EFWorker::isLegacyType(const IString& materialType) {
  for (const char16_t* prefix : {u"LumiVist", u"Q7T", u"TPF", u"Imported"})
    if (viewOf(materialType).starts_with(prefix)) return true;
  return false;
}

bool EFWorker::isUnlitType(const IString& materialType) {
  return viewOf(materialType).starts_with(u"Unlit") ||
         viewOf(materialType).starts_with(u"Q7T::Unlit");
}

bool EFWorker::isLocatorType(const IString& materialType) {
  return viewOf(materialType).find(u"Locator") != std::u16string_view::npos;
}

void EFWorker::takeLayer(EffectCreationData& data, int layer) {
  const AppearanceRef appearance = data.getAppearance();
  data.setParameters(layer == 0 ? appearance->getParameters()
                                : appearance->getLayerParameters(layer - 1));
  data.setMaterial(layerMaterial(*appearance, layer));
  data.setLayer(layer > 0);
}

DataRef EFWorker::createData(AppearanceRef appearance, int layer, ParametersRef) {
  const DataRef data = new EffectCreationData(appearance, false);
  takeLayer(*data, layer);
  return data;
}

SchemeDataRef EFWorker::createGraphicSchemeData(AppearanceRef appearance) {
  const SchemeDataRef request = new GraphicSchemeCreationData(appearance);
  for (int layer = 1; layer <= appearance->getLayerMaterialCount(); ++layer)
    if (const auto material = layerMaterial(*appearance, layer))
      if (isAssetType(material->getType())) request->setUseIBL(true);
  return request;
}

void EFWorker::classify(EffectCreationData& data, unsigned features) {
  const ParametersRef values = data.getParameters();
  if (features & feature::kOcclusion) classifyOcclusion(data, values);
  if (features & feature::kFacing) {
    data.setChannelValue(setting::kNormalMode,
                         lookupCode(values, u"normal", kNormalModes, code::kNormal));
    data.setChannelValue(setting::kTwoSided, lookupCode(values, u"sided", kSides, code::kTrue));
  }
  if (features & feature::kLightType)
    data.setChannelValue(channel::kExplicitLight, property::kLightType,
                         lookupCode(values, u"explicitLightType", kLightTypes, code::kDirectional));
  if (features & feature::kShadows)
    data.setChannelValue(channel::kDiffuse, property::kShadowReceive, shadowReceiveCode(values));
  if (features & feature::kClips) classifyClips(data, values);
  if (features & feature::kEnvironment) classifyTone(data, values);
}

}  // namespace krDrawBridge
