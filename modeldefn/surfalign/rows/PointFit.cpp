/*
 * Fits a spline's control points to samples by least squares. zs_bs_lsq_fit_to_pts checks its
 * input, settles the cases that need no solving, may correct the parameters, and gathers the rest
 * in a Problem for one of two solvers. fitToPoints is the same fit for points held as values. The
 * caller's parameter array is changed when a correction succeeds, and the control points are
 * overwritten in place.
 */
#include "modeldefn/surfalign/rows/PointFit.h"

#include "nq/nq_fit.h"

// Points alone make a banded system that all coordinates share, O(samples degree²). Directions tie
// the coordinates together; those fits, rational ones and those with too few samples go to the
// kernel's general solver.

using namespace surfalign;

namespace {

constexpr double kLeastWeight = 1e-20;    // a smoothing weight up to this is switched off
constexpr double kSmoothingScale = 1e-4;  // a weight of 1 counts this much beside the samples
constexpr double kTangentWeight = 0.001;  // of a sample's direction beside its point
constexpr int kFirstDerivative = 1, kSecondDerivative = 2;

// Borrows the caller's arrays for the length of one fit. The rows still need `offset` added when
// they are read, whereas endTangents already point past it.
struct Problem {
  int n, offset;
  const double* const* rows;
  const double* const* tangentRows;  // or null
  const double* params;
  const double* endTangents[2];  // or null
  krNQ::BandedFitOptions options;
};

// Works on copies and writes to bs only after success, so that the general solver can still start
// from the untouched control points. The present points are passed in because held ones keep their
// values.
bool solveBanded(nq_spline* bs, const krNQ::SplineBasis& basis, const Problem& problem) {
  const int dim = bs->dim;
  std::vector<double> samples(size_t(problem.n) * dim), points;
  for (int i = 0; i < problem.n; ++i)
    nq_V_copy(problem.rows[i] + problem.offset, &samples[size_t(i) * dim], dim);
  for (const nq_cnd* node = bs->first; node; node = node->next)
    points.insert(points.end(), node->crd, node->crd + dim);

  const krNQ::BandedFit fit(basis, {problem.params, size_t(problem.n)}, problem.options);
  if (!fit.solve(samples.data(), dim, points.data())) return false;
  const double* point = points.data();
  for (nq_cnd* node = bs->first; node; node = node->next, point += dim)
    nq_V_copy(point, node->crd, dim);
  return true;
}

// Asks the derivatives to be zero at each place t that nq_haze_bs yields, weighted by w. A
// smoothing weight of 0 adds no equations.
void addSmoothing(nq_mvls* system, const nq_spline* bs, const krNQ::BandedFitOptions& options,
                  int* status) {
  const std::vector<double> zero(bs->dim);
  nq_haze haze;
  double t, w;
  for (nq_haze_bs_init(bs, bs->deg, 1, &haze); nq_haze_bs(&haze, &t, &w);) {
    if (options.smooth1 > 0)
      nq_mvls_sc_dp(system, 0, 1, &t, &kFirstDerivative, zero.data(), w * options.smooth1, status);
    if (options.smooth2 > 0)
      nq_mvls_sc_dp(system, 0, 1, &t, &kSecondDerivative, zero.data(), w * options.smooth2, status);
  }
}

bool solveGeneral(nq_spline* bs, const Problem& problem) {
  const auto [startTangent, endTangent] = problem.endTangents;
  int status = 0;
  nq_mvls* system = nq_mvls_ob(bs, !startTangent && !endTangent, &status);
  for (int i = 0; i < pointCount(bs); ++i) {
    const int index[2] = {i, 0};
    // With 6 points, 2 held at the start and 1 at the end, this fixes points 0, 1 and 5.
    if (i < problem.options.heldAtStart || i >= pointCount(bs) - problem.options.heldAtEnd)
      nq_mvls_con_mx(system, 0, index, &status);
  }
  nq_mvls_fix(system, &status);
  if (startTangent)
    nq_mvls_parallel_h(system, 0, bs->first->kn, &kFirstDerivative, startTangent, &status);
  if (endTangent)
    nq_mvls_parallel_h(system, 0, bs->end->kn, &kFirstDerivative, endTangent, &status);
  addSmoothing(system, bs, problem.options, &status);
  for (int i = 0; i < problem.n; ++i) {
    const double* t = problem.params + i;
    nq_mvls_at_pt_s(system, 0, t, nullptr, problem.rows[i] + problem.offset, 1, &status);
    // The first and last samples get no direction here; directions at the ends come in through
    // endTangents.
    if (problem.tangentRows && i > 0 && i < problem.n - 1)
      nq_mvls_parallel_s(system, 0, t, &kFirstDerivative, problem.tangentRows[i] + problem.offset,
                         kTangentWeight, &status);
  }
  nq_mvls_solve(system, &status);
  nq_mvls_db(&system);
  // The calls above share one status, and only a positive value counts as failure.
  return status <= 0;
}

// A null end leaves its control point alone. Only dim coordinates are copied, so the weight of a
// rational end point stays as it is.
void placeEnds(nq_spline* bs, int offset, const double* start, const double* end) {
  if (start) nq_V_copy(start + offset, bs->first->crd, bs->dim);
  if (end) nq_V_copy(end + offset, nq_cnd_bs_right(bs)->crd, bs->dim);
}

}  // namespace

