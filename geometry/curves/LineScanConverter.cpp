/*
 * Walks a segment over a grid and reports one cell per step along its longer axis. scanLine stores
 * the segment in m_line, turns its ends into cells within the grid and hands these to bresenhams,
 * which calls back with each cell and its parameter on m_line.
 */
#include "geometry/curves/LineScanConverter.h"

#include <cstdlib>

#include "krLinear/operations.h"

namespace krGeom {
namespace {

// For 5 cells without a border this is 1 / 4. A single cell without a border has size 0 and gets
// scale 0 instead of a division by zero.
float scaleOf(int last, float border) {
  const float size = float(last) + 2 * border;
  return size > 0 ? 1 / size : 0;
}

// NaN fails the comparison and becomes 0. The limit is applied before the conversion, since a
// float beyond int's range must not be converted.
int clampToGrid(float x, int last) { return x > 0 ? int(std::min(x, float(last))) : 0; }

// The cells at both ends of the interval from a to b, which lie on it or just outside.
void findEnds(float a, float b, int last, int& first, int& second) {
  // From 0.3 to 0.7 with last = 4, the ends 1.2 and 2.8 become 1 and 3.
  const float from = float(last) * a, to = float(last) * b;
  first = clampToGrid(b > a ? std::floor(from) : std::ceil(from), last);
  second = clampToGrid(b > a ? std::ceil(to) : std::floor(to), last);
}

}  // namespace

LineScanConverter::LineScanConverter(int width, int height, float border, Callback callback,
                                     void* user)
    : m_maxX(width - 1),
      m_maxY(height - 1),
      m_scaleX(scaleOf(m_maxX, border)),
      m_scaleY(scaleOf(m_maxY, border)),
      m_offsetX(border * m_scaleX),
      m_offsetY(border * m_scaleY),
      m_callback(callback),
      m_user(user) {}

int LineScanConverter::scanLine(const MeshVertex& a, const MeshVertex& b) {
  if (m_maxX < 0 || m_maxY < 0) return 0;
  m_line = krLinear::ParamLine(krLinear::Point(a.x, a.y, 0), krLinear::Point(b.x, b.y, 0));
  int x0, x1, y0, y1;
  findEnds(a.x, b.x, m_maxX, x0, x1);
  findEnds(a.y, b.y, m_maxY, y0, y1);
  return bresenhams(x0, y0, x1, y1);
}

int LineScanConverter::bresenhams(int x0, int y0, int x1, int y1) {
  const bool steep = std::abs(y1 - y0) > std::abs(x1 - x0);
  // Afterwards x is the longer axis and ascends, so one loop serves all directions. m_line keeps
  // its direction, so t falls along a reversed run.
  if (steep) std::swap(x0, y0), std::swap(x1, y1);
  const bool reversed = x0 > x1;
  if (reversed) std::swap(x0, x1), std::swap(y0, y1);
  const long dx = x1 - x0, step = 2L * std::abs(y1 - y0);
  long error = 0;
  for (int x = x0, y = y0; x <= x1; ++x) {
    const int column = steep ? y : x, row = steep ? x : y;
    const krLinear::Point sample(float(column) * m_scaleX + m_offsetX,
                                 float(row) * m_scaleY + m_offsetY, 0);
    const double t = std::clamp(krLinear::projectParam(sample, m_line), 0.0, 1.0);
    m_callback(m_user, column, row, float(t), reversed);
    // error holds the deviation times 2 dx. For dx = 4 and a rise of 1, step is 2, error reaches 4
    // after the second cell, and y is 0, 0, 1, 1, 1.
    error += step;
    if (error >= dx && dx > 0) {
      y += y0 < y1 ? 1 : -1;
      error -= 2 * dx;
    }
  }
  return int(dx) + 1;
}

}  // namespace krGeom
