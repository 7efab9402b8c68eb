#include "modeldefn/surfalign/fit/EdgeStrip.h"

#include <set>

#include "modeldefn/surfalign/rows/ControlPointRows.h"
#include "modeldefn/surfalign/rows/CurveEntity.h"
#include "modeldefn/surfalign/rows/PointFit.h"

// Adaptive least squares: a pass costs one banded solve for all rows and one foot point per sample.

namespace surfalign {
namespace {

// In the first passes the knots alone have to do it, since moved parameters no longer match the
// target's.
constexpr int kPassesBeforeCorrection = 3;
constexpr int kFootSteps = 10;

using Strip = std::vector<OwnedSpline>;  // rows on the same knots

Strip rowsOf(const nq_surface* surface, int edge, size_t count) {
  Strip strip;
  for (size_t depth = 0; depth < count; ++depth)
    if (nq_spline* row = zs_get_CV_row_from_srf(surface, edge, int(depth))) strip.emplace_back(row);
  return strip;
}

// The parameters of samples that are out of tolerance.
struct Misses {
  std::vector<double> byDistance, byAngleOnly;
};

StripDeviation check(const Strip& strip, const StripTarget& target, Misses& misses) {
  CurveWalker edge(entityOf(strip[0])), inner(entityOf(strip[1]));
  const Interval domain = domainOf(strip[0]);
  StripDeviation result{true, 0, 0};
  for (size_t i = 0; i < target.parameters.size(); ++i) {
    const Foot foot = refineFoot(edge, target.rows[0][i], target.parameters[i], domain, kFootSteps);
    const Vec normal = stripNormal(foot.derivative, inner.evaluate(foot.t).point - foot.point);
    const bool comparable = normal != Vec() && target.normals[i] != Vec();
    const double angle = comparable ? sineBetween(normal, target.normals[i]) : 0;
    result.distance = std::max(result.distance, foot.distance);
    result.angle = std::max(result.angle, angle);
    const bool isNear = foot.distance <= target.distanceTolerance;
    if (isNear && angle <= target.angleTolerance) continue;
    result.within = false;
    (isNear ? misses.byAngleOnly : misses.byDistance).push_back(target.parameters[i]);
  }
  return result;
}

// For an angle also the neighbours of a span: what those are off by, though within the tolerance of
// distances, goes on into it and turns its normals, the more the shorter it is.
void halveSpansAt(const Misses& misses, int spanLimit, Strip& strip) {
  const std::vector<double> breaks = breaksOf(strip[0]);
  const int last = int(breaks.size()) - 2;
  std::set<double> middles;
  const auto halveAround = [&](double t, int neighbours) {
    const auto end = std::upper_bound(breaks.begin() + 1, breaks.end() - 1, t - NQ_tol_knot);
    const int at = int(end - breaks.begin()) - 1;
    for (int i = std::max(at - neighbours, 0); i <= std::min(at + neighbours, last); ++i)
      middles.insert((breaks[i] + breaks[i + 1]) / 2);
  };
  for (double t : misses.byDistance) halveAround(t, 0);
  for (double t : misses.byAngleOnly) halveAround(t, 1);
  for (double middle : middles)
    if (spanLimit == 0 || strip[0]->n < spanLimit)
      for (nq_spline* row : strip) nq_bs_add_knot(middle, 1, row, NQ_tol_knot);
}

void keepSampled(const nq_spline* row, const StripOptions& options, StripTarget& target) {
  const std::vector<double> breaks = breaksOf(row);
  const auto sparse = [&](double start, double end) {
    const auto upTo = [&](double t) {
      return std::ranges::upper_bound(target.parameters, t + NQ_tol_knot);
    };
    return 2 * (upTo(end) - upTo(start)) < options.samplesPerSpan;
  };
  if (std::ranges::adjacent_find(breaks, sparse) != breaks.end())
    target = options.resample(divideSpans(breaks, options.samplesPerSpan));
}

// Point k of all rows side by side, and the next point behind them.
std::vector<double> joined(const std::vector<std::vector<Vec>>& rows) {
  std::vector<double> numbers(3 * rows.size() * rows[0].size());
  for (size_t r = 0; r < rows.size(); ++r)
    for (size_t k = 0; k < rows[r].size(); ++k)
      store(rows[r][k], &numbers[3 * (k * rows.size() + r)]);
  return numbers;
}

// What is fitted is the way that the rows have to go. Smoothing the rows themselves would flatten
// them, by more than a fine tolerance allows and however many spans they get. The second round
// makes up for nearly all that the smoothing held back in the first.
bool fitRows(Strip& strip, const StripTarget& target, EndHold hold) {
  std::vector<std::vector<Vec>> rows;
  for (const nq_spline* row : strip) rows.push_back(controlPoints(row));
  const std::vector<double> samples = joined(target.rows);
  std::vector<double> points = joined(rows), ways(samples.size()), moves(points.size());
  const int width = int(3 * rows.size());

  const krNQ::SplineBasis basis(strip[0]);
  const krNQ::BandedFit fit(
      basis, target.parameters,
      fitOptions(basis, int(target.parameters.size()), hold, kLightSmoothing));
  for (int round = 0; round < 2; ++round) {
    fit.table().blend(points.data(), width, ways.data());
    std::ranges::transform(samples, ways, ways.begin(), std::minus());
    std::ranges::fill(moves, 0.0);
    if (hold == kHoldGivenEnds) {
      std::copy_n(ways.begin(), width, moves.begin());
      std::copy_n(ways.end() - width, width, moves.end() - width);
    }
    if (!fit.solve(ways.data(), width, moves.data())) return false;
    std::ranges::transform(points, moves, points.begin(), std::plus());
  }

  for (size_t r = 0; r < rows.size(); ++r) {
    for (size_t k = 0; k < rows[r].size(); ++k) rows[r][k] = Vec(&points[k * width + 3 * r]);
    setControlPoints(strip[r], rows[r]);
  }
  return true;
}

}  // namespace

StripDeviation zs_fit_srf_edge_strip(int edge, nq_surface* surface, StripTarget& target,
                                     const StripOptions& options) {
  StripDeviation result;
  Strip strip = rowsOf(surface, edge, target.rows.size());
  if (strip.size() < 2) return result;
  const EndHold hold = strip[0]->deg < 3  ? kHoldEnds
                       : options.holdArms ? kHoldEndsAndArms
                                          : kHoldGivenEnds;
  for (int pass = 1; pass <= options.passes && !result.within; ++pass) {
    if (options.resample) keepSampled(strip[0], options, target);
    if (pass > kPassesBeforeCorrection && isSupple(strip[0])) {
      const PointRows points(target.rows[0]);
      correctParameters(strip[0], points.size(), 0, points.data(), target.parameters.data());
    }
    if (!fitRows(strip, target, hold)) continue;
    Misses misses;
    result = check(strip, target, misses);
    if (pass < options.passes) halveSpansAt(misses, options.spanLimit, strip);
  }
  for (size_t k = 0; k < strip.size(); ++k)
    zs_set_srf_CV_row_from_bs(surface, strip[k], edge, int(k));
  return result;
}

// A direction is known to about the tolerance of angles. Nearer to each other, two of them span any
// plane.
Vec stripNormal(const Vec& along, const Vec& across) {
  constexpr double kOneDirection = 1e-3;  // a sine
  const Vec normal = cross(unit(along), unit(across));
  return normal.length() > kOneDirection ? unit(normal) : Vec();
}

StripDeviation measureStrip(int edge, const nq_surface* surface, const StripTarget& target) {
  Misses misses;
  return check(rowsOf(surface, edge, 2), target, misses);
}

}  // namespace surfalign
