#pragma once

#include "krGeom/Array.h"

namespace krGeom {

// Sets of ints in two flat arrays: set i takes the places starts()[i] to starts()[i + 1] - 1 of
// data(). Whoever makes it with sizes fills both arrays; the last start is the total from the
// beginning.
class ArrayOfSets {
 public:
  ArrayOfSets() = default;
  ArrayOfSets(int sets, int elements);

  // Set i gets the second members of the pairs that begin with i, in pair order; pairs that begin
  // with anything but 0 ... sets - 1 are dropped.
  void assignFromPairs(int sets, int pairs, const int* flatPairs);
  // Set j gets every i whose set in `of` holds j, ascending.
  void assignInverse(const ArrayOfSets& of, int sets);

  int size() const { return std::max(m_starts.size() - 1, 0); }
  int getSetSize(int set) const { return m_starts[set + 1] - m_starts[set]; }
  const int* getSet(int set) const { return m_data.data() + m_starts[set]; }

  int* starts() { return m_starts.data(); }
  const int* starts() const { return m_starts.data(); }
  int* data() { return m_data.data(); }
  const int* data() const { return m_data.data(); }
  int numBytesUsed() const { return (m_starts.size() + m_data.size()) * int(sizeof(int)); }

  void swap(ArrayOfSets& other) noexcept {
    m_starts.swap(other.m_starts);
    m_data.swap(other.m_data);
  }

 private:
  template <class Pairs>
  void countingSort(int sets, const Pairs& forEachPair);

  Array<int> m_starts;
  Array<int> m_data;
};

}  // namespace krGeom

template <>
inline constexpr bool kr::relocatable<krGeom::ArrayOfSets> = true;
