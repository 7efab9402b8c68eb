#include "krGeom/ArrayOfSets.h"

namespace krGeom {

ArrayOfSets::ArrayOfSets(int sets, int elements)
    : m_starts(std::max(sets, 0) + 1), m_data(elements) {
  m_starts[size()] = m_data.size();
}

// The starts serve as write positions in between: set i begins at entry i + 1, which ends up at
// the start of set i + 1, where it belongs. So no other memory is needed.
template <class Pairs>
void ArrayOfSets::countingSort(int sets, const Pairs& forEachPair) {
  sets = std::max(sets, 0);
  Array<int> starts(sets + 2);
  forEachPair([&](int set, int) {
    if (unsigned(set) < unsigned(sets)) ++starts[set + 2];
  });
  for (int i = 2; i < starts.size(); ++i) starts[i] += starts[i - 1];
  Array<int> data(starts[sets + 1]);
  forEachPair([&](int set, int element) {
    if (unsigned(set) < unsigned(sets)) data[starts[set + 1]++] = element;
  });
  starts.resize(sets + 1);
  m_starts.swap(starts);
  m_data.swap(data);
}

void ArrayOfSets::assignFromPairs(int sets, int pairs, const int* flatPairs) {
  countingSort(sets, [&](const auto& add) {
    for (const int *p = flatPairs, *end = p + 2L * std::max(pairs, 0); p != end; p += 2) {
      add(p[0], p[1]);
    }
  });
}

void ArrayOfSets::assignInverse(const ArrayOfSets& of, int sets) {
  countingSort(sets, [&](const auto& add) {
    for (int i = 0; i < of.size(); ++i) {
      for (int k = 0; k < of.getSetSize(i); ++k) add(of.getSet(i)[k], i);
    }
  });
}

}  // namespace krGeom
