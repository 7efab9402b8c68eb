#pragma once

#include "kr/ReferenceCount.h"
#include "krGeom/BitVector.h"

namespace krGeom {

// Old indices to new ones, -1 for what was removed.
class Remap : public kr::ReferenceCount {
 public:
  Remap() = default;
  Remap(int domain, int range) { resize(domain, range); }

  void resize(int domain, int range);  // every entry becomes -1
  int getDomainSize() const { return m_indices.size(); }
  int getRangeSize() const { return m_range; }
  void setRangeSize(int range) { m_range = range; }

  void set(int from, int to) { m_indices[from] = to; }
  int operator()(int from) const { return m_indices[from]; }
  void operator()(int* indices, int n) const;  // renumbers in place; -1 stays -1

  void setSequential();  // the identity
  // Keeps the order: what is not removed gets 0, 1, 2 ... The domain grows to the number of bits.
  void setDeleteMap(const BitVector& removed);

  void swap(Remap& other) noexcept {
    m_indices.swap(other.m_indices);
    std::swap(m_range, other.m_range);
  }

 private:
  Array<int> m_indices;
  int m_range = 0;
};

}  // namespace krGeom
