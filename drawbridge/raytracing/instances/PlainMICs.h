#pragma once

#include "QVR/Brixtel.h"
#include "drawbridge/raytracing/instances/MaterialLayers.h"

// Looks that stand in the place of a real material.
namespace krDrawBridge::RayTracing {

// With HalcyonAOExtension above it: the ambient occlusion alone, in grey.
struct BaseAmbientOnlyMIC : krQVR::CreateShaderExtension<AMaterial> {
  static constexpr char16_t kShaderName[] = u"halcyon_Mtl_AmbientOnly";
};

// A colour for each side of the surface.
struct BaseNormalsOnlyMIC : krQVR::CreateShaderExtension<AMaterial> {
  static constexpr char16_t kShaderName[] = u"halcyon_Mtl_NormalsOnly";
  static constexpr UniformRow kRows[] = {
      {"reverseNormal", false}, {"faceForward", false}, {"faceLight", false}};
};

// A colour for each state of a patch.
struct BaseSolidMIC : krQVR::CreateShaderExtension<AMaterial> {
  static constexpr char16_t kShaderName[] = u"halcyon_Mtl_Solid";
  static constexpr UniformRow kRows[] = {
      {"reverseNormal", false}, {"automatic", false, "faceForward"}, {"patchState", 0}};
};

// A ground of which only the shadows on it show.
struct BaseShadowPlaneMIC : krQVR::CreateShaderExtension<QVR::Brixtel::ARefCountedMaterial> {
  static constexpr char16_t kShaderName[] = u"halcyon_Mtl_ShadowPlane";
  static constexpr UniformRow kRows[] = {{"shadow_color", Vec3f(0), "shadowColor"},
                                         {"shadow_intensity", 0.7f, "shadowIntensity"},
                                         {"receiveshadow", 1.f, "receiveShadow"},
                                         {"draw_mere_shadow", false}};
};

// A plain colour that only the camera sees.
struct BaseUnlitMIC : krQVR::CreateShaderExtension<AMaterial> {
  static constexpr char16_t kShaderName[] = u"halcyon_Mtl_Unlit";
  static constexpr UniformRow kRows[] = {
      {"diffuse_color", Vec3f(1, 1, 0), "diffuseColor", UniformRow::kDisplayColor}};
};

template <class Base>
class PlainMIC : public HalcyonExtension<Base, true> {
 protected:
  void updateUniforms(UniformWriter& shader) override { m_parameters.upload(shader); }

 private:
  UniformTable m_parameters{this, Base::kRows};
};

using NormalsOnlyMIC = PlainMIC<BaseNormalsOnlyMIC>;
using SolidMIC = PlainMIC<BaseSolidMIC>;
using ShadowPlaneMIC = PlainMIC<BaseShadowPlaneMIC>;
using UnlitMIC = PlainMIC<BaseUnlitMIC>;

}  // namespace krDrawBridge::RayTracing
