#pragma once

#include <cstddef>

namespace kr {

// Asks for the memory of an object, or of none, so that it is there when it is read soon. That pays
// in walks over more than the processor's caches hold, if the next steps are known; measure it.
// Compilers drop calls of functions that do nothing else, so it has to be part of its caller.
template <class T>
[[gnu::always_inline]] inline void fetch(const T* object) {
  constexpr std::size_t kLine = 64;
  const char* const begin = reinterpret_cast<const char*>(object);
  for (std::size_t i = 0; i < sizeof(T); i += kLine) __builtin_prefetch(begin + i);
  if constexpr (sizeof(T) > alignof(T)) __builtin_prefetch(begin + sizeof(T) - 1);
}

}  // namespace kr
