#pragma once

#include <cstdint>
#include <memory>

#include "kr/unordered_map.h"
#include "kr/vector.h"

namespace io {

// What belongs to the reference numbers of a file; T() for a number that has got nothing yet.
//
// Writers count from 1 on, so the values stand in a row, in blocks that never move. Only a number
// far beyond all that were used, as a damaged file may hold, goes into a map, or it would take the
// memory of those between.
template <class T>
class ReferenceTable {
 public:
  // Valid until the next call.
  T& operator[](int number) {
    ++m_numUses;
    if (!isInRow(number) && number >= 0 && number / 2 <= m_numUses) extendTo(number);
    return isInRow(number) ? inRow(number) : m_others[number];
  }
  T get(int number) const {
    if (isInRow(number)) return inRow(number);
    const auto place = m_others.find(number);
    return place == m_others.end() ? T() : place.value();
  }

 private:
  static constexpr int kBlock = 256;

  bool isInRow(int number) const { return number >= 0 && number / kBlock < m_row.size(); }
  T& inRow(int number) const { return m_row[number / kBlock][number % kBlock]; }

  void extendTo(int number) {
    while (!isInRow(number)) {
      const int first = m_row.size() * kBlock;
      m_row.append(std::make_unique<T[]>(kBlock));
      for (int i = first; i < first + kBlock && !m_others.isEmpty(); ++i) {
        const auto early = m_others.find(i);
        if (early == m_others.end()) continue;
        inRow(i) = early.value();
        m_others.erase(early);
      }
    }
  }

  kr::vector<std::unique_ptr<T[]>> m_row;
  kr::unordered_map<int, T> m_others;
  std::int64_t m_numUses = 0;
};

}  // namespace io
