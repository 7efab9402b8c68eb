#pragma once

#include <iterator>

#include "nq/nq_records.h"

// Rings and chains of records that are linked by `next` and `prev`.

namespace nqi {

// The elements from `first` on, up to null or back to `first`. The current element may be freed
// inside the loop as long as `first` lives until the end.
template <class T>
class Ring {
 public:
  explicit Ring(T* first) : m_first(first) {}
  class iterator {
   public:
    iterator(T* at, T* first) : m_at(at), m_next(at ? at->next : nullptr), m_first(first) {}
    T* operator*() const { return m_at; }
    iterator& operator++() {
      *this = iterator(m_next == m_first ? nullptr : m_next, m_first);
      return *this;
    }
    bool operator==(std::default_sentinel_t) const { return !m_at; }

   private:
    T *m_at, *m_next, *m_first;
  };
  iterator begin() const { return {m_first, m_first}; }
  std::default_sentinel_t end() const { return {}; }

 private:
  T* m_first;
};

// Puts x behind `prev` or else in front of `next`; without both it becomes a ring of one.
template <class T>
void link(T* x, T* next, T* prev) {
  if (prev) {
    next = prev->next ? prev->next : prev;
    if (!prev->prev) prev->prev = x;
  } else if (next) {
    prev = next->prev ? next->prev : next;
    if (!next->next) next->next = x;
  } else {
    next = prev = x;
  }
  x->next = next;
  x->prev = prev;
  next->prev = x;
  prev->next = x;
}

// Takes x out of its ring or chain; it is a ring of one afterwards.
template <class T>
void unlink(T* x) {
  if (x->next && x->next != x && x->next->prev == x) x->next->prev = x->prev;
  if (x->prev && x->prev != x && x->prev->next == x) x->prev->next = x->next;
  x->next = x->prev = x;
}

// Number of elements.
template <class T>
int length(T* first) {
  int n = 0;
  for ([[maybe_unused]] T* x : Ring(first)) ++n;
  return n;
}

// Appends x to the ring that starts at `first`, which may be null.
template <class T>
void append(T*& first, T* x) {
  if (first)
    link(x, first, static_cast<T*>(nullptr));
  else
    link(first = x, static_cast<T*>(nullptr), static_cast<T*>(nullptr));
}

}  // namespace nqi
