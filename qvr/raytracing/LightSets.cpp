#include "qvr/raytracing/LightSets.h"

#include <cmath>

namespace krQVR {
namespace {

// Straight down for a vector without length.
vec3<float> unitDirection(const vec3<float>& v) {
  return dot(v, v) > 0 ? normalize(v) : vec3<float>{0, 0, -1};
}

void moveTo(zbq::Mat4f& frame, const vec3<float>& position) {
  for (int i = 0; i < 3; ++i) frame.m[12 + i] = position[i];
}

// Built at the origin: far from it, position + direction has lost the direction.
zbq::Mat4f frameAlong(const vec3<float>& direction, const vec3<float>& position) {
  constexpr float kSteep = 0.9f;  // from here on, z is too near the direction to serve as "up"
  const vec3<float> forward = unitDirection(direction);
  const vec3<float> up = std::abs(forward.z) > kSteep ? vec3<float>{0, 1, 0} : vec3<float>{0, 0, 1};
  zbq::Mat4f frame;
  BuildLookAtMatrix({}, forward, up, frame);
  moveTo(frame, position);
  return frame;
}

}  // namespace

void BuildLookAtMatrix(const vec3<float>& eye, const vec3<float>& target, const vec3<float>& up,
                       zbq::Mat4f& frame) {
  const vec3<float> forward = unitDirection(target - eye);
  const vec3<float> y = normalize(cross(cross(forward, up), forward));
  const vec3<float> x = normalize(cross(forward, y));
  frame = {};
  for (int i = 0; i < 3; ++i) {
    frame.m[i] = x[i];
    frame.m[4 + i] = y[i];
    frame.m[8 + i] = -forward[i];
  }
  moveTo(frame, eye);
}

bool ABrixtelLight::DoUpdate(EnvironmentInstance& instance,
                             const QVR::Brixtel::LightTranslationOptions&, const LightAttributes*) {
  auto* const light = dynamic_cast<LightInstance*>(&instance);
  if (!light) return false;
  const bool isNew = Count() == 0;
  if (isNew) Add(CreateLight());
  const bool changed = static_cast<krLight*>(Get(0))->syncFromInstance(*light);
  UpdateTransform(*light);
  return isNew || changed;
}

void ABrixtelLight::DoUpdateAttributes(const LightAttributes* attributes) {
  if (!attributes || *attributes == m_attributes) return;
  m_attributes = *attributes;
  for (int i = 0; i < Count(); ++i) m_attributes.ApplyAttributes(Get(i)->getLightHandle());
}

void ABrixtelLight::UpdateTransformInternal(const zbq::Mat4f& transform) {
  if (transform == m_transform) return;
  m_transform = transform;
  zbq::Edit(Root())->setTransform(transform);
}

void BrixtelPointLight::UpdateTransform(LightInstance& instance) {
  zbq::Mat4f frame;
  moveTo(frame, instance.LightProperties()->Position());
  UpdateTransformInternal(frame);
}

void BrixtelSpotLight::UpdateTransform(LightInstance& instance) {
  const BasicLightProperties& light = *instance.LightProperties();
  UpdateTransformInternal(frameAlong(light.Direction(), light.Position()));
}

void BrixtelDirectionalLight::UpdateTransform(LightInstance& instance) {
  UpdateTransformInternal(frameAlong(instance.LightProperties()->Direction(), {}));
}

}  // namespace krQVR
