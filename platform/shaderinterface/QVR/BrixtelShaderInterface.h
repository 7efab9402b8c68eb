#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <typeinfo>
#include <vector>

#include "zbq/device.h"

namespace QVR::Objects {
template <class Char>
class BasicUString;
using UStringA = BasicUString<char>;
}  // namespace QVR::Objects

// Shaders as containers of named parameters, which bridges fill and upload into native shaders of
// the ray tracer. Everything here belongs to one thread.
namespace QVR::BrixtelShaderInterface {

// What clip planes and clip boxes take away from a material's objects.
class _BrixGlobalClippingPlaneContainer {
 public:
  std::vector<zbq::Cut> cuts;
};

class UnicodeString {
 public:
  UnicodeString() = default;
  UnicodeString(const char* utf8) : m_text(utf8 ? utf8 : "") {}
  UnicodeString(const char16_t* text);

  const char* c_str() const { return m_text.c_str(); }  // UTF-8
  const char16_t* w_str() const;                        // valid until the text changes

  bool operator==(const UnicodeString& other) const { return m_text == other.m_text; }
  bool operator<(const UnicodeString& other) const { return m_text < other.m_text; }
  UnicodeString operator+(const UnicodeString& other) const;

 private:
  std::string m_text;
  mutable std::u16string m_wide;  // made when first asked for
};

// What a parameter may show in place of its value.
class TextureInfo {
 public:
  virtual ~TextureInfo() = default;
  virtual TextureInfo* copy() const = 0;  // the caller's
};

class TextureInfo_UnifiedBitmap : public TextureInfo {
 public:
  TextureInfo_UnifiedBitmap* copy() const override { return new TextureInfo_UnifiedBitmap(*this); }

  const UnicodeString& get_fileName() const { return m_fileName; }
  bool get_invert() const { return m_invert; }
  float get_amount() const { return m_amount; }
  const zbq::Vec2f& get_scale() const { return m_scale; }
  const zbq::Vec2f& get_offset() const { return m_offset; }
  const zbq::Vec3f& get_angle() const { return m_angle; }
  bool get_isCube() const { return m_isCube; }

  void set_fileName(const UnicodeString& value) { m_fileName = value; }
  void set_invert(bool value) { m_invert = value; }
  void set_amount(float value) { m_amount = value; }
  void set_scale(const zbq::Vec2f& value) { m_scale = value; }
  void set_offset(const zbq::Vec2f& value) { m_offset = value; }
  void set_angle(const zbq::Vec3f& value) { m_angle = value; }
  void set_isCube(bool value) { m_isCube = value; }

 private:
  UnicodeString m_fileName;
  bool m_invert = false, m_isCube = false;
  float m_amount = 1;
  zbq::Vec2f m_scale{1, 1}, m_offset;
  zbq::Vec3f m_angle;
};

class AParameter {
 public:
  AParameter() = default;
  AParameter(const AParameter& other);
  AParameter& operator=(const AParameter& other);
  virtual ~AParameter() = default;

  // False, and no change, for a source of another type.
  virtual bool copyFrom(const AParameter& source) = 0;
  virtual UnicodeString toString() const = 0;

  void setLinkedTexture(const TextureInfo* texture);  // keeps a copy
  void clearLinkedTexture() { m_texture.reset(); }
  const TextureInfo* getLinkedTexture() const { return m_texture.get(); }

 private:
  std::unique_ptr<TextureInfo> m_texture;
};

// Only a linked texture; takes that of any parameter.
class ParameterTexture : public AParameter {
 public:
  bool copyFrom(const AParameter& source) override;
  UnicodeString toString() const override { return {}; }
};

template <class T>
UnicodeString valueToString(const T&) {
  return "UNSUPPORTED TYPE";
}
template <>
UnicodeString valueToString(const bool&);
template <>
UnicodeString valueToString(const int&);
template <>
UnicodeString valueToString(const float&);
template <>
UnicodeString valueToString(const zbq::Vec2f&);
template <>
UnicodeString valueToString(const zbq::Vec3f&);
template <>
UnicodeString valueToString(const zbq::Vec4f&);

template <class T>
class Parameter : public AParameter {
 public:
  Parameter() = default;
  Parameter(const T& value) : value(value) {}

