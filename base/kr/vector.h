/*
 * A growable array that keeps raw storage and constructs elements in it one by one, so places past
 * m_size hold no objects. Whatever adds elements first calls enlarge, which settles the new
 * capacity and leaves the move of the storage to setCapacity. That ends the life of pointers and
 * references into the array, so methods that take a value or range which may lie in it copy that
 * first or find it again afterwards. Sizes are ints, and a request beyond their range throws
 * std::bad_alloc.
 */
#pragma once

#include <algorithm>
#include <concepts>
#include <cstdlib>
#include <initializer_list>
#include <iterator>
#include <limits>
#include <new>

#include "kr/core.h"

namespace kr {

// A growable array. Positions are plain pointers, valid until the storage grows.
template <class T>
class vector {
 public:
  using value_type = T;
  using size_type = int;
  using difference_type = std::ptrdiff_t;
  using reference = T&;
  using const_reference = const T&;
  using iterator = T*;
  using const_iterator = const T*;

  vector() = default;
  explicit vector(int n) : vector() { setSize(n); }
  vector(int n, const T& value) : vector() { setSize(n, value); }
  vector(std::initializer_list<T> values) : vector() {
    insert(m_data, values.begin(), values.end());
  }
  // Delegating makes the object complete, so the destructor frees the storage if a copy throws.
  vector(const vector& other) : vector() { append(other); }
  vector(vector&& other) noexcept { swap(other); }
  ~vector() { freeStorage(); }

  vector& operator=(const vector& other) {
    copy(other);
    return *this;
  }
  vector& operator=(vector&& other) noexcept {
    vector(std::move(other)).swap(*this);
    return *this;
  }
  void copy(const vector& other) {
    // Without this, clear() would destroy the elements that are to be copied.
    if (this == &other) return;
    clear();
    append(other);
  }
  void swap(vector& other) noexcept {
    std::swap(m_data, other.m_data);
    std::swap(m_size, other.m_size);
    std::swap(m_capacity, other.m_capacity);
  }

  int size() const { return m_size; }
  bool isEmpty() const { return m_size == 0; }
  int capacity() const { return m_capacity; }

  T* data() { return m_data; }
  const T* data() const { return m_data; }
  iterator begin() { return m_data; }
  iterator end() { return m_data + m_size; }
  const_iterator begin() const { return m_data; }
  const_iterator end() const { return m_data + m_size; }

  T& operator[](int i) {
    KR_CHECK(i >= 0 && i < m_size);
    return m_data[i];
  }
  const T& operator[](int i) const {
    KR_CHECK(i >= 0 && i < m_size);
    return m_data[i];
  }
  T& front() { return (*this)[0]; }
  const T& front() const { return (*this)[0]; }
  // In an empty vector the index is -1, which the check refuses.
  T& back() { return (*this)[m_size - 1]; }
  const T& back() const { return (*this)[m_size - 1]; }

  void append(const T& value) {
    // The value may be an element of this vector, so it is copied before growing moves the
    // storage.
    if (m_size == m_capacity) return appendGrowing(T(value));
    std::construct_at(m_data + m_size, value);
    // Counted only once it is constructed, so a copy that throws leaves the vector as it was.
    ++m_size;
  }
  void append(T&& value) {
    if (m_size == m_capacity) return appendGrowing(T(std::move(value)));
    std::construct_at(m_data + m_size, std::move(value));
    ++m_size;
  }
  void append(const vector& other) {
    // Taken first, as the size rises during the copying if the other is this one.
    const int n = other.m_size;
    enlarge(n);
    copyToEnd(other.m_data, n);  // read after growing, as the other may be this one
  }
  T* appendAndReturnPtr() {
    if (m_size == m_capacity) enlarge(1);
    T* element = ::new (static_cast<void*>(m_data + m_size)) T();
    ++m_size;
    return element;
  }
  void appendAndAssignPtr(T pointer) requires std::is_pointer_v<T> { append(pointer); }

  iterator insert(const_iterator position, const T& value) {
    // The value may lie in the part that openGap moves. A copy that throws also does so before
    // there is a gap.
    T element(value);
    T* gap = openGap(position, 1);
    std::construct_at(gap, std::move(element));
    return gap;
  }
  template <std::forward_iterator Iterator>
  iterator insert(const_iterator position, Iterator first, Iterator last) {
    const auto n = std::ranges::distance(first, last);
    // Only iterators that convert to pointers are checked for a range inside this vector. Such a
    // range is copied out first, because growing would leave its pointers behind. The function
    // objects order pointers of unrelated arrays too, which the plain operators don't promise.
    if constexpr (std::is_convertible_v<Iterator, const T*>) {
      if (n && std::less_equal<const T*>()(m_data, first) &&
          std::less<const T*>()(first, m_data + m_size)) {
        const vector own = copyOf(first, n);
        return insert(position, own.begin(), own.end());
      }
    }
    // An index, since the position is no longer valid after growing.
    const int at = static_cast<int>(position - m_data), size = m_size;
    enlarge(n);
    for (; first != last; ++first) {  // behind the last one, so that a throwing copy harms nothing
      std::construct_at(m_data + m_size, *first);
      ++m_size;
    }
    // Brings the new elements from the end to their place: x, y inserted at 1 into a, b, c gives
    // a, b, c, x, y and then a, x, y, b, c.
    if (at < size) std::rotate(m_data + at, m_data + size, m_data + m_size);
    return m_data + at;
  }

