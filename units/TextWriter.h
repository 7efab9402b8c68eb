#pragma once

#include <cstddef>
#include <string_view>

namespace Mensura::Detail {

// Writes into a caller's buffer of at least one character and never beyond it.
class TextWriter {
 public:
  TextWriter(char16_t* buffer, std::size_t size) : m_next(buffer), m_last(buffer + size - 1) {}

  void put(char16_t c) {
    if (m_next != m_last)
      *m_next++ = c;
    else
      m_failed = true;
  }
  void put(std::u16string_view text) {
    for (const char16_t c : text) put(c);
  }
  void fail() { m_failed = true; }

  // Ends the text. False when it did not fit or could not be written.
  bool finish() {
    *m_next = 0;
    return !m_failed;
  }

 private:
  char16_t* m_next;
  char16_t* m_last;  // the place of the terminator in a full buffer
  bool m_failed = false;
};

}  // namespace Mensura::Detail
