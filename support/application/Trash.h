#pragma once

#include "krString/IString.h"

namespace krSupport {

// Moves a file into the user's trash folder, from where the desktop can bring it back. After a
// failure it is where it was.
bool moveToTrash(const krString::IString& path);

}  // namespace krSupport
