/*
 * Keeps the scene's editable objects and counts their changes. Setters compare with the stored
 * state and mark an object as changed only if something differs; the end of the outermost edit
 * then commits it once. A commit raises the shared revision counters, by which others can tell
 * that their copies are out of date. Shaders also hold a byte block laid out like the native
 * shader object, which the setters write and a commit hands over.
 */
#include "zbq/device.h"

#include <algorithm>
#include <cstring>

#include "zbq/texture.h"

namespace zbq {
namespace {

Revision sRevision;

constexpr std::size_t kPadding = 64;  // shaders may copy whole records with the gaps behind them

void countChange() { ++sRevision.all; }
// Geometry counts in both, so that whoever watches all alone misses nothing.
void countGeometryChange() {
  ++sRevision.all;
  ++sRevision.geometry;
}

// Needs side * side elements in m. With side 3, element 1 moves to place 3.
template <class Matrix>
Matrix transposed(const Matrix& a, int side) {
  Matrix b;
  for (int i = 0; i < side; ++i)
    for (int j = 0; j < side; ++j) b.m[side * j + i] = a.m[side * i + j];
  return b;
}

}  // namespace

const Revision& revision() { return sRevision; }

// The order of the tests matters, as the count drops in the middle of them. An end without a
// beginning stops at zero edits, and with two nested edits the first end leaves one and returns.
// The second commits, but only if a setter reported a change.
int HandleBase::endEdit() {
  if (!m_object || m_object->m_edits == 0 || --m_object->m_edits > 0 || !m_object->m_changed)
    return 0;
  // Cleared before the commit, so a change reported from within commit is not lost.
  m_object->m_changed = false;
  m_object->commit();
  return 0;
}

// Takes down what a shader declares. What lies outside the object can't be one of its parameters.
class Shader::Declarator final : public ParameterDeclarator {
 public:
  explicit Declarator(Shader& shader) : m_shader(shader) {}

  int beginDeclarations(IShaderBase*, int entryFlags) override {
    m_shader.m_entryFlags = entryFlags;
    return 0;
  }
  int declareBool(IShaderBase* s, const char* name, void* at) override {
    return declare(s, name, kBool, at);
  }
  int declareInt(IShaderBase* s, const char* name, void* at) override {
    return declare(s, name, kInt, at);
  }
  int declareFloat(IShaderBase* s, const char* name, void* at) override {
    return declare(s, name, kFloat, at);
  }
  int declareFloat2(IShaderBase* s, const char* name, void* at) override {
    return declare(s, name, kFloat2, at);
  }
  int declareFloat3(IShaderBase* s, const char* name, void* at) override {
    return declare(s, name, kFloat3, at);
  }
  int declareFloat4(IShaderBase* s, const char* name, void* at) override {
    return declare(s, name, kFloat4, at);
  }
  int declareMatrix3(IShaderBase* s, const char* name, void* at) override {
    return declare(s, name, kMatrix3, at);
  }
  int declareMatrix4(IShaderBase* s, const char* name, void* at) override {
    return declare(s, name, kMatrix4, at);
  }
  int declareTexture1D(IShaderBase* s, const char* name, void* at) override {
    return declare(s, name, k1D, at);
  }
  int declareTexture2D(IShaderBase* s, const char* name, void* at) override {
    return declare(s, name, k2D, at);
  }
  int declareTextureCube(IShaderBase* s, const char* name, void* at) override {
    return declare(s, name, kCube, at);
  }

  int declareVarying(IShaderBase*, int kind, const char* name, int offset) override {
    // The position in this list becomes the Attribute, so the order must match that enumeration.
    static constexpr std::string_view names[] = {"uv", "uv1", "vtxcolor", "tangent", "bitangent"};
    const auto found = std::ranges::find(names, name);
    // Kind 1 stands for two floats. A single float is refused, as is whatever would reach past the
    // end of the varyings.
    const int floats = kind + 1;
    if (found == std::end(names) || floats < 2 || floats > 4 || offset < 0 ||
        offset + 4 * floats > int(sizeof ShadingContext::varyings))
      return 1;
    m_shader.m_varyings.push_back({static_cast<Attribute>(found - names), floats, offset});
    return 0;
  }

  static std::size_t sizeOf(Kind kind) {
    // Indexed by Kind and therefore bound to its order. The sizes are also what set compares and
    // copies, so they must fit the C++ types: 36 bytes are nine floats, 64 are sixteen.
    static constexpr std::size_t sizes[] = {1, 4, 4, 8, 12, 16, 36, 64, 16, 16, 16};
    return sizes[kind];
  }

