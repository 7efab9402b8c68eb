#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstring>

#include "zbq/shader.h"

// A shader is a struct of plain members, the parameters, whose names the ray tracer learns from
// one list:
//
//   struct Grey final : Material<Grey, kShade> {
//     float level = 0.5f;
//     Texture2D map;
//     static constexpr Varying<Vec2f> uv{0};
//     ZBQ_PARAMETERS(level, map, uv)
//     void shade(ShadingServices&, ShadingContext&) const override;
//   };
//
// The list may name blocks that have a list of their own; they are declared in their place.
namespace zbq::shading {

// The type says how the ray tracer may look the texture up.
struct Texture1D : TextureHandle {};
struct Texture2D : TextureHandle {};
struct TextureCube : TextureHandle {};

// A vertex attribute, by its place in the block that the ray tracer fills for each hit.
template <class T>
struct Varying {
  int offset;
  T operator()(const ShadingContext& context) const { return context.varying<T>(offset); }
};

template <std::size_t N>
struct Text {
  char chars[N] = {};
  constexpr Text(const char (&text)[N]) { std::copy_n(text, N, chars); }
};

#define ZBQ_PARAMETERS(...)                                         \
  static constexpr ::zbq::shading::Text kMemberNames{#__VA_ARGS__}; \
  template <class Function>                                         \
  void withMembers(Function function) {                             \
    function(__VA_ARGS__);                                          \
  }

// The names of a block's members one after the other, each behind the prefix and closed by '\0'.
// "noise.size" counts as "size".
template <class Block, Text prefix>
inline constexpr auto kNames = [] {
  constexpr auto& list = Block::kMemberNames.chars;
  constexpr std::size_t members = 1 + std::count(std::begin(list), std::end(list), ',');
  std::array<char, sizeof(list) + members * sizeof(prefix.chars)> names = {};
  char* end = names.data();
  for (const char* name = list; *name;) {
    char* const start = std::copy_n(prefix.chars, sizeof(prefix.chars) - 1, end);
    for (end = start; *name && *name != ','; ++name)
      if (*name == '.')
        end = start;
      else
        *end++ = *name;
    *end++ = '\0';
    while (*name == ',' || *name == ' ') ++name;
  }
  return names;
}();

template <class T>
concept ParameterBlock = requires {
  T::kMemberNames;
};

// A block that is declared with a prefix before all of its names.
template <class Block, Text text>
struct Prefixed : Block {
  static constexpr Text kPrefix = text;
};

// Calls visit(name, member) for every member, also those of the blocks within.
template <Text prefix = "", class Block, class Visitor>
void forEachParameter(Block& block, Visitor& visit) {
  const char* name = kNames<Block, prefix>.data();
  const auto each = [&]<class Member>(Member& member) {
    if constexpr (requires { Member::kPrefix; })
      forEachParameter<Member::kPrefix>(member, visit);
    else if constexpr (ParameterBlock<Member>)
      forEachParameter(member, visit);
    else
      visit(name, member);
    name += std::strlen(name) + 1;
  };
  block.withMembers([&](auto&... member) { (each(member), ...); });
}

struct Declare {
  ParameterDeclarator& to;
  IShaderBase* shader;
  int last;  // what the declarator answered

  void operator()(const char* name, bool& m) { last = to.declareBool(shader, name, &m); }
  void operator()(const char* name, int& m) { last = to.declareInt(shader, name, &m); }
  void operator()(const char* name, float& m) { last = to.declareFloat(shader, name, &m); }
  void operator()(const char* name, Vec2f& m) { last = to.declareFloat2(shader, name, &m); }
  void operator()(const char* name, Vec3f& m) { last = to.declareFloat3(shader, name, &m); }
  void operator()(const char* name, Vec4f& m) { last = to.declareFloat4(shader, name, &m); }
  void operator()(const char* name, Mat3f& m) { last = to.declareMatrix3(shader, name, &m); }
  void operator()(const char* name, Mat4f& m) { last = to.declareMatrix4(shader, name, &m); }
  void operator()(const char* name, Texture1D& m) { last = to.declareTexture1D(shader, name, &m); }
  void operator()(const char* name, Texture2D& m) { last = to.declareTexture2D(shader, name, &m); }
  void operator()(const char* name, TextureCube& m) {
    last = to.declareTextureCube(shader, name, &m);
  }
  template <class T>
  void operator()(const char* name, const Varying<T>& varying) {
    constexpr int kind = sizeof(T) / sizeof(float) - 1;
    last = to.declareVarying(shader, kind, name, varying.offset);
  }
};

struct Update {
  const void* block;
  IShaderBase* shader;

  template <class T>
  void operator()(const char*, T& member) {
    updateFrom(block, *shader, member);
  }
  template <class T>
  void operator()(const char*, const Varying<T>&) {}
};

template <class Shader, class Kind, int entryFlags>
struct Declared : Kind {
  int declareParameters(ParameterDeclarator& declarator) final {
    Declare declare{declarator, this, declarator.beginDeclarations(this, entryFlags)};
    forEachParameter(static_cast<Shader&>(*this), declare);
    return declare.last;
  }
  void updateParameters(const void* block) final {
    Update update{block, this};
    forEachParameter(static_cast<Shader&>(*this), update);
  }
};

template <class Shader, int entryFlags>
using Material = Declared<Shader, MaterialShader, entryFlags>;
template <class Shader>
using Light = Declared<Shader, LightShader, kLight>;
template <class Shader>
using Environment = Declared<Shader, EnvironmentShader, kEnvironment>;

}  // namespace zbq::shading
