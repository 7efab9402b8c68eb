#pragma once

#include "drawbridge/raytracing/instances/MaterialLayers.h"

namespace krDrawBridge::RayTracing {

// What the system's own material and the backdrop share: the diffuse, specular and bump channels,
// and the adjustments of the environment's light.
class LegacyBaseMIC : public VaryingExtension<AMaterial> {
 public:
  LegacyBaseMIC();

 protected:
  // The Halcyon layer overrides it: the classes above that call it by name.
  virtual void updateUniforms(UniformWriter& shader);

  bool m_showsDiffusePicture = false;  // since the last update

 private:
  Named<Vec3f> m_diffuseColor{this, "diffuse_color", Vec3f(1)};
  Named<Vec3f> m_specularColor{this, "specular_color", Vec3f(1)};
  MappedTexture m_diffuse{this, "diffuse"}, m_specular{this, "specular"}, m_bump{this, "bump"};
  UniformTable m_plain;
};

}  // namespace krDrawBridge::RayTracing
