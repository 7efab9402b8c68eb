#pragma once

#include <tbb/parallel_for.h>

#include <cstddef>

#ifdef __SANITIZE_THREAD__
#include <sanitizer/tsan_interface.h>
#endif

namespace zbq {

// For the check for races, which can't see how the scheduler hands work from thread to thread: all
// that came before release() at a place is there after acquire() at it.
#ifdef __SANITIZE_THREAD__
inline void release(const char& place) { __tsan_release(const_cast<char*>(&place)); }
inline void acquire(const char& place) { __tsan_acquire(const_cast<char*>(&place)); }
#else
inline void release(const char&) {}
inline void acquire(const char&) {}
#endif

// Calls work(i) for each i below `count`, several at once.
template <class Work>
void inParallel(std::size_t count, const Work& work) {
  const char start = 0, end = 0;
  release(start);
  tbb::parallel_for(
      std::size_t(0), count,
      [&](std::size_t i) {
        acquire(start);
        work(i);
        release(end);
      },
      tbb::simple_partitioner());
  acquire(end);
}

}  // namespace zbq
