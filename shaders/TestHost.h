#pragma once

#include <bit>
#include <cstddef>
#include <cstring>
#include <functional>
#include <map>
#include <memory>
#include <random>
#include <stdexcept>
#include <string>
#include <vector>

#include "zbq/shader.h"

// A ray tracer for tests: it takes down what a shader declares, sets parameters by name and
// answers every question with what the test put there.
namespace zbq {

struct ShaderExports {
  const char* name;
  IShaderBase* (*create)();
  int (*getAPIVersion)();
};

#define SHADERS_OF_THE_LIBRARY(X) \
  X(BackgroundGeometry)           \
  X(krSpotLight)                  \
  X(krPointLight)                 \
  X(halcyon_Mtl_AmbientOnly)      \
  X(halcyon_Mtl_NormalsOnly)      \
  X(halcyon_Mtl_Solid)            \
  X(halcyon_Mtl_ShadowPlane)      \
  X(halcyon_Mtl_Unlit)            \
  X(halcyon_Env_Backplate)        \
  X(halcyon_Env_Default)          \
  X(halcyon_Mtl_Mirror)           \
  X(halcyon_Mtl_Dielectric)       \
  X(halcyon_Mtl_Glazing)          \
  X(halcyon_Mtl_Metal)            \
  X(halcyon_Mtl_MetallicPaint)    \
  X(halcyon_Mtl_Ward)             \
  X(halcyon_Mtl_Ward_5ba0bfff)    \
  X(halcyon_Mtl_Ward_120b7820)    \
  X(halcyon_Mtl_Ward_5592d496)    \
  X(halcyon_Mtl_Ward_33632204)    \
  X(halcyon_Mtl_Ward_82261344)    \
  X(halcyon_Mtl_Ward_aa598cb4)    \
  X(halcyon_Mtl_Ward_b9aac246)    \
  X(halcyon_Mtl_Ward_ccb3a2e6)    \
  X(halcyon_Mtl_Ward_f05db29e)    \
  X(LumivistLegacy)               \
  X(XRite)

}  // namespace zbq

#define DECLARE_EXPORTS(Name)                   \
  extern "C" zbq::IShaderBase* Name##_create(); \
  extern "C" int Name##_getAPIVersion();
SHADERS_OF_THE_LIBRARY(DECLARE_EXPORTS)
#undef DECLARE_EXPORTS

namespace zbq {

#define LIST_EXPORTS(Name) {#Name, Name##_create, Name##_getAPIVersion},
inline const ShaderExports kShaders[] = {SHADERS_OF_THE_LIBRARY(LIST_EXPORTS)};
#undef LIST_EXPORTS
#undef SHADERS_OF_THE_LIBRARY

// What a shader declares, in order.
struct Declarations final : ParameterDeclarator {
  struct Entry {
    std::string kind, name;
    std::ptrdiff_t offset;  // from the object, or within the varyings
  };
  int flags = 0;
  std::vector<Entry> parameters, varyings;

