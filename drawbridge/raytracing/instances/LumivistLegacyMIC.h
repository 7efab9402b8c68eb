/*
 * Declares the system's own material as a stack: the shared channels of LegacyBaseMIC, the
 * shader's name, the Halcyon, masking and occlusion layers, and this class on top. The fields tie
 * parameters, by their string names, to the defaults given here, and the three const helpers
 * combine them at each update.
 */
#pragma once

#include "drawbridge/raytracing/instances/LegacyBaseMIC.h"

namespace krDrawBridge::RayTracing {

// The name sits in a class of its own below the Halcyon layer, because that layer looks up
// kShaderName in the class it is built on.
struct BaseLumivistLegacyMIC : krQVR::CreateShaderExtension<LegacyBaseMIC> {
  static constexpr char16_t kShaderName[] = u"LumivistLegacy";
};

// The system's own material: diffuse colour, transparency, reflection and clear coat.
class LumivistLegacyMIC : public HalcyonAOExtension<BaseLumivistLegacyMIC> {
 public:
  LumivistLegacyMIC();

 protected:
  void updateUniforms(UniformWriter& shader) override;

 private:
  void uploadLighting(UniformWriter& shader) const;
  void uploadReflection(UniformWriter& shader) const;
  void uploadTransparency(UniformWriter& shader) const;

  // Separate from the private table of the same name in LegacyBaseMIC; each is uploaded by its own
  // class.
  UniformTable m_plain;

  Named<bool> m_diffuseLight{this, "diffuse_light", false};
  Named<bool> m_diffuseIBL{this, "diffuse_IBL", true};
  Named<bool> m_specularLight{this, "specular_light", false};
  Named<bool> m_specularIBL{this, "specular_IBL", true};
  NamedTexture m_diffuseCube{this, "diffuse_cube"}, m_specularCube{this, "specular_cube"};
  Named<float> m_eccentricity{this, "eccentricity", 0.25f}, m_rolloff{this, "rolloff", 0.5f};

  Named<ColorSource> m_coatSource{this, "specular2_source", ColorSource::kNone};
  Named<Vec3f> m_coatColor{this, "specular2_color", Vec3f(1)};
  Named<float> m_coatEccentricity{this, "eccentricity2", 0.02f}, m_coatRolloff{this, "rolloff2", 2};

  Named<ReflectSource> m_reflectSource{this, "reflect_source", ReflectSource::kNone};
  Named<float> m_reflectValue{this, "reflect_value", 1};
  Named<float> m_roughness{this, "reflect_glossy_roughness", 0};
  NamedTexture m_reflectOverride{this, "reflect_override"};
  // Has no effect without a picture in m_reflectOverride.
  Named<bool> m_usesReflectOverride{this, "reflect_use_IBL_texture", false};

  // Used only with kTexture as the source; kAlpha reads the diffuse picture instead.
  MappedTexture m_transparency{this, "transparency"};
  Named<ColorSource> m_transparencySource{this, "transparency_source", ColorSource::kColor};
  Named<Vec3f> m_transparencyColor{this, "transparency_color", Vec3f(0)};
  Named<bool> m_invertsTransparency{this, "transparency_invert_texture", false};
  Named<Vec3f> m_absorbanceColor{this, "transparency_absorbance_color", Vec3f(1)};
  // The depth at which m_absorbanceColor is what remains of white light. Zero stands for opaque,
  // not for clear.
  Named<float> m_absorbanceDepth{this, "transparency_absorbance", 1};
  Named<bool> m_absorbs{this, "transparency_absorbance_enabled", false};
  // Counts only while m_absorbs is true.
  Named<bool> m_absorbsOnly{this, "transparency_absorbance_override", false};
};

}  // namespace krDrawBridge::RayTracing
