/*
 * Copying duplicates both arrays, so copies share no storage.
 */
#include "krGeom/adjacency.h"

namespace krGeom {

MeshAdjVertices::MeshAdjVertices(const MeshAdjVertices& other)
    : kr::ReferenceCount(other),
      m_numVertices(other.m_numVertices),
      m_maxValence(other.m_maxValence) {
  if (m_numVertices == 0) return;
  const int last = m_numVertices - 1;
  // Runs must lie in vertex order: a last offset of 7 with 3 neighbours gives 7 + 3 + 1 = 11.
  const int length = other.m_offsets[last] + other.numVertices(last) + 1;
  m_offsets.reset(new int[m_numVertices]);
  m_data.reset(new int[length]);
  std::copy_n(other.m_offsets.get(), m_numVertices, m_offsets.get());
  std::copy_n(other.m_data.get(), length, m_data.get());
}

}  // namespace krGeom
