#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "units/NumberStyle.h"
#include "units/UnitDatabase.h"

namespace Mensura::Detail {

// Writes and reads the quantities of one unit in a form that a caller chose: "{0} ft {1} in".
struct CustomSymbol {
  int unit = 0;
  Notation notation = Notation::Spaced;
  int variant = 0;
  std::vector<std::u16string> texts;  // before, between and, if any, behind the numbers
  std::vector<int> parts;             // which part of the quantity each number is

  // The value is in the unit.
  void write(TextWriter& out, const NumberStyle& style, double value) const;

  // Nothing unless all of the text has this form.
  std::optional<double> read(const char16_t* text, const NumberStyle& style) const;
};

// "{0}" stands for a number, "{{" and "}}" for braces. The first result writes, all of them read:
// where inches may have a fraction, one for each variant. None when the pattern is malformed or
// does not name every part of the notation once.
std::vector<CustomSymbol> parseSymbolPattern(std::u16string_view pattern, int unit,
                                             Notation notation);

}  // namespace Mensura::Detail
