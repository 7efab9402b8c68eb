/*
 * Does the bit vector's work on whole words, and recounts the set bits wherever single flips can't
 * keep the count.
 */
#include "krGeom/BitVector.h"

#include <bit>

namespace krGeom {
namespace {

int countBits(const Array<unsigned>& words) {
  int n = 0;
  for (const unsigned word : words) n += std::popcount(word);
  return n;
}

}  // namespace

void BitVector::resize(int n) {
  const bool shrinks = n < m_size;
  m_size = std::max(n, 0);
  m_words.resize(m_size / 32 + (m_size % 32 != 0));
  // Growing needs neither step, as new bits are 0.
  if (shrinks) {
    clearTail();
    m_numSet = countBits(m_words);
  }
}

void BitVector::clearTail() {
  // For 35 bits the mask is 8 - 1 = 7, which keeps the last word's three bits. A multiple of 32
  // has no partial word.
  if (m_size % 32) m_words[m_size / 32] &= bit(m_size) - 1;
}

void BitVector::clearBits() {
  std::fill(m_words.begin(), m_words.end(), 0u);
  m_numSet = 0;
}

BitVector& BitVector::operator|=(const BitVector& other) {
  const int n = std::min(m_words.size(), other.m_words.size());
  for (int i = 0; i < n; ++i) m_words[i] |= other.m_words[i];
  // The last shared word may bring bits from beyond this vector's size.
  clearTail();
  m_numSet = countBits(m_words);
  return *this;
}

}  // namespace krGeom
