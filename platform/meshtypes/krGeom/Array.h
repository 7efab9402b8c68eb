#pragma once

#include <algorithm>
#include <climits>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <new>
#include <type_traits>
#include <utility>

#include "kr/core.h"

namespace krGeom {

// A flat array of plain records. It starts on a 16-byte boundary and has a spare float behind the
// last element, so that three floats can be read as four. New elements are zero, or what their
// default constructor makes of them.
template <class T>
class Array {
  static_assert(std::is_trivially_copyable_v<T> && std::is_trivially_destructible_v<T>);

 public:
  using value_type = T;

  Array() = default;
  explicit Array(int n) { resize(n); }
  Array(const Array& other) { *this = other; }
  Array(Array&& other) noexcept { swap(other); }
  ~Array() { std::free(m_data); }

  Array& operator=(const Array& other) {
    if (this != &other) assign(other.m_data, other.m_size);
    return *this;
  }
  Array& operator=(Array&& other) noexcept {
    Array(std::move(other)).swap(*this);
    return *this;
  }
  void swap(Array& other) noexcept {
    std::swap(m_data, other.m_data);
    std::swap(m_size, other.m_size);
    std::swap(m_capacity, other.m_capacity);
  }

  int size() const { return m_size; }
  T* data() { return m_data; }  // null when empty
  const T* data() const { return m_data; }
  T* begin() { return m_data; }
  T* end() { return m_data + m_size; }
  const T* begin() const { return m_data; }
  const T* end() const { return m_data + m_size; }
  T& operator[](int i) {
    KR_CHECK(i >= 0 && i < m_size);
    return m_data[i];
  }
  const T& operator[](int i) const {
    KR_CHECK(i >= 0 && i < m_size);
    return m_data[i];
  }

  // Keeps the first elements. Growing from nothing takes exactly n, growing on at least doubles the
  // storage, falling below a quarter gives memory back.
  void resize(int n) {
    n = std::max(n, 0);
    if (!m_data && n > 0 && std::is_trivially_default_constructible_v<T>) {
      m_data = static_cast<T*>(std::calloc(1, numBytes(n)));  // fresh pages are zero already
      if (!m_data) throw std::bad_alloc();
      m_capacity = m_size = n;
      return;
    }
    if (n > m_capacity) {
      setCapacity(int(std::clamp<long>(2L * m_capacity, n, INT_MAX)));
    }
    const bool grows = n > m_size;
    if (grows) std::uninitialized_value_construct(m_data + m_size, m_data + n);
    m_size = n;
    if (!grows && n < m_capacity / 4.0) setCapacity(n);
  }
  void clear() { resize(0); }
  void reserve(int n) {  // room to grow without moving
    if (n > m_capacity) setCapacity(n);
  }

  // Replaces everything by n elements, which may lie in this array.
  void assign(const T* elements, int n) {
    n = std::max(n, 0);
    if (n > m_capacity) {
      Array fresh;
      fresh.setCapacity(n);
      std::memcpy(static_cast<void*>(fresh.m_data), elements, n * sizeof(T));
      fresh.m_size = n;
      swap(fresh);
      return;
    }
    if (n > 0) std::memmove(static_cast<void*>(m_data), elements, n * sizeof(T));
    m_size = n;
    if (n < m_capacity / 4.0) setCapacity(n);
  }

  void append(const T& element) {
    const T copy = element;
    if (m_size == m_capacity)
      resize(m_size + 1);
    else
      ++m_size;
    m_data[m_size - 1] = copy;
  }

 private:
  static std::size_t numBytes(int n) { return n * sizeof(T) + sizeof(float); }

  void setCapacity(int n) {
    if (n == 0) {
      std::free(m_data);
      m_data = nullptr;
    } else {
      m_data = static_cast<T*>(kr::reallocate(m_data, numBytes(n)));
    }
    m_capacity = n;
  }

  T* m_data = nullptr;
  int m_size = 0;
  int m_capacity = 0;
};

}  // namespace krGeom

template <class T>
inline constexpr bool kr::relocatable<krGeom::Array<T>> = true;
