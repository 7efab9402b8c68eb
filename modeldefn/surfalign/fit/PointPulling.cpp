/*
 * Fits the control points of a surface with fixed knots to one target point per mode. A ModalGrid
 * is built once from a surface and holds its basis values and weights; iterations and direct
 * solves then work on plain nets of points outside the surface, and setNet writes the outcome
 * back. The black-box entries sample their targets from a function on the unit square, while
 * zs_fit_srf_to_modal_pts gets them from the caller and holds the four corners at their start.
 */
#include "modeldefn/surfalign/fit/PointPulling.h"

#include "krNQ/SplineBasis.h"
#include "modeldefn/surfalign/rows/BasisModes.h"

// Progressive iterative approximation: every pass moves each control point by half the miss at its
// modes. Its limit, the interpolating surface, comes from one banded solve in each direction. Both
// take time linear in the control points.

using namespace surfalign;

namespace {

using Grid = std::vector<Vec>;  // (i, j) at i countV + j

constexpr int kInnerPasses = 50;
constexpr double kStep = 0.5;

// The iso curve at the start of the other direction has the knots of direction `dir`, so the modes
// of its basis are those of the surface.
std::vector<double> modesOf(const nq_surface* surface, int dir) {
  const double level = domainOf(surface, 1 - dir).t0;
  return BasisModes(OwnedSpline(nq_bs_srf_u_v(1 - dir, level, surface, nullptr))).parameters();
}

// The linear map from the control points of a surface to its points at a grid of parameters.
class ModalGrid {
 public:
  explicit ModalGrid(const nq_surface* surface)
      : ModalGrid(surface, modesOf(surface, 0), modesOf(surface, 1)) {}
  ModalGrid(const nq_surface* surface, std::vector<double> u, std::vector<double> v)
      : m_basisU(surface, 0),
        m_basisV(surface, 1),
        m_u(std::move(u)),
        m_v(std::move(v)),
        m_tableU(m_basisU, m_u),
        m_tableV(m_basisV, m_v) {
    const ControlNet net(surface);
    for (int i = 0; i < net.count(0); ++i)
      for (int j = 0; j < net.count(1); ++j) m_weights.push_back(net.weight(i, j));
    // The weights blended like control points give the denominator of the rational surface at each
    // mode. The tables must exist by now, as blend reads them.
    m_denominators = blend(m_weights);
  }

  // The target lives on the unit square, so each mode is passed as its fraction of the domain.
  // With u in the outer loop the points come out in the order of a Grid.
  Grid sample(const PointFunction& target) const {
    const Interval u{m_basisU.start(), m_basisU.end()}, v{m_basisV.start(), m_basisV.end()};
    Grid points;
    for (double s : m_u)
      for (double t : m_v) points.push_back(target(u.fractionOf(s), v.fractionOf(t)));
    return points;
  }

  // Moves the net by a share of its misses, unless all are below `enough` already; true then.
  bool pull(const Grid& targets, double enough, Grid& net) const {
    Grid misses = net;
    // Weighted points blend linearly; dividing by the denominators afterwards gives the true
    // surface points.
    for (size_t k = 0; k < net.size(); ++k) misses[k] *= m_weights[k];
    misses = blend(misses);
    double largest = 0;
    for (size_t k = 0; k < net.size(); ++k) {
      misses[k] = targets[k] - misses[k] / m_denominators[k];
      largest = std::max(largest, misses[k].length());
    }
    // The test comes before the move, so a net that passes is returned exactly as it was measured.
    // With `enough` at 0 it never passes, and every pass moves the net.
    if (largest < enough) return true;
    for (size_t k = 0; k < net.size(); ++k) net[k] += kStep * misses[k];
    return false;
  }

  // The net stays when the parameters do not determine it.
  void interpolate(Grid targets, Grid& net) const {
    // Times its denominator, a target is linear in the weighted control points, which is what the
    // solves return. The weights are divided out at the end.
    for (size_t k = 0; k < net.size(); ++k) targets[k] *= m_denominators[k];
    std::vector<double> numbers = flatten(targets);
    const size_t width = 3 * m_v.size();
    const krNQ::BandedFit alongU(m_basisU, m_u), alongV(m_basisV, m_v);
    // One solve treats all numbers of a row as separate right-hand sides; then each row is solved
    // along v for its x, y and z. For 8 x 7 points the width is 21. Both work in place on
    // `numbers`, so a failure leaves `net` untouched.
    if (!alongU.solve(numbers.data(), int(width), numbers.data())) return;
    for (size_t row = 0; row < numbers.size(); row += width)
      if (!alongV.solve(&numbers[row], 3, &numbers[row])) return;
    net = unflatten(numbers);
    for (size_t k = 0; k < net.size(); ++k) net[k] /= m_weights[k];
  }