  // From a ParameterTexture only the link is taken.
  bool copyFrom(const AParameter& source) override {
    if (&source == this) return true;
    if (typeid(source) == typeid(Parameter))
      *this = static_cast<const Parameter&>(source);
    else if (const auto* texture = dynamic_cast<const ParameterTexture*>(&source))
      AParameter::operator=(*texture);
    else
      return false;
    return true;
  }
  UnicodeString toString() const override { return valueToString(value); }

  T value{};
};

class ParameterContainer {
 public:
  ParameterContainer() = default;
  ParameterContainer(const ParameterContainer&) = delete;
  ParameterContainer& operator=(const ParameterContainer&) = delete;
  virtual ~ParameterContainer() = default;

  // Keeps the pointer, never the object. A name added again belongs to the new parameter.
  bool addParameter(const UnicodeString& name, AParameter* parameter);
  // Both go through copyFrom of the side that receives; false also for an unknown name.
  bool getParameter(const UnicodeString& name, AParameter& out) const;
  bool setParameter(const UnicodeString& name, const AParameter& in);

 protected:
  AParameter* find(std::string_view name) const;

 private:
  // A hash table of its own, since materials have over a hundred names: no memory for each.
  struct Entry {
    std::size_t hash;
    std::uint32_t name, length;  // where in m_names
    AParameter* parameter;
  };
  std::size_t slotOf(std::string_view name, std::size_t hash) const;

  std::vector<Entry> m_entries;
  std::string m_names;                 // all of them in a row
  std::vector<std::uint32_t> m_slots;  // 1 + index of an entry, 0 for none
};

class AShader : public ParameterContainer {
 public:
  ~AShader() override = default;

  bool update() { return updateHandle(); }
  bool hasValidHandle() const { return m_shader.valid(); }
  const zbq::ShaderHandle& getActiveShader() const { return m_shader; }

  static void setLinearization(bool on);
  // The light that a display colour stands for, or while linearization is off the colour itself.
  static zbq::Vec3f linearizeColor(const zbq::Vec3f& color);

 protected:
  virtual bool updateHandle() = 0;
  // The native shader to create when one of this name is wanted.
  virtual UnicodeString shaderNameFilter(UnicodeString& name) const { return name; }
  // True when a shader made for just this material would do best; `name` is then its name.
  virtual bool generateProceduralShader(UnicodeString&) { return false; }
  // Without success the former shader stays.
  bool createNewBrixShader(const UnicodeString& shader, const UnicodeString& module);

  const UnicodeString& module() const { return m_module; }

 private:
  friend class InterfaceFactory;
  zbq::ShaderHandle m_shader;
  UnicodeString m_module{"brixShaders64"};  // that the factory names for this class
  void (*m_destroy)(AShader*) = nullptr;
};

class AMaterial : public AShader {
 public:
  enum vTypes { kTwo = 2, kThree = 3, kFour = 4 };  // number of floats

  // Which vertex attributes the shader reads. The native shader's own declaration counts.
  virtual int numVaryings() const { return 0; }
  virtual const char* varying(int) const { return nullptr; }
  virtual vTypes varyingType(int) const { return kTwo; }
  virtual int varyingInterpretation(int) const { return 0; }
  virtual int instancedFlag() const { return 0; }
  virtual AParameter* getProceduralParameterByName(Objects::UStringA*) { return nullptr; }
  // Copies them; null or false: nothing is taken away.
  virtual void setGlobalClippingPlanes(const _BrixGlobalClippingPlaneContainer* planes, bool on) {
    m_cuts = planes && on ? planes->cuts : std::vector<zbq::Cut>();
  }
  const std::vector<zbq::Cut>& cuts() const { return m_cuts; }
  void setSides(zbq::Entity::Sides sides) { m_sides = sides; }  // that its objects show
  zbq::Entity::Sides sides() const { return m_sides; }

