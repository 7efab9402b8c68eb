#include "drawbridge/raytracing/instances/XRiteMIC.h"

#include "qvr/Textures.h"

namespace krDrawBridge::RayTracing {

void XRiteMIC::updateUniforms(UniformWriter& shader) {
  constexpr TextureSettings kAsMeasured{.linearize = false};
  m_measured.upload(shader);
  shader.set("xriteIsSolid", *m_isSolid);
  shader.set("isLinear", krQVR::isLinearizingInput());
  shader.setTexture("flakeNormalTexture", m_flakeNormals, kAsMeasured);
  shader.setTexture("diffuseCube", m_diffuseCube, kAsMeasured);
  shader.setTexture("specularCube", m_specularCube, kAsMeasured);
  shader.setTexture("reflectCube", m_reflectCube, kAsMeasured);
  NormalExtension::updateUniforms(shader);
}

}  // namespace krDrawBridge::RayTracing
