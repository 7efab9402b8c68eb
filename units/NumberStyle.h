#pragma once

#include <array>
#include <charconv>
#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "units/TextWriter.h"

namespace Mensura {

enum class NumberFormat {
  ScientificUpper = 0,
  ScientificLower = 1,
  FixedPoint = 2,
  GeneralUpper = 3,
  GeneralLower = 4,
  Number = 5,  // fixed point with groups of digits
};

namespace Detail {

// How a formatter writes and reads numbers.
class NumberStyle {
 public:
  NumberStyle() { listStarts(); }

  enum Token {
    PositiveSign,
    NegativeSign,
    GroupSeparator,
    DecimalSeparator,  // up to here with a text of their own
    ExponentLetter,
    Digit,
    End,
  };

  const std::u16string& text(Token token) const { return m_texts[token]; }
  void setText(Token token, std::u16string_view text);
  const std::array<char16_t, 10>& digits() const { return m_digits; }
  void setDigits(const char16_t* digits);  // ten of them

  struct Number {
    int length = 0;  // 0: the text begins with no number
    double value = 0;
    bool hasPoint = false;
  };
  Number readNumber(const char16_t* text) const;

  void writeNumber(TextWriter& out, double value, int decimals) const;
  void writeSign(TextWriter& out, bool negative) const;
  // For a part of "14′2.5″", which is always written in full: 1e1′ would be another length.
  void writeMagnitude(TextWriter& out, double magnitude, int decimals) const;

  NumberFormat format = NumberFormat::Number;
  int decimalDigits = 2;
  std::vector<int> groupSizes{3};  // from the decimal separator on; the last one repeats, 0 ends

 private:
  struct Found {
    Token token = End;
    int length = 0;
    int digit = 0;
  };
  Found tokenAt(const char16_t* text) const;
  bool isGroup(const char16_t* text, int digitsBefore) const;
  void setLatest(Token token);
  void listStarts();
  void writeDigits(TextWriter& out, double magnitude, int decimals, std::chars_format form) const;
  bool isGroupEnd(std::ptrdiff_t digitsBehind) const;

  std::array<char16_t, 10> m_digits{u'0', u'1', u'2', u'3', u'4', u'5', u'6', u'7', u'8', u'9'};
  std::array<std::u16string, 4> m_texts{u"", u"-", u",", u"."};
  // Of settings that share a text the one set last is read.
  std::array<Token, 6> m_latest{DecimalSeparator, GroupSeparator, NegativeSign,
                                PositiveSign,     ExponentLetter, Digit};

  // The first characters of all tokens, in the order of m_latest; 0 for an empty text.
  struct Start {
    char16_t first;
    std::uint8_t token;
    std::uint8_t digit;
  };
  std::array<Start, 16> m_starts;
};

}  // namespace Detail

}  // namespace Mensura
