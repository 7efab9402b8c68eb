#include "krAbsent/SpaceMouse.h"

namespace krAbsent {

namespace {
SpaceMouseDriver* sInstalled = nullptr;
}

SpaceMouseDriver& SpaceMouseDriver::instance() {
  static SpaceMouseDriver sNone;
  return sInstalled ? *sInstalled : sNone;
}

void SpaceMouseDriver::install(SpaceMouseDriver* driver) { sInstalled = driver; }

}  // namespace krAbsent
