#pragma once

#include "qvr/Types.h"

// Mirrors the scene graph into the worlds of the graphics layer, and turns appearances into
// effects. Everything here is used on the thread that draws.
//
// Objects of the graphics layer are held in an AutoPtr, and no function adds a reference to one for
// its caller. The bridge's own objects are held in a kr::Reference.
namespace krDrawBridge {

using namespace QVR::Graphics;
using krString::IString;
using QVR::mat4;
using QVR::vec2;
using QVR::vec3;
using QVR::vec4;

// The object as a T, by its interface id; null when it is none, or null.
template <class T>
T* queryAs(IBaseInterface* object) {
  return object ? static_cast<T*>(object->GetInterface(T::InterfaceID())) : nullptr;
}

}  // namespace krDrawBridge
