/*
 * Finds the program's folder through /proc/self/exe, once, when getInstance() is first called.
 */
#include "krOS/AppMain.h"

#include <unistd.h>

#include <climits>

#include "krOS/Filename.h"

namespace krOS {

AppMain& AppMain::getInstance() {
  static AppMain& main = *new AppMain;
  return main;
}

AppMain::AppMain() {
  char path[PATH_MAX + 1] = "";
  const ssize_t length = readlink("/proc/self/exe", path, PATH_MAX);
  // readlink() adds no closing zero and returns -1 on failure, which leaves an empty path.
  path[length < 0 ? 0 : length] = 0;
  const Filename folder = Filename(krString::IString(path, krString::kMultibyte)).dirname();
  m_appLocation = folder.getPath();
  m_baseLocation = folder.basename() == u"bin" ? folder.dirname().getPath() : m_appLocation;
}

}  // namespace krOS