 private:
  // Turns the member's address into an offset from the object and copies the present value, so a
  // parameter that is never set keeps the default from the shader's constructor. Returns 1 and
  // records nothing if the offset is out of range.
  int declare(IShaderBase* object, const char* name, Kind kind, const void* member) {
    constexpr std::ptrdiff_t kLargestObject = 1 << 20;
    const std::ptrdiff_t offset =
        static_cast<const std::byte*>(member) - reinterpret_cast<const std::byte*>(object);
    if (offset < 0 || offset > kLargestObject) return 1;
    auto& block = m_shader.m_block;
    const std::size_t size = sizeOf(kind);
    // Only grows, as declarations may come in any order. A Vec3f at offset 16 needs 16 + 12 + 64 =
    // 92 bytes.
    block.resize(std::max(block.size(), offset + size + kPadding));
    std::memcpy(block.data() + offset, member, size);
    m_shader.m_parameters[name] = {kind, static_cast<std::size_t>(offset)};
    return 0;
  }

  Shader& m_shader;
};

// Without a native shader there are no parameters, and the setters fail for want of a name.
Shader::Shader(std::unique_ptr<IShaderBase> native)
    : m_native(std::move(native)), m_block(kPadding) {
  if (!m_native) return;
  Declarator declarator(*this);
  // Has to run before update, which needs the filled block and the entry flags.
  m_native->declareParameters(declarator);
  // The kind decides which cast is valid. An unknown kind sets none of the three pointers.
  switch (m_native->getShaderKind()) {
    case 0:
      m_material = static_cast<MaterialShader*>(m_native.get());
      break;
    case 1:
      m_light = static_cast<LightShader*>(m_native.get());
      break;
    case 2:
      m_environment = static_cast<EnvironmentShader*>(m_native.get());
      break;
  }
  update();
}

// Needs a native shader. The soft variant swaps panoramas for their soft versions in a copy of the
// block, so the stored parameters stay as set and a later call with false brings the originals
// back.
void Shader::updateNative(bool soft) const {
  if (!soft) return m_native->updateParameters(m_block.data());
  std::vector<std::byte> block = m_block;
  for (const auto& [offset, texture] : m_textures)
    if (texture && texture->isPanorama()) {
      const TextureHandle handle{&texture->soft(), texture->handle().id};
      std::memcpy(block.data() + offset, &handle, sizeof handle);
    }
  m_native->updateParameters(block.data());
}

void Shader::update() {
  updateNative(false);
  // Asked after the native shader has its new values, since isOpaque may depend on them. A
  // material without the transmission entry counts as opaque without being asked.
  m_opaque = m_material && (!has(kTransmission) || m_material->isOpaque());
}

// Never deleted, so references to it hold until the process ends. It has no parameters, so set
// never marks it as changed and commit, which needs a native shader, isn't reached.
Shader& Shader::refusing() {
  static Shader& shader = *new Shader(nullptr);
  return shader;
}

void Shader::commit() {
  // The native shader gets its values before the counters announce them.
  update();
  ++m_changes;
  countChange();
}

int Shader::set(const char* name, Kind kind, const void* value) {
  // The kind must match exactly: an int for a float parameter is refused, not converted.
  const auto found = m_parameters.find(std::string_view(name));
  if (found == m_parameters.end() || found->second.kind != kind) return 1;
  std::byte* stored = m_block.data() + found->second.offset;
  const std::size_t size = Declarator::sizeOf(kind);
  // Compares bytes, so 0 and -0 count as different. An equal value is a success without a change.
  // The native shader sees a new one only at the commit.
  if (std::memcmp(stored, value, size) != 0) {
    std::memcpy(stored, value, size);
    changed();
  }
  return 0;
}

int Shader::setTexture(const char* name, Kind kind, const TextureHandle& handle) {
  const auto* texture = static_cast<const Texture*>(handle.texture);
  if (texture && texture->isCube() != (kind == kCube)) return 1;
  if (set(name, kind, &handle) != 0) return 1;
  // The block holds only a raw pointer; this reference keeps the texture alive. The lookup can't
  // fail here, because set has just found the name. The offset serves as key so that updateNative
  // can patch the block directly. A null handle clears the entry.
  m_textures[m_parameters.find(std::string_view(name))->second.offset] =
      texture ? texture->shared_from_this() : nullptr;
  return 0;
}

int Shader::setUniform1b(const char* name, bool value) { return set(name, kBool, &value); }
int Shader::setUniform1i(const char* name, int value) { return set(name, kInt, &value); }
int Shader::setUniform1f(const char* name, float value) { return set(name, kFloat, &value); }
int Shader::setUniform2f(const char* name, const Vec2f& value) {
  return set(name, kFloat2, &value);
}
int Shader::setUniform3f(const char* name, const Vec3f& value) {
  return set(name, kFloat3, &value);
}
int Shader::setUniform4f(const char* name, const Vec4f& value) {
  return set(name, kFloat4, &value);
}
int Shader::setUniform3x3f(const char* name, bool transpose, const Mat3f& value) {
  const Mat3f matrix = transpose ? transposed(value, 3) : value;
  return set(name, kMatrix3, &matrix);
}
int Shader::setUniform4x4f(const char* name, bool transpose, const Mat4f& value) {
  const Mat4f matrix = transpose ? transposed(value, 4) : value;
  return set(name, kMatrix4, &matrix);
}
int Shader::setUniformTexture1D(const char* name, const TextureHandle& texture) {
  return setTexture(name, k1D, texture);
}
int Shader::setUniformTexture2D(const char* name, const TextureHandle& texture) {
  return setTexture(name, k2D, texture);
}
int Shader::setUniformTexture3D(const char*, const TextureHandle&) { return 1; }
int Shader::setUniformTextureCube(const char* name, const TextureHandle& texture) {
  return setTexture(name, kCube, texture);
}

void Group::setTransform(const Mat4f& toParent) {
  if (toParent == m_transform) return;
  m_transform = toParent;
  changed();
}

// The same object may be added more than once; m_counts holds how many of its entries are still
// wanted.
void Group::add(const HandleBase& member) {
  if (!member.valid() || this == &refusing()) return;
  m_members.push_back(member);
  ++m_counts[member.object()];
  changed();
}

// Removed members leave in one go when somebody looks, so that emptying a large group one by one
// takes linear time.
void Group::remove(const HandleBase& member) {
  // Removes one entry, not all of an object's. The count keeps m_removed from asking for more
  // entries than the list has.
  const auto found = m_counts.find(member.object());
  if (found == m_counts.end()) return;
  if (--found->second == 0) m_counts.erase(found);
  ++m_removed[member.object()];
  changed();
}

void Group::removeAll() {
  if (m_members.empty()) return;
  m_members.clear();
  m_counts.clear();
  m_removed.clear();
  changed();
}

Group& Group::refusing() {
  static Group& group = *new Group;
  return group;
}

// Const, yet it writes: the first call after a removal tidies the list. If A is removed and added
// again before that, the list holds A twice with one removal pending, and one A remains. The order
// of the others is kept.
const std::vector<HandleBase>& Group::members() const {
  if (!m_removed.empty())
    std::erase_if(m_members, [&](const HandleBase& member) {
      const auto found = m_removed.find(member.object());
      return found != m_removed.end() && found->second-- > 0;
    });
  m_removed.clear();
  return m_members;
}

void Group::commit() { countGeometryChange(); }

void Light::setShader(const ShaderHandle& shader) {
  if (shader == m_shader) return;
  m_shader = shader;
  changed();
}

void Light::setType(int type) {
  if (type == m_type) return;
  m_type = type;
  changed();
}

void Light::setParameter(int index, float value) {
  // An index out of range is ignored without a report.
  if (index < 0 || index >= kParameterCount || m_parameters[index] == value) return;
  m_parameters[index] = value;
  changed();
}

Light& Light::refusing() {
  static Light& light = *new Light;
  return light;
}

// Doesn't touch the geometry count: a light's settings move no surface.
void Light::commit() { countChange(); }

void Entity::set(Data data) {
  // Filtered before the comparison, because m_data holds a filtered list; otherwise the same data
  // with an unusable material would look new on each call. Later materials move up: of three with
  // a bad second, the third becomes the second.
  std::erase_if(data.materials, [](const ShaderHandle& m) { return !m.valid() || !m->material(); });
  if (this == &refusing() || data == m_data) return;
  m_data = std::move(data);
  changed();
}

Entity& Entity::refusing() {
  static Entity& entity = *new Entity;
  return entity;
}

void Entity::commit() { countGeometryChange(); }

}  // namespace zbq
