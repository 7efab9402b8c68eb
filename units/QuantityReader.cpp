/*
 * Turns the text of a quantity into a number of base units. The text is first split into numbers,
 * units and marks; the reading methods then walk this list with one shared cursor until the end
 * mark. A number with a product of units is tried first; when that fails, the cursor returns to
 * the start and the text is read as a bearing or as parts such as feet and inches. If the whole
 * reading fails, a second one takes compound units such as N·mm apart.
 */
#include "units/QuantityReader.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <string_view>
#include <utility>

namespace Mensura::Detail {
namespace {

using UnitDatabase::converterOf;

// An id holds the group from bit 12 on and the place within the group below it, so 0x2017 is unit
// 0x17 of group 2. The values must follow when rows of the tables move.
enum Unit {
  Inch = 0x2016,
  Foot = 0x2017,
  Degree = 0x8002,
  AngleMinute = 0x8008,
  AngleSecond = 0x8009,
  Newton = 0x17001,
  Watt = 0x1d001,
  Siemens = 0x27001,
  Second = 0x2c001,
  Minute = 0x2c016,
  Day = 0x2c018,
};

// All exponents are 0, so every dimensionless quantity is read by the rules for angles.
constexpr Dimensions kAngle;
constexpr Dimensions kLength{1, 0, 0, 0, 0, 0, 0};
constexpr Dimensions kTime{0, 0, 1, 0, 0, 0, 0};

// For a plain mark Reader::add sets nothing else, so check the mark before reading another field.
struct Token {
  Mark mark;
  double number;  // of a Mark::Number
  bool hasPoint;
  const UnitConverter* unit;  // of a Mark::Unit
};

// A product of units.
struct Factor {
  double size = 1;
  Dimensions dimensions;
};

// The exponent is checked as an int before it is narrowed, since 100 + 100 would not fit into
// eight bits.
std::optional<Factor> multiply(const Factor& a, const Factor& b, bool divide) {
  Factor result{divide ? a.size / b.size : a.size * b.size, {}};
  for (std::size_t i = 0; i < a.dimensions.exponents.size(); ++i) {
    const int change = b.dimensions.exponents[i];
    const int exponent = a.dimensions.exponents[i] + (divide ? -change : change);
    if (std::abs(exponent) > Dimensions::kLimit) return std::nullopt;
    result.dimensions.exponents[i] = static_cast<std::int8_t>(exponent);
  }
  return result;
}

// The first of the units that the text begins with. A blank parts two of them, as in "N m", or
// belongs to the name of one, as in "lb av".
Spelling firstUnit(const char16_t* text) {
  const std::u16string_view all(text);
  const std::size_t sign = std::min(all.find_first_of(u"/·", 1), all.size());
  const Spelling whole = UnitDatabase::longestSpelling(text, int(sign));
  const std::size_t blank = all.substr(0, whole.length).find(u' ', 1);
  if (blank == all.npos) return whole;
  const int length = int(blank);
  const Spelling first = UnitDatabase::longestSpelling(text, length);
  const Spelling second = UnitDatabase::longestSpelling(text + length + 1);
  // For "N m" the first unit takes 1 character, and 1 + 1 + 1 reaches the 3 of the whole, so N
  // comes back alone. The second may even reach further than the whole did.
  const bool areTwo = first.length == length && length + 1 + second.length >= whole.length;
  return areTwo ? first : whole;
}

// Serves a single text: tokens, counts and cursor are never reset. The cursor points into the
// object's own array, so a copy would walk the tokens of the original.
class Reader {
 public:
  // Some quotients and products are units by themselves, so that "m/s^2" and "N·mm" begin with one.
  // Taken apart, they bind like others.
  Reader(const NumberStyle& style, const Dimensions& dimensions, bool takesUnitsApart)
      : m_style(style), m_dimensions(dimensions), m_takesUnitsApart(takesUnitsApart) {}

  ErrorCode read(const char16_t* text, int unitOfNumbers, double& base);

