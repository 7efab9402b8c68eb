#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdlib>
#include <cstring>

#include "kr/core.h"

namespace io {

// Bytes that grow at their end and keep their storage when cleared. They may pass 2 GB.
class Bytes {
 public:
  Bytes() = default;
  ~Bytes() { std::free(m_data); }
  Bytes(const Bytes&) = delete;
  Bytes& operator=(const Bytes&) = delete;

  std::size_t size() const { return m_end - m_data; }
  char* data() { return m_data; }
  void clear() { m_end = m_data; }

  void append(const void* data, std::size_t count) {
    if (count) std::memcpy(extend(count), data, count);
  }
  void insert(std::size_t position, const char* data, std::size_t count) {
    extend(count);
    std::memmove(m_data + position + count, m_data + position, size() - count - position);
    std::memcpy(m_data + position, data, count);
  }

  // Adds unset bytes for the caller to fill in; shrink() takes away what was too much.
  char* extend(std::size_t count) {
    if (static_cast<std::size_t>(m_limit - m_end) < count) grow(count);
    m_end += count;
    return m_end - count;
  }
  void shrink(std::size_t count) { m_end -= count; }

 private:
  [[gnu::noinline]] void grow(std::size_t count) {
    const std::size_t used = size();
    const std::size_t capacity = std::max<std::size_t>({2 * used, used + count, 256});
    m_data = static_cast<char*>(kr::reallocate(m_data, capacity));
    m_end = m_data + used;
    m_limit = m_data + capacity;
  }

  char* m_data = nullptr;
  char* m_end = nullptr;
  char* m_limit = nullptr;
};

}  // namespace io
