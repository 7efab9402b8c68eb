/*
 * Loads a text into memory and cuts it into words, numbers and lines, and writes text through a
 * buffer. The reader moves m_next towards m_end and does not pass a number that it refuses. The
 * writer collects text until flush(), remembers a failure in m_good, and lets close() put the new
 * file in place of the old one.
 */
#include "geometry/files/TextFile.h"

#include <cerrno>
#include <cstring>

namespace krGeom {

namespace {

// "\r\n" stays as it is, because isBlank() takes its "\r" for a blank: "a\rb\r\n" becomes
// "a\nb\r\n".
void unifyLineEnds(std::string& text) {
  for (std::size_t i = text.find('\r'); i != text.npos; i = text.find('\r', i + 1))
    if (i + 1 == text.size() || text[i + 1] != '\n') text[i] = '\n';
}

}  // namespace

TextReader::TextReader(const krOS::Filename& name) {
  krOS::FileStatus status;
  krOS::File file(name);
  m_error = krOS::File::query(name, status);
  if (status.isDirectory()) m_error = krUtil::Error(EISDIR, "It is a folder");
  if (isOpen()) m_error = file.open(krOS::File::kRead);
  if (isOpen()) {
    std::size_t got = 0;
    m_text.resize(std::size_t(status.getSize()));
    m_error = file.read(m_text.data(), m_text.size(), &got);
    m_text.resize(isOpen() ? got : 0);
    if (m_text.starts_with("\xEF\xBB\xBF")) m_text.erase(0, 3);
    unifyLineEnds(m_text);
  }
  // Comes last, and also after a failure: m_next and m_end point into m_text, and the changes
  // above would leave them invalid.
  restart();
}

bool TextReader::readWord(std::string_view& word) {
  skipBlanks();
  const char* begin = m_next;
  while (m_next != m_end && *m_next != '\n' && !isBlank(*m_next)) ++m_next;
  word = {begin, std::size_t(m_next - begin)};
  return !word.empty();
}

// The conversions take no "+".
const char* TextReader::skipPlus() const {
  // "+-5" keeps its plus, so that the conversion refuses it rather than read -5.
  const bool plus = m_end - m_next > 1 && *m_next == '+' && m_next[1] != '-';
  return m_next + plus;
}

bool TextReader::readInt(int& value) {
  skipBlanks();
  // A number too large for an int fails here as well; value and m_next then stay as they are.
  const auto [end, error] = std::from_chars(skipPlus(), m_end, value);
  if (error != std::errc()) return false;
  m_next = end;
  return true;
}

bool TextReader::readDouble(double& value) {
  skipBlanks();
  const char* begin = skipPlus();
  const char* first = begin != m_end && *begin == '-' ? begin + 1 : begin;
  // from_chars would take "inf" and "nan", so a digit or a point must come first, after the minus
  // if there is one.
  if (first == m_end || !(*first == '.' || (*first >= '0' && *first <= '9'))) return false;
  double number;
  const auto [end, error] = std::from_chars(begin, m_end, number);
  // Both cases give the same error and leave number unset. Where there is an exponent, its sign
  // decides: 1e-999 gives 0, 1e999 is refused.
  if (error == std::errc::result_out_of_range) {  // too large, or so small that it is 0
    const std::string_view digits(begin, std::size_t(end - begin));
    const std::size_t exponent = digits.find_first_of("eE");
    const bool isSmall = exponent != digits.npos ? digits[exponent + 1] == '-' : *first != '.';
    if (!isSmall) return false;
    number = 0;
  } else if (error != std::errc()) {
    return false;
  }
  value = number;
  m_next = end;
  return true;
}

bool TextReader::readFloat(float& value) {
  double number;
  const char* begin = m_next;
  if (!readDouble(number)) return false;
  // 1e39 is a valid double but too large for a float: the reader goes back to where it stood,
  // before the blanks.
  if (std::abs(number) > std::numeric_limits<float>::max()) return m_next = begin, false;
  value = float(number);
  return true;
}

std::string_view TextReader::readLine() {
  const char* begin = m_next;
  const void* lineEnd = m_next == m_end ? nullptr : std::memchr(m_next, '\n', m_end - m_next);
  const char* end = lineEnd ? static_cast<const char*>(lineEnd) : m_end;
  m_next = lineEnd ? end + 1 : end;
  return {begin, std::size_t(end - begin)};
}

bool TextReader::nextLine() {
  readLine();
  return !atEnd();
}

void TextReader::skipSpace() {
  while (m_next != m_end && (*m_next == '\n' || isBlank(*m_next))) ++m_next;
}

TextWriter::TextWriter(const krOS::Filename& name) : m_target(name) {
  m_target.skipDiskWait();
  if (m_target.init()) m_file = m_target.create();
  m_isOpen = m_good = bool(m_file);
}

void TextWriter::flush() {
  // A short write counts as a failure. From then on text is dropped unwritten, so nothing can
  // follow a gap.
  if (m_good) m_good = m_file.write(m_text.data(), m_text.size()) == m_text.size();
  m_text.clear();
}

bool TextWriter::close() {
  flush();
  const bool closed = m_isOpen && m_file.close();
  m_isOpen = false;
  // finalize() is reached just when each write and the closing have worked. A second close()
  // returns false.
  return m_good && closed && m_target.finalize();
}

}  // namespace krGeom
