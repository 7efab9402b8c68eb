#include "units/Functions.h"

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <new>
#include <vector>

#include "units/Converter.h"
#include "units/UnitDatabase.h"

using Mensura::Converter;
using Mensura::ErrorCode;
using Mensura::Formatter;

namespace Mensura::Detail {

double _fabs(double x) { return std::fabs(x); }
double _sqrt(double x) { return std::sqrt(x); }
double _pow(double x, double y) { return std::pow(x, y); }
double _sin(double x) { return std::sin(x); }
double _cos(double x) { return std::cos(x); }
double _tan(double x) { return std::tan(x); }
bool _isNaN(double x) { return std::isnan(x); }
bool _isFinite(double x) { return std::isfinite(x); }

namespace {

ErrorCode getGroupSizes(const Formatter& formatter, void* value, std::size_t size) {
  std::vector<int> sizes(formatter.GetNumberGroupSizes(nullptr));
  if (size == 0) {
    *static_cast<std::uint64_t*>(value) = sizes.size();
  } else {
    formatter.GetNumberGroupSizes(sizes.data());
    std::copy_n(sizes.begin(), std::min(size, sizes.size()), static_cast<int*>(value));
  }
  return ErrorCode::Success;
}

}  // namespace

}  // namespace Mensura::Detail

ErrorCode Convert(double value, int fromUnit, double* result, int toUnit) {
  return result ? Converter::Convert(value, fromUnit, *result, toUnit) : ErrorCode::InvalidArgument;
}

double ConversionFactor(int fromUnit, int toUnit) { return Converter::Factor(fromUnit, toUnit); }

std::size_t GetUnitGroups(int* out) { return Converter::GetUnitGroups(out); }

std::size_t GetUnitTypes(int group, int* out) { return Converter::GetUnitTypes(group, out); }

std::size_t GetUnitSymbols(int unit, int* out) { return Formatter::GetUnitSymbols(unit, out); }

ErrorCode GetDisplayName(int localeId, int id, char16_t* buffer, std::size_t size) {
  return Mensura::Detail::UnitDatabase::displayName(id, buffer, size, localeId == 2052);
}

Formatter* CreateFormatter(int localeId) {
  try {
    return new Formatter(localeId);
  } catch (const std::bad_alloc&) {
    return nullptr;
  }
}

void DestroyFormatter(Formatter* formatter) { delete formatter; }

ErrorCode Format(Formatter* formatter, double value, int unit, char16_t* buffer, std::size_t size,
                 int symbol, double* displayed) {
  if (!formatter || !buffer || !displayed) return ErrorCode::InvalidArgument;
  return formatter->Format(value, unit, buffer, size, symbol, displayed);
}

ErrorCode Parse(Formatter* formatter, const char16_t* text, double* result, int unit) {
  if (!formatter || !text || !result) return ErrorCode::InvalidArgument;
  return formatter->Parse(text, *result, unit);
}

ErrorCode FormatterNumberSetting(Formatter* formatter, int setting, void* value, std::size_t size) {
  if (!formatter || !value) return ErrorCode::InvalidArgument;
  const auto text = static_cast<char16_t*>(value);
  const auto number = static_cast<int*>(value);
  using enum Mensura::NumberSetting;
  switch (static_cast<Mensura::NumberSetting>(setting)) {
    case GetNativeDigits:
      formatter->GetNativeDigits(text);
      break;
    case SetNativeDigits:
      return formatter->SetNativeDigits(text);
    case GetNegativeSign:
      formatter->GetNegativeSign(text, size);
      break;
    case SetNegativeSign:
      formatter->SetNegativeSign(text);
      break;
    case GetNumberDecimalDigits:
      *number = formatter->GetNumberDecimalDigits();
      break;
    case SetNumberDecimalDigits:
      return formatter->SetNumberDecimalDigits(*number);
    case GetNumberDecimalSeparator:
      formatter->GetNumberDecimalSeparator(text, size);
      break;
    case SetNumberDecimalSeparator:
      return formatter->SetNumberDecimalSeparator(text);
    case GetNumber:
      *number = static_cast<int>(formatter->GetNumber());
      break;
    case SetNumber:
      formatter->SetNumber(static_cast<Mensura::NumberFormat>(*number));
      break;
    case GetNumberGroupSeparator:
      formatter->GetNumberGroupSeparator(text, size);
      break;
    case SetNumberGroupSeparator:
      return formatter->SetNumberGroupSeparator(text);
    case GetNumberGroupSizes:
      return Mensura::Detail::getGroupSizes(*formatter, value, size);
    case SetNumberGroupSizes:
      return formatter->SetNumberGroupSizes(
          number, static_cast<int>(std::min<std::size_t>(size, INT32_MAX)));
    case GetPositiveSign:
      formatter->GetPositiveSign(text, size);
      break;
    case SetPositiveSign:
      formatter->SetPositiveSign(text);
      break;
    default:
      return ErrorCode::InvalidArgument;
  }
  return ErrorCode::Success;
}

ErrorCode FormatterSymbolStringSetting(Formatter* formatter, int kind, int symbol, char16_t* text,
                                       std::size_t size) {
  if (!formatter || !text) return ErrorCode::InvalidArgument;
  using enum Mensura::SymbolStringSetting;
  switch (static_cast<Mensura::SymbolStringSetting>(kind)) {
    case GetFormattingString:
      return formatter->GetSymbolFormattingString(symbol, text, size);
    case SetFormattingString:
      return formatter->SetSymbolFormattingString(symbol, text);
    case GetParsingString:
      return formatter->GetSymbolParsingString(symbol, text, size);
    case SetParsingString:
      return formatter->SetSymbolParsingString(symbol, text);
  }
  return ErrorCode::InvalidArgument;
}
