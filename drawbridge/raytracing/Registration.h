#pragma once

#include "QVR/BrixtelShaderInterface.h"

// Tells the ray tracer's interface factory how to make the system's materials. Without a factory
// nothing happens; doing it again does no harm.
namespace krDrawBridge::RayTracing {

void registerAssetInterfaces();  // the 14 kinds of assets, which the asset translator asks for
void registerMICInterfaces();    // those, and the nine that the workers ask for
void destroyInstance(QVR::BrixtelShaderInterface::AShader* instance);

}  // namespace krDrawBridge::RayTracing
