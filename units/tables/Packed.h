/*
 * Flattens the unit tables into fixed arrays at compile time, linked by indices. draft() collects
 * marks and groups in growing vectors; sizes() runs it once to learn the lengths, and pack() runs
 * it again to fill arrays of those lengths, then sorts the spellings and links each to its prefix.
 * Two runs are needed because a vector's memory can't outlive constant evaluation.
 */
#pragma once

#include <algorithm>
#include <string>
#include <vector>

#include "units/tables/Groups.h"

namespace Mensura::Detail::Tables {

// The packed form holds no pointers, so that nothing has to be adjusted when the library loads.
struct Text {
  // An index into the shared text, which therefore can't exceed 0xffff characters.
  std::uint16_t begin = 0;
  std::uint8_t length = 0;
};

struct PackedGroup {
  std::array<Text, 2> name;
  unsigned firstUnit = 0;
  unsigned unitCount = 0;
};

struct PackedUnit {
  int firstSymbol = 0;
  int symbolCount = 0;
};

struct PackedSymbol {
  std::array<Text, 2> text;
  Notation notation{};
};

struct PackedSpelling {
  std::uint64_t head = 0;  // the first four characters
  Text text;
  std::uint8_t language = 0;  // 0 a mark, 1 English, 2 Chinese
  // Following these links from an entry visits ever shorter prefixes until -1.
  std::int16_t shorter = -1;  // place of the longest other spelling that begins this one
  std::int32_t meaning = 0;   // the id of a unit or, below 0x1000, a mark
};

// The first four characters of a text that ends at `end` or with 0, so that most comparisons are
// one of integers.
constexpr std::uint64_t headOf(const char16_t* text, const char16_t* end = nullptr) {
  std::uint64_t head = 0;
  int i = 0;
  for (; i < 4 && text != end && *text; ++i) head = head << 16 | *text++;
  // Left-aligning makes integer order match text order: "ft" gives 0x0066007400000000. Empty text
  // returns early, since shifting by 64 bits is undefined.
  return i ? head << 16 * (4 - i) : 0;
}

struct Draft {
  std::vector<char16_t> text;  // Clang 14 knows no constant std::u16string
  std::vector<PackedGroup> groups;
  std::vector<PackedUnit> units;
  std::vector<UnitConverter> converters;
  std::vector<PackedSymbol> symbols;
  std::vector<PackedSpelling> spellings;

  constexpr Text add(std::u16string_view added) {
    const Text result{static_cast<std::uint16_t>(text.size()),
                      static_cast<std::uint8_t>(added.size())};
    text.insert(text.end(), added.begin(), added.end());
    // A throw during constant evaluation stops the build.
    if (text.size() > 0xffff || added.size() > 0xff) throw "The fields of Text are too small.";
    return result;
  }

  // Returns the first spelling, the one that is written.
  constexpr Text addSpellings(std::u16string_view added, int meaning, std::uint8_t language) {
    // Without a bar, find returns npos and min falls back to the whole length.
    const std::size_t end = std::min(added.find(u'|'), added.size());
    const Text first = add(added.substr(0, end));
    spellings.push_back({headOf(added.data(), added.data() + end), first, language, -1, meaning});
    if (end < added.size()) addSpellings(added.substr(end + 1), meaning, language);
    return first;
  }

  constexpr void add(const Symbol& symbol, int unit) {
    PackedSymbol packed{{}, symbol.notation};
    for (std::uint8_t i = 0; i < 2; ++i) {
      // Sharing the text keeps one spelling from being entered under both languages.
      if (i == 1 && symbol.text[1] == symbol.text[0])
        packed.text[1] = packed.text[0];
      else if (symbol.notation <= Notation::Tight)
        packed.text[i] = addSpellings(symbol.text[i], unit, i + 1);
      else
        packed.text[i] = add(symbol.text[i]);
    }
    symbols.push_back(packed);
  }

  constexpr void add(const Unit& unit, int id) {
    // Taken before the symbols are added, so it points at this unit's first one.
    units.push_back({static_cast<int>(symbols.size()), unit.symbolCount});
    converters.push_back(unit.converter);
    for (int i = 0; i < unit.symbolCount; ++i) add(unit.symbols[i], id);
  }

  constexpr void add(const Group& group) {
    groups.push_back({{add(group.english), add(group.chinese)},
                      static_cast<unsigned>(units.size()),
                      static_cast<unsigned>(group.units.size())});
    // Group numbers start at 1, leaving ids below 0x1000 to marks. The third unit of the second
    // group gets 0x2003, so reordering units changes their ids, and a group has room for 4095.
    int id = static_cast<int>(groups.size()) << 12;
    for (const Unit& unit : group.units) {
      if (unit.converter.dimensions != group.units[0].converter.dimensions)
        throw "The units of a group differ in their dimensions.";
      add(unit, ++id);
    }
  }
};

constexpr Draft draft() {
  Draft result;
  for (const auto& [mark, spellings] : kMarks)
    for (const char16_t& spelling : spellings)
      result.addSpellings({&spelling, 1}, static_cast<int>(mark), 0);
  for (const Group& group : kGroups) result.add(group);
  return result;
}

struct Sizes {
  std::size_t text, groups, units, symbols, spellings;
};

consteval Sizes sizes() {
  const Draft d = draft();
  return {d.text.size(), d.groups.size(), d.units.size(), d.symbols.size(), d.spellings.size()};
}

// A unit and its converter share an index.
template <Sizes N>
struct Packed {
  std::array<char16_t, N.text> text;
  std::array<PackedGroup, N.groups> groups;
  std::array<PackedUnit, N.units> units;
  std::array<UnitConverter, N.units> converters;
  std::array<PackedSymbol, N.symbols> symbols;
  std::array<PackedSpelling, N.spellings> spellings;  // sorted

  constexpr std::u16string_view operator[](Text t) const { return {&text[t.begin], t.length}; }
};

template <Sizes N>
consteval Packed<N> pack() {
  const Draft d = draft();
  Packed<N> p;
  std::ranges::copy(d.text, p.text.begin());
  std::ranges::copy(d.groups, p.groups.begin());
  std::ranges::copy(d.units, p.units.begin());
  std::ranges::copy(d.converters, p.converters.begin());
  std::ranges::copy(d.symbols, p.symbols.begin());
  std::ranges::copy(d.spellings, p.spellings.begin());

  // Of equal spellings the last is found: a mark, else English, else the unit that comes first.
  std::sort(p.spellings.begin(), p.spellings.end(),
            [&p](const PackedSpelling& a, const PackedSpelling& b) {
              // Unequal heads already decide the order; equal ones, as in "square foot" and
              // "square inch", need the full text.
              if (a.head != b.head) return a.head < b.head;
              if (const int order = p[a.text].compare(p[b.text])) return order < 0;
              if (a.language != b.language) return a.language > b.language;
              return a.text.begin > b.text.begin;
            });
  for (int i = 1; i < static_cast<int>(N.spellings); ++i) {
    int shorter = i - 1;
    // Any prefix of this entry is the previous entry or on its chain. After "m", "mi", "mil", the
    // entry "mm" tries "mil", then "mi", and stops at "m".
    while (shorter >= 0 && !p[p.spellings[i].text].starts_with(p[p.spellings[shorter].text]))
      shorter = p.spellings[shorter].shorter;
    p.spellings[i].shorter = static_cast<std::int16_t>(shorter);
  }
  return p;
}

}  // namespace Mensura::Detail::Tables
