#pragma once

#include "krGeom/Array.h"

namespace krGeom {

// Bits in 32-bit words: bit b is bit b mod 32 of word b / 32. Bits past the last one are 0.
class BitVector {
 public:
  BitVector() = default;
  explicit BitVector(int n) { resize(n); }

  void resize(int n);  // keeps the bits below n, new ones are clear
  int size() const { return m_size; }
  int numSet() const { return m_numSet; }

  bool isBitSet(int b) const {
    return unsigned(b) < unsigned(m_size) && (m_words[b >> 5] & bit(b));
  }
  void setBit(int b) {
    if (!isBitSet(b)) flipBit(b);
  }
  void clearBit(int b) {
    if (isBitSet(b)) flipBit(b);
  }
  void flipBit(int b) {
    KR_CHECK(b >= 0 && b < m_size);
    m_words[b >> 5] ^= bit(b);
    m_numSet += m_words[b >> 5] & bit(b) ? 1 : -1;
  }
  void clearBits();

  // Over the bits that this vector has; the other may be shorter or longer.
  BitVector& operator|=(const BitVector& other);

  const unsigned* words() const { return m_words.data(); }
  void swap(BitVector& other) noexcept {
    m_words.swap(other.m_words);
    std::swap(m_size, other.m_size);
    std::swap(m_numSet, other.m_numSet);
  }

 private:
  static unsigned bit(int b) { return 1u << (b & 31); }
  void clearTail();

  Array<unsigned> m_words;
  int m_size = 0;
  int m_numSet = 0;
};

}  // namespace krGeom

template <>
inline constexpr bool kr::relocatable<krGeom::BitVector> = true;
