/*
 * Registers a material with a fixed shader in the global palette, under the effect instance of the
 * render node that mirrors the given scene node, and makes it a plain grey without reflection.
 */
#pragma once

#include "drawbridge/mirror/QVRBridge.h"
#include "drawbridge/nodes/RenderNode.h"
#include "qvr/raytracing/ShaderExtensions.h"

namespace krViewing::stage {

// For tests: the ray tracer sees the mirrored node as matt, whatever its material.
inline void makeTraceable(const krScene::Node& node) {
  using namespace krDrawBridge;
  struct Matt : krQVR::CreateShaderExtension<QVR::Brixtel::ARefCountedMaterial> {
    const IString& defaultShaderName() const override { return name; }
    const IString name = u"halcyon_Mtl_Ward";
  };
  auto* const material = new Matt;
  QVR::Objects::Singleton<QVR::Brixtel::BrixtelPalette>::Instance()->Register(
      queryAs<RenderNode>(QVRBridge::of(node)->getRenderNode())->EffectInst(), material);
  material->update();
  zbq::Edit shader(material->getActiveShader());
  shader->setUniform3f("u_diffuseColor", zbq::Vec3f(0.3f));
  // Zero at both ends, so that the grey diffuse part is what is left.
  for (const char* name : {"u_brdf0Reflectivity", "u_brdf90Reflectivity"})
    shader->setUniform1f(name, 0);
}

}  // namespace krViewing::stage
