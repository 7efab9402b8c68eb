/*
 * Answers questions about the process, its user and the machine through one shared object. It is
 * made at the first call and never destroyed, so destructors of static objects can still use it.
 */
#include "krOS/SysInfo.h"

#include <pwd.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <climits>
#include <thread>

#include "krOS/Environment.h"

namespace krOS {

using krString::IString;

SysInfo& sysInfo() {
  static SysInfo& info = *new SysInfo;
  return info;
}

SysInfo::SysInfo() {
  const std::int64_t pages = sysconf(_SC_PHYS_PAGES);
  // Pages of 4096 bytes count 4 KB each; sizes beyond an int become INT_MAX.
  m_memory =
      static_cast<int>(std::min<std::int64_t>(pages * (sysconf(_SC_PAGESIZE) / 1024), INT_MAX));
}

int SysInfo::getProcessID() const { return getpid(); }

IString SysInfo::getUserName() const {
  IString name;
  // The environment goes before the password database, and an empty variable is passed over.
  for (const char16_t* variable : {u"USERNAME", u"USER"})
    if (GetEnv(variable, name) && !name.isEmpty()) return name;
  char buffer[4096];
  passwd entry, *found = nullptr;
  if (getpwuid_r(getuid(), &entry, buffer, sizeof buffer, &found) == 0 && found)
    name.assign(found->pw_name, krString::kMultibyte);
  return name;
}

void sleep(int milliseconds) {
  std::this_thread::sleep_for(std::chrono::milliseconds(milliseconds));
}

}  // namespace krOS
