/*
 * Fills a two-component channel of a grid row by row from one spread per axis, so that points of a
 * column share their u and those of a row their v.
 */
#include "geometry/mesh/flattening/GridParameterization.h"

#include <cfloat>
#include <cmath>

namespace krGeom {
namespace {

// n places in a range, evenly spread.
class Spread {
 public:
  Spread(double low, double high, int n, double inset) : m_n(n), m_min(low), m_max(high) {
    // Rounding to float can pass the double bound: 0.3 becomes slightly more than 0.3, so as the
    // high end it steps back.
    if (m_min < low) m_min = std::nextafterf(m_min, FLT_MAX);
    if (m_max > high) m_max = std::nextafterf(m_max, -FLT_MAX);
    // Three points with inset 0.5 make 2 + 1 = 3 cells, so 0 to 1 shrinks to 1/6 to 5/6.
    const double cells = (n - 1) + 2 * inset;
    if (n <= 1 || cells <= 0) return;
    const double cell = (double(m_max) - m_min) / cells;
    m_min += float(cell * inset);
    m_max -= float(cell * inset);
  }
  float operator[](int i) const {
    const float t = m_n > 1 ? float(i) / float(m_n - 1) : 0.5f;
    return (1 - t) * m_min + t * m_max;
  }

 private:
  int m_n;
  float m_min, m_max;
};

}  // namespace

void createUniformParameterization(GridMesh& grid, const krString::CString& channel,
                                   const krLinear::Range2d& range, double inset) {
  const Spread u(range.min.x, range.max.x, grid.getWidth(), inset);
  const Spread v(range.min.y, range.max.y, grid.getHeight(), inset);
  MeshUV* out = grid.allocAttributes(channel, 2)->asMeshUV();
  for (int j = 0; j < grid.getHeight(); ++j) {
    for (int i = 0; i < grid.getWidth(); ++i) *out++ = {u[i], v[j]};
  }
}

}  // namespace krGeom
