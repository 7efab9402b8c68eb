#pragma once

#include <cstddef>

#include "units/Formatter.h"

// The library for callers that cannot use its classes, whose members say what the functions do.
// InvalidArgument also means a null pointer or an unknown setting.

namespace Mensura {

// What the value of FormatterNumberSetting points to. Texts are char16_t and the size counts their
// buffer; the other types are in brackets.
enum class NumberSetting {
  GetNativeDigits,
  SetNativeDigits,
  GetNegativeSign,
  SetNegativeSign,
  GetNumberDecimalDigits,  // int
  SetNumberDecimalDigits,
  GetNumberDecimalSeparator,
  SetNumberDecimalSeparator,
  GetNumber,  // int, a NumberFormat
  SetNumber,
  GetNumberGroupSeparator,
  SetNumberGroupSeparator,
  GetNumberGroupSizes,  // int[size], or for a size of 0 a std::uint64_t that receives the count
  SetNumberGroupSizes,  // int[size]
  GetPositiveSign,
  SetPositiveSign,
};

enum class SymbolStringSetting {
  GetFormattingString = 1,
  SetFormattingString,
  GetParsingString,
  SetParsingString,
};

namespace Detail {

double _fabs(double x);
double _sqrt(double x);
double _pow(double x, double y);
double _sin(double x);
double _cos(double x);
double _tan(double x);
bool _isNaN(double x);
bool _isFinite(double x);

}  // namespace Detail

}  // namespace Mensura

extern "C" {

Mensura::ErrorCode Convert(double value, int fromUnit, double* result, int toUnit);
double ConversionFactor(int fromUnit, int toUnit);
std::size_t GetUnitGroups(int* out);
std::size_t GetUnitTypes(int group, int* out);
std::size_t GetUnitSymbols(int unit, int* out);
Mensura::ErrorCode GetDisplayName(int localeId, int id, char16_t* buffer, std::size_t size);

Mensura::Formatter* CreateFormatter(int localeId);  // null when memory is exhausted
void DestroyFormatter(Mensura::Formatter* formatter);
Mensura::ErrorCode Format(Mensura::Formatter* formatter, double value, int unit, char16_t* buffer,
                          std::size_t size, int symbol, double* displayed);
Mensura::ErrorCode Parse(Mensura::Formatter* formatter, const char16_t* text, double* result,
                         int unit);
Mensura::ErrorCode FormatterNumberSetting(Mensura::Formatter* formatter, int setting, void* value,
                                          std::size_t size);
Mensura::ErrorCode FormatterSymbolStringSetting(Mensura::Formatter* formatter, int kind, int symbol,
                                                char16_t* text, std::size_t size);
}
