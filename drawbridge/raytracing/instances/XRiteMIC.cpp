/*
 * Writes the measured values, the flags and the pictures of the paint into the shader, then lets
 * the base classes add theirs through the same writer.
 */
#include "drawbridge/raytracing/instances/XRiteMIC.h"

#include "qvr/Textures.h"

namespace krDrawBridge::RayTracing {

void XRiteMIC::updateUniforms(UniformWriter& shader) {
  m_measured.upload(shader);
  shader.set("xriteIsSolid", *m_isSolid);
  shader.set("isLinear", krQVR::isLinearizingInput());
  // These texels are directions, not colours, so they stay as stored.
  shader.setTexture("flakeNormalTexture", m_flakeNormals, {.linearize = false});
  shader.setTexture("diffuseCube", m_diffuseCube);
  shader.setTexture("specularCube", m_specularCube);
  shader.setTexture("reflectCube", m_reflectCube);
  NormalExtension::updateUniforms(shader);
}

}  // namespace krDrawBridge::RayTracing
