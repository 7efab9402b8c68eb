#pragma once

#include <memory>
#include <new>

#include "nq/nq_records.h"

namespace nqi {

// Zeroed memory through the host's hooks.
template <class T>
T* allocate(size_t n = 1) {
  void* block = nq_al_mem(sizeof(T) * n);
  if (!block) throw std::bad_alloc();
  return static_cast<T*>(block);
}
template <class T>
void release(T* block, size_t n = 1) {
  if (block) nq_dal_mem(&block, sizeof(T) * n);
}

// A new record with rings and forms as nq_create leaves them, links to itself.
template <class T>
T* create(int kind) {
  return static_cast<T*>(nq_create(kind));
}

// The chain of blocks behind `store` of a spline or surface.
struct StoreBlock {
  StoreBlock* next;
  size_t bytes;
};
void* storeAllocate(void** store, size_t bytes);
void storeRelease(void** store);
template <class T>
T* storeAllocate(void** store, size_t n) {
  return static_cast<T*>(storeAllocate(store, sizeof(T) * n));
}

// Everything that building a spline or surface needs, in one block: nodes, then numbers. One number
// more than asked for is there, so that points can be read four values at a time.
template <class Node>
Node* storeAllocate(void** store, size_t nodes, size_t numbers, double** first) {
  auto* node = static_cast<Node*>(
      storeAllocate(store, sizeof(Node) * nodes + sizeof(double) * (numbers + 1)));
  *first = reinterpret_cast<double*>(node + nodes);
  return node;
}

// Room for doubles on the stack, on the heap when more than N are needed.
template <int N>
class Scratch {
 public:
  explicit Scratch(int n) : m_heap(n > N ? new double[n] : nullptr) {}
  operator double*() { return m_heap ? m_heap.get() : m_fixed; }

 private:
  double m_fixed[N];
  std::unique_ptr<double[]> m_heap;
};

}  // namespace nqi
