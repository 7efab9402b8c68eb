#include "krOS/AppOutput.h"

#include <algorithm>
#include <cerrno>
#include <cstring>

#include "krOS/Filename.h"
#include "krOS/errors.h"

namespace krOS {

krUtil::Error AppOutputStream::open(const krString::IString& path) {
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
  if (file == stdout)
    std::fflush(file);
  else if (file)
    std::fclose(file);
}

void AppOutputStream::print(const krString::CString& text, bool indented) const {
  const krThread::Lock lock(m_mutex);
  std::FILE* const file = m_file;
  if (!file || text.isEmpty()) return;
  krString::CString lines;
  const int indent = indented ? m_indent.load() : 0;
  if (indent > 0) {
    const krString::CString blanks(indent, ' ');
    for (const char c : krString::View<char>(text)) {
      if (!m_insideLine) lines += blanks;
      lines += c;
      m_insideLine = c != '\n';
    }
  }
  const krString::CString& all = indent > 0 ? lines : text;
  std::fwrite(all.asChar(), 1, all.length(), file);
  m_insideLine = text[text.length() - 1] != '\n';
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
  static AppOutput& output = *new AppOutput;
  return output;
}

}  // namespace krOS
