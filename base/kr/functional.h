#pragma once

#include <bit>
#include <cstdint>
#include <functional>
#include <type_traits>

namespace kr {

template <class T>
struct less {
  bool operator()(const T& a, const T& b) const { return a < b; }
};

template <class T>
struct less<T*> : std::less<T*> {};  // by address, also for pointers into different arrays

template <class T>
struct equal_to {
  bool operator()(const T& a, const T& b) const { return a == b; }
};

// hash<T>()(value) is an unsigned int that is the same in every run (but for addresses).
// Specialise it for other key types.
template <class T>
struct hash;

// Multiples of the golden ratio lie far apart, so small numbers side by side do not collide.
inline unsigned combineHashes(unsigned a, unsigned b) { return a * 0x9E3779B1u + b; }

template <class T>
requires(std::is_integral_v<T> || std::is_enum_v<T>) struct hash<T> {
  unsigned operator()(T value) const {
    const auto bits = static_cast<std::uint64_t>(value);
    if constexpr (sizeof(T) <= 4) return static_cast<unsigned>(bits);
    return combineHashes(static_cast<unsigned>(bits >> 32), static_cast<unsigned>(bits));
  }
};

template <class T>
struct hash<T*> {
  unsigned operator()(const T* pointer) const {
    return hash<std::uintptr_t>()(reinterpret_cast<std::uintptr_t>(pointer) >> 3);
  }
};

template <>
struct hash<double> {
  unsigned operator()(double value) const {  // + 0.0 turns -0.0, which equals 0.0, into it
    return hash<std::uint64_t>()(std::bit_cast<std::uint64_t>(value + 0.0));
  }
};

template <>
struct hash<float> : hash<double> {};

}  // namespace kr
