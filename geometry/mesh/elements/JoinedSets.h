#pragma once

#include <algorithm>
#include <numeric>
#include <vector>

namespace krGeom {

// Sets of numbers from 0 on, each named by its lowest. At first they are alone.
class JoinedSets {
 public:
  int find(int i) {
    if (i >= int(m_parents.size())) grow(i);
    for (; m_parents[i] != i; i = m_parents[i]) m_parents[i] = m_parents[m_parents[i]];
    return i;
  }
  void join(int i, int j) {
    i = find(i), j = find(j);
    m_parents[std::max(i, j)] = std::min(i, j);
  }

 private:
  void grow(int i) {
    const int n = int(m_parents.size());
    m_parents.resize(i + 1);
    std::iota(m_parents.begin() + n, m_parents.end(), n);
  }

  std::vector<int> m_parents;
};

}  // namespace krGeom
