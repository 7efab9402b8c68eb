#pragma once

#include <array>
#include <initializer_list>
#include <string_view>

#include "units/Quantity.h"
#include "units/UnitDatabase.h"

// How the tables in this folder are written. They exist only while UnitDatabase.cpp is compiled,
// which packs them.
namespace Mensura::Detail::Tables {

using Ratio = Quantity<0, 0, 0, 0, 0, 0, 0>;
using Length = Quantity<1, 0, 0, 0, 0, 0, 0>;
using Mass = Quantity<0, 1, 0, 0, 0, 0, 0>;
using Time = Quantity<0, 0, 1, 0, 0, 0, 0>;
using Rate = Quantity<0, 0, -1, 0, 0, 0, 0>;
using Current = Quantity<0, 0, 0, 1, 0, 0, 0>;
using Temperature = Quantity<0, 0, 0, 0, 1, 0, 0>;
using Amount = Quantity<0, 0, 0, 0, 0, 1, 0>;
using LuminousIntensity = Quantity<0, 0, 0, 0, 0, 0, 1>;

constexpr auto square(auto quantity) { return quantity * quantity; }
constexpr auto cube(auto quantity) { return quantity * quantity * quantity; }

constexpr double yotta = 1e24, zetta = 1e21, exa = 1e18, peta = 1e15, tera = 1e12, giga = 1e9,
                 mega = 1e6, kilo = 1e3, hecto = 1e2, deca = 1e1;
constexpr double deci = 1e-1, centi = 1e-2, milli = 1e-3, micro = 1e-6, nano = 1e-9, pico = 1e-12,
                 femto = 1e-15, atto = 1e-18, zepto = 1e-21, yocto = 1e-24;
constexpr double kibi = 1024, mebi = 1024 * kibi, gibi = 1024 * mebi, tebi = 1024 * gibi,
                 pebi = 1024 * tebi, exbi = 1024 * pebi, zebi = 1024 * exbi, yobi = 1024 * zebi;

// What may stand behind a number. "|" starts further spellings, which are read but never written.
struct Symbol {
  constexpr Symbol() = default;
  constexpr Symbol(const char16_t* text) : text{text, text} {}
  constexpr Symbol(const char16_t* english, const char16_t* chinese,
                   Notation notation = Notation::Spaced)
      : text{english, chinese}, notation(notation) {}

  std::array<std::u16string_view, 2> text;
  Notation notation = Notation::Spaced;
};

constexpr Symbol both(const char16_t* english, const char16_t* chinese) {
  return {english, chinese};
}
constexpr Symbol tight(const char16_t* english, const char16_t* chinese) {
  return {english, chinese, Notation::Tight};
}
constexpr Symbol tight(const char16_t* text) { return tight(text, text); }
constexpr Symbol nameOnly(const char16_t* english, const char16_t* chinese) {
  return {english, chinese, Notation::NameOnly};
}
constexpr Symbol notation(const char16_t* name, Notation notation) {
  return {name, name, notation};
}

constexpr Symbol feetInches = notation(u"x′x″", Notation::FeetInches);
constexpr Symbol minutesSeconds = notation(u"x′x″", Notation::MinutesSeconds);
constexpr Symbol feetDashInches = notation(u"x′–x″", Notation::FeetDashInches);
constexpr Symbol feetFraction = notation(u"x′x x/2″", Notation::FeetFraction);
constexpr Symbol feetDashFraction = notation(u"x′–x x/2″", Notation::FeetDashFraction);
constexpr Symbol inchFraction = notation(u"x x/2″", Notation::InchFraction);
constexpr Symbol degreesMinutesSeconds = notation(u"x°x′x″", Notation::DegreesMinutesSeconds);
constexpr Symbol bearing = notation(u"N x°x′x″ E", Notation::Bearing);

// The place of a unit in its table and of a symbol in its unit make the ids that callers store:
// add at the end only. A symbol that was withdrawn repeats another one in its place.
struct Unit {
  template <int... D>
  constexpr Unit(Quantity<D...> size, Symbol name, std::initializer_list<Symbol> more = {})
      : converter{size.value(), 0, {D...}} {
    symbols[symbolCount++] = name;
    for (const Symbol& symbol : more) symbols[symbolCount++] = symbol;
  }

  template <int... D>
  constexpr Unit(Quantity<D...> size, const char16_t* english, const char16_t* chinese,
                 std::initializer_list<Symbol> more = {})
      : Unit(size, Symbol(english, chinese), more) {}

  // A scale that does not begin at zero.
  template <int... D>
  constexpr Unit(Quantity<D...> size, Quantity<D...> zero, const char16_t* english,
                 const char16_t* chinese, std::initializer_list<Symbol> more)
      : Unit(size, english, chinese, more) {
    converter.offset = zero.value();
  }

  UnitConverter converter;
  std::array<Symbol, 9> symbols;
  int symbolCount = 0;
};

}  // namespace Mensura::Detail::Tables
