#pragma once

#include <span>
#include <variant>
#include <vector>

#include "qvr/raytracing/ShaderExtensions.h"

// The materials of the ray tracer ("MICs"). Each is a container of named parameters, which a worker
// fills from an appearance; its update() then writes them into a native shader, as uniforms. All of
// it belongs to the thread that draws.
namespace krDrawBridge::RayTracing {

using krQVR::AShader;
using krQVR::ParameterTexture;
using krQVR::ShaderParameter;
using krQVR::TextureInfo;
using krQVR::TextureRef;
using krQVR::TextureSettings;
using krQVR::ShaderInterface::AMaterial;
using krQVR::ShaderInterface::ParameterContainer;
using krString::IString;
using zbq::Mat3f;
using zbq::Mat4f;
using zbq::Vec2f;
using zbq::Vec3f;
using zbq::Vec4f;

enum class ColorSource : int { kNone, kColor, kTexture, kAlpha };
enum class TextureRepeat : int { kRepeat, kClamp, kEdge };  // clamped it ends, else its rim goes on
enum class ReflectSource : int { kNone, kValue, kFresnel };

inline bool isTextured(ColorSource source) {
  return source == ColorSource::kTexture || source == ColorSource::kAlpha;
}

// What a uniform can hold, but for textures.
using UniformValue = std::variant<bool, int, float, Vec2f, Vec3f, Vec4f, Mat3f, Mat4f>;

// Empty unless the description is that of a bitmap whose file can be read.
inline TextureRef createTextureFromParameter(const TextureInfo* description,
                                             const TextureSettings& settings = {}) {
  return krQVR::createLinkedTexture(description, settings);
}

// One edit of a native shader. Uniforms that it doesn't declare are skipped.
class UniformWriter {
 public:
  explicit UniformWriter(const zbq::ShaderHandle& shader) : m_shader(shader), m_edit(shader) {}

  void set(const char* uniform, const UniformValue& value);
  void setColor(const char* uniform, const Vec3f& displayColor);
  // False when there is no picture, or the shader takes none of its kind. The shader keeps it
  // alive.
  bool setTexture(const char* uniform, const ParameterTexture& picture,
                  const TextureSettings& settings = {});

 private:
  zbq::ShaderHandle m_shader;
  zbq::Edit<zbq::Shader> m_edit;
};

// Members that enter themselves into their material's container.
template <class T>
class Named {
 public:
  Named(ParameterContainer* owner, const char* name, const T& initial) : m_parameter(initial) {
    owner->addParameter(name, &m_parameter);
  }
  Named(const Named&) = delete;

  const T& operator*() const { return m_parameter.value; }
  const T* operator->() const { return &m_parameter.value; }

 private:
  ShaderParameter<T> m_parameter;
};

struct NamedTexture : ParameterTexture {
  NamedTexture(ParameterContainer* owner, const char* name) { owner->addParameter(name, this); }
  NamedTexture(const NamedTexture&) = delete;
};

// A parameter that goes into one uniform and is needed for nothing else.
struct UniformRow {
  enum Conversion { kAsStored, kDisplayColor };
  const char* name;
  UniformValue initial;
  const char* uniform = name;  // null: it is only kept
  Conversion conversion = kAsStored;
};

// The parameters of some rows, which must outlive it.
class UniformTable {
 public:
  UniformTable(ParameterContainer* owner, std::span<const UniformRow> rows);
  UniformTable(const UniformTable&) = delete;

  void upload(UniformWriter& shader) const;

 private:
  template <class>
  struct ParameterOf;
  template <class... T>
  struct ParameterOf<std::variant<T...>> {
    using Type = std::variant<ShaderParameter<T>...>;
  };

  std::span<const UniformRow> m_rows;
  std::vector<ParameterOf<UniformValue>::Type> m_parameters;
};

// The picture of a shading channel and how it is laid on a surface: the parameters "<channel>_" +
// texture, projection, proj_matrix, uv_matrix, angular_repeat, repeat_u and repeat_v.
class MappedTexture {
 public:
  MappedTexture(ParameterContainer* owner, const std::string& channel);

  int projection() const { return *m_projection; }  // above 0: the picture is used
  bool hasPicture() const { return m_picture.getLinkedTexture(); }

  // Into the uniforms <prefix>Texture, TextureMatrix, UVMatrix and AngularRepeat. `border` shows
  // beyond the edges of a picture that doesn't repeat. False when there is no picture.
  bool upload(UniformWriter& shader, const std::string& prefix, const Vec4f& border,
              bool holdsDisplayColors) const;

 private:
  NamedTexture m_picture;
  Named<int> m_projection;
  Named<Mat4f> m_projectionMatrix;
  Named<Mat3f> m_uvMatrix;
  Named<float> m_angularRepeat;
  Named<TextureRepeat> m_repeatU, m_repeatV;
};

}  // namespace krDrawBridge::RayTracing
