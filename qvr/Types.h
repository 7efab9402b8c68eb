#pragma once

#include "QVR/Scripts.h"
#include "kr/ReferenceCount.h"
#include "krString/IString.h"

namespace krSupport {
class ValueParameter;
class ValueParameterGroup;
}  // namespace krSupport

// The adapter between the system and the graphics and ray tracer layers. Unless a class says
// otherwise, it is used on the thread that draws.
//
// Counted objects of the graphics layer follow that layer's rule: no function adds a reference for
// its caller. A new object has the count 0, and whoever keeps one holds it in an AutoPtr.
namespace krQVR {

using namespace QVR::Graphics;
using krString::CString;
using krString::IString;
using QVR::mat4;
using QVR::vec2;
using QVR::vec3;
using QVR::vec4;

using ValueRef = kr::Reference<krSupport::ValueParameter>;
using GroupRef = kr::Reference<krSupport::ValueParameterGroup>;

}  // namespace krQVR