 private:
  std::vector<zbq::Cut> m_cuts;
  zbq::Entity::Sides m_sides = zbq::Entity::kBothSides;
};

class AEnvironment : public AShader {
 public:
  // Whether the environment's image counts as a light already.
  void set_hasLightRepresentation(bool value) { m_hasLightRepresentation = value; }

 protected:
  bool updateHandle() override;

 private:
  bool m_hasLightRepresentation = false;
};

class ALight : public AShader {
 public:
  ALight() : m_light(zbq::Device().createLight()) {}
  const zbq::LightHandle& getLightHandle() const { return m_light; }

 private:
  zbq::LightHandle m_light;
};

// Shared ownership of a texture, or of none.
class TextureRef {
 public:
  TextureRef() = default;
  explicit TextureRef(std::shared_ptr<const zbq::Texture> texture);
  bool valid() const { return m_texture != nullptr; }
  const zbq::TextureHandle& handle() const { return m_handle; }

 private:
  std::shared_ptr<const zbq::Texture> m_texture;
  zbq::TextureHandle m_handle;
};

class TextureParameters {
 public:
  TextureParameters(const char16_t* file, bool invert, bool cube)
      : m_file(file ? file : u""), m_invert(invert), m_cube(cube) {}

  void wrapU(int wrap) { m_wrapU = wrap; }  // 0 repeat, 1 edge, 2 border colour
  void wrapV(int wrap) { m_wrapV = wrap; }
  void filter(int) {}  // all are bilinear
  void borderColor(const float* rgba);
  void linearize(bool value) { m_linearize = value; }  // the image holds display colours
  void panorama(bool value) { m_panorama = value; }    // it shows all directions, in any layout

 private:
  friend struct InterfaceUtil;
  std::u16string m_file;
  bool m_invert, m_cube, m_linearize = false, m_panorama = false;
  int m_wrapU = 0, m_wrapV = 0;
  float m_border[4] = {0, 0, 0, 1};
};

struct InterfaceUtil {
  // 0 when the texture could be made; else the reference is empty. The last argument has no effect.
  static int createTexture(TextureRef& texture, const TextureParameters& parameters, bool);
};

// Makes shaders by the names that they are registered under.
class InterfaceFactory {
 public:
  static InterfaceFactory* getRef();  // null outside initialize ... shutdown
  static void initialize();
  static void shutdown();

  // A name registered again gets the new functions.
  bool registerInterface(const UnicodeString& name, AShader* (*create)(), void (*destroy)(AShader*),
                         const UnicodeString& module);
  AShader* createInterface(const UnicodeString& name);  // null for an unknown name
  static void destroyInterface(AShader* shader);        // by the function of its registration

 private:
  struct Registration {
    AShader* (*create)();
    void (*destroy)(AShader*);
    UnicodeString module;
  };
  std::map<std::string, Registration> m_registrations;
};

// A material of the asset library. The translation adds the asset's values under the names of the
// native shader's uniforms, nodes as "_ward_...".
class AssetMaterial : public AMaterial {
 public:
  template <class T>  // what Shader has a setter for, or a TextureRef
  void setUniform(const UnicodeString& name, const T& value) {
    if (AParameter* known = find(name.c_str()); known && typeid(*known) == typeid(Parameter<T>)) {
      static_cast<Parameter<T>*>(known)->value = value;
      return;
    }
    m_uniforms.push_back({name, std::make_unique<Parameter<T>>(value), &upload<T>});
    addParameter(name, m_uniforms.back().parameter.get());
  }

 protected:
  explicit AssetMaterial(const char* kind) : m_kind(kind) {}
  // Creates the native shader when there is none yet or another one is wanted, then uploads.
  bool updateHandle() override;

