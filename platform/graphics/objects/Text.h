#pragma once

#include <string>
#include <string_view>

namespace QVR {

// Damaged input gives U+FFFD.
std::string toUtf8(std::u16string_view text);
std::u16string fromUtf8(std::string_view text);

}  // namespace QVR
