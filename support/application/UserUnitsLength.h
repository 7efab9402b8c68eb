#pragma once

#include "krString/IString.h"
#include "krUtil/values.h"
#include "support/objects/Singleton.h"

namespace krSupport {

// Converts between the units that a user may name and an internal one, at first centimetres. A unit
// is a number of krUtil::LinearUnits::System or a name like "mm" or "inch", in any case. Unknown
// units are not set, have empty names and leave values as they are. Takes no lock.
class UserUnitsLength : public Singleton<UserUnitsLength> {
 public:
  using IString = krString::IString;

  int getTotalUnits() const;
  int getTotalNames() const { return getTotalUnits(); }
  IString getShortName(int unit) const;
  IString getLongName(int unit) const;
  int findByName(const IString& name) const;  // -1 if it is unknown

  int getInternal() const { return m_internal; }
  void setInternal(int unit);
  void setInternal(const IString& name) { setInternal(findByName(name)); }
  IString getInternalShortName() const { return getShortName(m_internal); }
  IString getInternalLongName() const { return getLongName(m_internal); }

  double internalToGiven(double value, int unit) const;
  double givenToInternal(double value, int unit) const;
  double internalToGiven(double value, const IString& name) const {
    return internalToGiven(value, findByName(name));
  }
  double givenToInternal(double value, const IString& name) const {
    return givenToInternal(value, findByName(name));
  }

 private:
  friend Singleton;

  UserUnitsLength() = default;
  ~UserUnitsLength() = default;

  krUtil::LinearUnits::System m_internal = krUtil::LinearUnits::kCentimetre;
};

}  // namespace krSupport
