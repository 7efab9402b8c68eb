/*
 * Checks the unit tables through the public lookups: ids to names, texts to spellings, dimensions
 * to groups. The expected ids are written out as numbers, so a row or group that moves in the
 * tables makes these tests fail.
 */
#include <gtest/gtest.h>

#include <string>

#include "units/UnitDatabase.h"

namespace Mensura::Detail {
namespace {

// Failure becomes an empty text, so the cases with empty names expect an error.
std::u16string nameOf(int id, int locale) {
  char16_t buffer[100];
  return UnitDatabase::displayName(id, buffer, 100, locale) == ErrorCode::Success ? buffer : u"";
}

TEST(UnitDatabase, NamesGroupsUnitsAndSymbols) {
  // The last rows are ids that do not exist: 0x2043 is past the units of its group, and 0x302001
  // asks for a third symbol of the meter.
  const struct {
    int id;
    std::u16string english, chinese;
  } cases[] = {
      {0x2000, u"Length", u"长度"},
      {0xc000, u"Parts‐per", u"单位个数"},
      {0x22000, u"Force Scale", u"Force Scale"},
      {0x1001, u"unitless", u"无量纲"},
      {0x2001, u"meter", u"米"},
      {0x202001, u"m", u"m"},
      {0x2a002, u"degree Celsius", u"摄氏度"},
      {0x502016, u"x′x″", u"x′x″"},
      {0x44002, u"Ampere per meter", u"安培每米"},
      {0, u"", u""},
      {0x45000, u"", u""},
      {0x2043, u"", u""},
      {0x302001, u"", u""},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(nameOf(c.id, 0), c.english) << std::hex << c.id;
    EXPECT_EQ(nameOf(c.id, 1), c.chinese) << std::hex << c.id;
    EXPECT_EQ(nameOf(c.id, 2), u"");
  }
  char16_t buffer[] = u"123456";
  // "Length" has 6 characters and needs 7 with its terminator; a refused call must leave the
  // buffer as it was.
  EXPECT_EQ(UnitDatabase::displayName(0x2000, buffer, 6, 0), ErrorCode::InvalidArgument);
  EXPECT_EQ(buffer, std::u16string(u"123456"));
  EXPECT_EQ(UnitDatabase::displayName(0x2000, buffer, 7, 0), ErrorCode::Success);
}

TEST(UnitDatabase, FindsTheLongestSpelling) {
  // Several texts go on after a match or break off within a longer one: "km/x" must fall back from
  // "km/h" to "km".
  const struct {
    const char16_t* text;
    int length;
    int unit;
  } cases[] = {
      {u"meters", 5, 0x2001},   {u"met", 1, 0x2001},
      {u"mmm", 2, 0x200e},      {u"km/h", 4, 0x28009},
      {u"km/x", 2, 0x2009},     {u"MPa", 3, 0x2100a},
      {u"mPa", 3, 0x2100d},     {u"°C/", 2, 0x2a002},
      {u"°C/min", 6, 0x2b001},  {u"㏄", 1, 0x4002},
      {u"㏔", 1, 0x2100b},      {u"測", 0, 0},
      {u"daN/mm²", 7, 0x21018}, {u"daN/m²", 6, 0x21019},
      {u"测量英寸", 4, 0x203f}, {u"", 0, 0},
      {u"\uffff", 0, 0},
  };
  for (const auto& c : cases) {
    const Spelling found = UnitDatabase::longestSpelling(c.text);
    EXPECT_EQ(found.length, c.length) << testing::PrintToString(std::u16string(c.text));
    EXPECT_EQ(found.unit, c.unit) << testing::PrintToString(std::u16string(c.text));
  }
  // N comes back as a direction, not as newton; the reader decides by the dimensions it expects.
  EXPECT_EQ(UnitDatabase::longestSpelling(u"N").mark, Mark::North);
  EXPECT_EQ(UnitDatabase::longestSpelling(u"'").mark, Mark::Prime);
  EXPECT_EQ(UnitDatabase::longestSpelling(u"*").length, 0);
}

TEST(UnitDatabase, KnowsTheGroupsThatOwnTheirDimensions) {
  EXPECT_EQ(UnitDatabase::groupOfDimensions({1, 0, 0, 0, 0, 0, 0}), 0x2000);
  EXPECT_EQ(UnitDatabase::groupOfDimensions({2, 1, -2, -1, 0, 0, 0}), 0x1c000);
  EXPECT_EQ(UnitDatabase::groupOfDimensions({2, 1, -2, 0, 0, 0, 0}), 0);  // energy and torque
  EXPECT_EQ(UnitDatabase::groupOfDimensions({9, 0, 0, 0, 0, 0, 0}), 0);
  // Cut to eight bits, 257 would become 1 and pass for a length; Dimensions::narrow makes it 101,
  // which no unit has.
  EXPECT_EQ(UnitDatabase::groupOfDimensions({257, 0, 0, 0, 0, 0, 0}), 0);
}

}  // namespace
}  // namespace Mensura::Detail
