#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "zbq/math.h"
#include "zbq/shader.h"

// The objects that make up a scene, edited through handles. Everything here belongs to one thread,
// and nothing may be edited while a picture is being traced.
namespace zbq {

class Mesh;
class Texture;

// Counts the changes that can be seen in some picture, and those among them that move or change
// geometry. Setting what is set already is no change.
struct Revision {
  std::uint64_t all = 0, geometry = 0;
  bool operator==(const Revision&) const = default;
};
const Revision& revision();

class Object {
 public:
  Object(const Object&) = delete;
  Object& operator=(const Object&) = delete;
  virtual ~Object() = default;

 protected:
  Object() = default;
  void changed() { m_changed = true; }

 private:
  friend class HandleBase;
  virtual void commit() = 0;  // after the outermost edit that changed something

  int m_edits = 0;
  bool m_changed = false;
};

// Shared ownership of one object, or of none.
class HandleBase {
 public:
  bool valid() const { return m_object != nullptr; }
  int endEdit();  // always 0
  const Object* object() const { return m_object.get(); }
  bool operator==(const HandleBase&) const = default;

 protected:
  void countEdit() { ++m_object->m_edits; }
  std::shared_ptr<Object> m_object;
};

template <class T>
class Handle : public HandleBase {
 public:
  Handle() = default;
  explicit Handle(std::shared_ptr<T> object) { m_object = std::move(object); }

  // Edits nest; changes count from the end of the outermost one. Without an object the edit goes
  // to one that refuses everything.
  T* beginEdit() {
    if (!valid()) return &T::refusing();
    countEdit();
    return static_cast<T*>(m_object.get());
  }
  const T* get() const { return static_cast<const T*>(m_object.get()); }
  const T* operator->() const { return get(); }
};

// An edit that also ends when an exception passes.
template <class T>
class Edit {
 public:
  explicit Edit(Handle<T> handle) : m_handle(std::move(handle)), m_object(m_handle.beginEdit()) {}
  Edit(const Edit&) = delete;
  Edit& operator=(const Edit&) = delete;
  ~Edit() { end(); }

  T* operator->() { return m_object; }
  int end() { return m_object ? (m_object = nullptr, m_handle.endEdit()) : 0; }

 private:
  Handle<T> m_handle;
  T* m_object;
};

// A shader of a module with the values of its parameters ("uniforms").
class Shader final : public Object {
 public:
  // All return 0 when the value was taken and 1 when the shader doesn't declare that name as that
  // kind, or the texture can't be looked up in that way. There are no 3D textures.
  int setUniform1b(const char* name, bool value);
  int setUniform1i(const char* name, int value);
  int setUniform1f(const char* name, float value);
  int setUniform2f(const char* name, const Vec2f& value);
  int setUniform3f(const char* name, const Vec3f& value);
  int setUniform4f(const char* name, const Vec4f& value);
  int setUniform3x3f(const char* name, bool transpose, const Mat3f& value);
  int setUniform4x4f(const char* name, bool transpose, const Mat4f& value);
  int setUniformTexture1D(const char* name, const TextureHandle& texture);
  int setUniformTexture2D(const char* name, const TextureHandle& texture);
  int setUniformTexture3D(const char* name, const TextureHandle& texture);
  int setUniformTextureCube(const char* name, const TextureHandle& texture);

  // For the ray tracer: null when the shader is of another kind.
  const MaterialShader* material() const { return m_material; }
  const LightShader* light() const { return m_light; }
  const EnvironmentShader* environment() const { return m_environment; }
  bool has(EntryFlag flag) const { return m_entryFlags & flag; }
  bool isOpaque() const { return m_opaque; }  // a material that no shadow ray gets through
  std::uint64_t changes() const { return m_changes; }

  // While it lives, the shader sees its panoramas softly (see Texture::soft).
  class SoftSight {
   public:
    explicit SoftSight(const Shader& shader) : m_shader(shader) { m_shader.updateNative(true); }
    ~SoftSight() { m_shader.updateNative(false); }
    SoftSight(const SoftSight&) = delete;

   private:
    const Shader& m_shader;
  };

  enum Attribute { kUV, kUV1, kColor, kTangent, kBitangent, kAttributeCount };
  struct Varying {
    Attribute attribute;
    int floats;  // how many of them the shader wants
    int offset;  // in ShadingContext::varyings
  };
  const std::vector<Varying>& varyings() const { return m_varyings; }

  explicit Shader(std::unique_ptr<IShaderBase> native);
  static Shader& refusing();

 private:
  class Declarator;
  enum Kind { kBool, kInt, kFloat, kFloat2, kFloat3, kFloat4, kMatrix3, kMatrix4, k1D, k2D, kCube };
  struct Parameter {
    Kind kind;
    std::size_t offset;  // from the start of the object
  };
  struct Hash : std::hash<std::string_view> {
    using is_transparent = void;
  };

  void commit() override;
  void update();
  void updateNative(bool soft) const;
  int set(const char* name, Kind kind, const void* value);
  int setTexture(const char* name, Kind kind, const TextureHandle& texture);

