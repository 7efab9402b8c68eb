#pragma once

#include <cstddef>
#include <new>

namespace kr {

// Base of objects that are made in great numbers. Those of one size lie side by side, since who
// goes over the parts of a large scene mostly waits for their memory. Any thread may delete them.
// What no object needs any more goes back to the system.
class SmallObject {
 public:
  static void* operator new(std::size_t size);
  static void operator delete(void* object, std::size_t size) noexcept;

  static void* operator new(std::size_t, void* place) noexcept { return place; }
  static void operator delete(void*, void*) noexcept {}

  // Those that need more than the usual alignment lie apart.
  static void* operator new(std::size_t size, std::align_val_t alignment) {
    return ::operator new(size, alignment);
  }
  static void operator delete(void* object, std::size_t size, std::align_val_t alignment) noexcept {
    ::operator delete(object, size, alignment);
  }
};

}  // namespace kr
