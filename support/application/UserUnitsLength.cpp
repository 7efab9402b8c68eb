#include "support/application/UserUnitsLength.h"

namespace krSupport {

using krString::IString;
using krUtil::LinearUnits;

namespace {

constexpr struct {
  const char16_t *shortName, *longName;
} kUnits[] = {{u"in", u"inch"}, {u"ft", u"foot"},       {u"yd", u"yard"},
              {u"mi", u"mile"}, {u"mm", u"millimeter"}, {u"cm", u"centimeter"},
              {u"m", u"meter"}, {u"km", u"kilometer"}};

bool isUnit(int unit) { return unit >= 0 && unit < std::ssize(kUnits); }

}  // namespace

int UserUnitsLength::getTotalUnits() const { return std::ssize(kUnits); }

IString UserUnitsLength::getShortName(int unit) const {
  return isUnit(unit) ? kUnits[unit].shortName : u"";
}

IString UserUnitsLength::getLongName(int unit) const {
  return isUnit(unit) ? kUnits[unit].longName : u"";
}

int UserUnitsLength::findByName(const IString& name) const {
  const IString lower = IString(name).toLowerCase();
  for (int unit = 0; isUnit(unit); ++unit)
    if (lower == kUnits[unit].shortName || lower == kUnits[unit].longName) return unit;
  return -1;
}

void UserUnitsLength::setInternal(int unit) {
  if (isUnit(unit)) m_internal = LinearUnits::System(unit);
}

double UserUnitsLength::internalToGiven(double value, int unit) const {
  return isUnit(unit) ? LinearUnits::convert(value, m_internal, LinearUnits::System(unit)) : value;
}

double UserUnitsLength::givenToInternal(double value, int unit) const {
  return isUnit(unit) ? LinearUnits::convert(value, LinearUnits::System(unit), m_internal) : value;
}

}  // namespace krSupport
