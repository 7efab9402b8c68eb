/*
 * Keeps a parameter's value as text and as an array of numbers. Setting the text parses it into
 * the numbers at once; setting numbers only marks the text as outdated, and
 * `recomputeValueAsString` rebuilds it from them. Either way the parameter becomes modified. Two
 * flags, derived from the name, record whether it is among the mipmap or color channel names.
 */
#include "support/parameters/ValueParameter.h"

#include <algorithm>
#include <span>

#include "support/parameters/ParameterConstants.h"

namespace krSupport {

using krString::IString;

namespace {

using enum ParameterConstants::Index;

constexpr int kMipMapNames[] = {kDiffuseTexture, kSpecularTexture, kSpecular2Texture, kBumpTexture,
                                kTransparencyTexture};

// clang-format off
constexpr int kColorChannelNames[] = {
    kDiffuseColor, kSpecularColor, kSpecular2Color, kDecalColor, kOcclusionColor, kImageColor,
    kDiffuseTextureGainColor, kDiffuseTextureTintColor, kTransparencyAbsorbanceColor,
    kGlobalIBLGainColor, kDiffuseIBLChannelGainColor, kDiffuseIBLGainColor,
    kReflectIBLChannelGainColor, kReflectIBLGainColor, kSpecularIBLChannelGainColor,
    kSpecularIBLGainColor, kXriteDiffuse, kFlakeColor, kFlakeColor2, kCompositeColor,
    kDiffuseTexture, kSpecularTexture, kSpecular2Texture, kBackplateTexture, kBackplateSkyTexture,
    kBackplateSunTexture, kReflectTexture, kReflectIBLTexture};
// clang-format on

bool isAmong(const IString& name, std::span<const int> indices) {
  // Compares texts one by one, up to 33 for both tables together, which is why the results are
  // kept as flags.
  const ParameterConstants& words = ParameterConstants::instance();
  return std::ranges::any_of(indices, [&](int index) { return name == words[index]; });
}

}  // namespace

ValueParameter::ValueParameter(const IString& name, Type type, const IString& value)
    : m_type(type), m_name(name) {
  // Needs `m_type`, set above, to know how many numbers to read. It also sets kModified, so a new
  // parameter starts out modified.
  ValueParameter::setValueAsString(value);
  setNamingFlags();
}

void ValueParameter::setNamingFlags() {
  // The flags follow from `m_name` alone, so a change of name has to be followed by this method.
  m_isMipMapName = isAmong(m_name, kMipMapNames);
  m_isColorChannelName = isAmong(m_name, kColorChannelNames);
}

kr::Reference<Parameter> ValueParameter::clone() const { return new ValueParameter(*this); }

int ValueParameter::getValueCountForType(const Type& type) {
  // Indexed by the type, so the order must match the enumerators from kString up to kUnknown.
  constexpr int kCounts[] = {1, 1, 2, 3, 4, 12, 16, 1};
  return type >= kString && type < kUnknown ? kCounts[type] : 0;
}

bool ValueParameter::setValueAsString(const IString& text) {
  m_text = text;
  m_textValid = true;
  // Clears old numbers first, since the text may hold too few: "0.5 2" for three numbers gives
  // 0.5, 2 and 0.
  m_values.fill(0);
  const char16_t* word = m_text.asWChar();
  for (int i = 0; i < getNumberCount() && *word; ++i) {
    while (krString::isSpace(*word)) ++word;
    m_values[i] = krString::toDouble(word, &word);
    while (*word && !krString::isSpace(*word)) ++word;
  }
  setProperty(kModified, true);
  return true;
}

void ValueParameter::recomputeValueAsString() const {
  IString number;
  m_text.erase();
  for (int i = 0; i < getValueCount(); ++i) {
    // %g keeps six significant digits, so 0.12345678 becomes 0.123457; the exact number stays in
    // `m_values`.
    number.format(i == 0 ? u"%g" : u" %g", m_values[i]);
    m_text += number;
  }
  m_textValid = true;
}

void ValueParameter::setNumbers(int first, const double* values, int count) {
  // Does not check the range; callers first check the index or the type.
  std::copy_n(values, count, m_values.begin() + first);
  m_textValid = false;
  setProperty(kModified, true);
}

double ValueParameter::getValueAsDouble(int index, bool& ok) const {
  ok = index >= 0 && index < getNumberCount();
  return ok ? m_values[index] : 0;
}

bool ValueParameter::setValueAsDouble(int index, double value) {
  if (index < 0 || index >= getNumberCount()) return false;
  setNumbers(index, &value, 1);
  return true;
}

bool ValueParameter::getValueAsAffineMatrix(krLinear::AffineMatrix& matrix) const {
  if (m_type != kAffineMatrix) return false;
  matrix.set(m_values.data());
  return true;
}

bool ValueParameter::setValueAsAffineMatrix(const krLinear::AffineMatrix& matrix) {
  if (m_type != kAffineMatrix) return false;
  setNumbers(0, matrix.data(), getValueCount());
  return true;
}

bool ValueParameter::getValueAsProjMatrix(krLinear::ProjMatrix& matrix) const {
  if (m_type != kProjMatrix) return false;
  matrix.set(m_values.data());
  return true;
}

bool ValueParameter::setValueAsProjMatrix(const krLinear::ProjMatrix& matrix) {
  if (m_type != kProjMatrix) return false;
  setNumbers(0, matrix.data(), getValueCount());
  return true;
}

bool ValueParameter::operator==(const ValueParameter& other) const {
  if (m_type != other.m_type || getValueCount() == 0 || m_name != other.m_name) return false;
  // Doubles compare by number, so "1.0" equals "1"; other types compare by text. The setters leave
  // unused entries at 0, so comparing whole arrays is enough.
  return isDoubleType() ? m_values == other.m_values
                        : getValueAsString() == other.getValueAsString();
}

bool ValueParameter::operator==(const Parameter& other) const {
  const auto* value = dynamic_cast<const ValueParameter*>(&other);
  return value && operator==(*value);
}

}  // namespace krSupport
