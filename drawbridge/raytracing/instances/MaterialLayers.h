#pragma once

#include <map>

#include "drawbridge/raytracing/instances/Uniforms.h"
#include "qvr/Globals.h"

// What several materials have in common, as layers over a class T of the shader interface. From the
// bottom up: Halcyon, varying, masking, ambient occlusion, normal.
namespace krDrawBridge::RayTracing {

// The native shader of the materials that are built on T.
template <class T>
inline constexpr const char16_t* kDefaultShaderName = T::kShaderName;

// Puts the system's own shaders in the place of those that T asks for, and calls updateUniforms
// after each update that has one. Through the register of krQVR::Globals the ray tracer's settings
// reach the material.
template <class T, bool kRegisters>
class HalcyonExtension : public T {
 public:
  explicit HalcyonExtension(bool isBackplate = false) {
    if (kRegisters) krQVR::Globals::instance().registerMIC(this, isBackplate);
  }
  ~HalcyonExtension() override { krQVR::Globals::instance().unregisterMIC(this); }

 protected:
  using UnicodeString = krQVR::ShaderInterface::UnicodeString;

  virtual const IString& defaultShaderName() const {
    static const IString name(kDefaultShaderName<T>);
    return name;
  }
  virtual void updateUniforms(UniformWriter&) {}

  bool updateHandle() override {
    if (!T::updateHandle()) return false;
    UniformWriter shader(this->getActiveShader());
    updateUniforms(shader);
    return true;
  }
  UnicodeString shaderNameFilter(UnicodeString& name) const override {
    const auto found = m_shaderNames.find(name);
    return found != m_shaderNames.end() ? found->second : defaultShaderName().asWChar();
  }

  std::map<UnicodeString, UnicodeString> m_shaderNames;  // asked for, and created in its place
};

// The vertex attributes that the layers above need come before those of T.
template <class T>
class VaryingExtension : public T {
 public:
  int numVaryings() const override { return addedCount() + T::numVaryings(); }
  const char* varying(int i) const override {
    return isAdded(i) ? m_added[i].name : T::varying(i - addedCount());
  }
  AMaterial::vTypes varyingType(int i) const override {
    return isAdded(i) ? m_added[i].type : T::varyingType(i - addedCount());
  }

 protected:
  void addVarying(const char* literalName, AMaterial::vTypes type) {
    m_added.push_back({literalName, type});
  }

 private:
  struct Varying {
    const char* name;
    AMaterial::vTypes type;
  };
  int addedCount() const { return int(m_added.size()); }
  bool isAdded(int i) const { return i >= 0 && i < addedCount(); }

  std::vector<Varying> m_added;
};

// The parameters "decal_...". A decal says where its layer shows, the shader's mask where it
// doesn't.
class DecalParameters {
 public:
  explicit DecalParameters(ParameterContainer* owner);
  void upload(UniformWriter& shader) const;

 private:
  MappedTexture m_map;
  Named<ColorSource> m_source;
  Named<Vec3f> m_color;
  Named<bool> m_invert;
};

template <class T>
class MaskingExtension : public VaryingExtension<T> {
 public:
  MaskingExtension() { this->addVarying("uv", AMaterial::kTwo); }

 protected:
  void updateUniforms(UniformWriter& shader) override { m_decal.upload(shader); }

 private:
  DecalParameters m_decal{this};
};

// Occlusion is either baked, into a texture or the vertices, or traced.
class OcclusionParameters {
 public:
  explicit OcclusionParameters(ParameterContainer* owner);
  void upload(UniformWriter& shader) const;

 private:
  UniformTable m_plain;
  NamedTexture m_texture;
  Named<int> m_mode;
  Named<bool> m_useBaked;
};

template <class T>
class AmbientOcclusionExtension : public MaskingExtension<T> {
 public:
  AmbientOcclusionExtension() {
    this->addVarying("uv1", AMaterial::kTwo);
    this->addVarying("vtxcolor", AMaterial::kFour);
  }

 protected:
  void updateUniforms(UniformWriter& shader) override {
    m_occlusion.upload(shader);
    MaskingExtension<T>::updateUniforms(shader);
  }

 private:
  OcclusionParameters m_occlusion{this};
};

// Turns the normal over, or to the viewer.
template <class T>
class NormalExtension : public T {
 protected:
  void updateUniforms(UniformWriter& shader) override {
    shader.set("reverseNormal", *m_reverseNormal);
    shader.set("faceForward", *m_faceForward);
    T::updateUniforms(shader);
  }

 private:
  Named<bool> m_reverseNormal{this, "reverseNormal", false};
  Named<bool> m_faceForward{this, "faceForward", false};
};

// The two usual stacks. Glass and mirrors take no ambient light, so no setting has to reach them.
template <class T>
using HalcyonAOExtension = AmbientOcclusionExtension<HalcyonExtension<T, true>>;
template <class T>
using HalcyonMaskingExtension = MaskingExtension<HalcyonExtension<T, false>>;

}  // namespace krDrawBridge::RayTracing
