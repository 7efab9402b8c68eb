/*
 * Looks variables up with getenv. The bool form asks the text form first, so both agree on what
 * counts as set.
 */
#include "krOS/Environment.h"

#include <cstdlib>

namespace krOS {

using krString::IString;

bool GetEnvExists(const IString& name) { return std::getenv(name.asMultibyte()) != nullptr; }

bool GetEnv(const IString& name, IString& value) {
  const char* const text = std::getenv(name.asMultibyte());
  value.assign(text, krString::kMultibyte);
  return text != nullptr;
}

bool GetEnv(const IString& name, bool& value, bool defaultValue) {
  value = defaultValue;
  IString text;
  if (!GetEnv(name, text)) return false;
  // From here defaultValue no longer counts: a variable set to "maybe" gives false.
  text.stripSpaces().rstripSpaces().toLowerCase();
  value = text == u"1" || text == u"true" || text == u"t" || text == u"yes" || text == u"on";
  return true;
}

}  // namespace krOS
