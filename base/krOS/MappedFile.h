#pragma once

#include <cstdint>

#include "krOS/descriptor.h"

namespace krOS {

// Part of a file, for reading. It outlives the file's name as an open file does, but takes none of
// the descriptors, of which a process often has no more than 1,024.
class MappedFile {
 public:
  MappedFile() = default;
  // Empty where there is nothing to map, or the system refuses.
  MappedFile(const Descriptor& file, std::int64_t begin, std::int64_t size);
  MappedFile(MappedFile&& other) noexcept;
  MappedFile& operator=(MappedFile&& other) noexcept;
  ~MappedFile();

  explicit operator bool() const { return m_begin; }
  std::int64_t size() const { return m_size; }
  // As a Descriptor does, with positions from the part's begin. Where the file was cut meanwhile it
  // fails.
  std::int64_t readAt(std::int64_t position, void* data, std::size_t count) const;

 private:
  char* m_begin = nullptr;
  std::int64_t m_size = 0;
};

// Once a quarter of all descriptors are in use it maps that part of the file and closes the
// descriptor. Else nothing happens, as what is read from a map counts as memory of the process.
MappedFile mapIfManyAreOpen(Descriptor& file, std::int64_t begin, std::int64_t size);

}  // namespace krOS
