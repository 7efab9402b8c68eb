#pragma once

#include <string>

#include "krOS/AppOutput.h"
#include "krOS/TestFolder.h"

namespace krModelDefn {

// For tests: catches what goes to a channel of the application output.
class TestOutput {
 public:
  explicit TestOutput(int channel = 0) : m_stream(krOS::AppOutput::getInstance().channel(channel)) {
    m_stream.open(m_folder.path(u"log"));
    m_stream.setFlush(true);
  }
  ~TestOutput() { m_stream.close(); }

  std::string text() const { return krOS::readFile(m_folder.path(u"log")); }
  bool has(const char* part) const { return text().find(part) != std::string::npos; }

 private:
  const krOS::TestFolder m_folder;
  krOS::AppOutputStream& m_stream;
};

}  // namespace krModelDefn
