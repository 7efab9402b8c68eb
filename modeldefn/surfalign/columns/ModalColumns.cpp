#include "modeldefn/surfalign/columns/ModalColumns.h"

#include "modeldefn/surfalign/rows/BasisModes.h"
#include "modeldefn/surfalign/rows/TurnedSurface.h"

namespace surfalign {

ModalColumns::ModalColumns(nq_surface* surface)
    : m_surface(surface),
      m_net(surface),
      m_modes(BasisModes(weightedRow(surface, 0, 0)).parameters()),
      m_table(krNQ::SplineBasis(surface, 0), m_modes) {}

double ModalColumns::weight(int k, int depth) const {
  double sum = 0;
  for (int i = m_table.first(k); double value : m_table.values(k))
    sum += value * m_net.weight(i++, depth);
  return sum;
}

Vec ModalColumns::point(int k, int depth) const {
  Vec sum;
  for (int i = m_table.first(k); double value : m_table.values(k)) {
    sum += value * m_net.weight(i, depth) * m_net.point(i, depth);
    ++i;
  }
  return sum / weight(k, depth);
}

Column ModalColumns::column(int k) const {
  Column column;
  for (int j = 0; j < 4; ++j) column[j] = point(k, std::min(j, m_net.count(1) - 1));
  return column;
}

EndFactors ModalColumns::factors(int k) const {
  std::array<double, 4> weights;
  for (int j = 0; j < 4; ++j) weights[j] = weight(k, std::min(j, m_net.count(1) - 1));
  return {m_surface, weights};
}

void ModalColumns::pull(int depth, std::span<const Vec> misses) {
  for (int k = 0; k < size(); ++k) {
    const std::span<const double> values = m_table.values(k);
    const size_t own = k - m_table.first(k);
    if (own >= values.size() || !(values[own] > 0)) continue;  // beside a break in the row
    const double influence = values[own] * m_net.weight(k, depth) / weight(k, depth);
    store(m_net.point(k, depth) + 0.5 / influence * misses[k], m_net.at(k, depth));
  }
  nq_boxdel(m_surface);
}

}  // namespace surfalign
