#pragma once

#include <algorithm>
#include <functional>
#include <numeric>
#include <utility>

#include "kr/vector.h"
#include "krUtil/ThreadPool.h"

namespace krUtil {

// The order of n items, as indices. Sort these instead of the items, with one of the predicates.
class Ordering {
 public:
  void resize(int n) {  // 0, 1 ... n - 1
    m_indices.setSize(n);
    std::iota(m_indices.begin(), m_indices.end(), 0);
  }
  int size() const { return m_indices.size(); }
  int operator[](int i) const { return m_indices[i]; }
  int& operator[](int i) { return m_indices[i]; }
  int* data() { return m_indices.data(); }
  const int* data() const { return m_indices.data(); }

  template <class T, class F>
  class IndexedBinaryPredicate {
   public:
    IndexedBinaryPredicate(const T* items, F predicate) : m_items(items), m_predicate(predicate) {}
    bool operator()(int a, int b) const { return m_predicate(m_items[a], m_items[b]); }

   private:
    const T* m_items;
    F m_predicate;
  };

  template <class T>
  class IndexedLessThan : public IndexedBinaryPredicate<T, std::less<T>> {
   public:
    explicit IndexedLessThan(const T* items)
        : IndexedBinaryPredicate<T, std::less<T>>(items, std::less<T>()) {}
  };

 private:
  kr::vector<int> m_indices;
};

// The parallel sort cuts its items into this many slices, whatever the number of threads: so the
// order of equal items does not depend on it.
inline constexpr int kSortSlices = 32;

// First phase: sorts every slice.
template <class T, class Less>
class SMPSortPiecewise : public ThreadedChunkAlg {
 public:
  SMPSortPiecewise(T* items, int count, Less less) : m_items(items), m_count(count), m_less(less) {
    setNumChunks(kSortSlices);
  }

  void executeChunk(int slice, int, int) override {
    std::sort(m_items + getBeginIndex(slice, kSortSlices, m_count),
              m_items + getEndIndex(slice, kSortSlices, m_count), m_less);
  }

 private:
  T* m_items;
  int m_count;
  Less m_less;
};

// Second phase, repeated with runs of 1, 2, 4 ... slices: merges the runs in pairs. Each chunk
// writes an equal part of the result, wherever its borders lie in the runs.
template <class T, class Less>
class SMPSortMerge : public ThreadedChunkAlg {
 public:
  SMPSortMerge(T* from, T* to, int count, int slicesPerRun, Less less)
      : m_from(from), m_to(to), m_count(count), m_slicesPerRun(slicesPerRun), m_less(less) {
    setNumChunks(kSortSlices);
  }

  void executeChunk(int chunk, int, int) override {
    const int pair = chunk / (2 * m_slicesPerRun) * 2 * m_slicesPerRun;  // its first slice
    merge(border(pair), border(pair + m_slicesPerRun), border(pair + 2 * m_slicesPerRun),
          border(chunk), border(chunk + 1));
  }

 private:
  int border(int slice) const { return getBeginIndex(slice, kSortSlices, m_count); }

  // Writes places first to last of the merged runs [a, b) and [b, c).
  void merge(int a, int b, int c, int first, int last) {
    const int left = split(a, b, c, first - a), leftEnd = split(a, b, c, last - a);
    const int right = b + (first - a) - (left - a), rightEnd = b + (last - a) - (leftEnd - a);
    const T* from = m_from;  // copied, since other threads still look for their borders there
    std::merge(from + left, from + leftEnd, from + right, from + rightEnd, m_to + first,
               [this](const T& x, const T& y) { return m_less(x, y); });
  }

  // How far the first `n` merged items reach into the run [a, b).
  int split(int a, int b, int c, int n) const {
    int low = std::max(a, a + n - (c - b)), high = std::min(a + n, b);
    while (low < high) {
      const int middle = low + (high - low) / 2;
      if (m_less(m_from[b + n - (middle - a) - 1], m_from[middle]))
        high = middle;
      else
        low = middle + 1;
    }
    return low;
  }

  T* m_from;
  T* m_to;
  int m_count;
  int m_slicesPerRun;
  Less m_less;
};

// Sorts on all threads of the installed pool. Equal items come in any order, but in the same one
// for any number of threads.
template <class T, class Less>
void smpSort(T* first, T* last, Less less) {
  const int count = static_cast<int>(last - first);
  if (count < 10000) return std::sort(first, last, less);

  ThreadPool& pool = *ThreadPool::get();
  SMPSortPiecewise<T, Less> pieces(first, count, less);
  pool.execute(pieces);
  kr::vector<T> scratch(count);
  T *from = first, *to = scratch.data();
  for (int run = 1; run < kSortSlices; run *= 2, std::swap(from, to)) {
    SMPSortMerge<T, Less> merge(from, to, count, run, less);
    pool.execute(merge);
  }
  if (from != first) std::move(from, from + count, first);
}

}  // namespace krUtil
