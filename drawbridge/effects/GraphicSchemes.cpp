#include "drawbridge/effects/GraphicSchemes.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <numbers>

#include "drawbridge/fragments/Names.h"
#include "drawbridge/shadows/NativeShadowCaster.h"
#include "qvr/Fragments.h"
#include "qvr/LightColor.h"
#include "qvr/raytracing/LightSets.h"

namespace krDrawBridge {
using krScene::Light;
using QVR::Brixtel::BrixtelToolkit;
namespace {

constexpr int kSwitchedOff = -2;         // in the place of a light type
constexpr float kLeastFalloff = 1e-12f;  // keeps the distance that it stands for finite

NativeShadowCaster* validCaster(krScene::ShadowCaster* caster) {
  return caster && caster->isValid() ? dynamic_cast<NativeShadowCaster*>(caster) : nullptr;
}

// Null also while it is hidden.
Light* findLight(const IString& id) {
  auto* const light = dynamic_cast<Light*>(krScene::Node::getNodeById(id).get());
  return light && light->isWorking() ? light : nullptr;
}

IString getLightShadowKey(int index, Light* light, krScene::ShadowCaster* caster) {
  const NativeShadowCaster* const native = validCaster(caster);
  IString numbers;
  numbers.format("%d_%d_", light ? -1 : index, native ? int(native->getSerialNumber()) : -1);
  return light ? numbers + light->getUniqueId() : numbers;
}

void createLightFragment(LightInstance& instance, int type) {
  auto* const tracer = BrixtelToolkit::Device();
  auto& traced = BrixtelToolkit::GetLightMap();
  traced.Remove(&instance);
  instance.LightProperties()->Kind(type == Light::kDirectionalLight ? kDirectionalLightKind
                                                                    : kOwnLightKind);
  switch (type) {
    case Light::kDirectionalLight:
      instance.ShaderFragment(LightInstance::CreateStandardLightFragment(kDirectionalLightKind));
      return traced.Add(&instance, new krQVR::BrixtelDirectionalLight(tracer));
    case Light::kPointLight:
      instance.ShaderFragment(krQVR::CreateFragment(kPointLight));
      return traced.Add(&instance, new krQVR::BrixtelPointLight(tracer));
    case Light::kSpotLight:
      instance.ShaderFragment(krQVR::CreateFragment(kSpotLight));
      return traced.Add(&instance, new krQVR::BrixtelSpotLight(tracer));
    default:
      if (type != kSwitchedOff) std::fputs("ERROR: invalid light type.\n", stderr);
      instance.ShaderFragment(krQVR::CreateFragment(kNullLight));
  }
}

void setTracedAttributes(LightInstance& instance, const ParametersRef& values, bool ofEnvironment) {
  constexpr int kTagSun = 1, kTagOff = 0x400;
  const AutoPtr<krQVR::LightAttributes> attributes(new krQVR::LightAttributes);
  if (ofEnvironment) {
    attributes->Tag = textOf(values, u"explicitLightType") == u"none" ? kTagOff : kTagSun;
    attributes->SunAngle = groupValueOr(values, u"RayTracingLightSize", 8.f);
    attributes->CastsShadows = textOf(values, u"castsShadows") != u"false";
  } else {
    attributes->Radius = groupValueOr(values, u"RayTracingLightSize", 0.f);
    attributes->CastsShadows = groupValueOr(values, u"RayTracingCastShadow", 1.f) > 0;
  }
  QVR::Brixtel::Attributes::SetLightAttributes(&instance, attributes);
}

void setProperties(BasicLightProperties& light, const ParametersRef& values, int type) {
  // The given direction is as long as the light's axis, which shrinks in a group that enlarges.
  const auto direction = normalize(groupValueOr(values, u"lightDirection", vec3<float>{0, 0, 1}));
  light.Color(krQVR::lightColor(values));
  if (type == Light::kDirectionalLight) {
    light.Direction(direction);  // towards the light, in the scene as in the layers
    light.SpecularColor(light.Color());
    return;
  }
  light.Position(groupValueOr(values, u"lightPosition", vec3<float>{0, 0, 0}));
  light.Attenuation(
      {1 / std::sqrt(std::max(groupValueOr(values, u"lightFalloffRange", 0.0001f), kLeastFalloff)),
       2 * groupValueOr(values, u"lightFalloffRate", 1.f),
       groupValueOr(values, u"radialDropOff", 1.f)});
  if (type != Light::kSpotLight) return;
  constexpr float kToFullAngle = 2 * std::numbers::pi_v<float> / 180;  // from a half, in degrees
  light.SpotlightCone({groupValueOr(values, u"penumbraAngle", 30.f) * kToFullAngle,
                       groupValueOr(values, u"coneAngle", 60.f) * kToFullAngle});
  light.Direction(direction);
}

}  // namespace

GraphicScheme* GraphicSchemes::create(GraphicSchemeCreationData& request) {
  if (!request.getUseLights() && !request.getUseShadows() && !request.getUseIBL()) return nullptr;
  const AutoPtr<GraphicScheme> scheme(new GraphicScheme);
  if (request.getUseLights() || request.getUseShadows()) addLights(*scheme, request);
  if (request.getUseIBL())
    if (IBLInstance* environment = m_imageLighting.instanceFor(request.getParameters()))
      scheme->AddInstance(environment);

  // A cached scheme holds its instances, so no other can have their addresses.
  IString key, address;
  key.format("%d", int(scheme->EnvironmentShadow()));
  for (int i = 0; i < scheme->InstanceCount(); ++i) {
    address.format("_%p", static_cast<void*>(scheme->Instance(i)));
    key += address;
  }
  if (GraphicScheme* known = retrieve(key)) return known;
  cache(key, scheme);
  return scheme;
}

void GraphicSchemes::cache(const IString& key, GraphicScheme* scheme) {
  if (scheme) m_schemes[key] = scheme;
}

GraphicScheme* GraphicSchemes::retrieve(const IString& key) const {
  const auto found = m_schemes.find(key);
  return found == m_schemes.end() ? nullptr : found->second.Get();
}

void GraphicSchemes::addLights(GraphicScheme& scheme, const GraphicSchemeCreationData& request) {
  const AppearanceRef appearance = request.getAppearance();
  const bool lit = request.getUseLights();
  const auto casterOf = [&](const kr::Reference<krScene::ShadowReceiver>& receiver) {
    return receiver && request.getUseShadows() ? receiver->getShadowCaster() : nullptr;
  };
  krScene::ShadowCaster* const sunShadow = casterOf(appearance->getEnvShadowing());
  const ParametersRef lighting = appearance->getLighting();
  scheme.EnvironmentShadow(validCaster(sunShadow));
  Light* const sun = lit && lighting ? findLight(lighting->getName()) : nullptr;
  // A sun that only carries a shadow is white, for that to darken: it would light a lit material.
  scheme.AddInstance(lit && !sun ? missingSun() : getLightInstance(0, sun, sunShadow));
  int index = 0;
  for (const auto& entry : appearance->getLightMap()) {
    ++index;
    Light* const light = findLight(entry.first);
    if (!light) continue;
    scheme.AddInstance(getLightInstance(index, lit ? light : nullptr,
                                        casterOf(appearance->getShadowing(light->getUniqueId()))));
  }
}

LightInstance* GraphicSchemes::missingSun() {
  if (!m_missingSun) {
    m_missingSun = new LightInstance(kOwnLightKind);
    m_missingSun->Name(kNullLight);
    m_missingSun->ShaderFragment(krQVR::CreateFragment(kNullLight));
  }
  return m_missingSun;
}

LightInstance* GraphicSchemes::getLightInstance(int index, Light* light,
                                                krScene::ShadowCaster* caster) {
  CachedLight& cached = m_lights[getLightShadowKey(index, light, caster)];
  if (!cached.instance) {
    cached.instance = new LightInstance(kOwnLightKind);
    cached.instance->Name(light ? intern(light->getUniqueId()) : kNullLightPlaceHolder);
    if (!light) cached.instance->ShaderFragment(krQVR::CreateFragment(kNullLightPlaceHolder));
    updateLightInstParameters(cached, light, caster);
  }
  return cached.instance;
}

void GraphicSchemes::updateLightInstParameters(CachedLight& cached, Light* light,
                                               krScene::ShadowCaster* caster) {
  LightInstance& instance = *cached.instance;
  instance.Stamp(m_device.UpdateStamp());
  if (NativeShadowCaster* native = validCaster(caster)) {
    if (!instance.Shadower()) native->giveShadowerTo(instance);
    instance.LightProperties()->ShadowMapTransform(native->getViewProjMatrix());
    instance.LightProperties()->ShadowMap(native->getShadowMap());
  }
  if (!light) return;
  const ParametersRef values = light->effectiveAttributes();
  const bool ofEnvironment = light->hasProperty(krScene::Node::kEnvironment);
  const bool off =
      ofEnvironment && (!light->isLightOn() || textOf(values, u"explicitLightType") == u"none");
  const int type = off ? kSwitchedOff : int(light->getLightType());
  if (std::exchange(cached.type, type) != type) createLightFragment(instance, type);
  setProperties(*instance.LightProperties(), values, light->getLightType());
  setTracedAttributes(instance, values, ofEnvironment);
}

void GraphicSchemes::updateLightInstances(Light& light) {
  const auto updateWith = [&](krScene::ShadowCaster* caster) {
    const auto found = m_lights.find(getLightShadowKey(0, &light, caster));
    if (found != m_lights.end()) updateLightInstParameters(found->second, &light, caster);
  };
  for (const auto& caster : light.getShadowCasters()) updateWith(caster.get());
  updateWith(nullptr);
  if (!light.hasProperty(krScene::Node::kEnvironment)) return;
  // A copied scene may stand where the shadow of the original's sun falls, which its own then has.
  const auto* const name = intern(light.getUniqueId());
  for (auto& [key, cached] : m_lights)
    if (cached.instance->Name() == name) updateLightInstParameters(cached, &light, nullptr);
}

void GraphicSchemes::clear(bool all) {
  std::erase_if(m_schemes, [&](const auto& entry) { return all || entry.second->RefCount() == 1; });
  std::erase_if(m_lights,
                [&](const auto& entry) { return all || entry.second.instance->RefCount() == 1; });
}

}  // namespace krDrawBridge
