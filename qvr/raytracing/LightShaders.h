#pragma once

#include "qvr/raytracing/ShaderExtensions.h"

namespace krQVR {

// A light of the ray tracer, at the origin of the light set that owns and places it.
class krLight : public CreateShaderExtension<ShaderInterface::ALight> {
 public:
  virtual const IString& getShaderName() const = 0;
  // Takes the instance's values over, for the next update. True when one of them was new.
  virtual bool syncFromInstance(LightInstance& instance) = 0;

 protected:
  const IString& defaultShaderName() const final { return getShaderName(); }
};

class krPointLight : public krLight {
 public:
  const IString& getShaderName() const override;
  bool syncFromInstance(LightInstance& instance) override;

 protected:
  bool updateHandle() override;
  virtual void pushUniforms();

 private:
  zbq::Vec3f m_color, m_attenuationFactors;
  float m_range = 0;
};

class krSpotLight : public krPointLight {
 public:
  const IString& getShaderName() const override;
  bool syncFromInstance(LightInstance& instance) override;

 protected:
  bool updateHandle() override;
  void pushUniforms() override;

 private:
  vec2<float> m_halfAngles;  // from the axis, in radians: of the umbra, of the penumbra
};

// Its native shader is the ray tracer's own.
class krDirectionalLight : public krLight {
 public:
  const IString& getShaderName() const override;
  bool syncFromInstance(LightInstance& instance) override;

 protected:
  bool updateHandle() override;

 private:
  zbq::Vec3f m_color;
};

}  // namespace krQVR
