/*
 * Stores sets of bits in 32-bit words, either in a fixed array or in a vector sized at run time.
 * Bits holds the shared operations and takes m_size and m_words from its storage base; writing
 * goes through a BitReference to the word. Bits of the last word beyond m_size have to stay clear,
 * since counting, comparing and growing work on whole words.
 */
#pragma once

#include <algorithm>
#include <array>
#include <bit>
#include <cstdint>

#include "kr/vector.h"

namespace krUtil {

class BitReference {
 public:
  BitReference(std::uint32_t& word, int bit) : m_word(word), m_mask(1u << bit) {}
  BitReference(const BitReference&) = default;
  operator bool() const { return m_word & m_mask; }
  BitReference& operator=(bool value) {
    m_word = value ? m_word | m_mask : m_word & ~m_mask;
    return *this;
  }
  // Copies the value of the other bit, so that a[1] = a[2] changes a bit and does not redirect the
  // reference.
  BitReference& operator=(const BitReference& other) { return *this = bool(other); }

 private:
  std::uint32_t& m_word;
  std::uint32_t m_mask;
};

// N must be a multiple of 32, as N / 32 drops any remainder.
template <int N>
struct FixedBits {
  static constexpr int m_size = N;
  std::array<std::uint32_t, N / 32> m_words{};

  bool operator==(const FixedBits&) const = default;
};

struct AllocatedBits {
  // Rounds up to whole words: 32 bits take one word, 33 take two.
  explicit AllocatedBits(int n) : m_size(n), m_words((n + 31) / 32) {}
  int m_size;
  kr::vector<std::uint32_t> m_words;

  bool operator==(const AllocatedBits&) const = default;
};

// A set of bits, all clear at first, number i being bit i % 32 of word i / 32.
template <class Storage>
class Bits : protected Storage {
 public:
  using Storage::Storage;

  int size() const { return m_size; }

  void setAll() {
    std::fill(m_words.begin(), m_words.end(), ~0u);
    // Clears the spare bits of the last word again: with 40 bits, word 1 becomes (1 << 8) - 1 =
    // 255.
    if (m_size % 32) *(m_words.end() - 1) = (1u << m_size % 32) - 1;
  }
  void resetAll() { std::fill(m_words.begin(), m_words.end(), 0); }
  bool testBit(int i) const {
    KR_CHECK(i >= 0 && i < m_size);
    return m_words[i / 32] >> i % 32 & 1;
  }
  void setBit(int i, bool value) { (*this)[i] = value; }
  bool operator[](int i) const { return testBit(i); }
  BitReference operator[](int i) {
    KR_CHECK(i >= 0 && i < m_size);
    return {m_words[i / 32], i % 32};
  }

  int numSet() const {
    int count = 0;
    for (std::uint32_t word : m_words) count += std::popcount(word);
    return count;
  }
  bool anySet() const {
    return std::any_of(m_words.begin(), m_words.end(), [](std::uint32_t word) { return word; });
  }

  Bits& operator|=(const Bits& other) {
    KR_CHECK(m_size == other.m_size);
    std::transform(m_words.begin(), m_words.end(), other.m_words.begin(), m_words.begin(),
                   std::bit_or<>());
    return *this;
  }
  bool operator==(const Bits&) const = default;

 protected:
  using Storage::m_size;
  using Storage::m_words;
};

using BitField = Bits<AllocatedBits>;
using BitField32 = Bits<FixedBits<32>>;
using BitField256 = Bits<FixedBits<256>>;

// Grows when a bit beyond its end is set; there it reads as false.
class BitFieldAuto : public BitField {
 public:
  BitFieldAuto() : BitField(0) {}
  explicit BitFieldAuto(int n) : BitField(n) {}

  int maxAvailableBits() const { return m_size; }
  bool testBit(int i) const { return i >= 0 && i < m_size && BitField::testBit(i); }
  // Repeated here because the one in Bits would use its own operator[], which checks the index and
  // does not grow.
  void setBit(int i, bool value) { (*this)[i] = value; }
  bool operator[](int i) const { return testBit(i); }
  // On a non-const object even reading with [] grows the field; testBit() does not.
  BitReference operator[](int i) {
    if (i >= m_size) grow(i + 1);
    return BitField::operator[](i);
  }
  BitFieldAuto& operator|=(const BitFieldAuto& other) {
    if (other.m_size > m_size) grow(other.m_size);
    // The other field may be shorter; words beyond its end keep their bits.
    for (int i = 0; i < other.m_words.size(); ++i) m_words[i] |= other.m_words[i];
    return *this;
  }

 private:
  // Going from 10 to 20 bits keeps the same word, so bits 10 to 19 read as false only because
  // spare bits are kept clear.
  void grow(int n) {
    m_words.setSize((n + 31) / 32);
    m_size = n;
  }
};

}  // namespace krUtil
