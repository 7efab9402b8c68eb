#pragma once

#include <string>

#include "krString/IString.h"

namespace tremvale::platform::core::string {

using WideString = std::u16string;
using UTF8String = std::string;

inline WideString toWide(const krString::IString& text) { return {text.asWChar(), text.length()}; }
inline krString::IString toIString(const WideString& text) {
  return krString::View<char16_t>(text.data(), text.size());
}

// Bytes that aren't UTF-8 survive the way there and back, as file names need it.
inline WideString toWide(const UTF8String& text) {
  return toWide(krString::IString(text.c_str(), krString::kMultibyte));
}
inline UTF8String toUTF8(const WideString& text) { return toIString(text).asMultibyte(); }

}  // namespace tremvale::platform::core::string
