/*
 * Converts numbers between little-endian and the host's byte order, or leaves them alone where
 * both are the same. Swapping twice restores a value, so the same call serves for reading and
 * writing.
 */
#pragma once

#include <bit>

namespace krOS {

enum Bytesex { kLittleEndian, kBigEndian };

constexpr Bytesex getBytesex() {
  return std::endian::native == std::endian::little ? kLittleEndian : kBigEndian;
}

// Between little-endian and the host's byte order.
constexpr short swapLittle(short value) {
  return getBytesex() == kLittleEndian ? value : static_cast<short>(__builtin_bswap16(value));
}
constexpr int swapLittle(int value) {
  return getBytesex() == kLittleEndian ? value : static_cast<int>(__builtin_bswap32(value));
}
inline void swapLittle(float* values, int n) {
  if (getBytesex() == kLittleEndian) return;
  // Swaps the bits as an integer, since converting the number would change them.
  for (int i = 0; i < n; ++i)
    values[i] = std::bit_cast<float>(__builtin_bswap32(std::bit_cast<unsigned int>(values[i])));
}

}  // namespace krOS
