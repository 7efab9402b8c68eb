#include "qvr/raytracing/TracedLights.h"

#include <algorithm>
#include <cmath>

#include "krLinear/solve.h"
#include "qvr/LightColor.h"
#include "support/parameters/ParameterConstants.h"

namespace krQVR {
namespace {

using krScene::Light;
using Word = krSupport::ParameterConstants;

const IString& word(Word::Index index) { return Word::instance()[index]; }

LightAttributes sceneLightAttributes(const Light& light) {
  constexpr int kOfSurroundings = 1, kOff = 2;
  constexpr float kSunAngleDegrees = 8;
  const GroupRef group = light.effectiveAttributes();
  const auto says = [&](Word::Index name, const char16_t* text) {
    return groupValueOr(group, word(name), IString()) == text;
  };
  const bool isOn =
      light.isWorking() && light.isLightOn() && !says(Word::kExplicitLightType, u"none");
  LightAttributes attributes;
  attributes.Tag = isOn ? kOfSurroundings : kOff;
  attributes.SunAngle = groupValueOr(group, word(Word::kRayTracingLightSize), kSunAngleDegrees);
  attributes.CastsShadows = !says(Word::kCastsShadows, u"false");
  return attributes;
}

LightAttributes extraLightAttributes(const GroupRef& group) {
  LightAttributes attributes;
  getGroupValue(group, word(Word::kRayTracingLightSize), attributes.Radius);
  attributes.CastsShadows = groupValueOr(group, word(Word::kRayTracingCastShadow), 1.0f) > 0;
  return attributes;
}

// A direction and a position that the light lacks stay as they are.
void transferParms(const Light& light, const LightAttributes& attributes, LightInstance& instance) {
  QVR::Brixtel::Attributes::SetLightAttributes(&instance, &attributes);
  const GroupRef group = light.effectiveAttributes();
  const auto value = [&](Word::Index name, auto otherwise) {
    return groupValueOr(group, word(name), otherwise);
  };
  const Light::LightType type = light.getLightType();
  BasicLightProperties& to = *instance.LightProperties();
  to.Color(lightColor(group));
  to.AmbientColor({0, 0, 0});
  if (type == Light::kDirectionalLight || type == Light::kSpotLight)
    to.Direction(value(Word::kLightDirection, to.Direction()));
  if (type == Light::kPointLight || type == Light::kSpotLight) {
    constexpr float kLeastFalloff = 1e-12f;  // keeps the distance that it stands for finite
    const float falloff = std::max(kLeastFalloff, value(Word::kLightFalloffRange, 0.0001f));
    to.Position(value(Word::kLightPosition, to.Position()));
    to.Attenuation({1 / std::sqrt(falloff), 2 * value(Word::kLightFalloffRate, 1.0f),
                    value(Word::kRadialDropOff, 1.0f)});
  }
  if (type == Light::kSpotLight)
    to.SpotlightCone({float(krLinear::toRadians(2 * value(Word::kPenumbraAngle, 30.0f))),
                      float(krLinear::toRadians(2 * value(Word::kConeAngle, 60.0f)))});
}

}  // namespace

TracedLights::TracedLights(RenderDevice* device) : m_device(device), m_scheme(new GraphicScheme) {
  resetSceneLight();
}

void TracedLights::resetSceneLight() {
  m_sceneLight = new LightInstance(kDirectionalLightKind, false);
  fillScheme();
}

void TracedLights::fillScheme() {
  m_scheme->RemoveAll();
  m_scheme->AddInstance(m_sceneLight);
  for (const auto& [key, instance] : m_inScheme) m_scheme->AddInstance(instance);
}

void TracedLights::setSceneLight(const Light& light, int stamp) {
  transferParms(light, sceneLightAttributes(light), *m_sceneLight);
  vec3<float> direction;
  Assign(light.getLightDirection(), direction);
  m_sceneLight->LightProperties()->Direction(direction);
  m_sceneLight->Stamp(stamp);
}

void TracedLights::setExtraLight(const Light& light, int stamp) {
  const Light::LightType type = light.getLightType();
  if (type != Light::kPointLight && type != Light::kSpotLight) return;
  const Key key{light.getUniqueId(), type, light.hasUniqueId() ? nullptr : &light};
  AutoPtr<LightInstance>& instance = m_known[key];
  if (!instance) instance = makeInstance(type);
  transferParms(light, extraLightAttributes(light.effectiveAttributes()), *instance);
  instance->Stamp(stamp);
  if (light.isWorking()) m_reported[key] = instance;
}

LightInstance* TracedLights::makeInstance(Light::LightType type) const {
  QVR::Brixtel::LightMap& map = QVR::Brixtel::BrixtelToolkit::GetLightMap();
  const bool isSpot = type == Light::kSpotLight;
  auto* const instance = new LightInstance(isSpot ? kSpotLightKind : kPointLightKind, false);
  if (isSpot)
    map.Add(instance, new BrixtelSpotLight(m_device));
  else
    map.Add(instance, new BrixtelPointLight(m_device));
  return instance;
}

void TracedLights::updateExtraLights() {
  if (m_reported != m_inScheme) {
    m_inScheme = m_reported;
    fillScheme();
  }
  m_reported.clear();
}

}  // namespace krQVR
