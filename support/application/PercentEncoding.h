#pragma once

#include <string>
#include <string_view>

namespace krSupport {

// Bytes as a part of an address (RFC 3986): all but letters, digits, "-._~" and those in `kept`
// become "%XX".
inline std::string percentEncoded(std::string_view bytes, std::string_view kept = {}) {
  constexpr std::string_view kUnreserved =
      "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789-._~";
  constexpr std::string_view kDigits = "0123456789ABCDEF";
  std::string text;
  for (const unsigned char c : bytes) {
    if (kUnreserved.find(c) != kUnreserved.npos || kept.find(c) != kept.npos)
      text += c;
    else
      text += {'%', kDigits[c >> 4], kDigits[c & 15]};
  }
  return text;
}

}  // namespace krSupport
