#pragma once

#include <array>
#include <bit>
#include <climits>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <string_view>

#include "units/ErrorCode.h"

namespace Mensura::Detail {

// The exponents of meter, kilogram, second, ampere, kelvin, mole and candela.
struct Dimensions {
  constexpr Dimensions() = default;
  constexpr Dimensions(int l, int m, int t, int i, int k, int n, int j)
      : exponents{narrow(l), narrow(m), narrow(t), narrow(i), narrow(k), narrow(n), narrow(j)} {}
  explicit Dimensions(const int (&d)[7]) : Dimensions(d[0], d[1], d[2], d[3], d[4], d[5], d[6]) {}

  constexpr bool operator==(const Dimensions& other) const {
    return std::bit_cast<std::uint64_t>(exponents) == std::bit_cast<std::uint64_t>(other.exponents);
  }

  // Exponents beyond this are no quantity that anybody means; no unit has them.
  static constexpr int kLimit = 100;
  static constexpr std::int8_t narrow(int exponent) {
    return static_cast<std::int8_t>(exponent < -kLimit  ? -kLimit - 1
                                    : exponent > kLimit ? kLimit + 1
                                                        : exponent);
  }

  std::array<std::int8_t, 8> exponents{};  // the last stays 0, so that they compare as one word
};

// Takes values of a unit to the coherent SI unit of its dimensions and back.
struct UnitConverter {
  double toBase(double value) const { return value * factor + offset; }
  double fromBase(double value) const { return (value - offset) / factor; }

  double factor = 1;
  double offset = 0;
  Dimensions dimensions;
};

// How a symbol writes a quantity.
enum class Notation : std::uint8_t {
  Spaced,    // number, blank, text
  Tight,     // number, text
  NameOnly,  // the number alone; the text only names the unit
  FeetInches,
  FeetDashInches,
  MinutesSeconds,
  FeetFraction,
  FeetDashFraction,
  InchFraction,
  DegreesMinutesSeconds,
  Bearing,
};

struct UnitSymbol {
  std::u16string_view text;
  Notation notation;
};

// What the parts of a quantity's text are.
enum class Mark : std::uint8_t {
  End,
  Number,
  Unit,
  Space,
  Multiply,
  Divide,
  Square,
  Cube,
  Power,
  Open,
  Close,
  Dash,
  Degree,
  Prime,
  DoublePrime,
  North,
  East,
  South,
  West,
  LetterD,
};

struct Spelling {
  int length = 0;  // 0: the text begins with no known spelling
  Mark mark = Mark::End;
  int unit = 0;  // the id of a Mark::Unit
};

// All groups, units and symbols: constant data, complete before any code runs.
//
// An id holds the number of a unit within its group (bits 0 to 11), of the group (12 to 19) and of
// a symbol of the unit (20 to 27), each from 1. Groups have only group bits, units no symbol bits.
// Locale 0 is English, 1 Simplified Chinese.
namespace UnitDatabase {

constexpr bool isSameUnit(int a, int b) { return ((a ^ b) & 0xfffff) == 0; }

const UnitConverter* converterOf(int unit);  // null when there is no such unit
ErrorCode convert(double value, int from, double& result, int to);
std::optional<UnitSymbol> symbolOf(int symbol, int locale);
int groupOfDimensions(const Dimensions& dimensions);  // 0 when none or several groups have them
Spelling longestSpelling(const char16_t* text, int most = INT_MAX);  // of `most` characters

// These return the count and write as many ids when `out` is not null.
std::size_t unitGroups(int* out);
std::size_t unitTypes(int group, int* out);
std::size_t unitSymbols(int unit, int* out);

ErrorCode displayName(int id, char16_t* buffer, std::size_t size, int locale);

}  // namespace UnitDatabase

}  // namespace Mensura::Detail
