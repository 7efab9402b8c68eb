#pragma once

#include <fcntl.h>
#include <sys/stat.h>

#include "krOS/descriptor.h"

namespace krSupport {

// A regular file that is read at any place. Readers check what it claims against its size.
class InputFile {
 public:
  InputFile() = default;
  // Doesn't wait if the path leads to a pipe.
  explicit InputFile(const krString::IString& path) : m_file(path, O_RDONLY | O_NONBLOCK) {
    struct stat status;
    if (m_file && fstat(m_file.get(), &status) == 0 && S_ISREG(status.st_mode))
      m_size = status.st_size;
    else
      m_file.close();
  }

  bool isOpen() const { return bool(m_file); }
  std::uint64_t size() const { return m_size; }

  bool read(std::uint64_t position, void* data, std::size_t count) const {  // all, or false
    return m_file.readAt(position, data, count) == std::int64_t(count);
  }

 private:
  krOS::Descriptor m_file;
  std::uint64_t m_size = 0;
};

}  // namespace krSupport
