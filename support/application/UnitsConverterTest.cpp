#include <gtest/gtest.h>

#include "support/application/UnitsConverter.h"
#include "support/application/UserUnitsLength.h"

namespace krSupport {
namespace {

using krString::IString;
using enum InternalUnit::Units;

TEST(InternalUnit, ComplainsWhenItIsFirstSetAfterItWasRead) {
  for (const bool readFirst : {false, true}) {
    InternalUnit::destruct();
    if (readFirst) InternalUnit::instance().getUnit();
    testing::internal::CaptureStderr();
    InternalUnit::instance().setUnit(kMillimetre);
    InternalUnit::instance().setUnit(InternalUnit::Units(9));
    EXPECT_EQ(testing::internal::GetCapturedStderr(),
              readFirst ? "*** ERROR: internal unit corrupted (61)\n" : "");
    EXPECT_DOUBLE_EQ(InternalUnit::instance().cm(10), 100);
  }
  InternalUnit::destruct();
}

TEST(UnitsConverter, WhatItWritesItReadsBack) {
  const UnitsConverter converter;
  const char* const texts[] = {"1231.900 mm", "123.190 cm", "1.232 m",  "4′1/2″",
                               "48 1/2″",     "4.042 ft",   "48.500 in"};
  for (int format = 0; format < std::ssize(texts); ++format) {
    const IString text =
        converter.formatValue(123.19, kCentimetre, UnitsConverter::UnitsFormats(format), 3);
    EXPECT_STREQ(text.asUTF8(), texts[format]);
    EXPECT_NEAR(converter.parse(text, kInch), 48.5, 0.005) << text.asUTF8();
  }
  double value = 7;
  EXPECT_FALSE(converter.parse(u"3 kg", kMetre, value));
  EXPECT_EQ(value, 7);
  for (const auto unit : {kMillimetre, kCentimetre, kMetre, kInch, kFoot})
    EXPECT_DOUBLE_EQ(converter.parse(u"3", unit), 3) << unit;
  EXPECT_DOUBLE_EQ(converter.convert(1, kFoot, kInch), 12);
  EXPECT_EQ(converter.convert(5, kFoot, UnitsConverter::Units(9)), 5);
}

TEST(UnitsConverter, NamesPrecisionsAndUnits) {
  const UnitsConverter converter;
  for (const auto unit : {kFoot, kMetre}) {
    kr::list<IString> names;
    converter.getPrecisionNameListForUnit(unit, names);
    EXPECT_EQ(names.back(), unit == kFoot ? u"1/64 in" : u"0.00000");
    for (int digits = 0; const IString& name : names) {
      EXPECT_EQ(converter.getNumOfPrecisionDigits(name), digits++);
      EXPECT_EQ(converter.getPrecisionName(converter.getPrecisionFromName(name)), name);
    }
  }
  EXPECT_EQ(converter.getNumOfPrecisionDigits(u"fine"), 5);
  kr::list<IString> symbols;
  converter.getUnitSymbolList(symbols);
  EXPECT_TRUE(symbols == (kr::list<IString>{u"mm", u"cm", u"m", u"in", u"ft"}));
}

TEST(UserUnitsLength, ConvertsByName) {
  UserUnitsLength& units = UserUnitsLength::instance();
  EXPECT_DOUBLE_EQ(units.givenToInternal(2, u"Inch"), 5.08);
  units.setInternal(u"yd");
  units.setInternal(u"furlong");
  EXPECT_DOUBLE_EQ(units.internalToGiven(2, u"foot"), 6);
  EXPECT_EQ(units.givenToInternal(3, u"furlong"), 3);
  UserUnitsLength::destruct();
}

}  // namespace
}  // namespace krSupport
