/*
 * Turns a caller's pattern into alternating texts and part numbers, then writes or reads
 * quantities through them. parseSymbolPattern splits the pattern, refuses it unless the parts are
 * exactly those of the notation, and adds a form for each further variant. These checks must come
 * first, because read uses the part numbers as array indices.
 */
#include "units/CustomSymbol.h"

#include <algorithm>
#include <array>

#include "units/Notations.h"

namespace Mensura::Detail {
namespace {

constexpr int kBadPart = 1000;  // more than any notation has

bool isDigit(char16_t c) { return c >= u'0' && c <= u'9'; }

// Splits the pattern into the texts and parts of the symbol. False when it is malformed.
bool split(std::u16string_view pattern, CustomSymbol& symbol) {
  // Each number has a text before it, so there are as many texts as parts, or one more when the
  // pattern ends in text. "{0} ft {1} in" gives the texts "", " ft ", " in" and the parts 0, 1.
  symbol.texts.emplace_back();
  while (!pattern.empty()) {
    const char16_t c = pattern[0];
    pattern.remove_prefix(1);
    if (c != u'{' && c != u'}') {
      symbol.texts.back() += c;
      continue;
    }
    if (pattern.starts_with(c)) {
      symbol.texts.back() += c;
      pattern.remove_prefix(1);
      continue;
    }
    if (c == u'}' || pattern.empty() || !isDigit(pattern[0])) return false;
    int part = 0;
    // The cap keeps a long run of digits from overflowing: "{99999}" goes 9, 99, 999, 1000, 1000
    // and is refused later as no part.
    for (; !pattern.empty() && isDigit(pattern[0]); pattern.remove_prefix(1))
      part = std::min(part * 10 + (pattern[0] - u'0'), kBadPart);
    if (!pattern.starts_with(u'}')) return false;
    pattern.remove_prefix(1);
    symbol.parts.push_back(part);
    // Two numbers need a text between them, or reading could not tell where the first ends. A
    // doubled brace right behind a number is refused as well.
    if (pattern.starts_with(u'{') || pattern.starts_with(u'}')) return false;
    if (!pattern.empty()) symbol.texts.emplace_back();
  }
  return true;
}

bool namesEveryPart(const CustomSymbol& symbol) {
  const int count = partCount(symbol.notation, symbol.variant);
  std::vector<int> parts = symbol.parts;
  // Once sorted, valid parts equal their indices. "{0} {0}" fails at the second one, and a part
  // left out at the end shows in the count.
  std::ranges::sort(parts);
  for (int i = 0; i < std::ssize(parts); ++i)
    if (parts[i] != i) return false;
  return std::ssize(parts) == count;
}

// Puts a fraction in the place of the inches, or a number and a fraction.
CustomSymbol withFraction(CustomSymbol symbol, int variant) {
  // The highest part is the inches. Variant 1 makes "{0} ft {1}/{2} in" of "{0} ft {1} in", and
  // variant 2 makes "{0} ft {1} {2}/{3} in".
  const auto inches = std::ranges::max_element(symbol.parts);
  const auto place = inches - symbol.parts.begin();
  const int part = *inches;
  symbol.variant = variant;
  symbol.texts.insert(symbol.texts.begin() + place + 1, u"/");
  symbol.parts.insert(inches + 1, part + 1);
  if (variant == 2) {
    symbol.texts.insert(symbol.texts.begin() + place + 1, u" ");
    // The insertion above may have moved the vector's storage, so the spot is counted from begin()
    // and not from `inches`.
    symbol.parts.insert(symbol.parts.begin() + place + 2, part + 2);
  }
  return symbol;
}

}  // namespace

void CustomSymbol::write(TextWriter& out, const NumberStyle& style, double value) const {
  for (std::size_t i = 0; i < texts.size(); ++i) {
    out.put(texts[i]);
    if (i < parts.size()) writePart(out, style, notation, parts[i], value);
  }
}

std::optional<double> CustomSymbol::read(const char16_t* text, const NumberStyle& style) const {
  std::array<double, kMostParts> values{};
  for (std::size_t i = 0; i < texts.size(); ++i) {
    // Text that ends early differs at its terminating zero, and the comparison stops there.
    for (const char16_t c : texts[i])
      if (*text++ != c) return std::nullopt;
    if (i == parts.size()) break;
    const NumberStyle::Number number = style.readNumber(text);
    if (!number.length) return std::nullopt;
    values[parts[i]] = number.value;
    text += number.length;
  }
  if (*text) return std::nullopt;
  return valueOfParts(notation, variant, values);
}

std::vector<CustomSymbol> parseSymbolPattern(std::u16string_view pattern, int unit,
                                             Notation notation) {
  CustomSymbol symbol{unit, notation, 0, {}, {}};
  if (!split(pattern, symbol) || !namesEveryPart(symbol)) return {};
  std::vector<CustomSymbol> result{symbol};
  // partCount gives 0 for a variant the notation does not have, which ends the loop.
  for (int variant = 1; partCount(notation, variant); ++variant)
    result.push_back(withFraction(symbol, variant));
  return result;
}

}  // namespace Mensura::Detail
