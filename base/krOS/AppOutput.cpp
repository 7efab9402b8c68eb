/*
 * Prints messages to files or standard output, cleaned of control signs and indented line by line.
 * open(), close() and print() meet in m_file, and the mutex keeps a stream from being closed while
 * print() uses it. m_insideLine carries over from call to call, so a line may be put together from
 * several.
 */
#include "krOS/AppOutput.h"

#include <algorithm>
#include <cerrno>
#include <cstring>

#include "krOS/DebugChannel.h"
#include "krOS/Filename.h"
#include "krOS/errors.h"

namespace krOS {
namespace {

// Names from files may hold signs that steer a terminal: below the blank, 0x7F, and in UTF-8 those
// from U+0080 to U+009F.
krString::CString withoutControls(krString::View<char> text) {
  krString::CString kept;
  for (const char *at = text.begin(), *end = text.end(); at != end; ++at) {
    const auto c = static_cast<unsigned char>(*at);
    // C2 9B is U+009B, so both bytes go; C3 A9 passes.
    if (c == 0xC2 && at + 1 != end && static_cast<unsigned char>(at[1]) < 0xA0)
      ++at;
    else if ((c >= ' ' && c != 0x7F) || c == '\n' || c == '\t')
      kept += *at;
  }
  return kept;
}

}  // namespace

std::atomic<bool> DebugChannel::sAllOn = false;

krUtil::Error AppOutputStream::open(const krString::IString& path) {
  // Comes first, so a failed open leaves the channel closed.
  close();
  std::FILE* const file = path == u"-" ? stdout : std::fopen(systemPath(path).asChar(), "we");
  if (!file) return krUtil::Error(errno, getLastWin32ErrorMessage());
  m_file = file;
  return krUtil::Error();
}

void AppOutputStream::close() {
  const krThread::Lock lock(m_mutex);
  std::FILE* const file = m_file.exchange(nullptr);
  m_insideLine = false;
  // Standard output belongs to the process, so it is flushed but stays open.
  if (file == stdout)
    std::fflush(file);
  else if (file)
    std::fclose(file);
}

void AppOutputStream::print(const krString::CString& text, bool indented) const {
  const krThread::Lock lock(m_mutex);
  // Looked at again under the lock, since another thread may have closed the channel after the
  // caller's isOpen().
  std::FILE* const file = m_file;
  if (!file || text.isEmpty()) return;
  krString::CString lines;
  const krString::CString shown = withoutControls(text);
  const krString::CString blanks(indented ? m_indent.load() : 0, ' ');
  for (const char c : krString::View<char>(shown)) {
    // With one blank, "a\nb" and then "c\n" give " a\n bc\n": c continues a line and gets none.
    if (!m_insideLine) lines += blanks;
    lines += c;
    m_insideLine = c != '\n';
  }
  std::fwrite(lines.asChar(), 1, lines.length(), file);
  if (m_flush) std::fflush(file);
}

const char* AppOutputStream::elapsed(double seconds) const {
  thread_local krString::CString text;
  if (!isOpen())
    text.erase();
  else if (seconds < 60)
    text.format("%.3f seconds", seconds);
  else
    text.format("%02d:%02d minutes", static_cast<int>(seconds / 60),
                static_cast<int>(seconds) % 60);
  return text.asChar();
}

AppOutput& AppOutput::getInstance() {
  // Never deleted, so destructors of static objects can still print.
  static AppOutput& output = *new AppOutput;
  return output;
}

}  // namespace krOS