 private:
  // Splits the text into tokens. False when part of it is unknown.
  bool split(const char16_t* text);
  bool isNumberAlone() const { return m_count == 1 && m_next->mark == Mark::Number; }
  std::optional<double> readTokens();
  bool isAngle() const { return m_dimensions == kAngle; }
  void add(const Spelling& spelling);
  // A blank between two units multiplies them. The blank itself is not stored, so m_isAfterBlank
  // has to remember it.
  void addUnit(int unit) {
    if (m_isAfterBlank && m_count && m_tokens[m_count - 1].mark == Mark::Unit)
      m_tokens[m_count++].mark = Mark::Multiply;
    m_tokens[m_count++] = {Mark::Unit, 0, false, converterOf(unit)};
    ++m_unitCount;
  }

  bool isAt(Mark mark) const { return m_next->mark == mark; }
  bool take(Mark mark) {
    if (!isAt(mark)) return false;
    ++m_next;
    return true;
  }

  std::optional<double> readUnits();
  std::optional<Factor> readProduct();
  std::optional<Factor> readPower();
  std::optional<Factor> readOperand();

  std::optional<double> readBearing();
  std::optional<double> readParts();
  std::optional<double> readFraction();

  // More than any text that a person means; also the limit for nested brackets.
  static constexpr int kMostTokens = 100;

