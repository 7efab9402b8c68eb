/*
 * Prints reports as UTF-8 through a single entry that is made when first asked for.
 */
#include "tremvale/core/errors.h"

#include <cstdio>

namespace tremvale::platform::core {

void IReportingEntry::report(const char16_t* message) {
  std::fprintf(stderr, "%s\n", string::toUTF8(message).c_str());
}

IReportingEntry* GetReportingEntry() {
  static IReportingEntry entry;
  return &entry;
}

}  // namespace tremvale::platform::core
