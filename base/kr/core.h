#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>
#include <memory>
#include <type_traits>
#include <utility>

// KR_CHECK(condition) guards against mistakes of the caller: it prints file, line and condition
// and aborts. Only debug and sanitizer builds, which define KR_CHECKED, evaluate it.
#ifdef KR_CHECKED
#define KR_CHECK(...) ((__VA_ARGS__) ? void() : ::kr::checkFailed(__FILE__, __LINE__, #__VA_ARGS__))
#else
#define KR_CHECK(...) void(sizeof(!(__VA_ARGS__)))
#endif

namespace kr {

[[noreturn]] void checkFailed(const char* file, int line, const char* condition);

// Whether an object may be moved to another place by copying its bytes. Specialise it to true,
// beside the type, for types that own storage but hold no pointer into themselves.
template <class T>
inline constexpr bool relocatable = std::is_trivially_copyable_v<T>;

// realloc and aligned_alloc that throw std::bad_alloc; both kinds are freed with std::free.
void* reallocate(void* storage, std::size_t bytes);
void* allocateAligned(std::size_t alignment, std::size_t bytes);

// Moves n objects to other storage, which may overlap; no objects stay behind.
template <class T>
void relocate(T* to, T* from, std::ptrdiff_t n) {
  if constexpr (relocatable<T>) {
    if (n > 0) std::memmove(static_cast<void*>(to), static_cast<const void*>(from), n * sizeof(T));
  } else {
    const bool up = to > from;  // then the last one has to go first
    for (std::ptrdiff_t i = 0; i < n; ++i) {
      const std::ptrdiff_t k = up ? n - 1 - i : i;
      std::construct_at(to + k, std::move(from[k]));
      std::destroy_at(from + k);
    }
  }
}

}  // namespace kr
