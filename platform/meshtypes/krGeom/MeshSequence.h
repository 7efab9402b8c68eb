/*
 * Stores runs of indices end to end in one array, with their lengths in a second. The position of
 * each run is a running sum of the lengths, made on first demand and cached behind an atomic
 * pointer. Resizing, assigning to or destroying the object drops that table, but writing through
 * lengths() does not. Const access may be shared between threads; the changing methods need the
 * object to themselves.
 */
#pragma once

#include <atomic>

#include "kr/vector.h"
#include "krGeom/Array.h"

namespace krGeom {

// Runs of indices: strips, fans, polygons, boundary loops. Callers write the lengths before they
// ask where a run starts; that may then happen on several threads.
template <class T>
class MeshSequenceBase {
 public:
  MeshSequenceBase() = default;
  explicit MeshSequenceBase(const kr::vector<kr::vector<T>>& runs) {
    int total = 0;
    for (const auto& run : runs) total += run.size();
    resize(total, runs.size());
    T* out = indices();
    // Runs {4, 5, 6}, {} and {7} become the indices 4, 5, 6, 7 and the lengths 3, 0, 1.
    for (int i = 0; i < runs.size(); ++i) {
      m_lengths[i] = runs[i].size();
      out = std::copy(runs[i].begin(), runs[i].end(), out);
    }
  }
  // m_starts stays null here: each object deletes its own table, so a copy makes a new one.
  MeshSequenceBase(const MeshSequenceBase& other)
      : m_indices(other.m_indices), m_lengths(other.m_lengths) {}
  MeshSequenceBase& operator=(const MeshSequenceBase& other) {
    dropStarts();
    m_indices = other.m_indices;
    m_lengths = other.m_lengths;
    return *this;
  }
  virtual ~MeshSequenceBase() { dropStarts(); }

  void swap(MeshSequenceBase& other) noexcept {
    m_indices.swap(other.m_indices);
    m_lengths.swap(other.m_lengths);
    m_starts = other.m_starts.exchange(m_starts);
  }

  int size() const { return m_lengths.size(); }  // runs
  int numIndices() const { return m_indices.size(); }
  void resize(int indices, int runs) {  // keeps the old entries of both arrays
    dropStarts();
    m_indices.resize(indices);
    m_lengths.resize(runs);
  }

  T* indices() { return m_indices.data(); }  // both null when empty
  const T* indices() const { return m_indices.data(); }
  int* lengths() { return m_lengths.data(); }
  const int* lengths() const { return m_lengths.data(); }

  int startPosition(int run) const {
    KR_CHECK(run >= 0 && run < size());
    // Acquire pairs with the exchange in makeStarts, so a thread that sees the pointer also sees
    // the filled entries.
    const int* starts = m_starts.load(std::memory_order_acquire);
    return (starts ? starts : makeStarts())[run];
  }
  const T* start(int run) const { return indices() + startPosition(run); }

 private:
  const int* makeStarts() const {
    int* starts = new int[size()];
    int position = 0;
    for (int i = 0; i < size(); ++i) {
      starts[i] = position;
      position += m_lengths[i];
    }
    int* other = nullptr;
    // On failure the exchange puts the winner's table into other. All threads thus return the same
    // table, and the loser frees its own.
    if (m_starts.compare_exchange_strong(other, starts)) return starts;
    delete[] starts;  // another thread was first
    return other;
  }
  void dropStarts() { delete[] m_starts.exchange(nullptr, std::memory_order_relaxed); }

  Array<T> m_indices;
  Array<int> m_lengths;
  mutable std::atomic<int*> m_starts = nullptr;
};

class MeshSequence : public MeshSequenceBase<int> {
 public:
  using MeshSequenceBase::MeshSequenceBase;
};

class MeshSequenceShort : public MeshSequenceBase<unsigned short> {
 public:
  using MeshSequenceBase::MeshSequenceBase;
};

}  // namespace krGeom
