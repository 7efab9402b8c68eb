/*
 * Converts lengths and turns them to text and back through Mensura. Units, display formats and
 * precisions serve as indexes into the tables below, so the rows must keep the order of the enums.
 * Values outside a table lead to a fallback: the number unchanged, an empty text or a default.
 * Each call makes its own formatter, so no setting carries over to the next.
 */
#include "support/application/UnitsConverter.h"

#include "units/Converter.h"
#include "units/Formatter.h"

namespace krSupport {

using krString::IString;
using Mensura::ErrorCode;

namespace {

using Units = UnitsConverter::Units;

// Mensura's ids of the symbols mm, cm, m, in and ft.
constexpr int kUnitIds[] = {0x20200E, 0x20200D, 0x202001, 0x202016, 0x202017};
// For example, 0x202016, 0x702016 and 0x902016 all leave 0x2016: they share the unit and differ in
// how it is written.
constexpr int kUnitOfSymbol = 0xFFFFF;  // the bits that name the unit

struct DisplayFormat {
  int symbolId;
  Units unit;
};
// Feet with fractional inches count as feet, although their id carries the unit bits of the inch.
constexpr DisplayFormat kDisplayFormats[] = {
    {0x20200E, Units::kMillimetre}, {0x20200D, Units::kCentimetre}, {0x202001, Units::kMetre},
    {0x702016, Units::kFoot},       {0x902016, Units::kInch},       {0x202017, Units::kFoot},
    {0x202016, Units::kInch}};

constexpr const char16_t* kPrecisionNames[] = {
    u"0 in", u"1/2 in", u"1/4 in", u"1/8 in", u"1/16 in", u"1/32 in", u"1/64 in",
    u"0",    u"0.0",    u"0.00",   u"0.000",  u"0.0000",  u"0.00000"};

constexpr int kMaxTextLength = 1024;

// The enums rest on int and can hold values off their lists, negative ones too. ssize is signed,
// so the comparison stays right for them.
bool isIndexOf(int index, const auto& table) { return index >= 0 && index < std::ssize(table); }

// `unit` is what the value is in, and `symbolId` is how it is written. An error gives an empty
// text, not what is in the buffer.
IString write(const Mensura::Formatter& formatter, double value, Units unit, int symbolId) {
  char16_t text[kMaxTextLength];
  if (!isIndexOf(unit, kUnitIds)) return {};
  const ErrorCode error = formatter.Format(value, kUnitIds[unit], text, kMaxTextLength, symbolId);
  return error == ErrorCode::Success ? text : u"";
}

}  // namespace

double UnitsConverter::convert(double value, Units from, Units to) const {
  // Equal units give back the very same number, without rounding by a factor.
  if (from == to || !isIndexOf(from, kUnitIds) || !isIndexOf(to, kUnitIds)) return value;
  return Mensura::Converter(kUnitIds[from], kUnitIds[to]).Convert(value);
}

bool UnitsConverter::parse(const IString& text, Units unit, double& value) const {
  if (!isIndexOf(unit, kUnitIds)) return false;
  Mensura::Formatter formatter;
  formatter.SetNumberDecimalDigits(5);
  formatter.SetDefaultUnit(kUnitIds[unit] & kUnitOfSymbol);  // else a bare number means metres
  double result = 0;
  if (formatter.Parse(text.asWChar(), result, kUnitIds[unit]) != ErrorCode::Success) return false;
  // Written only after success. The other overload relies on this to return its 0.
  value = result;
  return true;
}

double UnitsConverter::parse(const IString& text, Units unit) const {
  double value = 0;
  parse(text, unit, value);
  return value;
}

IString UnitsConverter::format(double value, Units unit, Units displayUnit) const {
  if (!isIndexOf(displayUnit, kUnitIds)) return {};
  return write(Mensura::Formatter(), value, unit, kUnitIds[displayUnit]);
}

IString UnitsConverter::formatValue(double value, Units unit, UnitsFormats displayFormat,
                                    int digits) const {
  if (!isIndexOf(displayFormat, kDisplayFormats)) return {};
  Mensura::Formatter formatter;
  // A group size of 0 keeps the digits together, as in 12345.
  const int noGroups = 0;
  formatter.SetNumberGroupSizes(&noGroups, 1);
  formatter.SetNumberDecimalDigits(digits);
  return write(formatter, value, unit, kDisplayFormats[displayFormat].symbolId);
}

Units UnitsConverter::getUnitFromDisplayUnit(UnitsFormats displayFormat) const {
  return isIndexOf(displayFormat, kDisplayFormats) ? kDisplayFormats[displayFormat].unit
                                                   : kCentimetre;
}

IString UnitsConverter::getPrecisionName(Precision precision) const {
  return isIndexOf(precision, kPrecisionNames) ? kPrecisionNames[precision] : u"";
}

UnitsConverter::Precision UnitsConverter::getPrecisionFromName(const IString& name) const {
  // The last name needs no comparison, since the line after the loop returns the same for it as
  // for unknown names.
  for (int precision = kWholeInch; precision < kFiveDecimals; ++precision)
    if (name == kPrecisionNames[precision]) return Precision(precision);
  return kFiveDecimals;
}

int UnitsConverter::getNumOfPrecisionDigits(const IString& name) const {
  // Has to come first, as the lookup would take it for an unknown name and give 5.
  if (name == u"0.000000") return 6;  // understood, though not offered
  const Precision precision = getPrecisionFromName(name);
  // Counts from the start of each half: "1/8 in" gives 3 - 0 = 3, and "0.000" gives 10 - 7 = 3.
  return precision < kNoDecimals ? precision - kWholeInch : precision - kNoDecimals;
}

bool UnitsConverter::getPrecisionNameListForUnit(Units unit, kr::list<IString>& names) const {
  // Any other unit, even an unknown one, gets the decimals.
  const bool inFractions = unit == kInch || unit == kFoot;
  const int first = inFractions ? kWholeInch : kNoDecimals;
  const int last = inFractions ? kSixtyFourthInch : kFiveDecimals;
  for (int precision = first; precision <= last; ++precision)
    names.append(kPrecisionNames[precision]);
  return true;
}

bool UnitsConverter::getUnitSymbolList(kr::list<IString>& symbols) const {
  const Mensura::Formatter formatter;
  for (const int id : kUnitIds) {
    // Zeroed, so a symbol that isn't filled in is appended as empty and the list keeps one entry
    // for each unit, in table order.
    char16_t symbol[kMaxTextLength] = {};
    formatter.GetDisplayName(id, symbol, kMaxTextLength);
    symbols.append(symbol);
  }
  return true;
}

}  // namespace krSupport
