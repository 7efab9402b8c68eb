#pragma once

#include <cstdint>

#include "zbq/math.h"

namespace zbq {

// The random numbers of one pixel in one pass. Draw number n of all passes together is a scrambled
// Sobol sequence, which fills the square far more evenly than independent numbers: after Burley,
// "Practical Hash-based Owen Scrambling" (2020).
class Random {
 public:
  Random() = default;
  Random(std::uint32_t x, std::uint32_t y, std::uint32_t pass)
      : m_pixel(hash(x + hash(y))), m_pass(reversed(pass)) {}

  Vec2f next2D() {  // both in [0, 1)
    const std::uint32_t seed = hash(m_pixel + 0x9E3779B9u * m_draw++);
    const std::uint32_t index = reversed(scrambled(m_pass, seed));
    return {toUnit(scrambled(index, hash(seed + 1))),
            toUnit(scrambled(pascal(index), hash(seed + 2)))};
  }
  float next() { return next2D().x; }

 private:
  static std::uint32_t hash(std::uint32_t x) {
    x ^= x >> 16;
    x *= 0x7FEB352Du;
    x ^= x >> 15;
    x *= 0x846CA68Bu;
    return x ^ x >> 16;
  }

  static std::uint32_t reversed(std::uint32_t x) {
    x = __builtin_bswap32(x);
    x = (x & 0x0F0F0F0F) << 4 | (x >> 4 & 0x0F0F0F0F);
    x = (x & 0x33333333) << 2 | (x >> 2 & 0x33333333);
    return (x & 0x55555555) << 1 | (x >> 1 & 0x55555555);
  }

  // Each bit is flipped or not depending on the bits below it: Owen's scrambling of the reversed
  // number.
  static std::uint32_t scrambled(std::uint32_t x, std::uint32_t seed) {
    x ^= x * 0x3D20ADEAu;
    x += seed;
    x *= seed >> 16 | 1;
    x ^= x * 0x05526C56u;
    return x ^ x * 0x53A22864u;
  }

  // The second Sobol dimension, reversed: bit r of the result adds up the bits of x whose numbers
  // hold all the bits of r.
  static std::uint32_t pascal(std::uint32_t x) {
    x ^= x >> 16;
    x ^= x >> 8 & 0x00FF00FF;
    x ^= x >> 4 & 0x0F0F0F0F;
    x ^= x >> 2 & 0x33333333;
    return x ^ (x >> 1 & 0x55555555);
  }

  static float toUnit(std::uint32_t x) { return (reversed(x) >> 8) * (1 / 16777216.f); }

  std::uint32_t m_pixel = 0, m_pass = 0, m_draw = 0;
};

}  // namespace zbq
