#include "kr/core.h"

#include <sys/mman.h>
#include <unistd.h>

#include <atomic>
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

constexpr std::size_t kWorthLargePages = 8 << 20;  // four of them

std::uintptr_t addressOf(const void* place) { return reinterpret_cast<std::uintptr_t>(place); }

void askForLargePages(void* storage, std::size_t bytes) {
  constexpr std::size_t kPage = 4096;
  const std::size_t before = addressOf(storage) % kPage;
  madvise(static_cast<char*>(storage) - before, before + bytes, MADV_HUGEPAGE);
}

std::uintptr_t endOfHeap() { return addressOf(sbrk(0)); }

// The end of the heap as it was last seen to, and from where on this is due again.
constinit std::atomic<std::uintptr_t> sHeapEnd = 0, sNextStep = 0;

// The heap of malloc grows in small steps, which get small pages. But from the first time on that a
// block of nearly 32 MB was freed, it also holds blocks of that size. So one that is taken for a
// moment makes it grow by as much, and the pages can be asked for before anything lies there.
// What a host has set by mallopt holds; else malloc now keeps up to 64 MB for each thread, as it
// does wherever a viewer has been opened.
void prepareHeap(std::uintptr_t place) {
  constexpr std::size_t kLargest = (32 << 20) - (64 << 10);  // larger ones never lie in the heap
  const bool isFirst = sNextStep.exchange(place + kWorthLargePages) == 0;
  if (isFirst) return;  // small programs never come to the next step
  for (int i = 0; i < 2; ++i) {
    void* volatile block = std::malloc(kLargest);
    const std::uintptr_t end = addressOf(block) + kLargest;
    const bool isInHeap = block && end <= endOfHeap();
    if (isInHeap) {
      askForLargePages(block, kLargest);
      sHeapEnd = endOfHeap();
      if (end > place + 2 * kWorthLargePages) sNextStep = end - kWorthLargePages;  // not in a gap
    }
    std::free(block);
    if (isInHeap) return;
  }
}

void watchHeap(std::uintptr_t place) {
  const std::uintptr_t end = endOfHeap();
  if (end < sHeapEnd.load(std::memory_order_relaxed)) {  // the system got back what was free there
    sHeapEnd = end;
    sNextStep = end - kWorthLargePages;
  }
  if (place >= sNextStep.load(std::memory_order_relaxed) && place < end) prepareHeap(place);
}

// Touching fresh memory page by page costs more than most work on it: sees to large pages.
void* withLargePages(void* storage, std::size_t bytes) {
  if (bytes >= kWorthLargePages) askForLargePages(storage, bytes);
  watchHeap(addressOf(storage));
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
