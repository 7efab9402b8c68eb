#pragma once

#include <bit>
#include <cstdint>
#include <string_view>
#include <vector>

namespace krSupport {

// Puts the records of a file together in memory, with numbers in that byte order.
template <std::endian order>
class ByteWriter {
 public:
  ByteWriter& u8(std::uint8_t value) { return number(value, 1); }
  ByteWriter& u16(std::uint16_t value) { return number(value, 2); }
  ByteWriter& u32(std::uint32_t value) { return number(value, 4); }
  ByteWriter& zeros(std::size_t count) {
    m_bytes.resize(size() + count);
    return *this;
  }
  ByteWriter& text(std::string_view text) {
    for (const char c : text) u8(c);
    return *this;
  }
  ByteWriter& append(const ByteWriter& other) {
    m_bytes.insert(m_bytes.end(), other.m_bytes.begin(), other.m_bytes.end());
    return *this;
  }
  ByteWriter& sized(const ByteWriter& other) { return u32(other.size()).append(other); }

  const std::uint8_t* data() const { return m_bytes.data(); }
  std::size_t size() const { return m_bytes.size(); }

 private:
  ByteWriter& number(std::uint32_t value, int bytes) {
    for (int i = 0; i < bytes; ++i)
      m_bytes.push_back(std::uint8_t(value >> 8 * (order == std::endian::big ? bytes - 1 - i : i)));
    return *this;
  }

  std::vector<std::uint8_t> m_bytes;
};

}  // namespace krSupport
