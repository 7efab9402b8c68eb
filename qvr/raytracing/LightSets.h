#pragma once

#include "QVR/Brixtel.h"
#include "qvr/raytracing/LightShaders.h"

namespace krQVR {

using QVR::Brixtel::LightAttributes;
using QVR::Brixtel::RenderDevice;

// A right-handed frame at `eye` whose -z axis points to the target, or down when the two are one.
// Its y axis is what is left of `up`, which must not lie along z.
void BuildLookAtMatrix(const vec3<float>& eye, const vec3<float>& target, const vec3<float>& up,
                       zbq::Mat4f& frame);

// One light of the ray tracer, kept in step with the light instance for which the set was added to
// the light map. The light is made at the first update.
class ABrixtelLight : public QVR::Brixtel::ALightSet {
 public:
  explicit ABrixtelLight(RenderDevice* device)
      : ALightSet(device ? device->BrixtelDevice() : nullptr) {}

 protected:
  bool DoUpdate(EnvironmentInstance& instance, const QVR::Brixtel::LightTranslationOptions&,
                const LightAttributes*) override;
  void DoUpdateAttributes(const LightAttributes* attributes) override;
  virtual void UpdateTransformInternal(const zbq::Mat4f& transform);
  virtual void UpdateTransform(LightInstance& instance) = 0;
  virtual krLight* CreateLight() = 0;

 private:
  LightAttributes m_attributes;
  zbq::Mat4f m_transform;
};

class BrixtelPointLight : public ABrixtelLight {
 public:
  using ABrixtelLight::ABrixtelLight;

 protected:
  void UpdateTransform(LightInstance& instance) override;
  krLight* CreateLight() override { return new krPointLight; }
};

class BrixtelSpotLight : public ABrixtelLight {
 public:
  using ABrixtelLight::ABrixtelLight;

 protected:
  void UpdateTransform(LightInstance& instance) override;
  krLight* CreateLight() override { return new krSpotLight; }
};

// The instance's direction points to the light.
class BrixtelDirectionalLight : public ABrixtelLight {
 public:
  using ABrixtelLight::ABrixtelLight;

 protected:
  void UpdateTransform(LightInstance& instance) override;
  krLight* CreateLight() override { return new krDirectionalLight; }
};

}  // namespace krQVR
