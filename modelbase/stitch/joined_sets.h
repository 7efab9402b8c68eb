#pragma once

#include <numeric>

#include "kr/vector.h"

namespace krModelDefn {

// Numbers from 0 that are joined into sets (union-find with path halving). Unlike in
// krGeom::JoinedSets a set keeps the name of the one that took the other in: shells are numbered by
// it.
class joined_sets {
 public:
  explicit joined_sets(int count) : m_parents(count) {
    std::iota(m_parents.begin(), m_parents.end(), 0);
  }

  // The number that stands for its set.
  int find(int i) {
    while (m_parents[i] != i) i = m_parents[i] = m_parents[m_parents[i]];
    return i;
  }
  // The set of `from` becomes part of that of `into`.
  void join(int into, int from) { m_parents[find(from)] = find(into); }

  // For each number the rank of its set, in the order of the numbers that stand for them.
  kr::vector<int> renumber() {
    kr::vector<int> ranks(m_parents.size());
    for (int i = 0, count = 0; i < ranks.size(); ++i)
      if (m_parents[i] == i) ranks[i] = count++;
    for (int i = 0; i < ranks.size(); ++i) ranks[i] = ranks[find(i)];
    return ranks;
  }

 private:
  kr::vector<int> m_parents;
};

}  // namespace krModelDefn
