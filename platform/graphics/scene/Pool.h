#pragma once

#include <memory>
#include <vector>

#include "QVR/Scene.h"

namespace QVR::Graphics {

// Iterators that wait to be used again, so that a frame allocates none. They belong to the thread
// that draws.
template <class Iterator>
class Pool {
 public:
  static Iterator* Take() {
    auto& free = Free();
    if (free.empty()) return new Iterator;
    Iterator* iterator = free.back().release();
    free.pop_back();
    return iterator;
  }
  static void GiveBack(Iterator* iterator) { Free().emplace_back(iterator); }

 private:
  static std::vector<std::unique_ptr<Iterator>>& Free() {
    thread_local std::vector<std::unique_ptr<Iterator>> sFree;
    return sFree;
  }
};

}  // namespace QVR::Graphics
