#include "modeldefn/surfalign/fit/InteriorFit.h"

#include "modeldefn/surfalign/rows/PointFit.h"

// Tensor-product least squares in two sweeps: curves along v through the rows of a grid of samples,
// then curves along u through their control points. Each sweep factorises one banded matrix, so the
// time is linear in the samples.
//
// What is fitted is the way that the surface has to go. Smoothing the surface itself would flatten
// it, by more than a fine tolerance allows.

namespace surfalign {
namespace {

using krNQ::BandedFit;
using krNQ::BasisTable;
using krNQ::SplineBasis;

constexpr double kSmoothing = 0.1;
constexpr int kRounds = 2;  // the second makes up for nearly all that the smoothing held back
constexpr int kFootSteps = 10;

// Takes at least three samples to a span and twice as many as control points, also near a multiple
// knot, which brings that many more of them.
std::vector<double> zs_srf_span_sample_params(const SplineBasis& basis) {
  std::vector<double> breaks{basis.start()};
  int steps = 3;
  for (int i = 1, copies = 1; i <= basis.spans(); ++i) {
    copies = basis.knot(i) == breaks.back() ? copies + 1 : 1;
    if (copies == 1) breaks.push_back(basis.knot(i));
    steps = std::max(steps, 2 * copies);
  }
  while (int(breaks.size() - 1) * steps + 1 < 2 * basis.count()) ++steps;
  return divideSpans(breaks, steps);
}

std::vector<double> middlesOf(const std::vector<double>& parameters) {
  std::vector<double> middles;
  for (size_t i = 1; i < parameters.size(); ++i)
    middles.push_back((parameters[i - 1] + parameters[i]) / 2);
  return middles;
}

// The box's points on a grid.
class SampleGrid {
 public:
  // Dense enough to fit the surface's control points.
  SampleGrid(BlackBox& box, const nq_surface* surface)
      : SampleGrid(box, surface, zs_srf_span_sample_params(SplineBasis(surface, 0)),
                   zs_srf_span_sample_params(SplineBasis(surface, 1))) {}

  // Measures between the samples as well, since that is where a fit strays most.
  double deviationOf(BlackBox& box, const nq_surface* surface) const {
    const SampleGrid between(box, surface, middlesOf(m_u), middlesOf(m_v));
    return between.deviationAtSamples(surface, deviationAtSamples(surface, 0));
  }

  // Moves the inner control points of a polynomial surface; `band` rows at each edge stay.
  bool fit(int band, nq_surface* surface) const {
    const BandedFit alongU = solver(m_basisU, m_u, band), alongV = solver(m_basisV, m_v, band);
    const ControlNet net(surface);
    for (int round = 0; round < kRounds; ++round) {
      std::vector<double> ways = curvesOf(surface), moves(m_basisU.count() * m_width);
      for (size_t i = 0; i < m_u.size(); ++i) {
        double* curve = &ways[i * m_width];
        const std::vector<double> misses = flatten(missesAt(i, curve));
        std::fill_n(curve, m_width, 0.0);
        if (!alongV.solve(misses.data(), 3, curve)) return false;
      }
      if (!alongU.solve(ways.data(), m_width, moves.data())) return false;
      for (int i = band; i < net.count(0) - band; ++i)
        for (int j = band; j < net.count(1) - band; ++j)
          nq_V_peq(1, &moves[i * m_width + 3 * j], net.at(i, j), 3);
    }
    return true;
  }

 private:
  SampleGrid(BlackBox& box, const nq_surface* surface, std::vector<double> u, std::vector<double> v)
      : m_basisU(surface, 0),
        m_basisV(surface, 1),
        m_u(std::move(u)),
        m_v(std::move(v)),
        m_tableU(m_basisU, m_u),
        m_tableV(m_basisV, m_v),
        m_width(3 * m_basisV.count()) {
    m_samples.reserve(m_u.size() * m_v.size());
    for (double u : m_u)
      for (double v : m_v) m_samples.push_back(box.point(u, v));
  }

  // The largest distance of samples that are not on an edge, or `largest` when that is more.
  double deviationAtSamples(const nq_surface* surface, double largest) const {
    const auto isInside = [](const SplineBasis& basis, double t) {
      return t > basis.start() && t < basis.end();
    };
    const std::vector<double> curves = curvesOf(surface);
    for (size_t i = 0; i < m_u.size(); ++i) {
      if (!isInside(m_basisU, m_u[i])) continue;
      const std::vector<Vec> misses = missesAt(i, &curves[i * m_width]);
      for (size_t j = 0; j < m_v.size(); ++j)
        if (misses[j].length() > largest && isInside(m_basisV, m_v[j]))
          largest =
              std::max(largest, distanceNear(surface, sampleAt(i, j), m_u[i], m_v[j], largest));
    }
    return largest;
  }

  static BandedFit solver(const SplineBasis& basis, const std::vector<double>& parameters,
                          int band) {
    return {basis, parameters,
            fitOptions(basis, int(parameters.size()), band == 1 ? kHoldEnds : kHoldEndsAndArms,
                       kSmoothing)};
  }

  const Vec& sampleAt(size_t i, size_t j) const { return m_samples[i * m_v.size() + j]; }

  // The control points of a polynomial surface's curves at the grid's u.
  std::vector<double> curvesOf(const nq_surface* surface) const {
    std::vector<double> curves(m_u.size() * m_width);
    m_tableU.blend(flatten(ControlNet(surface).points()).data(), m_width, curves.data());
    return curves;
  }

  // The ways from the points of a curve to the samples.
  std::vector<Vec> missesAt(size_t i, const double* curve) const {
    std::vector<double> points(3 * m_v.size());
    m_tableV.blend(curve, 3, points.data());
    std::vector<Vec> misses(m_v.size());
    for (size_t j = 0; j < m_v.size(); ++j) misses[j] = sampleAt(i, j) - Vec(&points[3 * j]);
    return misses;
  }

  const SplineBasis m_basisU, m_basisV;
  const std::vector<double> m_u, m_v;
  const BasisTable m_tableU, m_tableV;
  const int m_width;  // of a row of control points, in numbers
  std::vector<Vec> m_samples;
};

}  // namespace

int zs_black_box_fit_interior(bool lowDegree, BlackBox& box, nq_surface* surface,
                              double* deviation) {
  const SampleGrid grid(box, surface);
  const int band = lowDegree ? 1 : 2;
  const ControlNet net(surface);
  int result = 0;
  if (net.count(0) > 2 * band && net.count(1) > 2 * band) {
    result = grid.fit(band, surface) ? 1 : -1;
    nq_boxdel(surface);
  }
  *deviation = grid.deviationOf(box, surface);
  return result;
}

double zs_black_box_max_deviation(BlackBox& box, const nq_surface* surface) {
  return SampleGrid(box, surface).deviationOf(box, surface);
}

double distanceNear(const nq_surface* surface, const Vec& point, double u, double v, double known) {
  const double plain = (pointAt(surface, u, v) - point).length();
  double P[3], uv[2] = {u, v};
  store(point, P);
  if (plain <= known || rma_clspt_srf(surface, P, kFootSteps, uv) != 0) return plain;
  return std::min(plain, (pointAt(surface, uv[0], uv[1]) - point).length());
}

}  // namespace surfalign
