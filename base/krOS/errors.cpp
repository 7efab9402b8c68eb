/*
 * Turns errno values into the system's untranslated descriptions; a number that the system doesn't
 * know gets a text that contains it.
 */
#include "krOS/errors.h"

#include <cerrno>
#include <cstring>

namespace krOS {

krString::IString getLastWin32ErrorMessage() { return getWin32ErrorMessage(errno); }

krString::IString getWin32ErrorMessage(unsigned int code) {
  krString::IString text;
  if (const char* known = strerrordesc_np(static_cast<int>(code)))
    text.assign(known, krString::kUTF8);
  else
    text.format("An unknown WIN32 error occurred: %d", code);
  return text;
}

}  // namespace krOS
