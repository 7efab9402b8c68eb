/*
 * Reports the grid samples inside a triangle, row by row, together with their weights. A triangle
 * is first tested for finite corners and for contact with the unit square, then narrowed to a
 * block of columns and rows, and only samples of that block go through the exact containment test.
 * The sample callback must be set before a triangle covers anything; the triangle callback may
 * stay null.
 */
#include "geometry/plane/MeshScanConverter.h"

#include <algorithm>
#include <cmath>

#include "geometry/plane/PointInTriangle.h"
#include "krLinear/solve.h"

namespace krGeom {
namespace {

using krLinear::Point2Flt;

struct Span {
  int first, last;

  // The samples 0 to `end` around the values, from a unit range. A wide border moves them towards
  // its middle, by less than the border.
  Span(float a, float b, float c, int end, float border)
      : first(int(
            std::clamp(std::floor(end * krLinear::min(a, b, c) - room(border)), 0.f, float(end)))),
        last(int(
            std::clamp(std::ceil(end * krLinear::max(a, b, c) + room(border)), 0.f, float(end)))) {}
  // With 97 samples and a border of 4, the value 0.25 lies at 0.25 * 104 - 4 = column 22, but 96 *
  // 0.25 gives 24; taking off the border starts at 20. Up to 0.5, rounding outwards is enough.
  static float room(float border) { return border > 0.5f ? border : 0; }
  int size() const { return last - first + 1; }
};

bool missesUnitRange(float a, float b, float c) {
  return !(krLinear::min(a, b, c) <= 1 && krLinear::max(a, b, c) >= 0);
}

}  // namespace

// A single column or row needs a border above 0, or the divisor becomes 0.
MeshScanConverter::MeshScanConverter(int w, int h, float border)
    : m_lastColumn(w - 1),
      m_lastRow(h - 1),
      m_border(border),
      m_offsetX(border / (w - 1 + 2 * border)),
      m_offsetY(border / (h - 1 + 2 * border)),
      m_scaleX(1 / (w - 1 + 2 * border)),
      m_scaleY(1 / (h - 1 + 2 * border)) {}

int MeshScanConverter::scanTriangle(const MeshVertex& a, const MeshVertex& b, const MeshVertex& c) {
  // Must precede the spans: std::clamp lets NaN through, and converting that to int is undefined.
  for (const MeshVertex* v : {&a, &b, &c}) {
    if (!std::isfinite(v->x) || !std::isfinite(v->y)) return 0;
  }
  if (missesUnitRange(a.x, b.x, c.x) || missesUnitRange(a.y, b.y, c.y)) return 0;
  const Span columns(a.x, b.x, c.x, m_lastColumn, m_border),
      rows(a.y, b.y, c.y, m_lastRow, m_border);
  if (m_triangleCB) m_triangleCB(m_triangleUser, columns.size(), rows.size());

  const PlaneTriangle triangle({a.x, a.y}, {b.x, b.y}, {c.x, c.y});
  // Written as a negation so that a NaN is turned away too. The block has been reported by then.
  if (!(triangle.roundness() >= krLinear::epsilonTolFlt)) return 0;
  int count = 0;
  for (int y = rows.first; y <= rows.last; ++y) {
    bool covered = false;  // one run of samples in each row
    for (int x = columns.first; x <= columns.last; ++x) {
      const Point2Flt p(x * m_scaleX + m_offsetX, y * m_scaleY + m_offsetY);
      float wb, wc;
      if (triangle.contains(p, wb, wc)) {
        m_sampleCB(m_sampleUser, x, y, wb, wc);
        covered = true;
        ++count;
      } else if (covered) {
        break;
      }
    }
  }
  return count;
}

}  // namespace krGeom
