#pragma once

#include "QVR/Devices.h"

// What the layer itself registers by name.
namespace QVR::Devices {

void registerFragments();
void registerAgents();
void registerPasses();
void registerShadows();
void registerAmbientOcclusion();
void registerStyles();
void registerStrokes();

// The library's effect of that name, or null.
ARenderEffect* makeEffect(AVirtualDevice& device, UString* name);

// The effect of that name, or one made of the registered fragment of that name, or null.
ARenderEffect* fragmentEffect(AVirtualDevice& device, UString* name);

}  // namespace QVR::Devices
