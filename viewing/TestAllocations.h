#pragma once

#include <cstdlib>
#include <new>

// For tests: counts the allocations of each thread. It replaces operator new in the test program,
// weakly, so that any number of test files may include it. The sanitizers keep their own, and with
// it their checks; there every malloc after startCountingAllocations() is counted.
namespace krViewing {

inline thread_local int sAllocations = 0;

}  // namespace krViewing

#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
extern "C" int __sanitizer_install_malloc_and_free_hooks(void (*)(const volatile void*,
                                                                  std::size_t),
                                                         void (*)(const volatile void*));
inline void startCountingAllocations() {
  [[maybe_unused]] static const int installed = __sanitizer_install_malloc_and_free_hooks(
      [](const volatile void*, std::size_t) { ++krViewing::sAllocations; },
      [](const volatile void*) {});
}
#else
#define KR_COUNTS_ONLY_NEW
inline void startCountingAllocations() {}
[[gnu::weak, gnu::noinline]] void* operator new(std::size_t size) {
  ++krViewing::sAllocations;
  if (void* block = std::malloc(size ? size : 1)) return block;
  throw std::bad_alloc();
}
[[gnu::weak, gnu::noinline]] void operator delete(void* block) noexcept { std::free(block); }
[[gnu::weak, gnu::noinline]] void operator delete(void* block, std::size_t) noexcept {
  std::free(block);
}
#endif
