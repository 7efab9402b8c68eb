#pragma once

#include <atomic>
#include <cstdio>

#include "krString/CString.h"
#include "krThread/Mutex.h"
#include "krUtil/Error.h"

namespace krOS {

// A channel for messages. Until the host opens it, it prints nothing. Each call prints its text in
// one piece, also beside other threads. Formats are those of krString::formatTo.
class AppOutputStream {
 public:
  AppOutputStream() = default;
  ~AppOutputStream() { close(); }
  AppOutputStream(const AppOutputStream&) = delete;
  AppOutputStream& operator=(const AppOutputStream&) = delete;

  krUtil::Error open(const krString::IString& path);  // emptied; "-" is standard output
  void close();
  bool isOpen() const { return m_file; }
  void setFlush(bool flush) { m_flush = flush; }  // after every call

  void setLevel(int level) { m_level = level; }
  int getLevel() const { return m_level; }

  template <class... Arguments>
  void operator()(const char* format, const Arguments&... arguments) const {
    if (!isOpen()) return;
    krString::CString text;
    text.format(format, arguments...);
    print(text, true);
  }
  template <class... Arguments>
  void printf(const char* format, const Arguments&... arguments) const {
    (*this)(format, arguments...);
  }
  // Prints only if the channel's level is at least `level`.
  template <class... Arguments>
  void operator()(int level, const char* format, const Arguments&... arguments) const {
    if (level <= m_level) (*this)(format, arguments...);
  }
  void print(const krString::CString& text, bool indented) const;

  void increaseIndentLevel() { ++m_indent; }  // one blank before every line
  void decreaseIndentLevel() { --m_indent; }

  // "1.234 seconds" or "02:05 minutes", valid until this thread's next call; "" while closed.
  const char* elapsed(double seconds) const;
  static const char* plural(int n) { return n == 1 ? "" : "s"; }

 private:
  mutable krThread::Mutex m_mutex;
  std::atomic<std::FILE*> m_file = nullptr;
  std::atomic<int> m_level = 0, m_indent = 0;
  std::atomic<bool> m_flush = false;
  mutable bool m_insideLine = false;
};

// The process's channels: itself is number 0.
class AppOutput : public AppOutputStream {
 public:
  static AppOutput& getInstance();

  AppOutputStream& channel(int i) { return i == 0 ? *this : m_others[i - 1]; }  // 0 to 3
  const AppOutputStream& channel(int i) const { return i == 0 ? *this : m_others[i - 1]; }

  // Both print on channels 0 and 1; with a level, on those whose own level reaches it.
  template <class... Arguments>
  void error(const Arguments&... arguments) const {
    (*this)(arguments...);
    m_others[0](arguments...);
  }
  template <class... Arguments>
  void info(const Arguments&... arguments) const {
    error(arguments...);
  }

 private:
  AppOutput() = default;

  AppOutputStream m_others[3];
};

// Indents channel 0 while it lives, if that channel's level is at least `level`.
class AppOutputStatusTab {
 public:
  explicit AppOutputStatusTab(int level) : m_indents(AppOutput::getInstance().getLevel() >= level) {
    if (m_indents) AppOutput::getInstance().increaseIndentLevel();
  }
  ~AppOutputStatusTab() {
    if (m_indents) AppOutput::getInstance().decreaseIndentLevel();
  }
  AppOutputStatusTab(const AppOutputStatusTab&) = delete;
  AppOutputStatusTab& operator=(const AppOutputStatusTab&) = delete;

 private:
  const bool m_indents;
};

}  // namespace krOS
