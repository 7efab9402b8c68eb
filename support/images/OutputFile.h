#pragma once

#include <cstdint>
#include <cstdio>
#include <memory>
#include <optional>

#include "krOS/ProtectedWrite.h"
#include "krString/IString.h"

namespace krSupport {

// A buffered file that remembers its first failure and writes nothing after it. A writer may thus
// write on without looking, and learns from `close` whether all of it has reached the system. Only
// then does it take the place of an old file; what fails, or is never closed, leaves that one.
class OutputFile {
 public:
  OutputFile() = default;
  ~OutputFile() { close(false); }
  OutputFile(const OutputFile&) = delete;
  OutputFile& operator=(const OutputFile&) = delete;

  bool open(const krString::IString& path);  // forgets earlier failures
  bool write(const void* data, std::size_t size);
  // Replaces bytes that were written before, such as a length that wasn't known then.
  bool overwrite(std::uint64_t position, const void* data, std::size_t size);
  bool close(
      bool isComplete = true);  // false if anything failed since `open`, or it isn't complete

  bool hasFailed() const { return m_error != 0; }
  std::uint64_t size() const { return m_size; }  // of all that `write` was given since `open`
  bool isOpen() const { return m_file; }
  std::FILE* stream() const { return m_file; }  // for libraries; `close` sees their failures too
  krString::IString errorText() const;          // the system's, for the first failure

 private:
  // JPEG's library hands over 4 kB at a time, which cost less to copy than to write one by one.
  static constexpr std::size_t kBufferSize = 1 << 16;

  bool check(bool succeeded);

  const std::unique_ptr<char[]> m_buffer = std::make_unique_for_overwrite<char[]>(kBufferSize);
  std::optional<krOS::ProtectedWrite> m_replacement;
  std::FILE* m_file = nullptr;
  int m_error = 0;
  std::uint64_t m_size = 0;
};

}  // namespace krSupport