 private:
  using Upload = void (*)(zbq::Shader&, const char* name, const AParameter&);
  struct Uniform {
    UnicodeString name;
    std::unique_ptr<AParameter> parameter;
    Upload upload;
  };
  template <class T>
  static void upload(zbq::Shader& shader, const char* name, const AParameter& parameter) {
    set(shader, name, static_cast<const Parameter<T>&>(parameter).value);
  }
  static void set(zbq::Shader& s, const char* name, bool v) { s.setUniform1b(name, v); }
  static void set(zbq::Shader& s, const char* name, int v) { s.setUniform1i(name, v); }
  static void set(zbq::Shader& s, const char* name, float v) { s.setUniform1f(name, v); }
  static void set(zbq::Shader& s, const char* name, const zbq::Vec2f& v) {
    s.setUniform2f(name, v);
  }
  static void set(zbq::Shader& s, const char* name, const zbq::Vec3f& v) {
    s.setUniform3f(name, v);
  }
  static void set(zbq::Shader& s, const char* name, const zbq::Vec4f& v) {
    s.setUniform4f(name, v);
  }
  static void set(zbq::Shader& s, const char* name, const zbq::Mat3f& v) {
    s.setUniform3x3f(name, false, v);
  }
  static void set(zbq::Shader& s, const char* name, const zbq::Mat4f& v) {
    s.setUniform4x4f(name, false, v);
  }
  static void set(zbq::Shader& s, const char* name, const TextureRef& v);

  const char* m_kind;
  std::vector<Uniform> m_uniforms;
  UnicodeString m_created;  // name of the native shader
};

class AWardMaterial : public AssetMaterial {
 protected:
  using AssetMaterial::AssetMaterial;
  bool generateProceduralShader(UnicodeString& name) override;

 private:
  std::string graph(const std::string& prefix) const;
};

struct GenericWardMaterial : AWardMaterial {
  GenericWardMaterial() : AWardMaterial("GenericWardMaterial") {}
};
struct HardwoodWardMaterial : AWardMaterial {
  HardwoodWardMaterial() : AWardMaterial("HardwoodWardMaterial") {}
};
struct MetalWardMaterial : AWardMaterial {
  MetalWardMaterial() : AWardMaterial("MetalWardMaterial") {}
};
struct CeramicWardMaterial : AWardMaterial {
  CeramicWardMaterial() : AWardMaterial("CeramicWardMaterial") {}
};
struct ConcreteWardMaterial : AWardMaterial {
  ConcreteWardMaterial() : AWardMaterial("ConcreteWardMaterial") {}
};
struct PlasticVinylWardMaterial : AWardMaterial {
  PlasticVinylWardMaterial() : AWardMaterial("PlasticVinylWardMaterial") {}
};
struct StoneWardMaterial : AWardMaterial {
  StoneWardMaterial() : AWardMaterial("StoneWardMaterial") {}
};
struct WallPaintWardMaterial : AWardMaterial {
  WallPaintWardMaterial() : AWardMaterial("WallPaintWardMaterial") {}
};
struct MasonryCMUWardMaterial : AWardMaterial {
  MasonryCMUWardMaterial() : AWardMaterial("MasonryCMUWardMaterial") {}
};
struct MetallicPaint2Material : AssetMaterial {
  MetallicPaint2Material() : AssetMaterial("MetallicPaint2Material") {}
};
struct Glazing2Material : AssetMaterial {
  Glazing2Material() : AssetMaterial("Glazing2Material") {}
};
struct Mirror2Material : AssetMaterial {
  Mirror2Material() : AssetMaterial("Mirror2Material") {}
};
struct DielectricMaterial : AssetMaterial {
 protected:
  using AssetMaterial::AssetMaterial;
};
struct DielectricGlassMaterial : DielectricMaterial {
  DielectricGlassMaterial() : DielectricMaterial("DielectricGlassMaterial") {}
};
struct DielectricWaterMaterial : DielectricMaterial {
  DielectricWaterMaterial() : DielectricMaterial("DielectricWaterMaterial") {}
};

}  // namespace QVR::BrixtelShaderInterface
