/*
 * Tabulates how far along its row and its column each grid sample lies, and uses the table in both
 * directions. measureChordLengths has to come first, since the two mappings return at once while
 * the table is empty. One looks parameters up in the table by interpolating within a grid cell.
 * The other draws the cells as triangles placed at their chord lengths and writes the interpolated
 * parameters to the texels they cover, with m_sampler carrying the current triangle to the
 * callback. measureMaximumChordLengths shares only the walk along a line and leaves no state.
 */
#include "geometry/mesh/flattening/ChordLength.h"

#include "geometry/plane/MeshScanConverter.h"
#include "krLinear/operations.h"

namespace krGeom {
namespace {

float distance(const GridMesh& grid, int a, int b) {
  const MeshVertex* vertices = grid.getVertices();
  return krLinear::distance(krLinear::PointFlt(vertices[a]), krLinear::PointFlt(vertices[b]));
}

// Adds up the lengths along one row or column: its n samples lie `stride` apart.
template <class Take>
float measure(const GridMesh& grid, int first, int stride, int n, const Take& take) {
  float length = 0;
  for (int i = 0; i < n; ++i) {
    const int vertex = first + i * stride;
    // The first sample has none before it, so it is handed on with length 0 and no vertex ahead of
    // the line is read.
    if (i > 0) length += distance(grid, vertex - stride, vertex);
    take(vertex, length);
  }
  return length;
}

// Chord lengths from 0 to 1. Those of a row that is but a point, like a pole, are spread evenly.
void measureFractions(const GridMesh& grid, int first, int stride, int n, Array<MeshUV>& chords,
                      float MeshUV::*chord) {
  // The total is known only at the end of the walk, so the raw lengths are stored first and scaled
  // in a second pass: 0, 1, 4 become 0, 0.25, 1.
  const float total = measure(grid, first, stride, n,
                              [&](int vertex, float length) { chords[vertex].*chord = length; });
  for (int i = 0; i < n; ++i) {
    float& length = chords[first + i * stride].*chord;
    // Dividing by a total near zero would give no usable fractions. The even spread still needs n
    // to be at least 2, which measureChordLengths sees to.
    length = total < krLinear::epsilonTolFlt ? float(i) / float(n - 1) : length / total;
  }
}

}  // namespace

const krString::CString ChordLengthParameterization::attrName("ChordLengthUVs");

void ChordLengthParameterization::measureChordLengths(const GridMesh& grid,
                                                      const krLinear::Range2d& range) {
  m_columns = grid.getWidth(), m_rows = grid.getHeight();
  m_uMin = float(range.min.x), m_uMax = float(range.max.x);
  m_vMin = float(range.min.y), m_vMax = float(range.max.y);
  // Emptied before the size check, so that a grid that is too small doesn't leave the table of an
  // earlier one in use.
  m_chords.clear();
  if (m_columns < 2 || m_rows < 2) return;
  m_chords.resize(m_columns * m_rows);
  // Rows fill only u and columns only v, so neither pass disturbs the other.
  for (int r = 0; r < m_rows; ++r) {
    measureFractions(grid, r * m_columns, 1, m_columns, m_chords, &MeshUV::u);
  }
  for (int c = 0; c < m_columns; ++c) {
    measureFractions(grid, c, m_columns, m_rows, m_chords, &MeshUV::v);
  }
}

void ChordLengthParameterization::createChordLengthMapping(const MeshAttributes& uvs,
                                                           MeshAttributes& out) const {
  const MeshUV* from = uvs.asMeshUV();
  MeshUV* to = out.asMeshUV();
  if (m_chords.size() == 0 || !from || !to) return;
  const int n = std::min(uvs.getNumElements(), out.getNumElements());
  const float uSize = m_uMax - m_uMin, vSize = m_vMax - m_vMin;
  // A range without extent can't be divided by; the coordinates are then passed on as they came.
  if (uSize == 0 || vSize == 0) {
    std::copy_n(from, n, to);
    return out.invalidateRange();
  }
  for (int i = 0; i < n; ++i) {
    const float u = (from[i].u - m_uMin) / uSize, v = (from[i].v - m_vMin) / vSize;
    // Written as a negation so that NaN ends up here too and is never turned into an index.
    // Coordinates outside the range stay plain fractions of it: 4 in a range from 0 to 2 gives 2.
    if (!(u >= 0 && u <= 1 && v >= 0 && v <= 1)) {
      to[i] = {u, v};
      continue;
    }
    const float x = u * float(m_columns - 1), y = v * float(m_rows - 1);
    // The upper end belongs to the last cell, as there is no sample beyond it: with 3 columns, u =
    // 1 gives x = 2, column 1 and s = 1.
    const int column = std::min(int(x), m_columns - 2), row = std::min(int(y), m_rows - 2);
    const float s = x - float(column), t = y - float(row);
    const MeshUV a = chordAt(row, column), b = chordAt(row, column + 1);
    const MeshUV c = chordAt(row + 1, column), d = chordAt(row + 1, column + 1);
    // Blends the cell's four corners. Halfway between columns with chords 0 and 0.25, s is 0.5 and
    // u becomes 0.125.
    to[i].u = (1 - t) * ((1 - s) * a.u + s * b.u) + t * ((1 - s) * c.u + s * d.u);
    to[i].v = (1 - t) * ((1 - s) * a.v + s * b.v) + t * ((1 - s) * c.v + s * d.v);
  }
  out.invalidateRange();
}

MeshUV ChordLengthParameterization::parametersAt(int row, int column) const {
  return {m_uMin + float(column) * ((m_uMax - m_uMin) / float(m_columns - 1)),
          m_vMin + float(row) * ((m_vMax - m_vMin) / float(m_rows - 1))};
}

void ChordLengthParameterization::invertChordLengthMapping(int width, int height, float offset,
                                                           MeshAttributes& out) {
  if (m_chords.size() == 0 || !out.asMeshUV() || width < 1 || height < 1) return;
  // pointSampler writes without checking an index, so a target that is too small is refused as a
  // whole.
  if (long(width) * height > out.getNumElements()) return;
  Sampler sampler{&out, width, {}};
  m_sampler = &sampler;
  MeshScanConverter converter(width, height, offset);
  converter.setPointSampleCB(pointSamplerCB, this);
  // Takes the corner at the right angle first, then its neighbour in the row and the one in the
  // column. Positions and parameters must be listed in the same order, because s and t weight the
  // second and third corner of both.
  const auto scan = [&](int row, int column, int beside, int above) {
    const int corners[3][2] = {{row, column}, {row, beside}, {above, column}};
    MeshVertex vertices[3];
    for (int i = 0; i < 3; ++i) {
      const MeshUV chord = chordAt(corners[i][0], corners[i][1]);
      vertices[i] = {chord.u, chord.v, 1};
      sampler.corners[i] = parametersAt(corners[i][0], corners[i][1]);
    }
    converter.scanTriangle(vertices[0], vertices[1], vertices[2]);
  };
  for (int r = 1; r < m_rows; ++r) {
    for (int c = 1; c < m_columns; ++c) {
      // The two triangles share the diagonal from (r - 1, c) to (r, c - 1). The second is the
      // first one turned by half, which keeps the same winding.
      scan(r - 1, c - 1, c, r);
      scan(r, c, c - 1, r - 1);
    }
  }
  // The sampler lives on this function's stack, so the pointer must not outlast the scan.
  m_sampler = nullptr;
  out.invalidateRange();
}

void ChordLengthParameterization::pointSamplerCB(void* self, int i, int j, float s, float t) {
  static_cast<ChordLengthParameterization*>(self)->pointSampler(i, j, s, t);
}

void ChordLengthParameterization::pointSampler(int i, int j, float s, float t) {
  const auto& [a, b, c] = m_sampler->corners;
  // The first corner gets what the other two weights leave, so s = t = 0 yields exactly its
  // parameters.
  const float r = 1 - s - t;
  m_sampler->target->asMeshUV()[m_sampler->width * j + i] = {r * a.u + s * b.u + t * c.u,
                                                             r * a.v + s * b.v + t * c.v};
}

// Both results start at 0 and stay there for an empty grid or a single sample, which has no edge
// to measure.
void measureMaximumChordLengths(const GridMesh& grid, float& row, float& column) {
  row = column = 0;
  const int columns = grid.getWidth(), rows = grid.getHeight();
  const auto ignore = [](int, float) {};
  for (int r = 0; r < rows; ++r) {
    row = std::max(row, measure(grid, r * columns, 1, columns, ignore));
  }
  for (int c = 0; c < columns; ++c) {
    column = std::max(column, measure(grid, c, columns, rows, ignore));
  }
}

}  // namespace krGeom
