// Quasi-Monte Carlo directions: scrambled radical inverses in the bases 3 and 5 cover the unit
// square, and a map that keeps areas takes that onto the cap around the normal. Each point enters
// the sequences at a place of its own, so that neighbours don't make the same error.
#include "occlusion/RaySampler.h"

#include <numbers>
#include <numeric>

#include "geometry/space/Hammersley.h"

namespace krOcclusion {
namespace {

constexpr int kCountU = 729, kCountV = 625;  // whole powers of the bases

struct Tables {
  Tables() {
    permutation.calculate(10);
    u.calculate(3, kCountU);
    v.calculate(5, kCountV);
    for (int i = 0; i < kCountU; ++i) {
      cosine[i] = float(std::cos(2 * std::numbers::pi * u[i]));
      sine[i] = float(std::sin(2 * std::numbers::pi * u[i]));
    }
  }

  krGeom::HammersleyPermutation2 permutation;
  krGeom::ScrambledHammersleySequence u, v;
  float cosine[kCountU], sine[kCountU];  // of the turn around the normal
};

const Tables& tables() {
  static const Tables kTables;
  return kTables;
}

}  // namespace

RaySampler::RaySampler(const Options& options)
    : m_rayCount(options.adaptive ? options.adaptiveMaxSamples : options.numSamples),
      m_capHeight(std::clamp(1 - options.minCosine, 0.0f, 2.0f)) {
  if (options.coherentPackets && !options.adaptive)
    m_gridSize = int(std::sqrt(m_rayCount * 0.25f));  // about one packet to a cell
}

void RaySampler::setPoint(int index, int period, const krLinear::Normal& normal) {
  m_frame = krLinear::AffineMatrix().rotate(krLinear::Normal::zAxis, normal);
  const krGeom::HammersleyPermutation2& permutation = tables().permutation;
  m_element = period ? permutation.mapPeriodic(index, period)
                     : permutation[int(std::int64_t(m_rayCount) * index % permutation.size())];
}

const std::vector<krLinear::VectorFlt>& RaySampler::next(int count) {
  const Tables& table = tables();
  const int first = m_element;
  m_directions.resize(count);
  for (krLinear::VectorFlt& direction : m_directions) {
    const int turn = m_element % kCountU;
    const float depth = table.v.data()[m_element++ % kCountV] * m_capHeight;
    const float radius = std::sqrt((2 - depth) * depth);
    const krLinear::VectorFlt local(table.cosine[turn] * radius, table.sine[turn] * radius,
                                    1 - depth);
    direction = local * m_frame;
  }
  if (m_gridSize > 1) groupByCell(first);
  return m_directions;
}

// A counting sort by the cells of the unit square, whose rows run to and fro.
void RaySampler::groupByCell(int firstElement) {
  const Tables& table = tables();
  const int count = int(m_directions.size());
  m_cells.resize(count);
  m_cellStarts.assign(m_gridSize * m_gridSize + 1, 0);
  for (int k = 0; k < count; ++k) {
    const int row = int(m_gridSize * table.v.data()[(firstElement + k) % kCountV]);
    const int column = int(m_gridSize * table.u.data()[(firstElement + k) % kCountU]);
    m_cells[k] = m_gridSize * row + (row % 2 ? m_gridSize - 1 - column : column);
    ++m_cellStarts[m_cells[k] + 1];
  }
  std::partial_sum(m_cellStarts.begin(), m_cellStarts.end(), m_cellStarts.begin());
  m_reordered.resize(count);
  for (int k = 0; k < count; ++k) m_reordered[m_cellStarts[m_cells[k]]++] = m_directions[k];
  m_directions.swap(m_reordered);
}

}  // namespace krOcclusion