  std::unique_ptr<IShaderBase> m_native;
  const MaterialShader* m_material = nullptr;
  const LightShader* m_light = nullptr;
  const EnvironmentShader* m_environment = nullptr;
  int m_entryFlags = 0;
  bool m_opaque = false;
  std::uint64_t m_changes = 0;
  std::unordered_map<std::string, Parameter, Hash, std::equal_to<>> m_parameters;
  std::vector<Varying> m_varyings;
  std::vector<std::byte> m_block;  // the parameters, each as far from the start as in the object
  std::unordered_map<std::size_t, std::shared_ptr<const Texture>> m_textures;  // by offset
};
using ShaderHandle = Handle<Shader>;

// Lights, entities and other groups, placed together.
class Group final : public Object {
 public:
  void setTransform(const Mat4f& toParent);
  void add(const HandleBase& member);     // a second time as well
  void remove(const HandleBase& member);  // its first occurrence
  void removeAll();

  const Mat4f& transform() const { return m_transform; }
  const std::vector<HandleBase>& members() const;
  static Group& refusing();

 private:
  void commit() override;

  Mat4f m_transform;
  mutable std::vector<HandleBase> m_members;
  std::unordered_map<const Object*, int> m_counts;           // how often each is a member
  mutable std::unordered_map<const Object*, int> m_removed;  // still to be taken out
};
using GroupHandle = Handle<Group>;

// The group above places a light: it stands at the origin and shines along -z. A directional light
// comes from where -z points to.
class Light final : public Object {
 public:
  enum Type { kPoint = 0, kDirectional = 1 };  // a point light may be limited to a cone
  enum Parameter {
    kSize = 0,         // radius; of a directional light the angle that it covers, in degrees
    kSunAngle = 1,     // the same angle for the light of the surroundings
    kTag = 2,          // 0 scene light, 1 light of the surroundings, 2 and 0x400 off
    kRange = 3,        // nothing arrives farther away
    kConeAngle = 4,    // from the axis, in radians
    kCastShadows = 5,  // 0: none
    kParameterCount
  };

  void setShader(const ShaderHandle& shader);
  void setType(int type);
  void setParameter(int index, float value);  // unknown ones are ignored

  const ShaderHandle& shader() const { return m_shader; }
  int type() const { return m_type; }
  float parameter(Parameter index) const { return m_parameters[index]; }
  static Light& refusing();

 private:
  void commit() override;

  ShaderHandle m_shader;
  int m_type = kPoint;
  float m_parameters[kParameterCount] = {0, 0, 0, 1e30f, 3.1415927f, 1};
};
using LightHandle = Handle<Light>;

using LightGroups = std::vector<GroupHandle>;

// Takes away what lies beyond a point along each of three directions, in the world: a corner of
// space, or the half of it beyond a plane when they are one.
struct Cut {
  Vec3f from, axes[3];
  bool operator==(const Cut&) const = default;
  bool takes(const Vec3f& point) const {
    const Vec3f d = point - from;
    return dot(d, axes[0]) > 0 && dot(d, axes[1]) > 0 && dot(d, axes[2]) > 0;
  }
};

// A mesh with its place and its look. Without a mesh or a material it isn't traced.
class Entity final : public Object {
 public:
  // Which rays see it. Continued rays keep the bit of those that they continue.
  enum Visibility {
    kToCamera = 1,
    kToShadow = 2,
    kToOcclusion = 4,
    kToReflection = 8,
    kToIndirect = 16,
    kToAll = 31
  };
  // What the camera and mirrors see of it. All other rays meet both sides: a room without its near
  // wall keeps that wall's shadow, and glass its far side.
  enum Sides { kBothSides, kOuterSide, kInnerSide };
  struct Data {
    std::shared_ptr<const Mesh> mesh;
    Mat4f transform;                      // to the group that it is in
    std::vector<ShaderHandle> materials;  // top layer first; others are left out
    std::vector<Cut> cuts{};              // all rays pass where one of them takes it away
    Sides sides = kBothSides;
    std::shared_ptr<const LightGroups> lights;  // that light it; shared between entities
    unsigned visibility = kToAll;
    float occlusionDistance = 0;  // how far ambient occlusion looks, 0: the picture's default
    bool operator==(const Data&) const = default;
  };

  void set(Data data);
  const Data& data() const { return m_data; }
  static Entity& refusing();

 private:
  void commit() override;
  Data m_data;
};
using EntityHandle = Handle<Entity>;

class Device {
 public:
  // The handle is invalid when there is no such module or shader, or it is of another version. The
  // module is lib<module>.so beside this library, or where the system looks for libraries.
  // "QVRBrixtelShaders-3_0" is built in and holds "DirectionalLight".
  ShaderHandle createShader(const char* shader, const char* module);

  GroupHandle createGroup() { return GroupHandle(std::make_shared<Group>()); }
  LightHandle createLight() { return LightHandle(std::make_shared<Light>()); }
  EntityHandle createEntity() { return EntityHandle(std::make_shared<Entity>()); }
};

}  // namespace zbq
