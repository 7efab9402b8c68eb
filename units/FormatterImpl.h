#pragma once

#include <map>
#include <string>
#include <vector>

#include "units/CustomSymbol.h"
#include "units/NumberStyle.h"
#include "units/UnitDatabase.h"

namespace Mensura::Detail {

// The state that copies of a formatter share.
struct FormatterImpl {
  struct SymbolString {
    std::u16string pattern;
    std::vector<CustomSymbol> symbols;
  };
  using SymbolStrings = std::map<int, SymbolString>;  // by the id of the symbol

  explicit FormatterImpl(int localeId) : locale(localeId == 2052) {}

  // The symbol that writes a group or unit, or the symbol itself. All three return 0 for none.
  int resolveSymbol(int id) const;
  int defaultUnit(int group) const;
  int defaultSymbol(int unit) const;

  ErrorCode format(double base, const Dimensions& dimensions, char16_t* buffer, std::size_t size,
                   int symbol, double* displayed) const;
  ErrorCode parse(const char16_t* text, double& base, const Dimensions& dimensions,
                  int group) const;

  ErrorCode setSymbolString(SymbolStrings& strings, int symbol, const char16_t* pattern);
  static ErrorCode getSymbolString(const SymbolStrings& strings, int symbol, char16_t* buffer,
                                   std::size_t size);
  bool isTaken(const std::vector<CustomSymbol>& symbols, const SymbolStrings& replacedIn,
               int replaced) const;

  int locale;  // of the unit database
  NumberStyle numbers;
  std::map<int, int> defaultUnits;    // by group
  std::map<int, int> defaultSymbols;  // by unit
  SymbolStrings formattingStrings, parsingStrings;
};

}  // namespace Mensura::Detail