void zs_alloc_lsq_pt_array(int dim, int n, double*** rows, double** block) {
  *rows = nullptr;
  *block = nullptr;
  // Both pointers are already null here, so a size below 1 leaves a pair that
  // zs_dealloc_lsq_pt_array accepts and passes over.
  if (dim < 1 || n < 1) return;
  *block = nq_al_dbl(n * dim);
  *rows = static_cast<double**>(nq_al_mem(n * sizeof(double*)));
  for (int i = 0; i < n; ++i) (*rows)[i] = *block + size_t(i) * dim;
}

// Needs the same dim and n as the allocation, since the sizes are handed back along with the
// memory.
void zs_dealloc_lsq_pt_array(int dim, int n, double*** rows, double** block) {
  if (*block) nq_dal_dbl(block, n * dim);
  if (*rows) nq_dal_mem(rows, n * sizeof(double*));
}

// The rows point into m_numbers, which must therefore not grow afterwards. A member-wise copy
// would point into the numbers of its source, hence the deleted copy operations.
PointRows::PointRows(std::span<const Vec> points) : m_numbers(flatten(points)) {
  for (size_t i = 0; i < m_numbers.size(); i += 3) m_rows.push_back(&m_numbers[i]);
}

// Needs at least one point, because the first and last rows are read as the end points. The rows
// hold three numbers each, so the dimension of bs may not exceed 3.
bool surfalign::fitToPoints(nq_spline* bs, std::span<const Vec> points,
                            std::span<double> parameters, const PointFitOptions& options) {
  const PointRows rows(points), directions(options.endDirections);
  const auto direction = [&](int end) {
    return options.endDirections[end] == Vec() ? nullptr : directions.data()[end];
  };
  return zs_bs_lsq_fit_to_pts(bs, rows.size(), bs->dim, 0, rows.data(), nullptr, parameters.data(),
                              options.hold, rows.data()[0], direction(0),
                              rows.data()[rows.size() - 1], direction(1), options.smoothing, 0,
                              options.correction) == 0;
}

krNQ::BandedFitOptions surfalign::fitOptions(const krNQ::SplineBasis& basis, int samples,
                                             EndHold hold, double weight1, double weight2) {
  const double m = basis.degree();
  // For a cubic on [0, 1] with 99 samples, share is 1e-4 * 100 / 9, about 0.00111. A first weight
  // of 0.02 then becomes about 2.2e-5, and a second weight of 1 about 3.7e-4.
  const double share = kSmoothingScale * (samples + 1) / (m * m * (basis.end() - basis.start()));
  // kHoldGivenEnds also yields one held point at each end here; zs_bs_lsq_fit_to_pts replaces that
  // by what was actually given.
  return {.heldAtStart = hold == kHoldEndsAndStartArm || hold == kHoldEndsAndArms ? 2 : 1,
          .heldAtEnd = hold == kHoldEndsAndEndArm || hold == kHoldEndsAndArms ? 2 : 1,
          .smooth1 = weight1 > kLeastWeight ? weight1 * share : 0,
          .smooth2 = weight2 > kLeastWeight && m > 1 ? weight2 * share / m : 0};
}

