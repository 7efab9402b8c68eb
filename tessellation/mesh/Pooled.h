#pragma once

#include <cstddef>
#include <new>

#include "kr/BlockAllocator.h"
#include "kr/ReferenceCount.h"
#include "kr/theOnly.h"
#include "krThread/Mutex.h"

namespace krTess {

// Base of a final counted class T whose objects come from a pool of its own, which all threads
// share.
template <class T>
class Pooled : public kr::ReferenceCount {
 public:
  static void* operator new(std::size_t size) {
    if (size != sizeof(T)) throw std::bad_alloc();
    const krThread::Lock lock(pool().mutex);
    return pool().allocator.alloc();
  }
  static void operator delete(void* object) {
    const krThread::Lock lock(pool().mutex);
    pool().allocator.free(object);
  }
  static int numAllocated() {
    const krThread::Lock lock(pool().mutex);
    return pool().allocator.numAllocated();
  }

 private:
  struct Pool {
    static constexpr int kNodesPerBlock = 100;
    kr::BlockAllocator allocator{sizeof(T), kNodesPerBlock};
    krThread::Mutex mutex;
  };

  static Pool& pool() { return kr::theOnly<Pool>(); }
};

}  // namespace krTess
