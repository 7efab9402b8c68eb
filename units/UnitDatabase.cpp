/*
 * Looks up units, symbols and spellings in tables that are packed at compile time. Ids are taken
 * apart into group, unit and symbol numbers, which are checked against the tables, so an unknown
 * id ends in null, an error or a count of 0. Text goes the other way, from a spelling to an id, by
 * binary search.
 */
#include "units/UnitDatabase.h"

#include <algorithm>

#include "units/tables/Packed.h"

namespace Mensura::Detail {
namespace {

using Tables::PackedGroup;
using Tables::PackedSpelling;
using Tables::PackedSymbol;

constexpr auto kPacked = Tables::pack<Tables::sizes()>();

const PackedGroup* groupOf(int id) {
  const unsigned index = ((id >> 12) & 0xff) - 1;  // huge for 0
  return index < kPacked.groups.size() ? &kPacked.groups[index] : nullptr;
}

// The place of a unit in the packed lists, -1 when there is none.
int unitIndex(int id) {
  // The units of a group lie side by side from firstUnit on, and the result indexes both
  // kPacked.units and kPacked.converters. Unit number 0 wraps to a huge index and gives -1.
  const PackedGroup* group = groupOf(id);
  const unsigned index = (id & 0xfff) - 1;
  return group && index < group->unitCount ? static_cast<int>(group->firstUnit + index) : -1;
}

// Negative when the text comes before the spelling, 0 when it begins with it. The text ends with 0.
int compare(const char16_t* text, std::u16string_view spelling) {
  for (const char16_t c : spelling) {
    if (*text != c) return *text < c ? -1 : 1;
    ++text;
  }
  return 0;
}

}  // namespace

const UnitConverter* UnitDatabase::converterOf(int unit) {
  const int index = unitIndex(unit);
  return index < 0 ? nullptr : &kPacked.converters[index];
}

ErrorCode UnitDatabase::convert(double value, int from, double& result, int to) {
  // The same unit returns the value unrounded, even for an unknown id. Other pairs go through the
  // base unit and need equal dimensions, not equal groups.
  if (isSameUnit(from, to)) {
    result = value;
    return ErrorCode::Success;
  }
  const UnitConverter* source = converterOf(from);
  const UnitConverter* target = converterOf(to);
  if (!source || !target || source->dimensions != target->dimensions)
    return ErrorCode::IncompatibleUnits;
  result = target->fromBase(source->toBase(value));
  return ErrorCode::Success;
}

std::optional<UnitSymbol> UnitDatabase::symbolOf(int symbol, int locale) {
  const int unit = unitIndex(symbol);
  // 0x202001 asks for symbol 2 of unit 1 in group 2 and gives index 1; without symbol bits the
  // index is -1 and is refused.
  const int index = ((symbol >> 20) & 0xff) - 1;
  if (unit < 0 || index < 0 || index >= kPacked.units[unit].symbolCount) return std::nullopt;
  if (locale < 0 || locale > 1) return std::nullopt;
  const PackedSymbol& found = kPacked.symbols[kPacked.units[unit].firstSymbol + index];
  return UnitSymbol{kPacked[found.text[locale]], found.notation};
}

int UnitDatabase::groupOfDimensions(const Dimensions& dimensions) {
  int result = 0;
  for (const PackedGroup& group : kPacked.groups) {
    // The first unit speaks for its group, so the units of a group must share their dimensions.
    if (kPacked.converters[group.firstUnit].dimensions != dimensions) continue;
    if (result) return 0;
    result = static_cast<int>(&group - kPacked.groups.data() + 1) << 12;
  }
  return result;
}

// The longest spelling that begins the text begins also the last one that is not after the text.
Spelling UnitDatabase::longestSpelling(const char16_t* text, int most) {
  const auto& spellings = kPacked.spellings;
  const std::uint64_t head = Tables::headOf(text);
  // The search relies on spellings sorted by head and, among equal heads, by text.
  const auto after = std::ranges::partition_point(spellings, [=](const PackedSpelling& s) {
    return s.head == head ? compare(text, kPacked[s.text]) >= 0 : s.head < head;
  });
  int i = static_cast<int>(after - spellings.begin()) - 1;
  // Each link leads to a shorter spelling until one fits both the limit and the text, or a
  // negative index ends the walk: "met" ends at "m".
  while (i >= 0 && (spellings[i].text.length > most || compare(text, kPacked[spellings[i].text])))
    i = spellings[i].shorter;
  if (i < 0) return {};
  const PackedSpelling& found = spellings[i];
  // Unit ids start at 0x1001, which leaves the smaller values free for marks.
  if (found.meaning < 0x1000) return {found.text.length, static_cast<Mark>(found.meaning), 0};
  return {found.text.length, Mark::Unit, found.meaning};
}

std::size_t UnitDatabase::unitGroups(int* out) {
  for (std::size_t i = 0; out && i < kPacked.groups.size(); ++i)
    out[i] = static_cast<int>(i + 1) << 12;
  return kPacked.groups.size();
}

std::size_t UnitDatabase::unitTypes(int group, int* out) {
  const PackedGroup* found = groupOf(group);
  const unsigned count = found ? found->unitCount : 0;
  // The group must come without unit or symbol bits, as the or would mix them into the ids.
  for (unsigned i = 0; out && i < count; ++i) out[i] = static_cast<int>(i + 1) | group;
  return count;
}

std::size_t UnitDatabase::unitSymbols(int unit, int* out) {
  const int index = unitIndex(unit);
  const int count = index < 0 ? 0 : kPacked.units[index].symbolCount;
  for (int i = 0; out && i < count; ++i) out[i] = ((i + 1) << 20) | unit;
  return count;
}

ErrorCode UnitDatabase::displayName(int id, char16_t* buffer, std::size_t size, int locale) {
  std::u16string_view name;
  if ((id & 0xfff) == 0 && (id >> 20 & 0xff) == 0) {
    const PackedGroup* group = groupOf(id);
    if (!group || locale < 0 || locale > 1) return ErrorCode::InvalidArgument;
    name = kPacked[group->name[locale]];
  } else {
    // Symbol 1 of a unit is its name, so a bare 0x2001 is looked up as 0x102001.
    const auto symbol = symbolOf(id >> 20 & 0xff ? id : id | 1 << 20, locale);
    if (!symbol) return ErrorCode::InvalidArgument;
    name = symbol->text;
  }
  // An equal size fails too, since the terminator needs a place.
  if (!buffer || name.size() >= size) return ErrorCode::InvalidArgument;
  *std::ranges::copy(name, buffer).out = 0;
  return ErrorCode::Success;
}

}  // namespace Mensura::Detail
