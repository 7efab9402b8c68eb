#pragma once

#include <memory>

#include "kr/ReferenceCount.h"
#include "kr/vector.h"
#include "krGeom/CompactMesh.h"

// Cursors over the primitives of a mesh, whose arrays must stay in place. Clones may be used on
// other threads. Reading a cursor needs a valid one.
namespace krGeom {

// Triangles given by three indices each.
class RawTriIterator : public kr::ReferenceCount {
 public:
  RawTriIterator(int numTriangles, const int* indices)
      : m_indices(indices), m_numTriangles(numTriangles) {}
  kr::Reference<RawTriIterator> clone() const { return new RawTriIterator(*this); }

  bool valid() const { return m_current < m_numTriangles; }
  void next() { ++m_current; }
  template <class Int>
  void get(Int& a, Int& b, Int& c) const {
    const int* corners = m_indices + 3L * m_current;
    a = corners[0], b = corners[1], c = corners[2];
  }
  int numTri() const { return m_numTriangles; }
  void seek(int triangle) { m_current = triangle; }

 private:
  const int* m_indices;
  int m_numTriangles;
  int m_current = 0;
};

// The triangles of strips, all wound like the first of their strip.
class ShortTriStripIterator : public kr::ReferenceCount {
 public:
  explicit ShortTriStripIterator(const MeshSequenceShort& strips);
  kr::Reference<ShortTriStripIterator> clone() const { return new ShortTriStripIterator(*this); }

  bool valid() const { return m_current < numTri(); }
  void next() {
    if (++m_current == m_stripEnd) return seek(m_current);
    ++m_corner;
    m_flip = !m_flip;
  }
  template <class Int>
  void get(Int& a, Int& b, Int& c) const {
    a = m_corner[m_flip], b = m_corner[!m_flip], c = m_corner[2];
  }
  int numTri() const { return m_starts->back(); }
  void seek(int triangle);  // counted over all strips; not valid from numTri on

 private:
  const MeshSequenceShort* m_strips;
  std::shared_ptr<const kr::vector<int>>
      m_starts;                              // each strip's first triangle, then their number
  const unsigned short* m_corner = nullptr;  // the first of the current triangle
  int m_current = 0;
  int m_stripEnd = 0;  // the first triangle after this strip
  bool m_flip = false;
};

// The ends of a mesh's lines, one after the other.
class LineVertexIterator {
 public:
  explicit LineVertexIterator(const CompactMesh& mesh);

  bool valid() const { return m_current < m_numLines; }
  int index() const { return m_lines[m_current][m_end]; }
  // Whether a line leads here from the vertex before. The first one counts as connected when the
  // last line ends there.
  bool connected() const { return m_end == 1 || index() == m_previous; }
  void next();

 private:
  const MeshLine* m_lines;
  int m_numLines;
  int m_current = 0, m_end = 0;
  int m_previous = 0;
};

// The vertices of a mesh's line strips, one after the other.
class LineStripVertexIterator {
 public:
  explicit LineStripVertexIterator(const CompactMesh& mesh);

  bool valid() const { return m_strip < m_strips.size(); }
  int index() const { return m_strips.start(m_strip)[m_position]; }
  // As above; the first vertex of each strip counts as connected when the last strip ends there.
  bool connected() const { return m_position > 0 || index() == m_closing; }
  void next();

 private:
  void skipEmpty();

  const MeshSequence& m_strips;
  int m_strip = 0, m_position = 0;
  int m_closing = 0;
};

}  // namespace krGeom
