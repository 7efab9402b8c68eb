#pragma once

#include <cstddef>

namespace QVR::Objects {

// Asks for the memory of an object, or of none, so that it is there when it is read soon.
template <class T>
void fetch(const T* object) {
  constexpr std::size_t kLine = 64;
  const char* const begin = reinterpret_cast<const char*>(object);
  for (std::size_t i = 0; i < sizeof(T); i += kLine) __builtin_prefetch(begin + i);
  __builtin_prefetch(begin + sizeof(T) - 1);
}

}  // namespace QVR::Objects