  const NumberStyle& m_style;
  const Dimensions& m_dimensions;
  const bool m_takesUnitsApart;
  // A round of split begins with at most 99 tokens and adds at most two, a Multiply and a unit, so
  // the end mark lands at index 101 at the latest.
  Token m_tokens[kMostTokens + 2];
  int m_count = 0;
  int m_unitCount = 0;
  bool m_isAfterBlank = false;
  const Token* m_next = m_tokens;
};

bool Reader::split(const char16_t* text) {
  while (*text) {
    if (m_count >= kMostTokens) return false;
    if (const auto number = m_style.readNumber(text); number.length) {
      m_tokens[m_count++] = {Mark::Number, number.value, number.hasPoint, nullptr};
      m_isAfterBlank = false;
      text += number.length;
      continue;
    }
    const Spelling spelling =
        m_takesUnitsApart ? firstUnit(text) : UnitDatabase::longestSpelling(text);
    // Length 0 would not advance the text, and the loop would never end.
    if (!spelling.length) return false;
    add(spelling);
    m_isAfterBlank = spelling.mark == Mark::Space;
    text += spelling.length;
  }
  m_tokens[m_count].mark = Mark::End;
  return true;
}

// Some letters and marks are units unless an angle is read.
void Reader::add(const Spelling& spelling) {
  // For angles N, S and W stay directions and d becomes a degree sign; otherwise "5 N" is a force
  // and "3 d" is three days. E stays a mark in both cases.
  switch (spelling.mark) {
    case Mark::Space:
      return;
    case Mark::Unit:
      return addUnit(spelling.unit);
    case Mark::North:
      if (!isAngle()) return addUnit(Newton);
      break;
    case Mark::South:
      if (!isAngle()) return addUnit(Siemens);
      break;
    case Mark::West:
      if (!isAngle()) return addUnit(Watt);
      break;
    case Mark::LetterD:
      if (!isAngle()) return addUnit(Day);
      m_tokens[m_count++].mark = Mark::Degree;
      return;
    default:
      break;
  }
  m_tokens[m_count++].mark = spelling.mark;
}

// Writes base only on success. A lone number takes unitOfNumbers without a look at its dimensions,
// so the caller must pass a unit that fits.
ErrorCode Reader::read(const char16_t* text, int unitOfNumbers, double& base) {
  if (!split(text)) return ErrorCode::ParseFailed;
  std::optional<double> result;
  if (isNumberAlone()) {
    const UnitConverter* unit = converterOf(unitOfNumbers);
    if (!unit) return ErrorCode::InvalidArgument;
    result = unit->toBase(m_next->number);
  } else {
    result = readTokens();
  }
  if (!result || !std::isfinite(*result)) return ErrorCode::ParseFailed;
  base = *result;
  return ErrorCode::Success;
}

std::optional<double> Reader::readTokens() {
  // Two numbers in a row, as in "6 1/2″", cannot begin a product of units. "1/2″" does enter
  // readUnits, fails at the slash and is read again from the first token.
  if (isAt(Mark::Number) && m_next[1].mark != Mark::Number) {
    if (const auto result = readUnits()) return result;
    m_next = m_tokens;
  }
  const auto result = isAngle() ? readBearing() : readParts();
  return isAt(Mark::End) ? result : std::nullopt;
}

// A number and a product of units. Only a unit that stands alone measures from the zero of its
// scale: 20 °C is a temperature, but a rate per °C counts differences.
std::optional<double> Reader::readUnits() {
  const double number = m_next++->number;
  if (isAt(Mark::Unit) && m_next[1].mark == Mark::End) {
    const UnitConverter& unit = *m_next->unit;
    return unit.dimensions == m_dimensions ? std::optional(unit.toBase(number)) : std::nullopt;
  }
  const auto product = readProduct();
  if (!product || !isAt(Mark::End) || product->dimensions != m_dimensions) return std::nullopt;
  return number * product->size;
}

// Works from left to right with equal rank, so "kg/m·s" means (kg/m)·s, and "kg/(m·s)" needs its
// brackets. A dash multiplies too.
std::optional<Factor> Reader::readProduct() {
  auto product = readPower();
  while (product) {
    const bool divide = take(Mark::Divide);
    if (!divide && !take(Mark::Multiply) && !take(Mark::Dash)) break;
    const auto next = readPower();
    product = next ? multiply(*product, *next, divide) : std::nullopt;
  }
  return product;
}

std::optional<Factor> Reader::readPower() {
  auto result = readOperand();
  while (result) {
    int exponent = 0;
    if (take(Mark::Square)) {
      exponent = 2;
    } else if (take(Mark::Cube)) {
      exponent = 3;
    } else if (take(Mark::Power)) {
      // Exponents are whole numbers from 1 to 100, written without a point; the negated test also
      // refuses NaN.
      if (!isAt(Mark::Number) || m_next->hasPoint) return std::nullopt;
      const double number = m_next++->number;
      if (!(number >= 1 && number <= Dimensions::kLimit)) return std::nullopt;
      exponent = static_cast<int>(number);
    } else {
      break;
    }
    // Kept apart because result grows: for mm³ the size 0.001 is multiplied by it twice, which
    // gives 1e-9.
    const Factor base = *result;
    for (; result && exponent > 1; --exponent) result = multiply(*result, base, false);
  }
  return result;
}

std::optional<Factor> Reader::readOperand() {
  if (take(Mark::Open)) {
    const auto inner = readProduct();
    return take(Mark::Close) ? inner : std::nullopt;
  }
  if (!isAt(Mark::Unit)) return std::nullopt;
  const UnitConverter& unit = *m_next++->unit;
  // A scale with its own zero, such as °C, counts differences beside another unit. As the single
  // unit of a text like "20 °C²" it is refused.
  if (unit.offset != 0 && m_unitCount == 1) return std::nullopt;
  return Factor{unit.factor, unit.dimensions};
}

// An angle, or a bearing such as "N 30° E" or "W". Without N or S it is taken from the south.
std::optional<double> Reader::readBearing() {
  const UnitConverter& degree = *converterOf(Degree);
  const bool isNorth = take(Mark::North);
  const bool isSouth = !isNorth && take(Mark::South);
  const bool hasAngle = isAt(Mark::Number);
  const auto angle = hasAngle ? readParts() : std::nullopt;
  const bool isEast = take(Mark::East);
  const bool isWest = !isEast && take(Mark::West);
  const bool isClosed = isEast || isWest;

  if (!hasAngle) {
    // Exactly one letter must stand without a number: "N" gives 90° and "W" 180°, while "NE" and
    // an empty text fail.
    if (isClosed == (isNorth || isSouth)) return std::nullopt;
    return degree.toBase(isNorth ? 90 : isSouth ? -90 : isEast ? 0 : 180);
  }
  if (!angle || (!isClosed && (isNorth || isSouth))) return std::nullopt;
  if (!isClosed) return angle;
  const double degrees = degree.fromBase(*angle);
  // The slack lets 90° pass even if the way to base units and back rounds it up.
  if (!(degrees >= 0 && degrees <= 90 + 1e-9)) return std::nullopt;
  // Angles count counterclockwise from east: "N 30° E" gives 90 - 30 = 60°, "N 30° W" 120° and "S
  // 30° E" -60°.
  const double fromEast = isEast ? 90 - degrees : 90 + degrees;
  return degree.toBase(isNorth ? fromEast : -fromEast);
}

// Feet and inches, minutes and seconds, or degrees, minutes and seconds. The first number gives
// the sign, the others count by their magnitude.
std::optional<double> Reader::readParts() {
  const bool isLength = m_dimensions == kLength;
  if (!isLength && !isAngle() && m_dimensions != kTime) return std::nullopt;
  const auto [large, small] = isLength    ? std::pair(Foot, Inch)
                              : isAngle() ? std::pair(AngleMinute, AngleSecond)
                                          : std::pair(Minute, Second);
  const double perLarge = isLength ? 12 : 60;
  if (!isAt(Mark::Number)) return std::nullopt;
  const double first = m_next->number;
  // The parts are summed as magnitudes and get the sign last, so -5′6″ is -66 inches and not -54.
  const auto result = [first](double size, Unit unit) {
    return std::copysign(converterOf(unit)->toBase(size), first);
  };

  double size = 0;
  if (isAngle() && m_next[1].mark == Mark::Degree) {
    size = std::abs(first);
    m_next += 2;
    if (!isAt(Mark::Number)) return result(size, Degree);
    if (std::signbit(m_next->number) || m_next[1].mark != Mark::Prime) return std::nullopt;
    size *= 60;
  }
  // "5′6 1/2″" gives 5 · 12 + 6.5 = 66.5 inches; "45°30′" gives 45 · 60 + 30 = 2730 minutes, which
  // is 45.5°.
  const bool hasLarge = m_next[1].mark == Mark::Prime;
  if (hasLarge) {
    size += std::abs(m_next->number);
    m_next += 2;
    if (isAt(Mark::Dash) && m_next[1].mark == Mark::Number) ++m_next;
    if (!isAt(Mark::Number)) return result(size, large);
    size *= perLarge;
  }

  const auto rest = readFraction();
  if (!rest) return std::nullopt;
  // Takes "5 1/2′", where the fraction hides the mark from hasLarge. The size is still 0 then,
  // since degrees get this far only with hasLarge.
  if (!hasLarge && take(Mark::Prime)) return result(*rest, large);
  // After a large part the last mark may be left out: "5′6" is 66 inches.
  if (!take(Mark::DoublePrime) && !(hasLarge && isAt(Mark::End))) return std::nullopt;
  return result(size + *rest, small);
}

// "6", "1/2" or "6 1/2".
std::optional<double> Reader::readFraction() {
  double whole = 0;
  // The caller must stand at a number. Signs are dropped here because readParts applies that of
  // the first number.
  double numerator = std::abs(m_next++->number);
  if (isAt(Mark::Number)) {
    whole = numerator;
    numerator = std::abs(m_next++->number);
    if (!isAt(Mark::Divide)) return std::nullopt;
  }
  if (!take(Mark::Divide)) return numerator;
  if (!isAt(Mark::Number) || m_next->number == 0) return std::nullopt;
  return whole + numerator / std::abs(m_next++->number);
}

}  // namespace

ErrorCode readQuantity(const char16_t* text, const NumberStyle& style, const Dimensions& dimensions,
                       int unitOfNumbers, double& base) {
  ErrorCode result = ErrorCode::ParseFailed;
  // For "5 km/h^2" the first round squares km/h and misses the dimensions of an acceleration; the
  // second squares h alone. InvalidArgument ends the loop, as another split would not supply the
  // missing unit.
  for (const bool takesUnitsApart : {false, true})
    if (result == ErrorCode::ParseFailed)
      result = Reader(style, dimensions, takesUnitsApart).read(text, unitOfNumbers, base);
  return result;
}

}  // namespace Mensura::Detail
