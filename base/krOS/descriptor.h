#pragma once

#include <cstddef>
#include <cstdint>

#include "krString/IString.h"

namespace krOS {

// System calls that start again when a signal interrupts them. Failures leave their reason in
// errno.

// An open file. Child processes don't get it.
class Descriptor {
 public:
  explicit Descriptor(int number = -1) : m_number(number) {}
  // Flags of open(2); `mode` is for a file that it makes.
  Descriptor(const krString::IString& path, int flags, int mode = 0666);
  Descriptor(Descriptor&& other) noexcept : m_number(other.release()) {}
  Descriptor& operator=(Descriptor&& other) noexcept;
  ~Descriptor() { close(); }

  int get() const { return m_number; }
  explicit operator bool() const { return m_number >= 0; }
  int release();
  bool close();

  // Fewer bytes than asked for only at the end of the file; -1 for a failure.
  std::int64_t read(void* data, std::size_t count) const;
  std::int64_t readAt(std::int64_t position, void* data, std::size_t count) const;
  // The number written; less than `count` means a failure.
  std::size_t write(const void* data, std::size_t count) const;
  bool copyTo(const Descriptor& target) const;  // what is left to read

 private:
  int m_number;
};

}  // namespace krOS
