#include <gtest/gtest.h>

#include <cmath>
#include <cstdio>
#include <limits>
#include <random>
#include <string>

#include "krString/CString.h"
#include "krString/IString.h"
#include "krString/format.h"

namespace krString {
namespace {

// Each call also checks the returned length and that the wide string, turned back to bytes, reads
// the same, so one expected text covers both widths.
template <class... Arguments>
std::string formatted(const char* format, const Arguments&... arguments) {
  CString text;
  const int length = text.format(format, arguments...);
  EXPECT_EQ(length, static_cast<int>(text.length()));
  IString wide;
  wide.format(format, arguments...);
  EXPECT_STREQ(wide.asMultibyte(), text.asChar()) << format;
  return text.asChar();
}

// Builds a random conversion such as "<%-+12.5lld>" and expects snprintf()'s output for it. The
// value's type must suit `sizePrefix` and each letter of `types`, as snprintf() goes by the format
// alone.
template <class Value>
void expectLikeTheCLibrary(const char* sizePrefix, const char* types, Value value) {
  // The fixed seed repeats the same formats on each run; each Value type has its own generator.
  static std::mt19937 random(1);
  // `choices` must have six characters. The flags below hold '0' twice, which makes it twice as
  // likely.
  auto any = [](const char* choices) { return std::string(choices).substr(random() % 6, 1); };
  std::string format = "<%";
  for (int i = random() % 3; i--;) format += any("-+ 0#0");
  if (random() % 2) format += std::to_string(random() % 30);
  if (random() % 2) format += "." + std::to_string(random() % 20);
  format += sizePrefix + std::string(1, types[random() % std::strlen(types)]) + ">";
  // 1e300 with %f needs the most room: 301 digits before the point and at most 19 after it.
  char expected[1000];
  std::snprintf(expected, sizeof(expected), format.c_str(), value);
  EXPECT_EQ(formatted(format.c_str(), value), expected) << format;
}

TEST(Format, NumbersLookAsTheCLibraryPrintsThem) {
  const int integers[] = {0, 1, -1, 42, 1234567, std::numeric_limits<int>::min()};
  const double reals[] = {0.0,  -0.0,   1,     0.1,    -2.5,    123456789.125, 1e-5,      99999.5,
                          1e22, 1e-300, 1e300, 0.0001, 2.0 / 3, INFINITY,      -INFINITY, NAN};
  for (int i = 0; i < 200; ++i) {
    // With %c a zero would print a terminator and end the expected text early, so 65 takes its
    // place.
    for (int value : integers) expectLikeTheCLibrary("", "diuxXoc", value ? value : 65);
    for (int value : integers) expectLikeTheCLibrary("ll", "diuxXo", value * 4000000007LL);
    for (double value : reals) expectLikeTheCLibrary("", "fFeEgGaA", value);
  }
}

TEST(Format, ArgumentsKnowTheirTypes) {
  const CString narrow("n\u00E4h");
  const IString wide(u"w\u00E4it");
  EXPECT_EQ(formatted("%s %S %s %S", narrow, wide, wide, narrow),
            "n\u00E4h w\u00E4it w\u00E4it n\u00E4h");
  EXPECT_EQ(formatted("%s|%S|%.2s|%-5S|%5s", "abc", u"abc", "abc", u"abc", "abc"),
            "abc|abc|ab|abc  |  abc");
  EXPECT_EQ(formatted("%c%C%c", 'a', u'\u20AC', char16_t(u'\u00E4')), "a\u20AC\u00E4");
  // Sizes in the format don't cut the values: 1LL << 40 comes out whole even under %hhd.
  EXPECT_EQ(formatted("%hhd %I64d %zu %d", 1LL << 40, 7, std::size_t(1) << 40, 1LL << 40),
            "1099511627776 7 1099511627776 1099511627776");
  // Unsigned conversions keep to the argument's own width, so -1 is FF as a char and 65535 as 16
  // bits.
  EXPECT_EQ(formatted("%02X %u", char(-1), std::int16_t(-1)), "FF 65535");
  EXPECT_EQ(formatted("%d %.1f", 2.9, 3), "2 3.0");
  EXPECT_EQ(formatted("0x%p", reinterpret_cast<void*>(0xABC)), "0x0000000000000ABC");
  EXPECT_EQ(
      formatted("%s %S %s", static_cast<char*>(nullptr), static_cast<char16_t*>(nullptr), nullptr),
      "(null) (null) (null)");
  EXPECT_EQ(formatted("%*d %-*d|%.*s", 4, 7, 4, 7, 2, "abc"), "   7 7   |ab");
}

TEST(Format, WhatHasNoFittingArgumentStandsAsItIs) {
  int written = 5;
  EXPECT_EQ(formatted("%d %d", 1), "1 %d");
  // A misfit still uses up its argument: 5 goes with %s and "text" with %d, so 0.5 reaches %f.
  EXPECT_EQ(formatted("%s %d %f", 5, "text", 0.5), "%s %d 0.500000");
  EXPECT_EQ(formatted("%n%y%5", &written), "%n%y%5");
  EXPECT_EQ(formatted("100%", 1), "100%");
  EXPECT_EQ(formatted("%.*d", "x", 5), "%.*d");
  EXPECT_EQ(written, 5);
  // The format asks for almost 10^12 characters, so this holds only if width and precision are
  // capped.
  EXPECT_LT(formatted("%999999999999d%.999999999f", 1, 1.0).size(), 3000000u);
}

TEST(Format, TheTextItselfMayBeAnArgument) {
  CString text("abc");
  // The arguments point into the text being replaced, so it must stay intact until they are read.
  // The result has 3 + 3 + 500 = 506 characters.
  text.format("%s%s%500s", text, text.asChar(), text);
  EXPECT_EQ(text.substr(0, 7), "abcabc ");
  EXPECT_EQ(text.length(), 506u);
}

int vformatted(CString& out, const char* format, ...) {
  std::va_list list;
  va_start(list, format);
  const int length = out.vformat(format, list);
  va_end(list);
  return length;
}

// Varargs carry no types, so here the size letters count: %hx cuts -1 to ffff and %lld fetches 64
// bits.
TEST(Format, ReadsCVarargsByTheirSizes) {
  CString out;
  const int length = vformatted(out, "%s %S %ls %*d %lld %hx %.2f %p %c %% %u", "a", u"b", u"c", 3,
                                1, 1LL << 40, -1, 0.5, nullptr, 'x', 9u);
  EXPECT_EQ(out, "a b c   1 1099511627776 ffff 0.50 0000000000000000 x % 9");
  EXPECT_EQ(length, static_cast<int>(out.length()));
}

TEST(ToDouble, ReadsWhatStrtodReads) {
  const char* cases[] = {"1.5",
                         " \t-2e3x",
                         "+7",
                         "+-7",
                         "-",
                         ".5.5",
                         "5.",
                         "1e",
                         "0x1.8p3",
                         "0x",
                         "0xg",
                         "-0x2",
                         "inf",
                         "-InFiNiTyx",
                         "nan",
                         "nan(12)z",
                         "1e999",
                         "-1e999",
                         "1e-999",
                         "4e-320",
                         "",
                         "abc",
                         "1,5",
                         "0x-1",
                         "0xinf",
                         "--1",
                         "0e5",
                         "123456789012345678901234567890",
                         "2.2250738585072011e-308",
                         "-0"};
  for (const char* text : cases) {
    const char *end, *expectedEnd;
    const double expected = std::strtod(text, const_cast<char**>(&expectedEnd));
    const double value = toDouble(text, &end);
    // NaN equals nothing, not even itself, so it passes here and the next line asks that both are
    // NaN.
    EXPECT_TRUE(value == expected || std::isnan(expected)) << text << " gives " << value;
    EXPECT_EQ(std::isnan(value), std::isnan(expected));
    // Only the sign bit tells -0 from 0, which compare equal.
    EXPECT_EQ(std::signbit(value), std::signbit(expected)) << text;
    EXPECT_EQ(end - text, expectedEnd - text) << text;
    const IString wide(text, kUTF8);
    const char16_t* wideEnd;
    const double same = toDouble(wide.asWChar(), &wideEnd);
    EXPECT_TRUE(same == value || std::isnan(value));
    // The cases are ASCII, so byte offsets and code unit offsets agree.
    EXPECT_EQ(wideEnd - wide.asWChar(), expectedEnd - text) << text;
  }
}

}  // namespace
}  // namespace krString
