#pragma once

#include <climits>

#include "krGeom/Array.h"

namespace krGeom {

// Marks on a number of things, all of which are taken away at once without touching them.
class VisitMarks {
 public:
  explicit VisitMarks(int n = 0, unsigned firstStamp = 1) : m_stamps(n), m_stamp(firstStamp) {}

  void clear() {
    if (++m_stamp != UINT_MAX) return;
    std::fill(m_stamps.begin(), m_stamps.end(), 0);
    m_stamp = 1;
  }
  int size() const { return m_stamps.size(); }
  bool isMarked(int i) const { return m_stamps[i] == m_stamp; }
  // False when it was marked already.
  bool mark(int i) { return std::exchange(m_stamps[i], m_stamp) != m_stamp; }

 private:
  Array<unsigned> m_stamps;  // equal to the current one where marked
  unsigned m_stamp;
};

}  // namespace krGeom
