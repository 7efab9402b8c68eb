#pragma once

#include "kr/list.h"
#include "krString/IString.h"
#include "support/application/InternalUnit.h"

namespace krSupport {

// Converts, writes and reads the lengths that users see. Has no state.
class UnitsConverter {
 public:
  using IString = krString::IString;
  using Units = InternalUnit::Units;
  using enum InternalUnit::Units;

  enum UnitsFormats : int {
    kDecimalMillimetres,
    kDecimalCentimetres,
    kDecimalMetres,
    kFeetAndFractionalInches,
    kFractionalInches,
    kDecimalFeet,
    kDecimalInches
  };
  enum Precision : int {
    kWholeInch,  // "0 in"
    kHalfInch,   // "1/2 in"
    kQuarterInch,
    kEighthInch,
    kSixteenthInch,
    kThirtySecondInch,
    kSixtyFourthInch,
    kNoDecimals,  // "0"
    kOneDecimal,  // "0.0"
    kTwoDecimals,
    kThreeDecimals,
    kFourDecimals,
    kFiveDecimals
  };

  static void setInternalUnits(Units unit) { InternalUnit::instance().setUnit(unit); }
  static Units getInternalUnits() { return InternalUnit::instance().getUnit(); }

  double convert(double value, Units from, Units to) const;  // unchanged for an unknown unit

  // Reads a length such as "3' 4\"" or "12 mm" and gives it in `unit`, which a bare number is in.
  // Fractions, and inches beside feet, want the marks: 23 5/8" is read, "23 5/8 in" isn't.
  bool parse(const IString& text, Units unit, double& value) const;
  double parse(const IString& text, Units unit) const;  // 0 when it is no length

  // A value, given in `unit`, with the symbol of another; empty for an unknown one.
  IString format(double value, Units unit, Units displayUnit) const;
  // Without digit groups. For fractions, n digits mean steps of 1 / 2^n.
  IString formatValue(double value, Units unit, UnitsFormats displayFormat, int digits) const;
  Units getUnitFromDisplayUnit(UnitsFormats displayFormat) const;  // centimetres if it is unknown

  // Unknown names count as five decimals.
  IString getPrecisionName(Precision precision) const;
  Precision getPrecisionFromName(const IString& name) const;
  int getNumOfPrecisionDigits(const IString& name) const;

  // Both append to the list and return true.
  bool getPrecisionNameListForUnit(Units unit, kr::list<IString>& names) const;
  bool getUnitSymbolList(kr::list<IString>& symbols) const;
};

}  // namespace krSupport
