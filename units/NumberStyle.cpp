#include "units/NumberStyle.h"

#include <algorithm>
#include <climits>
#include <cmath>
#include <cstdint>
#include <utility>

namespace Mensura::Detail {
namespace {

// A decimal number that keeps as many digits as can matter.
class Decimal {
 public:
  void addDigit(int digit, bool fraction) {
    if (m_mantissa < std::uint64_t{100'000'000'000'000'000}) {
      m_mantissa = m_mantissa * 10 + digit;
      m_exponent -= fraction;
    } else {
      m_exponent += !fraction;
    }
  }

  double value(int exponent) const {
    exponent += m_exponent;
    static constexpr double kPowers[] = {1e0,  1e1,  1e2,  1e3,  1e4,  1e5,  1e6,  1e7,
                                         1e8,  1e9,  1e10, 1e11, 1e12, 1e13, 1e14, 1e15,
                                         1e16, 1e17, 1e18, 1e19, 1e20, 1e21, 1e22};
    if (m_mantissa < 1ull << 53 && std::abs(exponent) < std::ssize(kPowers)) {  // both are exact
      const double mantissa = static_cast<double>(m_mantissa);
      return exponent < 0 ? mantissa / kPowers[-exponent] : mantissa * kPowers[exponent];
    }
    char text[40];
    char* end = std::to_chars(text, text + 20, m_mantissa).ptr;
    *end++ = 'e';
    end = std::to_chars(end, std::end(text), exponent).ptr;
    double result = exponent < 0 || !m_mantissa ? 0 : HUGE_VAL;  // what remains when out of range
    std::from_chars(text, end, result);
    return result;
  }

 private:
  std::uint64_t m_mantissa = 0;
  int m_exponent = 0;
};

}  // namespace

void NumberStyle::setText(Token token, std::u16string_view text) {
  m_texts[token] = text;
  setLatest(token);
}

void NumberStyle::setDigits(const char16_t* digits) {
  std::copy_n(digits, 10, m_digits.begin());
  setLatest(Digit);
}

void NumberStyle::setLatest(Token token) {
  const auto place = std::ranges::find(m_latest, token);
  std::rotate(m_latest.begin(), place, place + 1);
  listStarts();
}

void NumberStyle::listStarts() {
  Start* next = m_starts.data();
  for (const Token token : m_latest) {
    if (token == Digit) {
      for (std::uint8_t digit = 0; digit < 10; ++digit) *next++ = {m_digits[digit], Digit, digit};
    } else if (token == ExponentLetter) {
      for (const char16_t letter : {u'e', u'E'}) *next++ = {letter, ExponentLetter, 0};
    } else {
      *next++ = {m_texts[token][0], static_cast<std::uint8_t>(token), 0};
    }
  }
}

NumberStyle::Found NumberStyle::tokenAt(const char16_t* text) const {
  Found longest;
  if (!*text) return longest;
  for (const Start& start : m_starts) {
    if (start.first != *text) continue;
    int length = 1;
    if (start.token <= DecimalSeparator) {
      const std::u16string& own = m_texts[start.token];
      while (own[length] && text[length] == own[length]) ++length;
      if (own[length]) continue;
    }
    if (length > longest.length) longest = {static_cast<Token>(start.token), length, start.digit};
  }
  return longest;
}

// Whether a separator with as many digits before it and this text behind it stands between groups.
// "1,5 m" is no 15 m, and where blanks separate groups, those of "6 1/2 in" still don't.
bool NumberStyle::isGroup(const char16_t* text, int digitsBefore) const {
  const auto isSize = [&](int count) {
    return count == 3 || std::ranges::find(groupSizes, count) != groupSizes.end();
  };
  const bool isRestWhole = groupSizes.size() > 1 && groupSizes.back() == 0;  // "1234567,890"
  const int largest = isRestWhole ? INT_MAX : std::max(3, std::ranges::max(groupSizes));
  int count = 0;
  while (tokenAt(text + count).token == Digit) ++count;
  if (count == 0) return text[-1] != u' ';  // "1," is on the way to "1,000"
  return digitsBefore <= largest && isSize(count) && text[count] != u'/';
}

NumberStyle::Number NumberStyle::readNumber(const char16_t* text) const {
  const char16_t* at = text;
  const char16_t* end = text;  // of what is surely part of the number
  Found next = tokenAt(at);
  const auto skip = [&] {
    at += next.length;
    next = tokenAt(at);
  };
  const auto skipSign = [&] {
    const bool negative = next.token == NegativeSign;
    if (negative || next.token == PositiveSign) skip();
    return negative;
  };

  const bool negative = skipSign();
  Decimal decimal;
  const bool isBelowOne = next.token == Digit && next.digit == 0;  // "0,125 m" is no 125 m
  int digitsInGroup = 0;
  while (next.token == Digit || (next.token == GroupSeparator && end != text)) {
    if (next.token == Digit) {
      decimal.addDigit(next.digit, false);
      ++digitsInGroup;
    } else if (isBelowOne || !isGroup(at + next.length, std::exchange(digitsInGroup, 0))) {
      break;
    }
    skip();
    end = at;
  }
  const bool hasPoint = next.token == DecimalSeparator;
  if (hasPoint) {
    skip();
    if (end != text) end = at;
    for (; next.token == Digit; end = at) {
      decimal.addDigit(next.digit, true);
      skip();
    }
  }
  if (end == text) return {};

  int exponent = 0;
  if (next.token == ExponentLetter) {
    skip();
    const bool small = skipSign();
    for (; next.token == Digit; end = at) {
      exponent = std::min(exponent * 10 + next.digit, 100'000);
      skip();
    }
    if (small) exponent = -exponent;
  }
  const double value = decimal.value(exponent);
  return {static_cast<int>(end - text), negative ? -value : value, hasPoint};
}

void NumberStyle::writeNumber(TextWriter& out, double value, int decimals) const {
  const bool isScientific =
      format == NumberFormat::ScientificUpper || format == NumberFormat::ScientificLower;
  const bool isGeneral =
      format == NumberFormat::GeneralUpper || format == NumberFormat::GeneralLower;
  writeSign(out, value < 0);
  writeDigits(out, std::abs(value), decimals,
              isScientific ? std::chars_format::scientific
              : isGeneral  ? std::chars_format::general
                           : std::chars_format::fixed);
}

void NumberStyle::writeMagnitude(TextWriter& out, double magnitude, int decimals) const {
  writeDigits(out, magnitude, decimals, std::chars_format::fixed);
}

void NumberStyle::writeSign(TextWriter& out, bool negative) const {
  out.put(m_texts[negative ? NegativeSign : PositiveSign]);
}

void NumberStyle::writeDigits(TextWriter& out, double magnitude, int decimals,
                              std::chars_format form) const {
  if (format < NumberFormat::ScientificUpper || format > NumberFormat::Number) return out.fail();
  const bool isUpper =
      format == NumberFormat::ScientificUpper || format == NumberFormat::GeneralUpper;
  // A host that only sets a decimal comma leaves that of the groups, and "1,234" would be read as
  // 1.234.
  const bool isGrouped = format == NumberFormat::Number && groupSizes[0] != 0 &&
                         tokenAt(m_texts[GroupSeparator].c_str()).token != DecimalSeparator;

  const auto isDigit = [](char c) { return c >= '0' && c <= '9'; };
  char text[512];  // the largest number has 309 digits before the point, and 99 may follow
  const char* end = std::to_chars(text, std::end(text), magnitude, form, decimals).ptr;
  const char* point = std::find_if_not<const char*>(text, end, isDigit);
  for (const char* c = text; c != end; ++c) {
    if (isDigit(*c)) {
      out.put(m_digits[*c - '0']);
      if (isGrouped && c + 1 < point && isGroupEnd(point - c - 1)) out.put(m_texts[GroupSeparator]);
    } else if (*c == '.') {
      out.put(m_texts[DecimalSeparator]);
    } else if (*c == '+' || *c == '-') {
      writeSign(out, *c == '-');
    } else {
      out.put(isUpper ? *c - 'a' + 'A' : *c);
    }
  }
}

bool NumberStyle::isGroupEnd(std::ptrdiff_t digitsBehind) const {
  for (std::size_t i = 0; i + 1 < groupSizes.size() && digitsBehind > 0; ++i)
    digitsBehind -= groupSizes[i];
  if (digitsBehind <= 0) return digitsBehind == 0;
  return groupSizes.back() != 0 && digitsBehind % groupSizes.back() == 0;
}

}  // namespace Mensura::Detail
