#pragma once

#include "krString/IString.h"

namespace krOS {

// Where the program and its installation lie.
class AppMain {
 public:
  static AppMain& getInstance();

  const krString::IString& getAppLocation() const { return m_appLocation; }  // the program's folder
  // Its parent if the program lies in "bin", else the same folder, unless the host says otherwise.
  const krString::IString& getBaseLocation() const { return m_baseLocation; }
  void setBaseLocation(const krString::IString& folder) { m_baseLocation = folder; }

 private:
  AppMain();

  krString::IString m_appLocation, m_baseLocation;
};

}  // namespace krOS
