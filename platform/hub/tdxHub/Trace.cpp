#include <cstdio>
#include <cstdlib>
#include <string>

#include "tdxHub/Hub.h"

namespace {

// A level's handle says all that there is to know of it.
constexpr TdxHandle kDisabled = 1, kEnabled = 2;

thread_local int sDepth = 0;

}  // namespace

TdxHandle TdxTrace_registerLevel(const char* category, const char*) {
  const char* wanted = std::getenv("TDX_TRACE");
  if (!wanted || !category) return kDisabled;
  const auto framed = [](const char* text) { return ',' + std::string(text) + ','; };
  return framed(wanted).find(framed(category)) != std::string::npos ? kEnabled : kDisabled;
}

int TdxTrace_isEnabled(TdxHandle level) { return level == kEnabled; }

TdxHandle TdxTrace_entering(TdxHandle level, const char* scope, const char* source, int line) {
  if (!TdxTrace_isEnabled(level)) return 0;
  TdxTrace_print(source, line, (std::string(scope) + '\n').c_str());
  return ++sDepth;
}

void TdxTrace_exiting(TdxHandle scope) {
  if (scope > 0) sDepth = int(scope - 1);
}

void TdxTrace_print(const char* source, int line, const char* text) {
  std::fprintf(stderr, "%s:%-3d %*s%s", source, line, 2 * sDepth, "", text);
}
