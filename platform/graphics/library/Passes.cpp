#include "platform/graphics/library/Library.h"

namespace QVR::Devices {
void registerPasses() {}
}