  void copyCorners(const Grid& from, Grid& to) const {
    // For 8 x 7 points these are 0, 6, 49 and 55.
    for (size_t k : {size_t(0), m_v.size() - 1, to.size() - m_v.size(), to.size() - 1})
      to[k] = from[k];
  }

 private:
  template <class T>
  std::vector<T> blend(const std::vector<T>& net) const {
    // Sums along u first and along v second, which costs far less than visiting all pairs of basis
    // values for each point. There are as many modes as control points, so both buffers have the
    // size of the net.
    const int countU = m_tableU.size(), countV = m_tableV.size();
    std::vector<T> rows(net.size()), result(net.size());
    for (int i = 0; i < countU; ++i) {
      const T* from = &net[m_tableU.first(i) * countV];
      // `from` is not reset between values: after countV steps it stands at the start of the next
      // row, which belongs to the next basis function.
      for (double value : m_tableU.values(i))
        for (int j = 0; j < countV; ++j) rows[i * countV + j] += value * *from++;
    }
    for (int i = 0; i < countU; ++i)
      for (int j = 0; j < countV; ++j) {
        const T* from = &rows[i * countV + m_tableV.first(j)];
        for (double value : m_tableV.values(j)) result[i * countV + j] += value * *from++;
      }
    return result;
  }

  // The order of these members matters: the tables are built from the bases and from the
  // parameters already moved into m_u and m_v.
  krNQ::SplineBasis m_basisU, m_basisV;
  std::vector<double> m_u, m_v;
  krNQ::BasisTable m_tableU, m_tableV;
  std::vector<double> m_weights, m_denominators;
};

void setNet(nq_surface* surface, const Grid& net) {
  ControlNet(surface).setPoints(net);
  reclassify(surface);
}

}  // namespace

void surfalign::pullOnto(const PointFunction& target, nq_surface* surface, int passes,
                         double tolerance) {
  const ModalGrid grid(surface);
  const Grid targets = grid.sample(target);
  Grid net = targets;
  // With `passes` -1 the targets themselves become the control points; with 0 there is one pull
  // and no solve; with 1 the solve follows the first pull, and the second pull checks its result.
  for (int pass = 0; pass <= passes; ++pass) {
    if (grid.pull(targets, 0.1 * tolerance, net)) break;
    if (pass == passes - 1) grid.interpolate(targets, net);
  }
  setNet(surface, net);
}

void surfalign::zs_black_box_pull_interior(BlackBox& box, nq_surface* surface) {
  const ControlNet points(surface);
  // With two control points in a direction there is no interior point to pull.
  if (points.count(0) <= 2 || points.count(1) <= 2) return;
  const ModalGrid grid(surface);
  const Grid start = points.points();
  Grid net = start;
  grid.interpolate(grid.sample([&](double u, double v) { return box.point(u, v); }), net);
  grid.copyCorners(start, net);
  setNet(surface, net);
}

int zs_fit_black_box_srf_by_pulling_CVs(void* data, zs_black_box_eval_fn evaluator, nq_surface* srf,
                                        int passes, double tol) {
  if (!evaluator || !isSound(srf)) return -1;
  const Grid before = ControlNet(srf).points();
  BlackBox box(data, evaluator);
  pullOnto([&](double u, double v) { return box.point(u, v); }, srf, passes, tol);
  if (!box.failed()) return 0;
  // A failure shows only after the surface has been overwritten, hence the saved points.
  setNet(srf, before);
  return -1;
}

int zs_fit_srf_to_modal_pts(const nq_surface* like, const double* uModes, const void*,
                            const double* vModes, const void*, const double* targets,
                            const double* startPts, double tol, nq_surface** result) {
  if (!result) return 0;
  *result = nullptr;
  if (!isSound(like) || !uModes || !vModes || !targets) return 0;
  const size_t countU = like->degu + like->nsu, countV = like->degv + like->nsv;
  const Grid start = unflatten({startPts ? startPts : targets, 3 * countU * countV});
  Grid wanted = unflatten({targets, 3 * countU * countV}), net = start;
  if (!std::ranges::all_of(wanted, isFinite) || !std::ranges::all_of(start, isFinite)) return 0;

  const ModalGrid grid(like, {uModes, uModes + countU}, {vModes, vModes + countV});
  // The corners aim at their own start, so that neither the pulls nor the solve draw them towards
  // the given targets.
  grid.copyCorners(start, wanted);
  bool near = false;
  // A pull that moves the net does not measure the moved one. If none of the 50 passes finds all
  // misses below tol, the solve settles it.
  for (int pass = 0; pass < kInnerPasses && !near; ++pass) near = grid.pull(wanted, tol, net);
  if (!near) grid.interpolate(wanted, net);
  // Removes what rounding the solve left in the corners.
  grid.copyCorners(start, net);
  *result = nq_srf_copy(like);
  setNet(*result, net);
  return 1;
}
