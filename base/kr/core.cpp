#include "kr/core.h"

#include <sys/mman.h>

#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <new>

namespace kr {

void checkFailed(const char* file, int line, const char* condition) {
  std::fprintf(stderr, "%s:%d: check failed: %s\n", file, line, condition);
  std::abort();
}

namespace {

// Touching fresh memory page by page costs more than most work on it: asks for large pages, where a
// block has at least four of them.
void* withLargePages(void* storage, std::size_t bytes) {
  constexpr std::size_t kWorthLargePages = 8 << 20, kPage = 4096;
  if (bytes < kWorthLargePages) return storage;
  const std::size_t before = reinterpret_cast<std::uintptr_t>(storage) % kPage;
  madvise(static_cast<char*>(storage) - before, before + bytes, MADV_HUGEPAGE);
  return storage;
}

}  // namespace

void* reallocate(void* storage, std::size_t bytes) {
  void* moved = std::realloc(storage, bytes);
  if (!moved) throw std::bad_alloc();
  return withLargePages(moved, bytes);
}

void* allocateAligned(std::size_t alignment, std::size_t bytes) {
  void* storage = std::aligned_alloc(alignment, (bytes + alignment - 1) / alignment * alignment);
  if (!storage) throw std::bad_alloc();
  return withLargePages(storage, bytes);
}

}  // namespace kr
