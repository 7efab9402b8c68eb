#include "units/Notations.h"

#include <cmath>

namespace Mensura::Detail {
namespace {

bool isAngle(Notation notation) {
  return notation == Notation::DegreesMinutesSeconds || notation == Notation::Bearing;
}

bool isFraction(Notation notation) {
  return notation == Notation::FeetFraction || notation == Notation::FeetDashFraction ||
         notation == Notation::InchFraction;
}

bool hasFeet(Notation notation) {
  return notation >= Notation::FeetInches && notation < Notation::InchFraction;
}

bool hasDash(Notation notation) {
  return notation == Notation::FeetDashInches || notation == Notation::FeetDashFraction;
}

// Inches in a foot, or seconds in a minute.
double perFoot(Notation notation) { return notation == Notation::MinutesSeconds ? 60 : 12; }

// Rounding comes before the split into parts, or 11.999 inches would become 0′12″. Halves go up,
// also those that binary numbers miss by a little.
double rounded(double magnitude, double stepsPerUnit) {
  const double steps = magnitude * stepsPerUnit + 0.500005;
  return steps < 1ll << 51 ? std::floor(steps) / stepsPerUnit : magnitude;
}

struct FeetInches {
  bool isNegative = false;
  double feet = 0;
  double inches = 0;
};

FeetInches splitLength(Notation notation, double value, int decimals) {
  const double steps = isFraction(notation) ? std::exp2(decimals) : std::pow(10, decimals);
  const double inches = rounded(std::abs(value), steps);
  if (!hasFeet(notation)) return {value < 0 && inches != 0, 0, inches};
  const double rest = std::fmod(inches, perFoot(notation));
  return {value < 0, (inches - rest) / perFoot(notation), rest};
}

// Decimals, or a whole number and a fraction whose denominator is at most 2^decimals.
void writeInches(TextWriter& out, const NumberStyle& style, Notation notation, double inches) {
  if (!isFraction(notation)) return style.writeMagnitude(out, inches, style.decimalDigits);
  const double whole = std::floor(inches);
  double denominator = std::exp2(style.decimalDigits);
  double numerator = (inches - whole) * denominator;
  if (whole != 0 || numerator == 0) style.writeMagnitude(out, whole, 0);
  if (numerator == 0) return;
  if (whole != 0) out.put(u' ');
  for (; std::fmod(numerator, 2) == 0; numerator /= 2) denominator /= 2;
  style.writeMagnitude(out, numerator, 0);
  out.put(u'/');
  style.writeMagnitude(out, denominator, 0);
}

void writeLength(TextWriter& out, const NumberStyle& style, Notation notation, double value) {
  const auto [isNegative, feet, inches] = splitLength(notation, value, style.decimalDigits);
  style.writeSign(out, isNegative);
  if (hasFeet(notation)) {
    style.writeMagnitude(out, feet, 0);
    out.put(u'′');
    if (hasDash(notation)) out.put(u'–');
  }
  writeInches(out, style, notation, inches);
  out.put(u'″');
}

// The decimal digits of the style choose the smallest part: 0 degrees, 1 and 2 minutes, 3 and 4
// seconds, and from 5 on seconds with decimals.
int secondDecimals(const NumberStyle& style) { return std::max(style.decimalDigits - 4, 0); }

struct Angle {
  double degrees = 0;
  double minutes = 0;
  double seconds = 0;
};

Angle splitAngle(double degrees, const NumberStyle& style) {
  const int digits = style.decimalDigits;
  const double perDegree = digits == 0 ? 1 : digits <= 2 ? 60 : 3600;
  const double size = rounded(std::abs(degrees) * perDegree, std::pow(10, secondDecimals(style)));
  const double rest = std::fmod(size, perDegree);
  const double whole = (size - rest) / perDegree;
  if (digits <= 2) return {whole, rest, 0};
  const double seconds = std::fmod(rest, 60);
  return {whole, (rest - seconds) / 60, seconds};
}

void writeAngle(TextWriter& out, const NumberStyle& style, double value) {
  const Angle angle = splitAngle(value, style);
  style.writeSign(out, value < 0);
  style.writeMagnitude(out, angle.degrees, 0);
  out.put(u'°');
  if (style.decimalDigits >= 1) {
    style.writeMagnitude(out, angle.minutes, 0);
    out.put(u'′');
  }
  if (style.decimalDigits >= 3) {
    style.writeMagnitude(out, angle.seconds, secondDecimals(style));
    out.put(u'″');
  }
}

// Angles are measured from east, counter-clockwise; bearings from north or south, by 90° at most.
void writeBearing(TextWriter& out, const NumberStyle& style, double degrees) {
  const double turned = std::remainder(degrees, 360);
  if (turned == 0) return out.put(u'E');
  if (std::abs(turned) == 180) return out.put(u'W');
  const bool isNorth = turned > 0;
  out.put(isNorth ? u'N' : u'S');
  const double fromMeridian = 90 - std::abs(turned);
  if (fromMeridian == 0) return;
  out.put(u' ');
  writeAngle(out, style, std::abs(fromMeridian));
  out.put(fromMeridian > 0 ? u" E" : u" W");
}

}  // namespace

void writeQuantity(TextWriter& out, const NumberStyle& style, const UnitSymbol& symbol,
                   double value) {
  if (symbol.notation <= Notation::NameOnly || !std::isfinite(value)) {
    style.writeNumber(out, value, style.decimalDigits);
    if (symbol.notation == Notation::Spaced) out.put(u' ');
    if (symbol.notation <= Notation::Tight) out.put(symbol.text);
  } else if (symbol.notation == Notation::Bearing) {
    writeBearing(out, style, value);
  } else if (symbol.notation == Notation::DegreesMinutesSeconds) {
    writeAngle(out, style, value);
  } else {
    writeLength(out, style, symbol.notation, value);
  }
}

int partCount(Notation notation, int variant) {
  if (variant < 0 || variant > (isFraction(notation) ? 2 : 0)) return 0;
  if (isAngle(notation)) return 3;
  return 1 + hasFeet(notation) + variant;
}

void writePart(TextWriter& out, const NumberStyle& style, Notation notation, int part,
               double value) {
  if (notation <= Notation::NameOnly) return style.writeNumber(out, value, style.decimalDigits);
  if (notation == Notation::Bearing) return out.fail();  // its letters are no part
  const bool isLast = part + 1 == partCount(notation, 0);
  if (isAngle(notation)) {
    const Angle angle = splitAngle(value, style);
    if (part == 0) style.writeSign(out, value < 0);
    style.writeMagnitude(out,
                         part == 0 ? angle.degrees
                         : isLast  ? angle.seconds
                                   : angle.minutes,
                         isLast ? secondDecimals(style) : 0);
  } else {
    const auto [isNegative, feet, inches] = splitLength(notation, value, style.decimalDigits);
    if (part == 0) style.writeSign(out, isNegative);
    if (isLast)
      writeInches(out, style, notation, inches);
    else
      style.writeMagnitude(out, feet, 0);
  }
}

std::optional<double> valueOfParts(Notation notation, int variant, std::span<const double> parts) {
  const auto size = [&](int part) { return std::abs(parts[part]); };
  double sum = 0;
  if (isAngle(notation)) {
    sum = size(0) + size(1) / 60 + size(2) / 3600;
  } else {
    int next = 0;
    if (hasFeet(notation)) sum = size(next++) * perFoot(notation);
    if (variant != 1) sum += size(next++);
    if (variant != 0) {
      if (parts[next + 1] == 0) return std::nullopt;
      sum += size(next) / size(next + 1);
    }
  }
  return std::copysign(sum, parts[0]);
}

}  // namespace Mensura::Detail
