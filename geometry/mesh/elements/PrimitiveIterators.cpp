#include "geometry/mesh/elements/PrimitiveIterators.h"

#include <algorithm>

namespace krGeom {

ShortTriStripIterator::ShortTriStripIterator(const MeshSequenceShort& strips) : m_strips(&strips) {
  const auto starts = std::make_shared<kr::vector<int>>(strips.size() + 1);
  for (int i = 0; i < strips.size(); ++i) {
    (*starts)[i + 1] = (*starts)[i] + std::max(strips.lengths()[i] - 2, 0);
  }
  m_starts = starts;
  seek(0);
}

void ShortTriStripIterator::seek(int triangle) {
  m_current = triangle;
  if (!valid()) return;
  const int* end = std::upper_bound(m_starts->begin(), m_starts->end(), triangle);
  const int strip = int(end - m_starts->begin()) - 1, position = triangle - end[-1];
  m_stripEnd = *end;
  m_corner = m_strips->start(strip) + position;
  m_flip = position % 2;
}

LineVertexIterator::LineVertexIterator(const CompactMesh& mesh)
    : m_lines(mesh.getLines()), m_numLines(mesh.getNumLines()) {
  if (m_numLines > 0) m_previous = m_lines[m_numLines - 1][1];
}

void LineVertexIterator::next() {
  m_previous = index();
  m_current += m_end;
  m_end = 1 - m_end;
}

LineStripVertexIterator::LineStripVertexIterator(const CompactMesh& mesh)
    : m_strips(mesh.getLineStrips()) {
  if (m_strips.numIndices() > 0) m_closing = m_strips.indices()[m_strips.numIndices() - 1];
  skipEmpty();
}

void LineStripVertexIterator::next() {
  if (++m_position < m_strips.lengths()[m_strip]) return;
  m_position = 0;
  ++m_strip;
  skipEmpty();
}

void LineStripVertexIterator::skipEmpty() {
  while (valid() && m_strips.lengths()[m_strip] <= 0) ++m_strip;
}

}  // namespace krGeom
