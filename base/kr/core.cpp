#include "kr/core.h"

#include <cstdio>
#include <cstdlib>
#include <new>

namespace kr {

void checkFailed(const char* file, int line, const char* condition) {
  std::fprintf(stderr, "%s:%d: check failed: %s\n", file, line, condition);
  std::abort();
}

void* reallocate(void* storage, std::size_t bytes) {
  void* moved = std::realloc(storage, bytes);
  if (!moved) throw std::bad_alloc();
  return moved;
}

void* allocateAligned(std::size_t alignment, std::size_t bytes) {
  void* storage = std::aligned_alloc(alignment, (bytes + alignment - 1) / alignment * alignment);
  if (!storage) throw std::bad_alloc();
  return storage;
}

}  // namespace kr
