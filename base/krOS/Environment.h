#pragma once

#include "krString/IString.h"

namespace krOS {

// Environment variables. The results tell whether the variable is set.
bool GetEnvExists(const krString::IString& name);
bool GetEnv(const krString::IString& name, krString::IString& value);  // empty if unset
// True for "1", "true", "t", "yes" and "on" in any case, false for other texts.
bool GetEnv(const krString::IString& name, bool& value, bool defaultValue);

}  // namespace krOS
