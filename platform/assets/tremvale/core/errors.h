#pragma once

#include <source_location>
#include <stdexcept>

#include "tremvale/core/strings.h"

namespace tremvale::platform::core {

// Thrown by streams. The assets themselves throw nothing, but let these pass.
class Exception : public std::runtime_error {
 public:
  // `operation` must be a literal.
  Exception(const string::WideString& message, const char* operation,
            std::source_location place = std::source_location::current())
      : runtime_error(string::toUTF8(message)), m_operation(operation), m_place(place) {}

  const char* operation() const { return m_operation; }
  const char* file() const { return m_place.file_name(); }
  int line() const { return static_cast<int>(m_place.line()); }

 private:
  const char* m_operation;
  std::source_location m_place;
};

struct IOException : Exception {
  using Exception::Exception;
};

struct NotImplementedException : Exception {
  using Exception::Exception;
};

struct IReportingEntry {
  void report(const char16_t* message);  // one line on standard error
};

IReportingEntry* GetReportingEntry();

}  // namespace tremvale::platform::core
