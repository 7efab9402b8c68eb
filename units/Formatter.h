#pragma once

#include <cstddef>
#include <memory>

#include "units/ErrorCode.h"
#include "units/NumberStyle.h"
#include "units/Quantity.h"

namespace Mensura {

namespace Detail {
struct FormatterImpl;
}

// Writes quantities as text and reads them back. Converter.h lists common units and tells how to
// find the others. Texts end with 0; buffers come with their size in characters, and a text that
// does not fit is an InvalidArgument.
//
// A `symbol` or `group` of 0 is found from the value's own unit. A Quantity has none, only its
// dimensions: of those that several groups share, such as volumes, angles, forces, energies,
// velocities, densities and frequencies, it is an InvalidArgument without one. So is a text to be
// read that is a number alone.
//
// Copies share their settings. Calls that change a setting must not overlap any other call on the
// formatter or a copy.
class Formatter {
 public:
  // A Windows locale identifier: 2052 is Simplified Chinese, any other English (1033). It chooses
  // the names of units, not how numbers are written.
  explicit Formatter(int localeId = 1033);
  Formatter(const Formatter&) = default;
  Formatter& operator=(const Formatter&) = default;
  virtual ~Formatter() = default;

  int GetLocaleId() const;

  // Writes `value`, given in `unit`, with a symbol, with the default symbol of a unit or group, or
  // for 0 with that of `unit`. `displayed` may be null; it receives the value in the unit written.
  ErrorCode Format(double value, int unit, char16_t* buffer, std::size_t size, int symbol = 0,
                   double* displayed = nullptr) const;
  template <int... D>
  ErrorCode Format(Quantity<D...> value, char16_t* buffer, std::size_t size, int symbol = 0,
                   double* displayed = nullptr) const {
    return Format(value.value(), Quantity<D...>::s_dimensions, buffer, size, symbol, displayed);
  }

  // A number alone counts the default unit of the group. The result is in `unit`.
  ErrorCode Parse(const char16_t* text, double& result, int unit) const;
  template <int... D>
  ErrorCode Parse(const char16_t* text, Quantity<D...>& result, int group = 0) const {
    double base = 0;
    const ErrorCode error = Parse(text, base, Quantity<D...>::s_dimensions, group);
    if (error == ErrorCode::Success) result = Quantity<D...>{base};
    return error;
  }

  void GetNativeDigits(char16_t* out) const;  // ten characters without a terminator
  ErrorCode SetNativeDigits(const char16_t* digits);

  // These getters cut a text that does not fit; a size of 0 writes nothing.
  void GetPositiveSign(char16_t* out, std::size_t size) const;
  void SetPositiveSign(const char16_t* sign);  // none at first: "+0.02 mm" isn't read then
  void GetNegativeSign(char16_t* out, std::size_t size) const;
  void SetNegativeSign(const char16_t* sign);
  void GetNumberGroupSeparator(char16_t* out, std::size_t size) const;
  ErrorCode SetNumberGroupSeparator(const char16_t* separator);
  void GetNumberDecimalSeparator(char16_t* out, std::size_t size) const;
  ErrorCode SetNumberDecimalSeparator(const char16_t* separator);

  int GetNumberDecimalDigits() const;
  ErrorCode SetNumberDecimalDigits(int digits);  // 0 to 99
  NumberFormat GetNumber() const;
  void SetNumber(NumberFormat format);

  // From the decimal separator on: 1 to 9 digits each. The last size repeats, or is 0 for no
  // further groups. The getter returns the count and writes as many when `out` is not null.
  std::size_t GetNumberGroupSizes(int* out) const;
  ErrorCode SetNumberGroupSizes(const int* sizes, int count);

  ErrorCode GetDisplayName(int id, char16_t* buffer, std::size_t size) const;
  int GetDefaultUnit(int group) const;  // 0: none
  ErrorCode SetDefaultUnit(int unit);
  int GetDefaultSymbol(int unit) const;  // 0: none
  ErrorCode SetDefaultSymbol(int symbol);
  static std::size_t GetUnitSymbols(int unit, int* out);  // as GetNumberGroupSizes

  // How a symbol is written, as "{0} ft {1} in", where "{{" and "}}" stand for braces. Both kinds
  // of strings are also read. An empty or null pattern removes the string; NotFound means that
  // none is set.
  ErrorCode GetSymbolFormattingString(int symbol, char16_t* buffer, std::size_t size) const;
  ErrorCode SetSymbolFormattingString(int symbol, const char16_t* pattern);
  ErrorCode GetSymbolParsingString(int symbol, char16_t* buffer, std::size_t size) const;
  ErrorCode SetSymbolParsingString(int symbol, const char16_t* pattern);

 private:
  ErrorCode Format(double base, const int (&dims)[7], char16_t* buffer, std::size_t size,
                   int symbol, double* displayed) const;
  ErrorCode Parse(const char16_t* text, double& base, const int (&dims)[7], int group) const;

  std::shared_ptr<Detail::FormatterImpl> m_impl;
};

}  // namespace Mensura
