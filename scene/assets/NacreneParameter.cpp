#include "scene/assets/NacreneParameter.h"

#include <algorithm>
#include <climits>
#include <cmath>
#include <vector>

#include "krOS/File.h"
#include "support/application/ApplicationSettings.h"
#include "support/application/UnitsConverter.h"

namespace krScene {
namespace {

using assets::IProperty;
using krOS::Filename;
using krString::IString;
using krSupport::ApplicationSettings;
using tremvale::platform::core::string::toIString;
using tremvale::platform::core::string::toWide;

// In the order of InternalUnit::Units.
constexpr int kUnitCodes[] = {assets::kMillimeter, assets::kCentimeter, assets::kMeter,
                              assets::kInch, assets::kFoot};

template <class Number>
void appendNumber(IString& text, const char16_t* format, Number number) {
  IString piece;
  piece.format(format, number);
  if (!text.isEmpty()) text += u' ';
  text += piece;
}

// One for each word; a word that is no number gives 0.
std::vector<double> parseNumbers(const IString& text) {
  std::vector<double> numbers;
  for (unsigned i = 0; i < text.length(); ++i)
    if (!krString::isSpace(text[i]) && (i == 0 || krString::isSpace(text[i - 1])))
      numbers.push_back(krString::toDouble(text.asWChar() + i));
  return numbers;
}

int truncated(double number) {
  return std::isnan(number) ? 0 : static_cast<int>(std::clamp<double>(number, INT_MIN, INT_MAX));
}

double inSinglePrecision(double number) { return static_cast<float>(number); }

bool isMissing(const Filename& file) {
  krOS::FileStatus status;
  return krOS::File::query(file, status).num() == 0 && !status.exists();
}

IString findPicture(const IString& address) {
  const Filename name(address);
  if (address.isEmpty() || name.isAbsolute()) return name.getPath();
  const ApplicationSettings& settings = ApplicationSettings::instance();
  for (const IString& folder :
       {settings.getNacreneAssetsLibraryTexture(), settings.getNacreneAssetsLibraryDefinition()})
    if (const Filename file(folder, address); !isMissing(file)) return file.getPath();
  return name.getPath();
}

// What follows the folder in the path, whatever their case and separators; empty if it isn't there.
IString below(IString folder, IString path) {
  if (folder.isEmpty()) return {};
  folder.replace(u"\\", u"/").rstrip(u'/').append(u'/').toLowerCase();
  path.replace(u"\\", u"/");
  const unsigned at = IString(path).toLowerCase().find(folder);
  return at == IString::npos ? IString() : path.substr(at + folder.length());
}

// The texture folder holds each picture in three sizes, in the folders "1", "2" and "3".
std::vector<IString> splitIntoEntries(const IString& text) {
  const ApplicationSettings& settings = ApplicationSettings::instance();
  const IString texture = below(settings.getNacreneAssetsLibraryTexture(), text);
  if (texture[0] >= u'1' && texture[0] <= u'3' && texture[1] == u'/') {
    const IString name = texture.substr(1);
    return {IString(u"1") + name, IString(u"2") + name, IString(u"3") + name};
  }
  const IString definition = below(settings.getNacreneAssetsLibraryDefinition(), text);
  return {definition.isEmpty() ? text : definition};
}

template <class Value, class Source, class Convert>
bool setEntries(Value& value, const std::vector<Source>& entries, Convert convert) {
  if (entries.empty()) return false;
  value.resize(static_cast<int>(entries.size()));
  for (int i = 0; i < value.count(); ++i) value.set(convert(entries[i]), i);
  return true;
}

bool setColors(assets::IColorValue& colors, std::vector<double> numbers) {
  std::ranges::transform(numbers, numbers.begin(), inSinglePrecision);
  if (numbers.size() < 3) return false;
  if (numbers.size() == 3) return colors.set({numbers[0], numbers[1], numbers[2], 1}, 0);
  colors.resize(static_cast<int>(numbers.size() / 4));
  for (int i = 0; i < colors.count(); ++i) {
    const double* color = &numbers[4 * i];
    colors.set({color[0], color[1], color[2], color[3]}, i);
  }
  return true;
}

bool setFromText(IProperty& property, const IString& text) {
  if (auto* strings = property.valueAs<assets::IStringValue>())
    return setEntries(*strings, splitIntoEntries(text), [](const IString& s) { return toWide(s); });
  const std::vector<double> numbers = parseNumbers(text);
  if (auto* booleans = property.valueAs<assets::IBooleanValue>())
    return !numbers.empty() && booleans->set(numbers[0] != 0, 0);
  if (auto* integers = property.valueAs<assets::IIntegerValue>())
    return setEntries(*integers, numbers, truncated);
  if (auto* choices = property.valueAs<assets::IChoiceListValue>())
    return setEntries(*choices, numbers, truncated);
  if (auto* scalars = property.valueAs<assets::IScalarValue>())
    return setEntries(*scalars, numbers, inSinglePrecision);
  auto* colors = property.valueAs<assets::IColorValue>();
  return colors && setColors(*colors, numbers);
}

IString textOf(const IProperty& property) {
  IString text;
  if (auto* strings = property.valueAs<assets::IStringValue>()) {
    if (strings->count() > 0) text = toIString(strings->entries()[0]);
    if (property.type() == IProperty::kUri) text = findPicture(text);
  } else if (auto* booleans = property.valueAs<assets::IBooleanValue>()) {
    text = booleans->count() > 0 && booleans->entries()[0] ? u"1.0" : u"0.0";
  } else if (auto* integers = property.valueAs<assets::IIntegerValue>()) {
    for (const int number : integers->entries()) appendNumber(text, u"%d", number);
  } else if (auto* choices = property.valueAs<assets::IChoiceListValue>()) {
    for (const int number : choices->entries()) appendNumber(text, u"%d", number);
  } else if (auto* scalars = property.valueAs<assets::IScalarValue>()) {
    for (const double number : scalars->entries())
      appendNumber(text, u"%g", inSinglePrecision(number));
  } else if (auto* colors = property.valueAs<assets::IColorValue>()) {
    for (const assets::Color& color : colors->entries())
      for (const double number : color) appendNumber(text, u"%g", number);
  }
  return text;
}

// A unit that the scene doesn't know is taken to be the scene's own.
void convertLengths(assets::IScalarValue& lengths) {
  using krSupport::UnitsConverter;
  if (lengths.unit() == assets::kNoUnit) return;
  const UnitsConverter::Units to = UnitsConverter::getInternalUnits();
  if (lengths.unit() == kUnitCodes[to]) return;
  const int* code = std::ranges::find(kUnitCodes, lengths.unit());
  const auto from = code == std::end(kUnitCodes) ? to : UnitsConverter::Units(code - kUnitCodes);
  for (int i = 0; i < lengths.count(); ++i)
    lengths.set(inSinglePrecision(UnitsConverter().convert(lengths.entries()[i], from, to)), i);
  lengths.setUnit(kUnitCodes[to]);
}

}  // namespace

NacreneParameter::NacreneParameter(IProperty* property, const IString& namePrefix)
    : m_name(namePrefix + toIString(property->name())),
      m_property(property),
      m_asset(&property->owner()),
      m_namePrefix(namePrefix) {}

NacreneParameter::Type NacreneParameter::getType() const {
  switch (m_property->type()) {
    case IProperty::kString:
      return kString;
    case IProperty::kUri:
      return kFile;
    case IProperty::kColor:
      return m_property->valueAs<assets::IColorValue>()->hasAlpha() ? kDouble4 : kDouble3;
    default: {
      const int count = m_property->value() ? m_property->value()->count() : 0;
      return count >= 1 && count <= 4 ? Type(kDouble + count - 1) : kUnknown;
    }
  }
}

bool NacreneParameter::setValueAsString(const IString& text) {
  m_textValid = false;
  if (!setFromText(*m_property, text)) return false;
  setProperty(kModified, true);
  return true;
}

void NacreneParameter::recomputeValueAsString() const {
  m_text = textOf(*m_property);
  m_textValid = true;
}

bool NacreneParameter::operator==(const NacreneParameter& other) const {
  return getName() == other.getName() && getType() == other.getType() &&
         getValueAsString() == other.getValueAsString();
}

bool NacreneParameter::operator==(const Parameter& other) const {
  const auto* namesake = dynamic_cast<const NacreneParameter*>(&other);
  return namesake && operator==(*namesake);
}

void convertToInternalUnit(assets::IAssetInstance& asset) {
  for (const auto& property : asset.properties()) {
    if (auto* scalars = property->valueAs<assets::IScalarValue>()) convertLengths(*scalars);
    if (const auto map = assets::adopt(property->connectedInstance())) convertToInternalUnit(*map);
  }
}

}  // namespace krScene
