#include <charconv>

#include "QVR/BrixtelShaderInterface.h"
#include "krPicture/Text.h"

namespace QVR::BrixtelShaderInterface {
namespace {

// As printf's "%f" in the C locale.
std::string toText(float value) {
  char text[64];
  const auto end = std::to_chars(text, std::end(text), double(value), std::chars_format::fixed, 6);
  return std::string(text, end.ptr);
}

std::string joined(std::initializer_list<float> values) {
  std::string text;
  for (float value : values) (text += text.empty() ? "" : ", ") += toText(value);
  return text;
}

}  // namespace

UnicodeString::UnicodeString(const char16_t* text) : m_text(krPicture::toUtf8(text ? text : u"")) {}

const char16_t* UnicodeString::w_str() const {
  if (m_wide.empty()) m_wide = krPicture::toUtf16(m_text);
  return m_wide.c_str();
}

UnicodeString UnicodeString::operator+(const UnicodeString& other) const {
  return (m_text + other.m_text).c_str();
}

AParameter::AParameter(const AParameter& other) { setLinkedTexture(other.getLinkedTexture()); }

AParameter& AParameter::operator=(const AParameter& other) {
  setLinkedTexture(other.getLinkedTexture());
  return *this;
}

void AParameter::setLinkedTexture(const TextureInfo* texture) {
  if (texture != m_texture.get()) m_texture.reset(texture ? texture->copy() : nullptr);
}

bool ParameterTexture::copyFrom(const AParameter& source) {
  setLinkedTexture(source.getLinkedTexture());
  return true;
}

template <>
UnicodeString valueToString(const bool& value) {
  return value ? "true" : "false";
}
template <>
UnicodeString valueToString(const int& value) {
  return std::to_string(value).c_str();
}
template <>
UnicodeString valueToString(const float& value) {
  return toText(value).c_str();
}
template <>
UnicodeString valueToString(const zbq::Vec2f& value) {
  return joined({value.x, value.y}).c_str();
}
template <>
UnicodeString valueToString(const zbq::Vec3f& value) {
  return joined({value.x, value.y, value.z}).c_str();
}
template <>
UnicodeString valueToString(const zbq::Vec4f& value) {
  return joined({value.x, value.y, value.z, value.w}).c_str();
}

// Where the name is or would be.
std::size_t ParameterContainer::slotOf(std::string_view name, std::size_t hash) const {
  std::size_t i = hash & (m_slots.size() - 1);
  for (; m_slots[i]; i = (i + 1) & (m_slots.size() - 1)) {
    const Entry& entry = m_entries[m_slots[i] - 1];
    if (entry.hash == hash && std::string_view(m_names).substr(entry.name, entry.length) == name)
      break;
  }
  return i;
}

AParameter* ParameterContainer::find(std::string_view name) const {
  if (m_entries.empty()) return nullptr;
  const std::uint32_t found = m_slots[slotOf(name, std::hash<std::string_view>()(name))];
  return found ? m_entries[found - 1].parameter : nullptr;
}

bool ParameterContainer::addParameter(const UnicodeString& name, AParameter* parameter) {
  if (!parameter) return false;
  const std::string_view text = name.c_str();
  const std::size_t hash = std::hash<std::string_view>()(text);
  if (2 * (m_entries.size() + 1) > m_slots.size()) {  // never more than half full
    m_slots.assign(std::max<std::size_t>(2 * m_slots.size(), 16), 0);
    for (std::size_t i = 0; i < m_entries.size(); ++i) {
      std::size_t slot = m_entries[i].hash & (m_slots.size() - 1);
      while (m_slots[slot]) slot = (slot + 1) & (m_slots.size() - 1);
      m_slots[slot] = static_cast<std::uint32_t>(i + 1);
    }
  }
  std::uint32_t& slot = m_slots[slotOf(text, hash)];
  if (slot) {
    m_entries[slot - 1].parameter = parameter;
    return true;
  }
  m_entries.push_back({hash, static_cast<std::uint32_t>(m_names.size()),
                       static_cast<std::uint32_t>(text.size()), parameter});
  m_names += text;
  slot = static_cast<std::uint32_t>(m_entries.size());
  return true;
}

bool ParameterContainer::getParameter(const UnicodeString& name, AParameter& out) const {
  const AParameter* parameter = find(name.c_str());
  return parameter && out.copyFrom(*parameter);
}

bool ParameterContainer::setParameter(const UnicodeString& name, const AParameter& in) {
  AParameter* parameter = find(name.c_str());
  return parameter && parameter->copyFrom(in);
}

}  // namespace QVR::BrixtelShaderInterface
