/*
 * Pins down the conversion rules with exact comparisons: EXPECT_EQ on doubles allows no rounding
 * error, so reordering the arithmetic can fail a test even when the new result is as close. Static
 * calls and held converters are checked against the same expected values. Refusals, factors,
 * quantities and the listing of ids have tests of their own.
 */
#include <gtest/gtest.h>

#include <vector>

#include "units/Converter.h"

namespace Mensura {
namespace {

constexpr int kMeter = 0x2001, kInch = 0x2016, kFoot = 0x2017, kSecond = 0x2c001;
constexpr int kKelvin = 0x2a001, kCelsius = 0x2a002, kFahrenheit = 0x2a003, kRankine = 0x2a004;

// Expected values include the rounding of the two-step formula. An inch in millimeters goes
// through 0.0254 m and comes out as 25.400000000000002, so 25.4 would fail here.
TEST(Converter, ConvertsToTheLastDigit) {
  const struct {
    double value;
    int from;
    double expected;
    int to;
  } cases[] = {
      {1, kFoot, 0.3048, kMeter},
      {1, kFoot, 12, kInch},
      {1, kInch, 25.400000000000002, 0x200e},
      {100, kCelsius, 373.15, kKelvin},
      {100, kCelsius, 211.99999999999997, kFahrenheit},
      {32, kFahrenheit, 0, kCelsius},
      {1, kRankine, 5.0 / 9, kKelvin},
      {1, 0x2b001, 1.7999999999999998, 0x2b002},  // rates of temperature: no zero of a scale
      {1, 0x29003, 8192, 0x29002},                // kilobyte to bit
      {1, 0x10003, 8, 0x10002},                   // byte to bit per second
      {1, 0x21012, 6894.757293168361, 0x2100e},   // pound per square inch to pascal
      {1, 0x13001, 1, 0x2d001},                   // joule to newton meter of torque
      {1, 0x2025, 1609.3472186944373, kMeter},    // statute mile
      {7, 0x302016, 7, 0x102016},                 // two symbols of one unit
      {7, 0x2fff, 7, 0x2fff},                     // a unit that does not exist
  };
  for (const auto& c : cases) {
    double result = 0;
    EXPECT_EQ(Converter::Convert(c.value, c.from, result, c.to), ErrorCode::Success);
    EXPECT_EQ(result, c.expected) << std::hex << c.from << " to " << c.to;
    // The inline formula has to agree with the static conversion to the last bit.
    EXPECT_EQ(Converter(c.from, c.to).Convert(c.value), c.expected) << std::hex << c.from;
  }
}

TEST(Converter, RefusesWhatCannotBeConverted) {
  // In turn: different dimensions, an id in the length group with no unit behind it, a group id in
  // place of a unit, and the id of an unset unit.
  const int cases[][2] = {{kMeter, kSecond}, {kMeter, 0x2043}, {0x2000, kMeter}, {-1, kMeter}};
  for (const auto [from, to] : cases) {
    // No conversion here yields 5, so finding it afterwards shows that a refusal writes nothing.
    double result = 5;
    EXPECT_EQ(Converter::Convert(1, from, result, to), ErrorCode::IncompatibleUnits);
    EXPECT_EQ(result, 5);
    EXPECT_EQ(Converter::Factor(from, to), 0);
  }
}

TEST(Converter, HasAFactorBetweenScalesOfOneZero) {
  EXPECT_EQ(Converter::Factor(kFoot, kInch), 12);
  EXPECT_EQ(Converter::Factor(kRankine, kKelvin), 5.0 / 9);
  EXPECT_EQ(Converter::Factor(kCelsius, kKelvin), 0);
  EXPECT_EQ(Converter::Factor(kCelsius, kFahrenheit), 0);
  // Equal ids return 1 before any offset is looked at, even on a scale with a shifted zero.
  EXPECT_EQ(Converter::Factor(kCelsius, kCelsius), 1);
}

TEST(Converter, KeepsItsUnitsWhenNewOnesDoNotFit) {
  Converter converter;
  EXPECT_EQ(converter.Convert(5), 5);
  EXPECT_EQ(converter.SetUnit(kFoot, kInch), ErrorCode::Success);
  EXPECT_EQ(converter.SetUnit(kFoot, kSecond), ErrorCode::IncompatibleUnits);
  // The 0 keeps foot as the source and only the target moves to meter, so 1 gives 0.3048 below.
  EXPECT_EQ(converter.SetUnit(0, kMeter), ErrorCode::Success);
  int from = 0, to = 0;
  converter.GetUnit(&from, &to);
  converter.GetUnit(nullptr, nullptr);
  EXPECT_EQ(from, kFoot);
  EXPECT_EQ(to, kMeter);
  EXPECT_EQ(converter.Convert(1), 0.3048);
  EXPECT_EQ(converter.Factor(), 0.3048);
}

TEST(Converter, TakesQuantitiesInBaseUnits) {
  using Length = Quantity<1, 0, 0, 0, 0, 0, 0>;
  using Time = Quantity<0, 0, 1, 0, 0, 0, 0>;
  double feet = 0;
  // A Length holds base units, here meters: 0.6096 / 0.3048 = 2 feet.
  EXPECT_EQ(Converter::Convert(Length{0.6096}, feet, kFoot), ErrorCode::Success);
  EXPECT_EQ(feet, 2);
  EXPECT_EQ(Converter::Convert(Time{1}, feet, kFoot), ErrorCode::IncompatibleUnits);
  Length length;
  EXPECT_EQ(Converter::Convert(2, kFoot, length), ErrorCode::Success);
  EXPECT_EQ(length.value(), 0.6096);
  EXPECT_EQ(Converter::Convert(2, kSecond, length), ErrorCode::IncompatibleUnits);
}

TEST(Converter, ListsGroupsAndUnits) {
  // The call with null only counts. The vector must have that size before the second call writes
  // into it.
  std::vector<int> groups(Converter::GetUnitGroups(nullptr));
  ASSERT_EQ(groups.size(), 68u);
  Converter::GetUnitGroups(groups.data());
  // 0x44 is 68, so the number of the last group equals the count. The units below follow the same
  // pattern: 0x5e is 94.
  EXPECT_EQ(groups.back(), 0x44000);

  std::vector<int> units(Converter::GetUnitTypes(0x4000, nullptr));
  ASSERT_EQ(units.size(), 94u);
  Converter::GetUnitTypes(0x4000, units.data());
  EXPECT_EQ(units.front(), 0x4001);
  EXPECT_EQ(units.back(), 0x405e);
  // One past the last group, and then 0, which is no group: both list nothing.
  EXPECT_EQ(Converter::GetUnitTypes(0x45000, nullptr), 0u);
  EXPECT_EQ(Converter::GetUnitTypes(0, nullptr), 0u);

  std::size_t all = 0;
  for (const int group : groups) all += Converter::GetUnitTypes(group, nullptr);
  EXPECT_EQ(all, 773u);
}

}  // namespace
}  // namespace Mensura
