#pragma once

#include "krString/IString.h"

namespace krOS {

// The system's text for errno, or for an error number.
krString::IString getLastWin32ErrorMessage();
krString::IString getWin32ErrorMessage(unsigned int code);

}  // namespace krOS
