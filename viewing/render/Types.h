#pragma once

#include "drawbridge/Types.h"

// Objects of the graphics layer are held in an AutoPtr, and no function adds a reference to one for
// its caller. The viewer's own objects are held in a kr::Reference.
namespace krViewing {

using namespace QVR::Graphics;
using krDrawBridge::queryAs;
using QVR::mat4;
using QVR::vec2;
using QVR::vec3;
using QVR::vec4;

}  // namespace krViewing
