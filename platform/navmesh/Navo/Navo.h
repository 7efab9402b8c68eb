#pragma once

// Navigation meshes: where in a scene an upright walker can stand, and how far he gets on a
// straight line. Points are in the scene's units with z up; sizes of the walker are in metres.
#include "Navo/Generator.h"
#include "Navo/ILogBridge.h"
#include "Navo/NavMesh.h"

namespace Navo {

inline const char* getVersion() { return "Navora 1.0"; }

}  // namespace Navo
