#include "modeldefn/surfalign/fit/EdgeStrip.h"

#include <set>

#include "modeldefn/surfalign/rows/ControlPointRows.h"
#include "modeldefn/surfalign/rows/CurveEntity.h"
#include "modeldefn/surfalign/rows/PointFit.h"

// Adaptive least squares: a pass costs one banded solve per row and one foot point per sample.

namespace surfalign {
namespace {

// So long the knots alone have to do it, since moved parameters no longer match the target's.
constexpr int kPassesBeforeCorrection = 3;
constexpr int kFootSteps = 10;

using Strip = std::vector<OwnedSpline>;  // rows on the same knots

Strip rowsOf(const nq_surface* surface, int edge, size_t count) {
  Strip strip;
  for (size_t depth = 0; depth < count; ++depth)
    if (nq_spline* row = zs_get_CV_row_from_srf(surface, edge, int(depth))) strip.emplace_back(row);
  return strip;
}

// `off` receives the parameters of the samples that are out of tolerance.
StripDeviation check(const Strip& strip, const StripTarget& target, std::vector<double>& off) {
  const zs_crvEntity edge = entityOf(strip[0]);
  const Interval domain = domainOf(edge);
  StripDeviation result{true, 0, 0};
  for (size_t i = 0; i < target.parameters.size(); ++i) {
    const Foot foot = refineFoot(edge, target.rows[0][i], target.parameters[i], domain, kFootSteps);
    const Vec normal = unit(cross(foot.derivative, pointAt(strip[1], foot.t) - foot.point));
    const double angle = target.normals[i] == Vec() ? 0 : sineBetween(normal, target.normals[i]);
    result.distance = std::max(result.distance, foot.distance);
    result.angle = std::max(result.angle, angle);
    if (foot.distance <= target.distanceTolerance && angle <= target.angleTolerance) continue;
    result.within = false;
    off.push_back(target.parameters[i]);
  }
  return result;
}

void halveSpansAt(const std::vector<double>& parameters, int spanLimit, Strip& strip) {
  const std::vector<double> breaks = breaksOf(strip[0]);
  std::set<double> middles;
  for (double t : parameters) {
    const auto end = std::upper_bound(breaks.begin() + 1, breaks.end() - 1, t - NQ_tol_knot);
    middles.insert((end[-1] + end[0]) / 2);
  }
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

// What is fitted is the way that the row has to go. Smoothing the row itself would flatten it, by
// more than a fine tolerance allows and however many spans it gets.
bool fitRow(nq_spline* row, std::span<const Vec> points, std::span<double> parameters,
            EndHold hold) {
  std::vector<Vec> ways;
  for (size_t i = 0; i < points.size(); ++i)
    ways.push_back(points[i] - pointAt(row, parameters[i]));
  const OwnedSpline way(nq_bs_copy(row));
  setControlPoints(way, std::vector<Vec>(pointCount(row)));
  if (!fitToPoints(way, ways, parameters, {hold, kLightSmoothing})) return false;
  zs_bs_add_or_sub_bs(row, way, 1);
  nq_boxdel(row);
  nq_set_form_bs_invalid(row);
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
    bool fitted = true;
    for (size_t k = 0; k < strip.size() && fitted; ++k)
      fitted = fitRow(strip[k], target.rows[k], target.parameters, hold);
    if (!fitted) continue;
    std::vector<double> off;
    result = check(strip, target, off);
    if (pass < options.passes) halveSpansAt(off, options.spanLimit, strip);
  }
  for (size_t k = 0; k < strip.size(); ++k)
    zs_set_srf_CV_row_from_bs(surface, strip[k], edge, int(k));
  return result;
}

StripDeviation measureStrip(int edge, const nq_surface* surface, const StripTarget& target) {
  std::vector<double> off;
  return check(rowsOf(surface, edge, 2), target, off);
}

}  // namespace surfalign