// Moves each inner parameter by the sample's offset along the tangent, divided by the squared
// speed: an offset of 0.5 at speed 10 shifts it by 0.05. The first and last parameters stay.
// Results gather in a copy, which is what leaves params intact on failure.
bool surfalign::correctParameters(const nq_spline* bs, int n, int offset, const double* const* rows,
                                  double* params) {
  std::vector<double> corrected(params, params + n), P(bs->dim), D(bs->dim);
  for (int i = 1; i < n - 1; ++i) {
    nq_eval1_1(params[i], bs, P.data(), D.data());
    const double speed2 = nq_v_dot(D.data(), D.data(), bs->dim);
    // Where the curve almost stands still the quotient would explode, so the parameter is kept.
    if (speed2 > NQ_tol_mach10)
      corrected[i] += nq_v_difdot(rows[i] + offset, P.data(), D.data(), bs->dim) / speed2;
    // Inner parameters may coincide but not go back, and the last inner one must stay strictly
    // below the end. The negated comparisons also reject NaN.
    if (!(corrected[i] >= corrected[i - 1])) return false;
  }
  if (n < 2 || !(corrected[n - 2] < params[n - 1])) return false;
  std::ranges::copy(corrected, params);
  return true;
}

int zs_bs_lsq_fit_to_pts(nq_spline* bs, int n, int dim, int offset, const double* const* rows,
                         const double* const* tangentRows, double* params, int endHold,
                         const double* startPt, const double* startTan, const double* endPt,
                         const double* endTan, double weight1, double weight2, int reparam) {
  if (!bs || !bs->first || bs->dim != dim || n < 1 || offset < 0 || !rows || !params) return 1;
  const krNQ::SplineBasis basis(bs);
  if (!(basis.start() < basis.end())) return 1;
  Problem problem{n,
                  offset,
                  rows,
                  bs->deg > 1 ? tangentRows : nullptr,
                  params,
                  {},
                  fitOptions(basis, n, EndHold(endHold), weight1, weight2)};
  krNQ::BandedFitOptions& options = problem.options;
  // Four points with both arms held leave nothing to solve. This returns before the stored box and
  // form are dropped, as no point moves.
  if (endHold >= 0 && basis.count() <= options.heldAtStart + options.heldAtEnd) return 0;

  nq_boxdel(bs);
  nq_set_form_bs_invalid(bs);
  // Only a negative endHold gets here with two points, as the other modes hold both and have
  // returned above. The given ends then decide the whole curve.
  if (basis.count() == 2) {
    placeEnds(bs, offset, startPt, endPt);
    return 0;
  }
  const bool supple = isSupple(bs) && offset == 0 && dim == 3;
  // Measures against the curve as it came in, so it must run before placeEnds moves the end
  // points. If the step would break the order, the fit goes on with the old parameters.
  if (reparam == kCorrectParameters || (reparam == kCorrectIfSupple && supple))
    correctParameters(bs, n, offset, rows, params);
  // An end that is not given becomes free. Directions need a degree above 1.
  if (endHold < 0) {
    placeEnds(bs, offset, startPt, endPt);
    options.heldAtStart = startPt ? 1 : 0;
    options.heldAtEnd = endPt ? 1 : 0;
    if (startTan && bs->deg > 1) problem.endTangents[0] = startTan + offset;
    if (endTan && bs->deg > 1) problem.endTangents[1] = endTan + offset;
  }
  const bool pointsOnly =
      !bs->rat && !problem.tangentRows && !problem.endTangents[0] && !problem.endTangents[1];
  // The general solver runs when the banded one does not apply or reports failure.
  return (pointsOnly && solveBanded(bs, basis, problem)) || solveGeneral(bs, problem) ? 0 : 1;
}