  int beginDeclarations(IShaderBase*, int entryFlags) override { return flags = entryFlags; }
  int declareVarying(IShaderBase*, int kind, const char* name, int offset) override {
    varyings.push_back({std::to_string(kind + 1), name, offset});
    return 0;
  }
#define TAKE_DOWN(kind)                                                             \
  int declare##kind(IShaderBase* shader, const char* name, void* member) override { \
    const char* object = reinterpret_cast<const char*>(shader);                     \
    parameters.push_back({#kind, name, static_cast<const char*>(member) - object}); \
    return 0;                                                                       \
  }
  TAKE_DOWN(Bool)
  TAKE_DOWN(Int)
  TAKE_DOWN(Float)
  TAKE_DOWN(Float2)
  TAKE_DOWN(Float3)
  TAKE_DOWN(Float4)
  TAKE_DOWN(Matrix3)
  TAKE_DOWN(Matrix4)
  TAKE_DOWN(Texture1D)
  TAKE_DOWN(Texture2D)
  TAKE_DOWN(TextureCube)
#undef TAKE_DOWN
};

// Gives the colour that a function makes of the coordinates.
struct TestTexture final : HostTexture {
  std::function<Vec4f(Vec3f)> texel;
  explicit TestTexture(std::function<Vec4f(Vec3f)> texel) : texel(std::move(texel)) {}
  explicit TestTexture(const Vec4f& color) : texel([color](Vec3f) { return color; }) {}
  void lookup(Vec4f& out, float u) const override { out = texel({u, 0, 0}); }
  void lookup(Vec4f& out, const Vec2f& uv) const override { out = texel({uv.x, uv.y, 0}); }
  void lookup(Vec4f& out, const Vec3f& direction) const override { out = texel(direction); }
  operator TextureHandle() const { return {this, 1}; }
};

// A shader of the library with its parameters by name.
class TestShader {
 public:
  explicit TestShader(const std::string& name) {
    for (const ShaderExports& shader : kShaders)
      if (name == shader.name) m_shader.reset(shader.create());
    if (!m_shader) throw std::invalid_argument(name);
    m_shader->declareParameters(declared);
  }
  template <class T>
  TestShader& set(const std::string& name, const T& value) {
    std::memcpy(at(name, sizeof(T)), &value, sizeof(T));
    return *this;
  }
  template <class T>
  T get(const std::string& name) {
    T value;
    std::memcpy(&value, at(name, sizeof(T)), sizeof(T));
    return value;
  }
  MaterialShader* operator->() { return static_cast<MaterialShader*>(m_shader.get()); }
  IShaderBase* base() { return m_shader.get(); }

  Declarations declared;

 private:
  char* at(const std::string& name, std::size_t size) {
    static const std::map<std::string, std::size_t> sizes = {
        {"Bool", 1},       {"Int", 4},        {"Float", 4},       {"Float2", 8},
        {"Float3", 12},    {"Float4", 16},    {"Matrix3", 36},    {"Matrix4", 64},
        {"Texture1D", 16}, {"Texture2D", 16}, {"TextureCube", 16}};
    for (const auto& parameter : declared.parameters)
      if (parameter.name == name && sizes.at(parameter.kind) == size)
        return reinterpret_cast<char*>(m_shader.get()) + parameter.offset;
    throw std::invalid_argument(name);
  }

  std::unique_ptr<IShaderBase> m_shader;
};

// Every question gets the answer that stands here; nothing is traced.
struct TestServices final : ShadingServices {
  std::vector<LightSample> lights;
  Vec3f ambient, indirect, reflected;
  Vec4f behind{0, 0, 0, 1}, refracted{0, 0, 0, 1};
  Vec3f open{1, 1, 1};    // ambient occlusion
  Vec3f shadow{1, 1, 1};  // light that shadow rays keep
  std::mt19937 random{1};

  // What was asked, and how the last ray went.
  struct {
    int lightSamples, shadowTransmission, traceRay, traceReflection, traceBehind, traceRefraction;
    int ambientOcclusion, noise, latticeNoise3;
  } asked = {};
  int rayKind = 0;
  Vec3f direction;
  float importance = 0, spread = 0;

  static TestServices whiteFurnace() {
    TestServices white;
    white.ambient = white.reflected = Vec3f(1);
    white.behind = white.refracted = Vec4f(1);
    return white;
  }

  void addLight(const Vec3f& toLight, const Vec3f& color = Vec3f(1), int kind = 0) {
    lights.push_back({normalize(toLight), 1, color, color, Vec3f(1), kind, nullptr});
  }

