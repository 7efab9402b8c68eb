#pragma once

#include "QVR/Objects.h"

// The interned names of shade fragments, their parameters, semantics and keywords; NameList.h has
// them all. They are set when the library is loaded, before any of its static objects is made, and
// never change. Any thread may read them.
namespace krDrawBridge {

#define KR_NAME(constant, text) extern QVR::Objects::UString* constant;
#define KR_APPEARANCE_NAME(constant, entry) extern QVR::Objects::UString* constant;
#include "drawbridge/fragments/NameList.h"
#undef KR_NAME
#undef KR_APPEARANCE_NAME

}  // namespace krDrawBridge
