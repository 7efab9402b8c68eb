/*
 * Fills and applies a table of new indices, in which -1 marks what has none.
 */
#include "krGeom/Remap.h"

#include <numeric>

namespace krGeom {

void Remap::resize(int domain, int range) {
  m_indices.resize(domain);
  std::fill(m_indices.begin(), m_indices.end(), -1);
  m_range = range;
}

void Remap::operator()(int* indices, int n) const {
  for (int i = 0; i < n; ++i) {
    if (indices[i] >= 0) indices[i] = m_indices[indices[i]];
  }
}

void Remap::setSequential() { std::iota(m_indices.begin(), m_indices.end(), 0); }

void Remap::setDeleteMap(const BitVector& removed) {
  if (m_indices.size() < removed.size()) m_indices.resize(removed.size());
  m_range = 0;
  for (int i = 0; i < m_indices.size(); ++i) {
    // With bits 0 and 3 of five set this gives -1, 0, 1, -1, 2 and a range of 3.
    m_indices[i] = removed.isBitSet(i) ? -1 : m_range++;
  }
}

}  // namespace krGeom
