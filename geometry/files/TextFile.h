#pragma once

#include <charconv>
#include <string>
#include <string_view>

#include "krOS/File.h"
#include "krOS/ProtectedWrite.h"

// Numbers are read and written with a "." in every locale.
namespace krGeom {

// Takes a text apart, word by word or number by number.
class TextReader {
 public:
  // A file that cannot be read is an empty text, and isOpen() is false. A byte order mark at its
  // beginning is left out, and "\r" alone ends a line, too.
  explicit TextReader(const krOS::Filename& file);
  explicit TextReader(std::string text) : m_text(std::move(text)) { restart(); }
  TextReader(const TextReader&) = delete;
  TextReader& operator=(const TextReader&) = delete;

  bool isOpen() const { return m_error.num() == 0; }
  const krUtil::Error& error() const { return m_error; }
  const std::string& text() const { return m_text; }
  void restart() { m_next = m_text.data(), m_end = m_next + m_text.size(); }

  // These skip blanks before what they read, but stay on the line. They stand still when there is
  // no such thing; infinity and NaN are no numbers.
  bool readWord(std::string_view& word);
  bool readInt(int& value);
  bool readDouble(double& value);
  bool readFloat(float& value);
  // The next character, if it is this one. Does not skip blanks.
  bool readChar(char c) {
    if (m_next == m_end || *m_next != c) return false;
    return ++m_next, true;
  }
  bool atDigits() const {  // of a number, without blanks before it
    return m_next != m_end && (*m_next == '-' || (*m_next >= '0' && *m_next <= '9'));
  }
  bool atLineEnd() {  // skips blanks
    skipBlanks();
    return m_next == m_end || *m_next == '\n';
  }
  std::string_view readLine();  // what is left of the line; goes on to the next one
  bool nextLine();              // false at the end of the text
  void skipSpace();             // blanks and line ends

  bool atEnd() const { return m_next == m_end; }

 private:
  void skipBlanks() {
    while (m_next != m_end && isBlank(*m_next)) ++m_next;
  }
  static bool isBlank(char c) { return c == ' ' || (c >= '\t' && c <= '\r' && c != '\n'); }
  const char* skipPlus() const;

  std::string m_text;
  const char* m_next;
  const char* m_end;
  krUtil::Error m_error;
};

// Writes a text file. What goes wrong on the way, close() tells.
class TextWriter {
 public:
  explicit TextWriter(const krOS::Filename& file);
  TextWriter(const TextWriter&) = delete;
  TextWriter& operator=(const TextWriter&) = delete;

  TextWriter& operator<<(std::string_view text) { return m_text += text, flushIfFull(); }
  TextWriter& operator<<(char c) { return m_text += c, *this; }
  TextWriter& operator<<(int value) { return append(value), *this; }
  // As many digits as needed, `precision` at most.
  TextWriter& number(double value, int precision) {
    return append(value, std::chars_format::general, precision), *this;
  }
  // The fewest digits that read back as the same number.
  TextWriter& number(float value) { return append(value, std::chars_format::general), *this; }
  TextWriter& number(double value) { return append(value, std::chars_format::general), *this; }
  bool isOpen() const { return m_isOpen; }
  bool close();  // false, with the old file as it was, if not all could be written

 private:
  static constexpr std::size_t kBuffer = 1 << 16;

  template <class... How>
  void append(How... how) {
    char digits[32];
    m_text.append(digits, std::to_chars(digits, digits + sizeof digits, how...).ptr);
    flushIfFull();
  }
  TextWriter& flushIfFull() {
    if (m_text.size() >= kBuffer) flush();
    return *this;
  }
  void flush();

  krOS::ProtectedWrite m_target;
  krOS::Descriptor m_file;
  std::string m_text;
  bool m_isOpen;
  bool m_good;
};

}  // namespace krGeom
