#pragma once

#include <cstdarg>

// printf for debugging a host's navigation: at most 4095 characters go to the standard error
// stream.
namespace Orbitor {

[[gnu::format(printf, 1, 2)]] void DebugPrintf(const char* format, ...);
void DebugVPrintf(const char* format, std::va_list arguments);
// Written as UTF-8.
void DebugWPrintf(const wchar_t* format, ...);
void DebugVWPrintf(const wchar_t* format, std::va_list arguments);

}  // namespace Orbitor
