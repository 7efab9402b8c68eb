#include "modeldefn/surfalign/fit/InteriorFit.h"

#include "modeldefn/surfalign/rows/PointFit.h"

// Tensor-product least squares in two sweeps: curves along u through the rows of a grid of samples,
// then curves along v through their control points. Each sweep factorises one banded matrix, so the
// time is linear in the samples.

namespace surfalign {
namespace {

using krNQ::SplineBasis;

constexpr double kSmoothing = 0.1;
constexpr int kFootSteps = 10;

// At least three samples to a span and twice as many as control points, also near a multiple knot,
// which brings that many more of them.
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

struct SampleGrid {
  SampleGrid(BlackBox& box, const nq_surface* surface)
      : basisU(surface, 0),
        basisV(surface, 1),
        u(zs_srf_span_sample_params(basisU)),
        v(zs_srf_span_sample_params(basisV)) {
    numbers.resize(3 * u.size() * v.size());
    for (size_t i = 0; i < u.size(); ++i)
      for (size_t j = 0; j < v.size(); ++j) store(box.point(u[i], v[j]), &numbers[indexOf(i, j)]);
  }

  size_t indexOf(size_t i, size_t j) const { return 3 * (i * v.size() + j); }

  double deviationOf(const nq_surface* surface) const {
    double largest = 0;
    for (size_t i = 1; i + 1 < u.size(); ++i)
      for (size_t j = 1; j + 1 < v.size(); ++j)
        largest = std::max(
            largest, distanceNear(surface, Vec(&numbers[indexOf(i, j)]), u[i], v[j], largest));
    return largest;
  }

  SplineBasis basisU, basisV;
  std::vector<double> u, v;
  std::vector<double> numbers;  // of the points, as the solver reads them
};

// Fits as many curves as a row of `samples` has points; `polygons` holds the points that stay.
bool sweep(const SplineBasis& basis, const std::vector<double>& parameters, EndHold hold,
           std::span<const double> samples, std::vector<Vec>& polygons) {
  const int count = int(parameters.size());
  const krNQ::BandedFit fit(basis, parameters, fitOptions(basis, count, hold, kSmoothing));
  std::vector<double> numbers = flatten(polygons);
  if (!fit.solve(samples.data(), int(samples.size()) / count, numbers.data())) return false;
  polygons = unflatten(numbers);
  return true;
}

std::vector<Vec> transposed(const std::vector<Vec>& grid, size_t rows) {
  const size_t columns = grid.size() / rows;
  std::vector<Vec> result(grid.size());
  for (size_t i = 0; i < rows; ++i)
    for (size_t j = 0; j < columns; ++j) result[j * rows + i] = grid[i * columns + j];
  return result;
}

// The curves along u with their ends and end arms set: point k of curve j at k v.size() + j.
std::vector<Vec> startOfRows(BlackBox& box, const SampleGrid& grid) {
  const SplineBasis& basis = grid.basisU;
  const size_t curves = grid.v.size(), last = basis.count() - 1;
  const double firstArm = (basis.knot(1) - basis.start()) / basis.degree();
  const double lastArm = (basis.end() - basis.knot(basis.spans() - 1)) / basis.degree();
  std::vector<Vec> rows(basis.count() * curves);
  for (size_t j = 0; j < curves; ++j) {
    const SurfacePoint start = box.withSlopeU(0, grid.v[j]), end = box.withSlopeU(1, grid.v[j]);
    rows[j] = start.point;
    rows[curves + j] = start.point + firstArm * start.u;
    rows[(last - 1) * curves + j] = end.point - lastArm * end.u;
    rows[last * curves + j] = end.point;
  }
  return rows;
}

int fitInnerPoints(bool lowDegree, BlackBox& box, const SampleGrid& grid, nq_surface* surface) {
  const ControlNet net(surface);
  const int band = lowDegree ? 1 : 2, countU = net.count(0), countV = net.count(1);
  if (countU <= 2 * band || countV <= 2 * band) return 0;
  const EndHold hold = lowDegree ? kHoldEnds : kHoldEndsAndArms;
  std::vector<Vec> rows = startOfRows(box, grid), columns = transposed(net.points(), countU);
  if (!sweep(grid.basisU, grid.u, hold, grid.numbers, rows) ||
      !sweep(grid.basisV, grid.v, hold, flatten(transposed(rows, countU)), columns))
    return -1;
  for (int i = band; i < countU - band; ++i)
    for (int j = band; j < countV - band; ++j) store(columns[j * countU + i], net.at(i, j));
  nq_boxdel(surface);
  return 1;
}

}  // namespace

int zs_black_box_fit_interior(bool lowDegree, BlackBox& box, nq_surface* surface,
                              double* deviation) {
  const SampleGrid grid(box, surface);
  const int result = fitInnerPoints(lowDegree, box, grid, surface);
  *deviation = grid.deviationOf(surface);
  return result;
}

double zs_black_box_max_deviation(BlackBox& box, const nq_surface* surface) {
  return SampleGrid(box, surface).deviationOf(surface);
}

double distanceNear(const nq_surface* surface, const Vec& point, double u, double v, double known) {
  const double plain = (pointAt(surface, u, v) - point).length();
  double P[3], uv[2] = {u, v};
  store(point, P);
  if (plain <= known || rma_clspt_srf(surface, P, kFootSteps, uv) != 0) return plain;
  return std::min(plain, (pointAt(surface, uv[0], uv[1]) - point).length());
}

}  // namespace surfalign
