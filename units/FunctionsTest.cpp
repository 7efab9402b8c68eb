#include <gtest/gtest.h>

#include <cstdint>
#include <string>

#include "units/Functions.h"

namespace {

using Mensura::ErrorCode;

TEST(Functions, RefuseNullPointers) {
  double number = 0;
  char16_t text[10] = u"";
  Mensura::Formatter* formatter = CreateFormatter(1033);
  EXPECT_EQ(Convert(1, 0x2001, nullptr, 0x2001), ErrorCode::InvalidArgument);
  EXPECT_EQ(Format(nullptr, 1, 0x2001, text, 10, 0, &number), ErrorCode::InvalidArgument);
  EXPECT_EQ(Format(formatter, 1, 0x2001, nullptr, 10, 0, &number), ErrorCode::InvalidArgument);
  EXPECT_EQ(Format(formatter, 1, 0x2001, text, 10, 0, nullptr), ErrorCode::InvalidArgument);
  EXPECT_EQ(Parse(formatter, nullptr, &number, 0x2001), ErrorCode::InvalidArgument);
  EXPECT_EQ(FormatterNumberSetting(formatter, 4, nullptr, 0), ErrorCode::InvalidArgument);
  EXPECT_EQ(FormatterSymbolStringSetting(formatter, 1, 0x102001, nullptr, 0),
            ErrorCode::InvalidArgument);
  EXPECT_EQ(GetDisplayName(1033, 0x2001, nullptr, 10), ErrorCode::InvalidArgument);
  DestroyFormatter(formatter);
  DestroyFormatter(nullptr);
}

TEST(Functions, ChangeEverySetting) {
  Mensura::Formatter* formatter = CreateFormatter(1033);
  const std::u16string texts[] = {u"~", u",", u".", u"+"};
  const int setters[] = {3, 7, 11, 15};  // each follows its getter
  for (int i = 0; i < 4; ++i) {
    std::u16string text = texts[i];
    EXPECT_EQ(FormatterNumberSetting(formatter, setters[i], text.data(), 0), ErrorCode::Success);
    char16_t back[3];
    EXPECT_EQ(FormatterNumberSetting(formatter, setters[i] - 1, back, 3), ErrorCode::Success);
    EXPECT_EQ(back, texts[i]);
  }
  int digits = 100, format = 2;
  EXPECT_EQ(FormatterNumberSetting(formatter, 5, &digits, 0), ErrorCode::InvalidArgument);
  EXPECT_EQ(FormatterNumberSetting(formatter, 4, &digits, 0), ErrorCode::Success);
  EXPECT_EQ(digits, 2);
  EXPECT_EQ(FormatterNumberSetting(formatter, 9, &format, 0), ErrorCode::Success);
  EXPECT_EQ(FormatterNumberSetting(formatter, 8, &(format = 0), 0), ErrorCode::Success);
  EXPECT_EQ(format, 2);

  int sizes[] = {3, 2};
  std::uint64_t count = 0;
  EXPECT_EQ(FormatterNumberSetting(formatter, 13, sizes, 2), ErrorCode::Success);
  EXPECT_EQ(FormatterNumberSetting(formatter, 12, &count, 0), ErrorCode::Success);
  EXPECT_EQ(count, 2u);
  int first[] = {0, 0};
  EXPECT_EQ(FormatterNumberSetting(formatter, 12, first, 1), ErrorCode::Success);
  EXPECT_EQ(first[0], 3);
  EXPECT_EQ(first[1], 0);

  char16_t native[] = u"9876543210";
  EXPECT_EQ(FormatterNumberSetting(formatter, 1, native, 0), ErrorCode::Success);
  char16_t back[10];
  EXPECT_EQ(FormatterNumberSetting(formatter, 0, back, 0), ErrorCode::Success);
  EXPECT_EQ(std::u16string(back, 10), native);
  EXPECT_EQ(FormatterNumberSetting(formatter, 16, &digits, 0), ErrorCode::InvalidArgument);
  EXPECT_EQ(FormatterNumberSetting(formatter, -1, &digits, 0), ErrorCode::InvalidArgument);

  char16_t pattern[10] = u"{0} em";
  for (const int setter : {2, 4}) {
    EXPECT_EQ(FormatterSymbolStringSetting(formatter, setter, 0x102001, pattern, 0),
              ErrorCode::Success);
    EXPECT_EQ(FormatterSymbolStringSetting(formatter, setter - 1, 0x102001, pattern, 10),
              ErrorCode::Success);
    pattern[5] = u's';  // two strings cannot be alike
  }
  EXPECT_EQ(FormatterSymbolStringSetting(formatter, 5, 0x102001, pattern, 10),
            ErrorCode::InvalidArgument);

  char16_t text[20];
  double value = 0;
  EXPECT_EQ(Format(formatter, -10, 0x2001, text, 20, 0, &value), ErrorCode::Success);
  EXPECT_EQ(text, std::u16string(u"~89,99 em"));
  EXPECT_EQ(Parse(formatter, text, &value, 0x2001), ErrorCode::Success);
  EXPECT_EQ(value, -10);
  DestroyFormatter(formatter);
}

}  // namespace
