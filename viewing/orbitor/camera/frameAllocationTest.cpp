#include <gtest/gtest.h>

#include <cstdlib>
#include <new>

#include "viewing/orbitor/testing/TestHost.h"

namespace {
thread_local long sAllocations = 0;
}

// The sanitizers keep their own operator new, and with it their checks.
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
extern "C" int __sanitizer_install_malloc_and_free_hooks(void (*)(const volatile void*,
                                                                  std::size_t),
                                                         void (*)(const volatile void*));
static void countAllocations() {
  __sanitizer_install_malloc_and_free_hooks(
      [](const volatile void*, std::size_t) { ++sAllocations; }, [](const volatile void*) {});
}
#else
static void countAllocations() {}
[[gnu::noinline]] void* operator new(std::size_t size) {
  ++sAllocations;
  if (void* memory = std::malloc(size ? size : 1)) return memory;
  throw std::bad_alloc();
}
[[gnu::noinline]] void operator delete(void* memory) noexcept { std::free(memory); }
[[gnu::noinline]] void operator delete(void* memory, std::size_t) noexcept { std::free(memory); }
#endif

namespace Orbitor {
namespace {

TEST(CameraOperations, AFrameAllocatesNothing) {
  countAllocations();
  TestHost host;
  const long atFirst = sAllocations;
  for (int type = 0; type < kOperationTypeCount; ++type) {
    host.BeginOperation(OperationType{type}, 0, 0);
    host.BeginShot(ViewAlignShotParameters{{true}, 9});
    const long before = sAllocations;
    for (int x = 0; x < 50; ++x) {
      host.UpdateOperationParams(x, x / 2, OperationType{type});
      host.Frame();
    }
    EXPECT_EQ(sAllocations - before, 0) << type;
    host.EndOperation(OperationType{type});
  }
  EXPECT_GT(sAllocations, atFirst);  // they are counted
}

}  // namespace
}  // namespace Orbitor
