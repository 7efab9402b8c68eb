#pragma once

#include <string>

#include "krOS/AppOutput.h"
#include "krOS/TestFolder.h"

namespace krTess::test {

// For tests: collects the application output, up to a level, while it lives.
class CapturedOutput {
 public:
  explicit CapturedOutput(int level) {
    stream().open(m_path);
    stream().setFlush(true);
    stream().setLevel(level);
  }
  ~CapturedOutput() {
    stream().close();
    stream().setLevel(0);
  }

  static krOS::AppOutput& stream() { return krOS::AppOutput::getInstance(); }
  std::string text() const { return krOS::readFile(m_path); }

 private:
  krOS::TestFolder m_folder;
  const krString::IString m_path = m_folder.path(u"output.txt");
};

}  // namespace krTess::test
