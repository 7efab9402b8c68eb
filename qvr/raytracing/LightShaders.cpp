#include "qvr/raytracing/LightShaders.h"

#include <cmath>
#include <utility>

namespace krQVR {
namespace {

const IString kPointLightName(u"krPointLight"), kSpotLightName(u"krSpotLight"),
    kDirectionalLightName(u"krDirectionalLight");

// Whether the value is new.
template <class T>
bool take(T& held, const T& value) {
  return std::exchange(held, value) != value;
}
bool take(zbq::Vec3f& held, const vec3<float>& v) { return take(held, zbq::Vec3f(v.x, v.y, v.z)); }

}  // namespace

const IString& krPointLight::getShaderName() const { return kPointLightName; }

bool krPointLight::syncFromInstance(LightInstance& instance) {
  const BasicLightProperties& light = *instance.LightProperties();
  bool changed = take(m_color, light.Color());
  changed |= take(m_attenuationFactors, light.Attenuation());
  changed |= take(m_range, light.Range());
  return changed;
}

bool krPointLight::updateHandle() {
  krLight::updateHandle();
  pushUniforms();
  zbq::Edit light(getLightHandle());
  light->setShader(getActiveShader());
  light->setType(zbq::Light::kPoint);
  light->setParameter(zbq::Light::kRange, m_range);
  return true;
}

void krPointLight::pushUniforms() {
  zbq::Edit shader(getActiveShader());
  shader->setUniform3f("color", m_color);
  shader->setUniform3f("attenuationFactors", m_attenuationFactors);
  shader->setUniform1f("range", m_range);
}

const IString& krSpotLight::getShaderName() const { return kSpotLightName; }

bool krSpotLight::syncFromInstance(LightInstance& instance) {
  const bool changed = krPointLight::syncFromInstance(instance);
  return take(m_halfAngles, instance.LightProperties()->SpotlightCone() * 0.5f) || changed;
}

bool krSpotLight::updateHandle() {
  krPointLight::updateHandle();
  zbq::Edit(getLightHandle())->setParameter(zbq::Light::kConeAngle, std::abs(m_halfAngles.y));
  return true;
}

void krSpotLight::pushUniforms() {
  zbq::Edit shader(getActiveShader());
  krPointLight::pushUniforms();
  shader->setUniform1f("cosUmbra", std::cos(m_halfAngles.x));
  shader->setUniform1f("cosPenumbra", std::cos(m_halfAngles.y));
}

const IString& krDirectionalLight::getShaderName() const { return kDirectionalLightName; }

bool krDirectionalLight::syncFromInstance(LightInstance& instance) {
  return take(m_color, instance.LightProperties()->Color());
}

bool krDirectionalLight::updateHandle() {
  if (!hasValidHandle() && !createNewBrixShader("DirectionalLight", "QVRBrixtelShaders-3_0"))
    return false;
  zbq::Edit(getActiveShader())->setUniform3f("color", m_color);
  zbq::Edit light(getLightHandle());
  light->setType(zbq::Light::kDirectional);
  light->setShader(getActiveShader());
  return true;
}

}  // namespace krQVR
