/*
 * Formats into a fixed buffer on the stack and writes it to the standard error stream. Wide text
 * passes through UTF-16 on its way to the UTF-8 encoder. The variadic functions wrap those that
 * take a va_list.
 */
#include "viewing/orbitor/common/debugPrint.h"

#include <cstdio>
#include <cwchar>
#include <string>

#include "krString/utf8.h"

namespace Orbitor {
namespace {

constexpr int kBufferSize = 4096;

std::u16string toUtf16(const wchar_t* text) {
  std::u16string units;
  for (; *text; ++text) {
    // Characters beyond 16 bits become a surrogate pair: 0x1F600 is 0xF600 beyond and gives
    // 0xD83D, 0xDE00.
    if (const int beyond = *text - 0x10000; beyond >= 0)
      units += {char16_t(0xD800 + (beyond >> 10)), char16_t(0xDC00 + (beyond & 0x3FF))};
    else
      units += char16_t(*text);
  }
  return units;
}

}  // namespace

void DebugVPrintf(const char* format, std::va_list arguments) {
  char text[kBufferSize] = {};
  std::vsnprintf(text, kBufferSize, format, arguments);
  std::fputs(text, stderr);
}

void DebugVWPrintf(const wchar_t* format, std::va_list arguments) {
  wchar_t text[kBufferSize + 1] = {};  // a text that is cut off gets no terminator
  std::vswprintf(text, kBufferSize, format, arguments);
  const std::u16string units = toUtf16(text);
  // Three bytes per unit suffice: a single unit takes at most three in UTF-8, and a surrogate pair
  // takes four for its two.
  std::string bytes(3 * units.size(), 0);
  bool ok = true;
  bytes.resize(krString::encode(units.data(), units.size(), bytes.data(), krString::kUTF8, ok));
  std::fputs(bytes.c_str(), stderr);
}

void DebugPrintf(const char* format, ...) {
  std::va_list arguments;
  va_start(arguments, format);
  DebugVPrintf(format, arguments);
  va_end(arguments);
}

void DebugWPrintf(const wchar_t* format, ...) {
  std::va_list arguments;
  va_start(arguments, format);
  DebugVWPrintf(format, arguments);
  va_end(arguments);
}

}  // namespace Orbitor
