/*
 * A material for measured paint whose parameters enter themselves into its container during
 * construction. The table of measured values serves twice: UniformTable makes parameters and
 * uniforms from it, and MICWorkerXRite walks it to copy the same names from an appearance, with
 * each row's initial value as the fallback.
 */
#pragma once

#include "QVR/Brixtel.h"
#include "drawbridge/raytracing/instances/MaterialLayers.h"

namespace krDrawBridge::RayTracing {

struct BaseXRiteMIC : krQVR::CreateShaderExtension<QVR::Brixtel::ARefCountedMaterial> {
  static constexpr char16_t kShaderName[] = u"XRite";
};

// Measured paint: a base colour and flakes under a clear coat, lit by three cubes.
class XRiteMIC : public NormalExtension<HalcyonAOExtension<BaseXRiteMIC>> {
 public:
  // An appearance has these under the same names.
  static constexpr UniformRow kMeasuredValues[] = {
      {"xriteDiffuse", Vec3f(0.0049f, 0.0049f, 0.0045f), "xriteDiffuse", UniformRow::kDisplayColor},
      {"flakeColor", Vec3f(0.104f, 0.106f, 0.108f), "flakeColor", UniformRow::kDisplayColor},
      {"flakeColor2", Vec3f(0.0953f, 0.0958f, 0.0976f), "flakeColor2", UniformRow::kDisplayColor},
      {"fresnel", Vec4f(0.04f, 0.9f, 2.5f, 1)},
      {"coarseness", 0.656f},
      {"specIntensity", 1.f},
      {"diffIntensity", 1.f},
      {"contributionFactor", 0.75f},
      {"maxFlakes", 7.f},
      {"flakeFactor", 4.f},
      {"flakeSize", 1.f / 512}};

  XRiteMIC() { addVarying("uv", kTwo); }

 protected:
  void updateUniforms(UniformWriter& shader) override;

 private:
  // The base classes, and with them the container, exist before the members, so the object can be
  // passed on here. The static rows outlive the table.
  UniformTable m_measured{this, kMeasuredValues};
  // Not a row of the table, since the worker looks it up among the boolean codes instead of
  // copying it.
  Named<bool> m_isSolid{this, "xriteIsSolid", false};
  NamedTexture m_flakeNormals{this, "flakeNormalTexture"}, m_diffuseCube{this, "diffuseCube"},
      m_specularCube{this, "specularCube"}, m_reflectCube{this, "reflectCube"};
};

}  // namespace krDrawBridge::RayTracing
