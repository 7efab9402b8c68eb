#pragma once

#include <algorithm>
#include <cstdlib>
#include <limits>
#include <memory>
#include <new>

#include "kr/core.h"

namespace kr {

// A growable array that keeps a single element in itself, for lists that seldom have more: then it
// takes no memory of its own, and who has the list has the element at hand. Positions are plain
// pointers, good until an element comes or goes.
template <class T>
class small_vector {
  static_assert(relocatable<T>);

 public:
  small_vector() : m_data(nullptr) {}
  small_vector(const small_vector& other) : small_vector() { *this = other; }
  small_vector& operator=(const small_vector& other) {
    if (this == &other) return *this;
    clear();
    for (const T& value : other) append(value);
    return *this;
  }
  ~small_vector() {
    clear();
    if (isOutside()) std::free(m_data);
  }

  int size() const { return m_size; }
  bool isEmpty() const { return m_size == 0; }

  T* begin() { return isOutside() ? m_data : &m_only; }
  T* end() { return begin() + m_size; }
  const T* begin() const { return isOutside() ? m_data : &m_only; }
  const T* end() const { return begin() + m_size; }
  T& operator[](int i) {
    KR_CHECK(i >= 0 && i < m_size);
    return begin()[i];
  }
  const T& operator[](int i) const {
    KR_CHECK(i >= 0 && i < m_size);
    return begin()[i];
  }
  T& back() { return (*this)[m_size - 1]; }

  void append(T value) {
    if (m_size == m_capacity) grow();
    std::construct_at(end(), std::move(value));
    ++m_size;
  }
  void erase(T* position) {
    KR_CHECK(begin() <= position && position < end());
    std::destroy_at(position);
    relocate(position, position + 1, end() - position - 1);
    --m_size;
  }
  void eraseBack() { erase(end() - 1); }
  void clear() {
    std::destroy(begin(), end());
    m_size = 0;
  }

 private:
  bool isOutside() const { return m_capacity > 1; }

  void grow() {
    constexpr int kFewest = 4, kMost = std::numeric_limits<int>::max();
    if (m_size == kMost) throw std::bad_alloc();
    const int capacity = m_capacity > kMost / 2 ? kMost : std::max(2 * m_capacity, kFewest);
    const std::size_t bytes = capacity * sizeof(T);
    T* const data = static_cast<T*>(reallocate(isOutside() ? m_data : nullptr, bytes));
    if (!isOutside()) relocate(data, &m_only, m_size);
    m_data = data;
    m_capacity = capacity;
  }

  int m_size = 0;
  int m_capacity = 1;
  union {
    T m_only;
    T* m_data;  // for a larger capacity
  };
};

}  // namespace kr
