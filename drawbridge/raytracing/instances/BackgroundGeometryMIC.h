#pragma once

#include "drawbridge/raytracing/instances/LegacyBaseMIC.h"

namespace krDrawBridge::RayTracing {

struct BaseBackgroundGeometryMIC : krQVR::CreateShaderExtension<LegacyBaseMIC> {
  static constexpr char16_t kShaderName[] = u"BackgroundGeometry";
};

// The dome and the ground around a scene: they show a picture and catch shadows.
class BackgroundGeometryMIC : public HalcyonExtension<BaseBackgroundGeometryMIC, true> {
 public:
  BackgroundGeometryMIC();

 protected:
  void updateUniforms(UniformWriter& shader) override;

 private:
  UniformTable m_plain;
  // What reflections see in the place of the dome.
  NamedTexture m_reflected{this, "reflect_latlong"};
  Named<bool> m_usesReflected{this, "use_overridden_reflection", false};
};

}  // namespace krDrawBridge::RayTracing
