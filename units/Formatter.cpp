/*
 * Checks arguments and hands the work to a FormatterImpl, which holds the number style, the
 * defaults and the pattern strings. Values cross that border in base units: Format converts them
 * on the way in, Parse on the way out, and the overloads with dimensions pass them as they are.
 * The setters for numbers test the whole input before they store it, so a refused call leaves the
 * settings alone.
 */
#include "units/Formatter.h"

#include <algorithm>
#include <cmath>
#include <string_view>

#include "units/FormatterImpl.h"

namespace Mensura {

using Detail::Dimensions;
using Detail::NumberStyle;
using Detail::UnitConverter;
namespace UnitDatabase = Detail::UnitDatabase;

namespace {

// Cuts the text to fit: with size 3, "abcd" becomes "ab" and a zero. Size 0 writes nothing, which
// also keeps size - 1 from wrapping round. The getters that use this return void, so the caller is
// not told of a cut.
void copyText(std::u16string_view text, char16_t* out, std::size_t size) {
  if (size) *std::ranges::copy(text.substr(0, size - 1), out).out = 0;
}

}  // namespace

Formatter::Formatter(int localeId) : m_impl(std::make_shared<Detail::FormatterImpl>(localeId)) {}

// Yields one of two ids, whatever id the constructor was given.
int Formatter::GetLocaleId() const { return m_impl->locale ? 2052 : 1033; }

ErrorCode Formatter::Format(double value, int unit, char16_t* buffer, std::size_t size, int symbol,
                            double* displayed) const {
  const UnitConverter* converter = UnitDatabase::converterOf(unit);
  if (!converter) return ErrorCode::InvalidArgument;
  // With symbol 0 the unit's id is passed in its place, so the unit the caller named is not lost
  // in the change to base units. The overload with dimensions has no unit to fall back on and
  // passes the 0 along.
  return m_impl->format(converter->toBase(value), converter->dimensions, buffer, size,
                        symbol ? symbol : unit, displayed);
}

ErrorCode Formatter::Format(double base, const int (&dims)[7], char16_t* buffer, std::size_t size,
                            int symbol, double* displayed) const {
  return m_impl->format(base, Dimensions(dims), buffer, size, symbol, displayed);
}

// The group bits of the unit, 0x2000 for 0x2017, go along with the dimensions, since units of
// different groups can share dimensions. An unknown unit gives ParseFailed here, where Format
// gives InvalidArgument.
ErrorCode Formatter::Parse(const char16_t* text, double& result, int unit) const {
  const UnitConverter* converter = UnitDatabase::converterOf(unit);
  double base = 0;
  if (!converter ||
      m_impl->parse(text, base, converter->dimensions, unit & 0xff000) != ErrorCode::Success)
    return ErrorCode::ParseFailed;
  const double value = converter->fromBase(base);
  // A finite base value can still overflow on its way into a very small unit, so the check follows
  // the conversion. `result` is written only after it.
  if (!std::isfinite(value)) return ErrorCode::ParseFailed;
  result = value;
  return ErrorCode::Success;
}

ErrorCode Formatter::Parse(const char16_t* text, double& base, const int (&dims)[7],
                           int group) const {
  return m_impl->parse(text, base, Dimensions(dims), group);
}

// Takes no size, so `out` needs room for the whole set of digits.
void Formatter::GetNativeDigits(char16_t* out) const {
  std::ranges::copy(m_impl->numbers.digits(), out);
}

ErrorCode Formatter::SetNativeDigits(const char16_t* digits) {
  if (!digits) return ErrorCode::InvalidArgument;
  // The digits must differ, or one character read back would stand for two values. "0123456788"
  // fails at index 9, because find already meets an 8 at index 8.
  for (int i = 0; i < 10; ++i)  // a text that ends early has no more to look at
    if (!digits[i] || std::find(digits, digits + i, digits[i]) != digits + i)
      return ErrorCode::InvalidArgument;
  m_impl->numbers.setDigits(digits);
  return ErrorCode::Success;
}

void Formatter::GetPositiveSign(char16_t* out, std::size_t size) const {
  copyText(m_impl->numbers.text(NumberStyle::PositiveSign), out, size);
}

// Null is ignored without an error. An empty sign is accepted, while the separators refuse empty
// text.
void Formatter::SetPositiveSign(const char16_t* sign) {
  if (sign) m_impl->numbers.setText(NumberStyle::PositiveSign, sign);
}

void Formatter::GetNegativeSign(char16_t* out, std::size_t size) const {
  copyText(m_impl->numbers.text(NumberStyle::NegativeSign), out, size);
}

void Formatter::SetNegativeSign(const char16_t* sign) {
  if (sign) m_impl->numbers.setText(NumberStyle::NegativeSign, sign);
}

void Formatter::GetNumberGroupSeparator(char16_t* out, std::size_t size) const {
  copyText(m_impl->numbers.text(NumberStyle::GroupSeparator), out, size);
}

ErrorCode Formatter::SetNumberGroupSeparator(const char16_t* separator) {
  if (!separator || !*separator) return ErrorCode::InvalidArgument;
  m_impl->numbers.setText(NumberStyle::GroupSeparator, separator);
  return ErrorCode::Success;
}

void Formatter::GetNumberDecimalSeparator(char16_t* out, std::size_t size) const {
  copyText(m_impl->numbers.text(NumberStyle::DecimalSeparator), out, size);
}

ErrorCode Formatter::SetNumberDecimalSeparator(const char16_t* separator) {
  // With an empty separator 1.5 and 15 would be written alike.
  if (!separator || !*separator) return ErrorCode::InvalidArgument;
  m_impl->numbers.setText(NumberStyle::DecimalSeparator, separator);
  return ErrorCode::Success;
}

int Formatter::GetNumberDecimalDigits() const { return m_impl->numbers.decimalDigits; }

ErrorCode Formatter::SetNumberDecimalDigits(int digits) {
  if (digits < 0 || digits > 99) return ErrorCode::InvalidArgument;
  m_impl->numbers.decimalDigits = digits;
  return ErrorCode::Success;
}

NumberFormat Formatter::GetNumber() const { return m_impl->numbers.format; }

void Formatter::SetNumber(NumberFormat format) { m_impl->numbers.format = format; }

// Null asks for the count alone. Otherwise `out` needs room for that many ints, as no size is
// passed to check against.
std::size_t Formatter::GetNumberGroupSizes(int* out) const {
  if (out) std::ranges::copy(m_impl->numbers.groupSizes, out);
  return m_impl->numbers.groupSizes.size();
}

ErrorCode Formatter::SetNumberGroupSizes(const int* sizes, int count) {
  if (!sizes || count < 1) return ErrorCode::InvalidArgument;
  for (int i = 0; i < count; ++i) {
    // Only the last size may be 0: {3, 0} passes and {0, 3} does not. A lone {0} passes too, since
    // it is the last.
    const int least = i + 1 < count ? 1 : 0;
    if (sizes[i] < least || sizes[i] > 9) return ErrorCode::InvalidArgument;
  }
  m_impl->numbers.groupSizes.assign(sizes, sizes + count);
  return ErrorCode::Success;
}

ErrorCode Formatter::GetDisplayName(int id, char16_t* buffer, std::size_t size) const {
  return UnitDatabase::displayName(id, buffer, size, m_impl->locale);
}

int Formatter::GetDefaultUnit(int group) const { return m_impl->defaultUnit(group); }

ErrorCode Formatter::SetDefaultUnit(int unit) {
  if (!UnitDatabase::converterOf(unit)) return ErrorCode::InvalidArgument;
  // The key is the group, and the symbol bits are cut from the value: 0x302016 stores 0x2016 under
  // 0x2000.
  m_impl->defaultUnits[unit & 0xff000] = unit & 0xfffff;
  return ErrorCode::Success;
}

int Formatter::GetDefaultSymbol(int unit) const { return m_impl->defaultSymbol(unit); }

ErrorCode Formatter::SetDefaultSymbol(int symbol) {
  // The symbol is looked up in this formatter's locale, so an id unknown there is refused.
  if (!UnitDatabase::symbolOf(symbol, m_impl->locale)) return ErrorCode::InvalidArgument;
  // Here the key is the unit and the value keeps its symbol bits: 0x302016 is stored whole under
  // 0x2016.
  m_impl->defaultSymbols[symbol & 0xfffff] = symbol;
  return ErrorCode::Success;
}

std::size_t Formatter::GetUnitSymbols(int unit, int* out) {
  return UnitDatabase::unitSymbols(unit, out);
}

ErrorCode Formatter::GetSymbolFormattingString(int symbol, char16_t* buffer,
                                               std::size_t size) const {
  // Formatting and parsing strings are held apart but share the same two helpers. The container
  // passed in decides which kind is read or changed.
  return m_impl->getSymbolString(m_impl->formattingStrings, symbol, buffer, size);
}

ErrorCode Formatter::SetSymbolFormattingString(int symbol, const char16_t* pattern) {
  return m_impl->setSymbolString(m_impl->formattingStrings, symbol, pattern);
}

ErrorCode Formatter::GetSymbolParsingString(int symbol, char16_t* buffer, std::size_t size) const {
  return m_impl->getSymbolString(m_impl->parsingStrings, symbol, buffer, size);
}

ErrorCode Formatter::SetSymbolParsingString(int symbol, const char16_t* pattern) {
  return m_impl->setSymbolString(m_impl->parsingStrings, symbol, pattern);
}

}  // namespace Mensura