  const LightSample* lightSamples(int, const Vec3f&, const Vec3f& N) override {
    ++asked.lightSamples;
    const LightSample* next = nullptr;
    for (LightSample& light : lights)
      if ((light.weight = dot(light.direction, N)) > 0) {
        light.next = next;
        next = &light;
      }
    return next;
  }
  Vec3f ambientLight(const Vec3f&, const Vec3f&) override { return ambient; }
  Vec3f shadowTransmission(const Vec3f&, const Vec3f&) override {
    ++asked.shadowTransmission;
    return shadow;
  }
  Vec3f traceRay(int kind, const Vec3f&, const Vec3f& toward, float weight) override {
    rayKind = kind;
    return note(asked.traceRay, toward, weight, 0), behind.rgb();
  }
  Vec3f traceReflection(const Vec3f&, const Vec3f& toward, float weight) override {
    return note(asked.traceReflection, toward, weight, 0), reflected;
  }
  Vec4f traceBehind(const Vec3f&, const Vec3f& toward, float weight) override {
    return note(asked.traceBehind, toward, weight, 0), behind;
  }
  Vec3f traceAnisotropicReflection(const Vec3f&, const Vec3f& toward, const Vec3f&, const Vec3f&,
                                   float alongT, float, float weight) override {
    return note(asked.traceReflection, toward, weight, alongT), reflected;
  }
  Vec3f traceGlossyReflection(const Vec3f&, const Vec3f& toward, float roughness,
                              float weight) override {
    return note(asked.traceReflection, toward, weight, roughness), reflected;
  }
  Vec4f traceRefraction(const Vec3f&, const Vec3f& toward, float roughness, float weight) override {
    return note(asked.traceRefraction, toward, weight, roughness), refracted;
  }
  Vec3f ambientOcclusion(const Vec3f&, const Vec3f&, float) override {
    ++asked.ambientOcclusion;
    return open;
  }
  Vec3f indirectDiffuse(const Vec3f&, const Vec3f&, float) override { return indirect; }
  float randomFloat() override { return static_cast<float>(random() >> 8) * 0x1p-24f; }
  Vec2f randomSample2D() override {
    const float x = randomFloat();
    return {x, randomFloat()};
  }

  // Sums of waves serve as smooth noise, hashes as the values of cells.
  float noise(const Vec4f& p) override {
    ++asked.noise;
    if (!std::isfinite(p.x + p.y + p.z + p.w)) return 0;
    return std::sin(3 * p.x + std::sin(2 * p.y + p.w)) * std::cos(2.5f * p.z + p.y);
  }
  float noise3D(const Vec3f& p) override { return noise({p, 0}); }
  float noise2D(const Vec2f& p) override { return noise({p.x, p.y, 0, 0}); }
  float latticeNoise3(const Vec3f& cell) override {
    ++asked.latticeNoise3;
    unsigned hash = 0;
    for (const float x : {cell.x, cell.y, cell.z})
      hash = (hash ^ std::bit_cast<unsigned>(x)) * 2654435769u, hash ^= hash >> 15;
    return static_cast<float>(hash >> 8) * 0x1p-23f - 1;
  }
  Vec3f cellPoint(const Vec3f& cell) override {
    return {latticeNoise3(cell), latticeNoise3(cell + Vec3f(7)), latticeNoise3(cell + Vec3f(19))};
  }
  float noise4(const Vec4f& p) override { return 0.5f + 0.5f * noise(p); }
  float noise2(const Vec2f& p) override { return noise4({p.x, p.y, 0, 0}); }
  float noise1(float x) override { return 0.5f + 0.5f * latticeNoise3({x, 0, 0}); }

 private:
  void note(int& count, const Vec3f& toward, float weight, float roughness) {
    ++count;
    direction = toward;
    importance = weight;
    spread = roughness;
  }
};

// A ray from above at this cosine meets a horizontal surface at the origin.
inline ShadingContext hitAt(float cosine, bool frontSide = true) {
  ShadingContext context;
  context.rayDirection = {std::sqrt(1 - cosine * cosine), 0, -cosine};
  context.rayOrigin = -context.rayDirection;
  context.shadingNormal = context.geometricNormal = context.objectNormal = {0, 0, 1};
  context.frontSide = frontSide;
  return context;
}

template <class T>
void setVarying(ShadingContext& context, const TestShader& shader, const std::string& name,
                const T& value) {
  for (const auto& varying : shader.declared.varyings)
    if (varying.name == name) std::memcpy(context.varyings + varying.offset, &value, sizeof value);
}

}  // namespace zbq
