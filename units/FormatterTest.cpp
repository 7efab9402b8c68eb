#include <gtest/gtest.h>

#include <cmath>
#include <set>
#include <string>
#include <vector>

#include "units/Converter.h"
#include "units/Formatter.h"

namespace Mensura {
namespace {

constexpr int kMeter = 0x2001, kInch = 0x2016, kFoot = 0x2017, kSecond = 0x2c001, kDegree = 0x8002;
constexpr int kMeterSymbol = 0x202001;

// "" when the value cannot be written.
std::u16string written(const Formatter& formatter, double value, int unit, int symbol = 0) {
  char16_t buffer[600];
  const auto error = formatter.Format(value, unit, buffer, std::size(buffer), symbol);
  return error == ErrorCode::Success ? buffer : u"";
}

// NaN when the text cannot be read.
double read(const Formatter& formatter, const std::u16string& text, int unit) {
  double result = 0;
  const ErrorCode error = formatter.Parse(text.c_str(), result, unit);
  EXPECT_TRUE(error == ErrorCode::Success || error == ErrorCode::ParseFailed);
  return error == ErrorCode::Success ? result : NAN;
}

std::string print(const std::u16string& text) { return testing::PrintToString(text); }

TEST(Formatter, WritesNumbersInItsStyle) {
  const struct {
    NumberFormat format;
    int digits;
    std::vector<int> groups;
    double value;
    std::u16string text;
  } cases[] = {
      {NumberFormat::Number, 2, {3}, 1234567.891, u"1,234,567.89"},
      {NumberFormat::Number, 2, {3, 2}, 1234567.891, u"12,34,567.89"},
      {NumberFormat::Number, 2, {3, 0}, 1234567.891, u"1234,567.89"},
      {NumberFormat::Number, 0, {3}, -123456, u"-123,456"},
      {NumberFormat::Number, 2, {0}, 1234.5, u"1234.50"},
      {NumberFormat::Number, 2, {3}, -0.0, u"0.00"},
      {NumberFormat::FixedPoint, 2, {3}, 1234567.891, u"1234567.89"},
      {NumberFormat::ScientificUpper, 2, {3}, -1500, u"-1.50E03"},
      {NumberFormat::ScientificLower, 1, {3}, 0.00025, u"2.5e-04"},
      {NumberFormat::GeneralLower, 4, {3}, 0.5, u"0.5"},
      {NumberFormat::GeneralUpper, 4, {3}, 1e20, u"1E20"},
      {NumberFormat::Number, 2, {3}, INFINITY, u"inf"},
  };
  for (const auto& c : cases) {
    Formatter formatter;
    formatter.SetNumber(c.format);
    formatter.SetNumberDecimalDigits(c.digits);
    EXPECT_EQ(formatter.SetNumberGroupSizes(c.groups.data(), c.groups.size()), ErrorCode::Success);
    EXPECT_EQ(written(formatter, c.value, kMeter, kMeterSymbol), c.text + u" m");
    if (std::isinf(c.value)) continue;
    const double value = read(formatter, c.text + u" m", kMeter);
    EXPECT_EQ(written(formatter, value, kMeter, kMeterSymbol), c.text + u" m");
  }
  Formatter formatter;
  formatter.SetNumber(static_cast<NumberFormat>(6));
  EXPECT_EQ(written(formatter, 1, kMeter), u"");
}

TEST(Formatter, WritesFeetInchesAnglesAndBearings) {
  const struct {
    int digits;
    double value;
    int symbol;
    std::u16string text;
  } cases[] = {
      {0, 66, 0x502016, u"5′6″"},
      {0, 66, 0x602016, u"5′–6″"},
      {0, -6, 0x502016, u"-0′6″"},
      {0, -0.3, 0x502016, u"-0′0″"},
      {0, 11.999, 0x502016, u"1′0″"},
      {1, 71.96, 0x502016, u"6′0.0″"},
      {2, 1.005, 0x502016, u"0′1.01″"},
      {3, 66.5, 0x702016, u"5′6 1/2″"},
      {3, 66.5, 0x802016, u"5′–6 1/2″"},
      {3, 60.5, 0x702016, u"5′1/2″"},
      {3, -5.5, 0x902016, u"-5 1/2″"},
      {3, 0.25, 0x902016, u"1/4″"},
      {3, 5.97, 0x902016, u"6″"},
      {3, 0, 0x902016, u"0″"},
      {3, -0.01, 0x902016, u"0″"},
      {0, 330, 0x52c001, u"5′30″"},
      {0, 59.999, 0x52c001, u"1′0″"},
      {0, 45.5, 0x408002, u"46°"},
      {2, -0.5, 0x408002, u"-0°30′"},
      {3, 45 + 30 / 60. + 15 / 3600., 0x408002, u"45°30′15″"},
      {5, 45 + 30 / 60. + 15 / 3600., 0x408002, u"45°30′15.0″"},
      {3, 59.9999, 0x408002, u"60°0′0″"},
      {3, 60, 0x508002, u"N 30°0′0″ E"},
      {3, 135, 0x508002, u"N 45°0′0″ W"},
      {3, -45, 0x508002, u"S 45°0′0″ E"},
      {3, -135, 0x508002, u"S 45°0′0″ W"},
      {3, 370, 0x508002, u"N 80°0′0″ E"},
      {3, -180, 0x508002, u"W"},
      {3, 90, 0x508002, u"N"},
      {2, 5, 0x101001, u"5.00"},
      {1, 20, 0x22a002, u"20.0°C"},
  };
  for (const auto& c : cases) {
    Formatter formatter;
    formatter.SetNumberDecimalDigits(c.digits);
    EXPECT_EQ(written(formatter, c.value, c.symbol, c.symbol), c.text) << print(c.text);
  }
}

TEST(Formatter, WritesPartsInFull) {
  Formatter formatter;
  for (const NumberFormat format : {NumberFormat::ScientificUpper, NumberFormat::GeneralLower}) {
    formatter.SetNumber(format);
    EXPECT_EQ(written(formatter, 178, kInch, 0x502016), u"14′10.00″");
    EXPECT_EQ(written(formatter, 178, kDegree, 0x408002), u"178°0′");
  }
}

TEST(Formatter, StaysInsideTheBuffer) {
  Formatter formatter;
  formatter.SetNumberDecimalDigits(3);
  formatter.SetSymbolFormattingString(kMeterSymbol, u"<{0}>");
  for (const int symbol : {kMeterSymbol, 0x102001, 0x702016, 0x408002, 0x508002}) {
    const std::u16string whole = written(formatter, 123.4, symbol, symbol);
    ASSERT_NE(whole, u"");
    for (std::size_t size = 0; size <= whole.size() + 1; ++size) {
      std::vector<char16_t> buffer(size);  // whose end the sanitizers watch
      EXPECT_EQ(formatter.Format(123.4, symbol, buffer.data(), size, symbol),
                size <= whole.size() ? ErrorCode::InvalidArgument : ErrorCode::Success)
          << print(whole) << size;
    }
  }
  char16_t sign[2] = {u'x', u'x'};
  formatter.GetNegativeSign(sign, 0);
  EXPECT_EQ(sign[0], u'x');
  formatter.GetNegativeSign(sign, 1);
  EXPECT_EQ(sign[0], 0);
}

TEST(Formatter, ReadsQuantities) {
  const struct {
    std::u16string text;
    int unit;
    double value;  // NaN: cannot be read
  } cases[] = {
      {u"5 ft", kMeter, 1.524},
      {u"5", kMeter, 5},
      {u"5", kFoot, 5 / 0.3048},  // a number alone counts meters
      {u" 5 ", kMeter, 5},
      {u"-1,234.5m", kMeter, -1234.5},
      {u"1,5 m", kMeter, NAN},  // not 15
      {u"0,125 m", kMeter, NAN},
      {u"1,", kMeter, 1},
      {u"12,3456 m", kMeter, NAN},
      {u"1234,567 m", kMeter, NAN},
      {u"1,234,567 m", kMeter, 1234567},
      {u".5 m", kMeter, 0.5},
      {u"5e3m", kMeter, 5000},
      {u"5em", kMeter, NAN},
      {u"5E+3 m", kMeter, NAN},  // no positive sign is set
      {u"20 °C", 0x2a001, 293.15},
      {u"20 K/min", 0x2b001, 20},
      {u"5 kg/m³", 0x11001, 5},
      {u"5 kg/(m·s)", 0x2e003, 5},
      {u"5 N m", 0x13001, 5},
      {u"5 lbf–ft", 0x13001, 5 * 1.3558179483314004},
      {u"3 m^2", 0x3001, 3},
      {u"1500 N·mm", 0x13001, 1.5},
      {u"1500 N mm", 0x13001, 1.5},
      {u"1500 mm N", 0x13001, 1.5},
      {u"2 lb av/ft^2", 0xa001, 907.18474 / (0.3048 * 0.3048)},
      {u"5 m/s/s", 0x30001, 5},
      {u"9.81 m/s^2", 0x30001, 9.81},
      {u"7850 kg/m^3", 0x11001, 7850},
      {u"2 W", 0x1d001, 2},
      {u"2 d", 0x2c018, 2},
      {u"5 kg", kMeter, NAN},
      {u"5 ft 6 in", kMeter, NAN},
      {u"5 xyz", kMeter, NAN},
      {u"", kMeter, NAN},
      {u"5 m", 0x2fff, NAN},
      {u"3 m^2.0", 0x3001, NAN},
      {u"3 m^-2", 0x3001, NAN},
      {u"3 m^0", 0x3001, NAN},
      // What is typed on the way to "5 kg/(m·s)", and worse.
      {u"5 kg/", 0x11001, NAN},
      {u"5 kg/(", 0x11001, NAN},
      {u"5 ()", kMeter, NAN},
      {u"5 m^2000000000", kMeter, NAN},
      {u"5 m" + std::u16string(300, u'³'), kMeter, NAN},
      {std::u16string(100000, u'('), kMeter, NAN},
      {u"1e999 m", kMeter, NAN},
      {u"1e308 m", 0x200e, NAN},  // too many millimetres
      {u"1e-999 m", kMeter, 0},
      {u"0." + std::u16string(400, u'3') + u" m", kMeter, 1 / 3.},
      {std::u16string(300, u'1') + u"e-299 m", kMeter, 10 / 9.},
  };
  for (const auto& c : cases) {
    const double value = read(Formatter(), c.text, c.unit);
    if (std::isnan(c.value))
      EXPECT_TRUE(std::isnan(value)) << print(c.text) << value;
    else
      EXPECT_DOUBLE_EQ(value, c.value) << print(c.text);
  }
}

TEST(Formatter, ReadsFeetInchesAnglesAndBearings) {
  const struct {
    std::u16string text;
    int unit;
    double value;
  } cases[] = {
      {u"5′6″", kInch, 66},       {u"5'6\"", kInch, 66},        {u"5′6", kInch, 66},
      {u"5′", kFoot, 5},          {u"5′–6″", kInch, 66},        {u"5′6 1/2″", kInch, 66.5},
      {u"5′1/2″", kInch, 60.5},   {u"5 1/2″", kInch, 5.5},      {u"1/2′", kInch, 6},
      {u"-5′6″", kInch, -66},     {u"-0′6″", kInch, -6},        {u"1/0″", kInch, NAN},
      {u"5′", 0x5001, NAN},       {u"5 6″", kInch, NAN},        {u"5′6″", kSecond, 306},
      {u"45°30′", kDegree, 45.5}, {u"45d30′", kDegree, 45.5},   {u"-45°30′36″", kDegree, -45.51},
      {u"45°30", kDegree, NAN},   {u"45°-30′", kDegree, NAN},   {u"45°", kMeter, NAN},
      {u"N 30° E", kDegree, 60},  {u"N30°W", kDegree, 120},     {u"S30°E", kDegree, -60},
      {u"S30°W", kDegree, -120},  {u"N45°30′E", kDegree, 44.5}, {u"30°E", kDegree, -60},
      {u"N91°E", kDegree, NAN},   {u"N45E", kDegree, NAN},      {u"N45°", kDegree, NAN},
      {u"N", kDegree, 90},        {u"W", kDegree, 180},         {u"NW", kDegree, NAN},
      {u"5 N", kDegree, NAN},
  };
  for (const auto& c : cases) {
    const double value = read(Formatter(), c.text, c.unit);
    if (std::isnan(c.value))
      EXPECT_TRUE(std::isnan(value)) << print(c.text) << value;
    else
      EXPECT_NEAR(value, c.value, 1e-12) << print(c.text);
  }
}

TEST(Formatter, ReadsWhatEverySymbolWrites) {
  const std::set<std::u16string> others = {u"拓", u"特拉姆"};  // names of another unit
  for (const int locale : {1033, 2052}) {
    Formatter formatter(locale);
    formatter.SetNumberDecimalDigits(6);
    std::vector<int> groups(Converter::GetUnitGroups(nullptr));
    Converter::GetUnitGroups(groups.data());
    int count = 0;
    for (const int group : groups) {
      std::vector<int> units(Converter::GetUnitTypes(group, nullptr));
      Converter::GetUnitTypes(group, units.data());
      for (const int unit : units) {
        std::vector<int> symbols(Formatter::GetUnitSymbols(unit, nullptr));
        Formatter::GetUnitSymbols(unit, symbols.data());
        for (const int symbol : symbols) {
          ++count;
          char16_t name[100];
          ASSERT_EQ(formatter.GetDisplayName(symbol, name, 100), ErrorCode::Success);
          const std::u16string text = written(formatter, 78.5, unit, symbol);
          const double value = read(formatter, text, unit);
          if ((unit == 0x4036 || unit == 0x5020) && others.contains(name))
            EXPECT_TRUE(std::isnan(value));
          else
            EXPECT_NEAR(value, 78.5, 1e-9) << print(text);
        }
      }
    }
    EXPECT_EQ(count, 1842);
  }
}

TEST(Formatter, ReadsTheSettingMadeLast) {
  // In both orders the comma has two meanings for a while.
  for (const bool decimalFirst : {true, false}) {
    Formatter formatter;
    if (decimalFirst) formatter.SetNumberDecimalSeparator(u",");
    formatter.SetNumberGroupSeparator(u".");
    if (!decimalFirst) formatter.SetNumberDecimalSeparator(u",");
    EXPECT_EQ(written(formatter, 1234.5, kMeter, kMeterSymbol), u"1.234,50 m");
    EXPECT_EQ(read(formatter, u"1.234,50 m", kMeter), 1234.5);
  }
  Formatter formatter;
  formatter.SetNumberDecimalSeparator(u",");
  EXPECT_EQ(read(formatter, u"1,5 m", kMeter), 1.5);
  formatter.SetPositiveSign(u"+");
  EXPECT_EQ(read(formatter, u"+5E+3 m", kMeter), 5000);
  EXPECT_EQ(written(formatter, 66, kInch, 0x702016), u"+5′6″");
  EXPECT_EQ(formatter.SetNativeDigits(u"٠١٢٣٤٥٦٧٨٩"), ErrorCode::Success);
  EXPECT_EQ(written(formatter, 12.5, kMeter, kMeterSymbol), u"+١٢,٥٠ m");
  EXPECT_EQ(read(formatter, u"١٢,٥ m", kMeter), 12.5);
}

TEST(Formatter, ADecimalCommaAloneLeavesOutTheGroups) {
  Formatter formatter;
  formatter.SetNumberDecimalSeparator(u",");
  EXPECT_EQ(written(formatter, 1234567.5, kMeter), u"1234567,50 meter");
  formatter.SetNumberDecimalDigits(0);
  EXPECT_EQ(read(formatter, written(formatter, 1234, kMeter), kMeter), 1234);
  formatter.SetNumberGroupSeparator(u",");
  EXPECT_EQ(written(formatter, 1234, kMeter), u"1,234 meter");
}

TEST(Formatter, ReadsFractionsWhereBlanksSeparateGroups) {
  Formatter formatter;
  formatter.SetNumberGroupSeparator(u" ");
  formatter.SetSymbolParsingString(0x902016, u"{0} inches");
  EXPECT_EQ(read(formatter, u"1 234′6 1/2″", kInch), 1234 * 12 + 6.5);
  EXPECT_EQ(read(formatter, u"1 006 1/2 inches", kInch), 1006.5);
}

TEST(Formatter, RefusesBadSettings) {
  Formatter formatter;
  EXPECT_EQ(formatter.SetNativeDigits(u"0123456788"), ErrorCode::InvalidArgument);
  EXPECT_EQ(formatter.SetNativeDigits(u"012"), ErrorCode::InvalidArgument);
  EXPECT_EQ(formatter.SetNumberGroupSeparator(u""), ErrorCode::InvalidArgument);
  EXPECT_EQ(formatter.SetNumberDecimalSeparator(nullptr), ErrorCode::InvalidArgument);
  EXPECT_EQ(formatter.SetNumberDecimalDigits(100), ErrorCode::InvalidArgument);
  EXPECT_EQ(formatter.SetNumberDecimalDigits(-1), ErrorCode::InvalidArgument);
  for (const auto& sizes :
       {std::vector{0, 3}, std::vector{10}, std::vector{-1}, std::vector<int>()})
    EXPECT_EQ(formatter.SetNumberGroupSizes(sizes.data(), sizes.size()),
              ErrorCode::InvalidArgument);
  EXPECT_EQ(formatter.SetDefaultUnit(0x2000), ErrorCode::InvalidArgument);
  EXPECT_EQ(formatter.SetDefaultSymbol(0x2001), ErrorCode::InvalidArgument);
  EXPECT_EQ(written(formatter, 1234.5, kMeter, kMeterSymbol), u"1,234.50 m");
}

TEST(Formatter, UsesDefaultUnitsAndSymbols) {
  Formatter formatter;
  EXPECT_EQ(formatter.GetDefaultUnit(0x2000), kMeter);
  EXPECT_EQ(formatter.GetDefaultUnit(kFoot), 0);
  EXPECT_EQ(formatter.GetDefaultSymbol(kFoot), 0x102017);
  EXPECT_EQ(formatter.GetDefaultSymbol(0x102017), 0);
  EXPECT_EQ(formatter.SetDefaultUnit(kFoot), ErrorCode::Success);
  EXPECT_EQ(formatter.SetDefaultSymbol(0x202017), ErrorCode::Success);
  EXPECT_EQ(formatter.GetDefaultUnit(0x2000), kFoot);
  EXPECT_EQ(formatter.GetDefaultSymbol(kFoot), 0x202017);

  char16_t buffer[20];
  double displayed = 0;
  EXPECT_EQ(formatter.Format(0.3048, kMeter, buffer, 20, 0x2000, &displayed), ErrorCode::Success);
  EXPECT_EQ(buffer, std::u16string(u"1.00 ft"));
  EXPECT_EQ(displayed, 1);
  EXPECT_EQ(read(formatter, u"5", kFoot), 5);
  EXPECT_EQ(formatter.Format(1, kMeter, buffer, 20, 0x5001), ErrorCode::IncompatibleUnits);
  EXPECT_EQ(formatter.Format(1, 0x2043, buffer, 20), ErrorCode::InvalidArgument);
}

TEST(Formatter, SharesItsSettingsWithCopies) {
  auto original = std::make_unique<Formatter>(2052);
  Formatter copy = *original;
  original->SetNumberDecimalDigits(0);
  original.reset();
  EXPECT_EQ(copy.GetLocaleId(), 2052);
  EXPECT_EQ(Formatter(1031).GetLocaleId(), 1033);
  EXPECT_EQ(written(copy, 3, kMeter), u"3 米");
}

TEST(Formatter, WritesAndReadsPatterns) {
  const struct {
    int symbol;
    const char16_t* pattern;
    double value;
    std::u16string text;
  } cases[] = {
      {0x102001, u"{0} metres", 2.5, u"2.500 metres"},
      {0x102001, u"{{{0}}}", 2.5, u""},  // a number may not touch a brace
      {0x102001, u"{{ {0} }}", 2.5, u"{ 2.500 }"},
      {0x102001, u"about {0}", 2.5, u"about 2.500"},
      {0x502016, u"{1} in, {0} ft", 66, u"6.000 in, 5 ft"},
      {0x502016, u"{0}ft{1}", -6, u"-0ft6.000"},
      {0x702016, u"{0}'{1}in", 66.5, u"5'6 1/2in"},
      {0x702016, u"{0}'{1}in", 60.5, u"5'1/2in"},
      {0x702016, u"{1}in {0}'", 66.5, u"6 1/2in 5'"},
      {0x902016, u"{0} inches", -5.5, u"-5 1/2 inches"},
      {0x408002, u"{0}d {1}m {2}s", -10.5, u"-10d 30m 0s"},
  };
  for (const auto& c : cases) {
    Formatter formatter;
    formatter.SetNumberDecimalDigits(3);
    const ErrorCode error = formatter.SetSymbolFormattingString(c.symbol, c.pattern);
    EXPECT_EQ(error, c.text.empty() ? ErrorCode::InvalidArgument : ErrorCode::Success);
    if (c.text.empty()) continue;
    EXPECT_EQ(written(formatter, c.value, c.symbol, c.symbol), c.text);
    EXPECT_EQ(read(formatter, c.text, c.symbol), c.value) << print(c.text);
    EXPECT_EQ(read(formatter, u"3 m", kMeter), 3);
    EXPECT_TRUE(std::isnan(read(formatter, c.text + u"x", c.symbol)));
  }
}

TEST(Formatter, KeepsItsPatternsWhenNewOnesDoNotFit) {
  Formatter formatter;
  char16_t buffer[20];
  EXPECT_EQ(formatter.GetSymbolParsingString(0x502016, buffer, 20), ErrorCode::NotFound);
  EXPECT_EQ(formatter.SetSymbolParsingString(0x502016, u""), ErrorCode::Success);
  EXPECT_EQ(formatter.SetSymbolParsingString(0x502016, u"{0}f{1}i"), ErrorCode::Success);
  EXPECT_EQ(formatter.SetSymbolParsingString(0x502016, u"{0}f{1}i"), ErrorCode::Success);
  for (const char16_t* pattern : {u"{0}", u"{0}{1}", u"{0}x{0}", u"{0}x{2}", u"{0}x{1", u"{0}x}{1}",
                                  u"{0}x{4294967297}", u"{a}x{1}", u"{0}x{1}{", u"x"})
    EXPECT_EQ(formatter.SetSymbolParsingString(0x502016, pattern), ErrorCode::InvalidArgument)
        << print(pattern);
  EXPECT_EQ(formatter.SetSymbolFormattingString(0x602016, u"{1}f{0}i"), ErrorCode::InvalidArgument);
  EXPECT_EQ(formatter.SetSymbolFormattingString(kInch, u"{0}"), ErrorCode::InvalidArgument);

  EXPECT_EQ(read(formatter, u"5f6i", kInch), 66);
  EXPECT_EQ(formatter.GetSymbolParsingString(0x502016, buffer, 8), ErrorCode::InvalidArgument);
  EXPECT_EQ(formatter.GetSymbolParsingString(0x502016, buffer, 9), ErrorCode::Success);
  EXPECT_EQ(buffer, std::u16string(u"{0}f{1}i"));
  EXPECT_EQ(formatter.SetSymbolParsingString(0x502016, u"{0}g{1}i"), ErrorCode::Success);
  EXPECT_TRUE(std::isnan(read(formatter, u"5f6i", kInch)));
  EXPECT_EQ(formatter.SetSymbolParsingString(0x502016, nullptr), ErrorCode::Success);
  EXPECT_TRUE(std::isnan(read(formatter, u"5g6i", kInch)));
}

TEST(Formatter, TakesQuantitiesInBaseUnits) {
  Formatter formatter;
  char16_t buffer[20];
  EXPECT_EQ(formatter.Format(Quantity<1, 0, 0, 0, 0, 0, 0>{2}, buffer, 20), ErrorCode::Success);
  EXPECT_EQ(buffer, std::u16string(u"2.00 meter"));
  Quantity<1, 0, 0, 0, 0, 0, 0> length;
  EXPECT_EQ(formatter.Parse(u"5 ft", length), ErrorCode::Success);
  EXPECT_EQ(length.value(), 1.524);
  Quantity<2, 1, -2, 0, 0, 0, 0> energy;  // or torque: a number alone says nothing
  EXPECT_EQ(formatter.Parse(u"5", energy), ErrorCode::InvalidArgument);
  EXPECT_EQ(formatter.Parse(u"5", energy, 0x13000), ErrorCode::Success);
}

}  // namespace
}  // namespace Mensura
