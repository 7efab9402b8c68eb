#include "units/FormatterImpl.h"

#include <algorithm>
#include <cmath>
#include <string_view>
#include <utility>

#include "units/Notations.h"
#include "units/QuantityReader.h"

namespace Mensura::Detail {
namespace {

constexpr int kUnitBits = 0xfffff;

}  // namespace

int FormatterImpl::defaultUnit(int group) const {
  const auto found = defaultUnits.find(group);
  if (found != defaultUnits.end()) return found->second;
  return (group & kUnitBits) == group && !(group & 0xfff) && UnitDatabase::converterOf(group | 1)
             ? group | 1
             : 0;
}

int FormatterImpl::defaultSymbol(int unit) const {
  const auto found = defaultSymbols.find(unit);
  if (found != defaultSymbols.end()) return found->second;
  return (unit & kUnitBits) == unit && UnitDatabase::converterOf(unit) ? unit | 1 << 20 : 0;
}

int FormatterImpl::resolveSymbol(int id) const {
  if (id >> 20) return id;
  return defaultSymbol(id & 0xfff ? id : defaultUnit(id));
}

ErrorCode FormatterImpl::format(double base, const Dimensions& dimensions, char16_t* buffer,
                                std::size_t size, int symbol, double* displayed) const {
  symbol = resolveSymbol(symbol ? symbol : UnitDatabase::groupOfDimensions(dimensions));
  const auto found = UnitDatabase::symbolOf(symbol, locale);
  if (!found || !buffer || !size) return ErrorCode::InvalidArgument;
  const UnitConverter& unit = *UnitDatabase::converterOf(symbol);
  if (unit.dimensions != dimensions) return ErrorCode::IncompatibleUnits;

  const double value = unit.fromBase(base);
  TextWriter out(buffer, size);
  const auto custom = formattingStrings.find(symbol);
  if (custom == formattingStrings.end())
    writeQuantity(out, numbers, *found, value);
  else
    custom->second.symbols[0].write(out, numbers, value);
  if (!out.finish()) return ErrorCode::InvalidArgument;
  if (displayed) *displayed = value;
  return ErrorCode::Success;
}

// The caller's own forms come first; of several that fit, the one with the longest texts.
ErrorCode FormatterImpl::parse(const char16_t* text, double& base, const Dimensions& dimensions,
                               int group) const {
  if (!text || !*text) return ErrorCode::ParseFailed;
  const std::vector<std::u16string>* texts = nullptr;
  for (const SymbolStrings* strings : {&formattingStrings, &parsingStrings}) {
    for (const auto& [id, string] : *strings) {
      for (const CustomSymbol& symbol : string.symbols) {
        const UnitConverter& unit = *UnitDatabase::converterOf(symbol.unit);
        if (unit.dimensions != dimensions || (texts && symbol.texts < *texts)) continue;
        const auto value = symbol.read(text, numbers);
        if (!value) continue;
        base = unit.toBase(*value);
        texts = &symbol.texts;
      }
    }
  }
  if (texts) return std::isfinite(base) ? ErrorCode::Success : ErrorCode::ParseFailed;
  if (!group) group = UnitDatabase::groupOfDimensions(dimensions);
  return readQuantity(text, numbers, dimensions, resolveSymbol(group) & kUnitBits, base);
}

ErrorCode FormatterImpl::setSymbolString(SymbolStrings& strings, int symbol,
                                         const char16_t* pattern) {
  const std::u16string_view wanted = pattern ? pattern : u"";
  const auto old = strings.find(symbol);
  if (wanted.empty()) {
    strings.erase(symbol);
    return ErrorCode::Success;
  }
  if (old != strings.end() && old->second.pattern == wanted) return ErrorCode::Success;

  const auto found = UnitDatabase::symbolOf(symbol, locale);
  if (!found) return ErrorCode::InvalidArgument;
  auto symbols = parseSymbolPattern(wanted, symbol & kUnitBits, found->notation);
  if (symbols.empty() || isTaken(symbols, strings, symbol)) return ErrorCode::InvalidArgument;
  strings[symbol] = {std::u16string(wanted), std::move(symbols)};
  return ErrorCode::Success;
}

ErrorCode FormatterImpl::getSymbolString(const SymbolStrings& strings, int symbol, char16_t* buffer,
                                         std::size_t size) {
  const auto found = strings.find(symbol);
  if (found == strings.end()) return ErrorCode::NotFound;
  const std::u16string& pattern = found->second.pattern;
  if (!buffer || size <= pattern.size()) return ErrorCode::InvalidArgument;
  *std::ranges::copy(pattern, buffer).out = 0;
  return ErrorCode::Success;
}

// Texts that two symbols shared could not be read.
bool FormatterImpl::isTaken(const std::vector<CustomSymbol>& symbols,
                            const SymbolStrings& replacedIn, int replaced) const {
  for (const SymbolStrings* strings : {&formattingStrings, &parsingStrings})
    for (const auto& [id, string] : *strings) {
      if (strings == &replacedIn && id == replaced) continue;
      for (const CustomSymbol& other : string.symbols)
        for (const CustomSymbol& symbol : symbols)
          if (symbol.texts == other.texts) return true;
    }
  return false;
}

}  // namespace Mensura::Detail
