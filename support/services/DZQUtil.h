#pragma once

#include "support/services/CrashSignals.h"

namespace krSupport {

// Crash reporting: counts the crash, tells the usage-report client and, unless the settings have it
// switched off, writes a report that only the user may read. If a program "crashsender" lies beside
// the application, it is started for the report; none comes with it.
class DZQUtil {
 public:
  // For the host's main thread at its start, once Product and ApplicationSettings are filled.
  static void SetAndSuppressUnhandledExceptionFilter();

  // What a crash sets off. `crash` may be null. The sender gets log files by name only.
  static void doCustomerErrorReporting(const CrashInfo* crash, bool attachLogs);
};

}  // namespace krSupport