  iterator erase(const_iterator position) { return erase(position, position + 1); }
  iterator erase(const_iterator first, const_iterator last) {
    KR_CHECK(m_data <= first && first <= last && last <= end());
    T* to = m_data + (first - m_data);
    T* from = m_data + (last - m_data);
    if (to == from) return to;
    // relocate() fills places without objects, so the erased elements are destroyed before the
    // rest moves down.
    std::destroy(to, from);
    relocate(to, from, end() - from);
    m_size -= static_cast<int>(from - to);
    return to;
  }
  void eraseBack() {
    KR_CHECK(m_size > 0);
    std::destroy_at(m_data + --m_size);
  }

  // Keeps what fits. New elements are value-initialised, copies of a value, or made by init(T*)
  // at the address that it is given.
  void setSize(int n) {
    setSize(n, [](T* element) { ::new (static_cast<void*>(element)) T(); });
  }
  void setSize(int n, const T& value) {
    // Without growing, a value inside this vector stays where it is; otherwise it needs the copy
    // below.
    if (n <= m_capacity) return resize(n, [&](T* p) { std::construct_at(p, value); });
    const T own(value);
    resize(n, [&](T* p) { std::construct_at(p, own); });
  }
  template <std::invocable<T*> Init>
  void setSize(int n, Init init) {
    resize(n, init);
  }

  void reserve(int n) {
    // An empty vector without storage gets exactly n places; others may get more, such as 64 for
    // 33 when they have 32.
    if (n > m_capacity) enlarge(n - m_size);
  }
  // Keeps the storage for new elements; freeStorage() gives it back.
  void clear() {
    std::destroy_n(m_data, m_size);
    m_size = 0;
  }
  void freeStorage() {
    clear();
    std::free(m_data);
    m_data = nullptr;
    m_capacity = 0;
  }

  friend bool operator==(const vector& a, const vector& b) {
    return std::equal(a.begin(), a.end(), b.begin(), b.end());
  }

 private:
  // The parameter already owns the value, so the storage may move before it is used.
  [[gnu::noinline]] void appendGrowing(T value) {
    enlarge(1);
    std::construct_at(m_data + m_size, std::move(value));
    ++m_size;
  }

  // Makes room for n more elements; growing step by step costs a constant time for each.
  void enlarge(std::ptrdiff_t n) {
    constexpr int kMost = std::numeric_limits<int>::max();
    if (n <= m_capacity - m_size) return;
    // Compared by subtraction, since adding n to the size could overflow an int.
    if (n > kMost - m_size) throw std::bad_alloc();
    // Capacities go 8, 16, 24, 32, 64 and so on, or straight to what is needed if that is more.
    // The product is taken in 64 bits and then limited to the largest int.
    const std::int64_t grown = m_capacity < 32 ? m_capacity + 8 : m_capacity * std::int64_t{2};
    const int needed = m_size + static_cast<int>(n);
    // A single request is taken at its word: many vectors get their size once.
    setCapacity(m_capacity || n == 1
                    ? static_cast<int>(std::clamp<std::int64_t>(grown, needed, kMost))
                    : needed);
  }
  void setCapacity(int n) {
    const std::size_t bytes = n * sizeof(T);
    constexpr bool kOverAligned = alignof(T) > alignof(std::max_align_t);
    // Relocatable elements may move as bytes, so the block can be resized as a whole. Over-aligned
    // ones can't take this way, because reallocation doesn't promise their alignment.
    if constexpr (relocatable<T> && !kOverAligned) {
      m_data = static_cast<T*>(reallocate(m_data, bytes));
    } else {
      T* data = static_cast<T*>(kOverAligned ? allocateAligned(alignof(T), bytes)
                                             : reallocate(nullptr, bytes));
      relocate(data, m_data, m_size);
      // Frees blocks of both kinds, so allocateAligned must give memory that std::free accepts.
      // The old elements are gone already: relocate() leaves no objects behind.
      std::free(m_data);
      m_data = data;
    }
    m_capacity = n;
  }

  void copyToEnd(const T* from, int n) {
    if constexpr (std::is_trivially_copyable_v<T>) {
      // An empty vector may have a null pointer here, which memcpy must not get even for zero
      // bytes.
      if (n) std::memcpy(static_cast<void*>(m_data + m_size), from, n * sizeof(T));
      m_size += n;
    } else {
      // The size rises with each element, so after a copy that throws the destructor finds just
      // the finished ones.
      for (int i = 0; i < n; ++i, ++m_size) std::construct_at(m_data + m_size, from[i]);
    }
  }
  static vector copyOf(const T* from, std::ptrdiff_t n) {
    vector copy;
    copy.enlarge(n);
    copy.copyToEnd(from, static_cast<int>(n));
    return copy;
  }
  // The gap is counted in the size but holds no objects, so the caller must fill it before
  // anything can throw.
  T* openGap(const_iterator position, int n) {
    const std::ptrdiff_t at = position - m_data;
    KR_CHECK(at >= 0 && at <= m_size);
    enlarge(n);
    // The ranges overlap when more elements follow than the gap has places; erase() has the same
    // in the other direction.
    relocate(m_data + at + n, m_data + at, m_size - at);
    m_size += n;
    return m_data + at;
  }
  template <class Init>
  void resize(int n, const Init& init) {
    KR_CHECK(n >= 0);
    // After shrinking, the steps below do nothing.
    if (n < m_size) {
      std::destroy(m_data + n, m_data + m_size);
      m_size = n;
    }
    enlarge(n - m_size);
    for (; m_size < n; ++m_size) init(m_data + m_size);
  }

  T* m_data = nullptr;
  int m_size = 0;
  int m_capacity = 0;
};

// The members hold no address of the vector itself, so its bytes can be moved elsewhere.
template <class T>
inline constexpr bool relocatable<vector<T>> = true;

}  // namespace kr
