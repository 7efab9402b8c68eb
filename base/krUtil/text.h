#pragma once

#include "kr/vector.h"
#include "krString/IString.h"

namespace krUtil {

// The pieces between separators, in order. Kept separators are pieces of their own. What follows
// the last separator is left out when it is empty, whatever the flags.
kr::vector<krString::IString> split(const krString::IString& text, char16_t separator,
                                    bool skipEmpty, bool keepSeparators);
kr::vector<krString::IString> split(const krString::IString& text, bool (*isSeparator)(char16_t),
                                    bool skipEmpty, bool keepSeparators);
kr::vector<krString::CString> split(const krString::CString& text, char16_t separator,
                                    bool skipEmpty, bool keepSeparators);
kr::vector<krString::CString> split(const krString::CString& text, bool (*isSeparator)(char16_t),
                                    bool skipEmpty, bool keepSeparators);

// Puts a backslash before each "{", "}" and backslash.
krString::IString escapeMarkupText(const krString::IString& text);

}  // namespace krUtil
