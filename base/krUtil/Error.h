/*
 * Carries a result code with its text, which is kept as multibyte: narrow formats are written
 * straight into the member, wide ones go through an IString and are converted.
 */
#pragma once

#include "krString/IString.h"

namespace krUtil {

// The result of what can fail: code 0 is success, anything else has a message.
class Error {
 public:
  Error() = default;
  template <class... Arguments>
  Error(int code, const char* format, const Arguments&... arguments) : m_code(code) {
    m_message.format(format, arguments...);
  }
  template <class... Arguments>
  Error(int code, const char16_t* format, const Arguments&... arguments) : m_code(code) {
    krString::IString message;
    message.format(format, arguments...);
    m_message = message.asMultibyte();
  }
  // Does no formatting, so the text may contain what a format would interpret.
  Error(int code, const krString::IString& message)
      : m_code(code), m_message(message.asMultibyte()) {}

  int num() const { return m_code; }
  const char* message() const { return m_message.asChar(); }

 private:
  int m_code = 0;
  krString::CString m_message;
};

}  // namespace krUtil

template <>
inline constexpr bool kr::relocatable<krUtil::Error> = true;
