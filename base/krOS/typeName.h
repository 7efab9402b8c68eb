#pragma once

#include <cstring>

#include "krString/CString.h"

namespace krOS {

// A type's name without the "class " that some compilers put in front.
inline void cleanupTypeIdName(const char* name, krString::CString& out) {
  out = std::strncmp(name, "class ", 6) == 0 && name[6] ? name + 6 : name;
}

}  // namespace krOS
