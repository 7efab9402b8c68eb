// Toolkit of QVR/Objects.h.
#include "QVR/Objects.h"
#include "platform/graphics/library/Library.h"

namespace QVR {
namespace Devices {
void removeAllDevices();
}

namespace Objects {

void countRelease();

namespace {
int sStarted = 0;
}

const char* Toolkit::GetVersion() { return "1.0"; }

void Toolkit::Initialize() {
  if (sStarted++ > 0) return;
  static const bool isRegistered = [] {  // the class factory keeps what it has
    Devices::registerFragments();
    Devices::registerAgents();
    Devices::registerPasses();
    Devices::registerShadows();
    Devices::registerAmbientOcclusion();
    Devices::registerStyles();
    Devices::registerStrokes();
    return true;
  }();
  (void)isRegistered;
}

void Toolkit::Shutdown() {
  if (sStarted == 0 || --sStarted > 0) return;
  Devices::removeAllDevices();
  countRelease();
}

}  // namespace Objects
}  // namespace QVR
