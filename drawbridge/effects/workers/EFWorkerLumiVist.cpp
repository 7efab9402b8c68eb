#include "drawbridge/effects/workers/EFWorkerLumiVist.h"

#include <algorithm>

#include "base/krOS/Environment.h"
#include "drawbridge/effects/workers/LegacyGraphs.h"

namespace krDrawBridge {
namespace {

constexpr int kSurfaceChannels[] = {channel::kDiffuse, channel::kSpecular, channel::kTransparency,
                                    channel::kBump};

constexpr NamedCode kDiffuseSources[] = {{u"texture", code::kTexture}};
constexpr NamedCode kAlphaSources[] = {
    {u"alpha", code::kAlpha}, {u"color", code::kColor}, {u"texture", code::kTexture}};
constexpr NamedCode kToneMaps[] = {{u"value", code::kTrue}};
constexpr NamedCode kReflectSources[] = {{u"value", code::kValue}, {u"fresnel", code::kFresnel}};
constexpr NamedCode kReflectedPictures[] = {{u"environmentmap", code::kEnvironmentMap},
                                            {u"texture", code::kTexture}};
constexpr NamedCode kReflectTypes[] = {{u"metallic", code::kMetallic},
                                       {u"custom", code::kCustomReflection}};
constexpr NamedCode kProjections[] = {{u"planar", code::kPlanar},
                                      {u"triplanar", code::kTriplanar},
                                      {u"cylinder", code::kCylinder},
                                      {u"equirectangular", code::kEquirectangular}};

constexpr struct {
  const char16_t* name;
  CodeTable table;
  int otherwise, channel, property;
} kProperties[] = {
    {u"diffuseToneMap", kToneMaps, code::kFalse, channel::kDiffuseTone, property::kSource},
    {u"diffuseSource", kDiffuseSources, code::kColor, channel::kDiffuse, property::kSource},
    {u"specularSource", kSources, code::kNone, channel::kSpecular, property::kSource},
    {u"specular2Source", kSources, code::kNone, channel::kSpecular2, property::kSource},
    {u"reflectSource", kReflectSources, code::kNone, channel::kReflect, property::kEnvironment},
    {u"reflectIBLSource", kReflectedPictures, code::kNone, channel::kReflect,
     property::kEnvironmentSource},
    {u"reflectType", kReflectTypes, code::kNormalReflection, channel::kReflect,
     property::kReflectType},
    {u"bumpSource", kSources, code::kNone, channel::kBump, property::kSource},
    {u"transparencySource", kAlphaSources, code::kColor, channel::kTransparency, property::kSource},
    {u"transparencyInvertTexture", kBooleans, code::kFalse, channel::kTransparency,
     property::kInvert},
};

void classifyPlacement(EffectCreationData& data, const ParametersRef& values, int index) {
  const IString& name = getChannelName(index);
  data.setChannelValue(index, property::kRepeatU,
                       lookupCode(values, name + u"RepeatU", kWraps, code::kRepeat));
  data.setChannelValue(index, property::kRepeatV,
                       lookupCode(values, name + u"RepeatV", kWraps, code::kRepeat));
  data.setChannelValue(index, property::kProjection,
                       lookupCode(values, name + u"Projection", kProjections, code::kNone));
}

void classifyChannels(EffectCreationData& data, const ParametersRef& values) {
  for (const auto& row : kProperties)
    data.setChannelValue(row.channel, row.property,
                         lookupCode(values, row.name, row.table, row.otherwise));
  for (const int index : kSurfaceChannels) classifyPlacement(data, values, index);
  for (const int index : {channel::kDiffuse, channel::kSpecular}) {
    data.setChannelValue(index, property::kLight, code::kLight);
    data.setChannelValue(index, property::kEnvironment, code::kImageLight);
  }
  for (const int shared : {property::kProjection, property::kRepeatU, property::kRepeatV})
    data.copyChannelValue(shared, channel::kSpecular, channel::kSpecular2);

  // Only a texture of the material itself is tinted, not one that an object puts in its place.
  const ParametersRef own = dynamic_cast<krSupport::ValueParameterGroup*>(data.getMaterial().get());
  data.setChannelValue(
      channel::kDiffuse, property::kTintSource,
      lookupCode(own ? own : values, u"diffuseSource", kDiffuseSources, code::kColor));
}

void classifySettings(EffectCreationData& data, const ParametersRef& values) {
  data.setChannelValue(setting::kNoHighlights,
                       lookupCode(values, u"transparencyNoHighlights", kBooleans, code::kFalse));
  data.setChannelValue(setting::kReflectLight,
                       lookupCode(values, u"reflectReflectLight", kBooleans, code::kFalse));
  data.setChannelValue(setting::kTriplanarY,
                       lookupCode(values, u"triplanarXY", kBooleans, code::kFalse));
  const float roughness = groupValueOr(values, u"reflectGlossyRoughness", 0.f) *
                          groupValueOr(values, u"reflectGlossyRoughnessEnable", 0.f);
  data.setChannelValue(setting::kGloss, code::of(roughness > 0));
  const int extraLights = std::max(groupValueOr(values, u"totalExtraLights", 0), 0);
  data.setChannelValue(setting::kExtraLights, code::of(extraLights > 0));
  setDerived(values, u"invNumLights", {1 / (extraLights + 1.0)});
  const bool ownPicture =
      data.getChannelValue(channel::kReflect, property::kEnvironmentSource) == code::kTexture;
  setDerived(values, u"reflectOverride", {double(ownPicture)});
  if (ownPicture) prepareEnvironmentTransform(values);
}

// Drops what has no effect, so that such materials are opaque and share their effects.
void normalize(EffectCreationData& data, const ParametersRef& values) {
  const auto source = [&](int index) { return data.getChannelValue(index, property::kSource); };
  const vec3<float> black{0, 0, 0};
  if ((source(channel::kTransparency) == code::kColor &&
       groupValueOr(values, u"transparencyColor", black) == black) ||
      (source(channel::kTransparency) == code::kAlpha &&
       source(channel::kDiffuse) != code::kTexture))
    data.setChannelValue(channel::kTransparency, property::kSource, code::kNone);
  for (const int index : {channel::kTransparency, channel::kDecal})
    if (source(index) != code::kTexture && source(index) != code::kAlpha)
      data.setChannelValue(index, property::kInvert, code::kFalse);
}

// A shadow catcher multiplies by the colour itself, others by its hue.
bool isColorless(EffectCreationData& data, const ParametersRef& values) {
  const int source = data.getChannelValue(channel::kTransparency, property::kSource);
  if (source != code::kColor) return source == code::kAlpha;
  const auto color = groupValueOr(values, u"transparencyColor", vec3<float>{0, 0, 0});
  const bool catchesShadow = data.getChannelValue(channel::kDiffuse, property::kShadowReceive) ==
                             code::kReceiveEnvironment;
  const float grey = catchesShadow ? 1 : color.x;
  return color == vec3<float>{grey, grey, grey};
}

}  // namespace

EFWorkerLumiVist::EFWorkerLumiVist(AVirtualDevice& device, bool unlit)
    : EFWorker(device), m_unlit(unlit) {
  krOS::GetEnv(u"LUMIVIST_ENABLE_LIGHTING_BALANCE", m_lightingBalance, false);
}

bool EFWorkerLumiVist::accepts(const IString& type) const { return isLegacyType(type); }

DataRef EFWorkerLumiVist::createData(AppearanceRef appearance, int layer, ParametersRef overrides) {
  const DataRef data = EFWorker::createData(appearance, layer, nullptr);
  const ParametersRef values = data->getParameters();
  krQVR::forEachParameter(overrides, [&](const auto& value) {
    setDerived(values, value->getName(), value->getType(), value->getValueAsString());
  });
  for (const int index : kSurfaceChannels) prepareTexturePlacement(values, index);
  prepareDecal(*data);
  prepareImageLighting(values);
  classifyMaterial(*data);
  normalize(*data, values);
  setSamplers(values);

  const bool transparent = data->getChannelValue(channel::kTransparency, property::kSource);
  data->setMaterialType(u"LumiVist");
  const auto base = appearance->getMaterial();  // lamps are seldom linked to a part without light
  data->setChannelValue(setting::kUnlit, m_unlit || (base && isUnlitType(base->getType())));
  data->setTransparent(transparent);
  data->setTransparencyPass(transparent);
  data->setColorless(isColorless(*data, values));
  return data;
}

void EFWorkerLumiVist::classifyMaterial(EffectCreationData& data) const {
  classifyChannels(data, data.getParameters());
  classifyDecal(data);
  classifySettings(data, data.getParameters());
  classify(data, feature::kAll);
  setLightingWeight(data);
}

// A base material may still have such settings from a former use as a layer.
void EFWorkerLumiVist::classifyDecal(EffectCreationData& data) {
  if (!data.isLayer()) return;
  const ParametersRef values = data.getParameters();
  data.setChannelValue(channel::kDecal, property::kSource,
                       lookupCode(values, u"decalSource", kAlphaSources, code::kNone));
  data.setChannelValue(channel::kDecal, property::kInvert,
                       lookupCode(values, u"decalInvertTexture", kBooleans, code::kFalse));
  classifyPlacement(data, values, channel::kDecal);
}

void EFWorkerLumiVist::prepareDecal(EffectCreationData& data) const {
  const ParametersRef values = data.getParameters();
  prepareTexturePlacement(values, channel::kDecal);
  setDerivedSampler(values, u"decalTextureSampler",
                    samplerOf(m_device, values, true, false, u"decal"));
}

// In balance, lights and environment give a half each, and the environment's is split among the
// diffuse channel, which is always there, and the specular one.
void EFWorkerLumiVist::setLightingWeight(EffectCreationData& data) const {
  const int channels = data.getChannelValue(channel::kSpecular, property::kSource) ? 2 : 1;
  setDerived(data.getParameters(), u"lightingWeight",
             {m_lightingBalance ? 0.5 : 1, m_lightingBalance ? 0.5 / channels : 1});
}

void EFWorkerLumiVist::setSamplers(const ParametersRef& values) const {
  for (const int index : kSurfaceChannels) {
    const IString& name = getChannelName(index);
    const bool holdsColors = index == channel::kDiffuse || index == channel::kSpecular;
    UString* const sampler = samplerOf(m_device, values, true, holdsColors, name);
    setDerivedSampler(values, name + u"TextureSampler", sampler);
    if (index == channel::kSpecular)
      setDerivedSampler(values, getChannelName(channel::kSpecular2) + u"TextureSampler", sampler);
  }
  setCubeSamplers(m_device, values);
}

SchemeDataRef EFWorkerLumiVist::createGraphicSchemeData(AppearanceRef appearance) {
  const SchemeDataRef request = EFWorker::createGraphicSchemeData(appearance);
  const ParametersRef values = request->getParameters();
  const int receives = shadowReceiveCode(values);
  request->setWorkerKind(GraphicSchemeCreationData::kLegacyWorker);
  request->setUseLights(!m_unlit && receives != code::kReceiveEnvironment);
  request->setUseShadows(receives != code::kNone);
  if (values->hasParameter(u"sourceImage") || values->hasParameter(u"reflectCube"))
    request->setUseIBL(true);
  return request;
}

Source EFWorkerLumiVist::buildEffectGraph(GraphBuilder& graph, AFragment*& bump) {
  return legacyMainPass(graph, m_device, bump);
}

Source EFWorkerLumiVist::buildTransparencyGraph(GraphBuilder& graph) {
  return legacyTransparencyPass(graph);
}

}  // namespace krDrawBridge
