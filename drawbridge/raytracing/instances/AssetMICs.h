#pragma once

#include <concepts>

#include "drawbridge/raytracing/instances/MaterialLayers.h"

// The native shaders for the materials of the asset library.
namespace krDrawBridge::RayTracing {

namespace Assets = krQVR::ShaderInterface;

template <std::derived_from<Assets::AWardMaterial> T>
inline constexpr const char16_t* kDefaultShaderName<T> = u"halcyon_Mtl_Ward";
template <std::derived_from<Assets::DielectricMaterial> T>
inline constexpr const char16_t* kDefaultShaderName<T> = u"halcyon_Mtl_Dielectric";
template <>
inline constexpr const char16_t* kDefaultShaderName<Assets::MetalWardMaterial> =
    u"halcyon_Mtl_Metal";
template <>
inline constexpr const char16_t* kDefaultShaderName<Assets::MetallicPaint2Material> =
    u"halcyon_Mtl_MetallicPaint";
template <>
inline constexpr const char16_t* kDefaultShaderName<Assets::Glazing2Material> =
    u"halcyon_Mtl_Glazing";
template <>
inline constexpr const char16_t* kDefaultShaderName<Assets::Mirror2Material> =
    u"halcyon_Mtl_Mirror";

// A generic material whose maps form one of nine known graphs has a shader made for that graph.
class HalcyonGenericMIC : public HalcyonAOExtension<Assets::GenericWardMaterial> {
 public:
  HalcyonGenericMIC() {
    for (const char* hash : {"5ba0bfff", "120b7820", "5592d496", "33632204", "82261344", "aa598cb4",
                             "b9aac246", "ccb3a2e6", "f05db29e"})
      m_shaderNames[UnicodeString("trvl_bxnc_Mtl_Ward_") + hash] =
          UnicodeString("halcyon_Mtl_Ward_") + hash;
  }
};

}  // namespace krDrawBridge::RayTracing
