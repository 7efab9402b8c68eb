// Least squares through samples at equal steps, with held ends. It begins with the curve's own
// knots and halves the spans while a sample is missed.
#include "modeldefn/toponet/build/OffsetCurve.h"

#include "krLinear/operations.h"
#include "modeldefn/toponet/curves/KernelCurves.h"
#include "nq/nq_fit.h"

namespace krModeling::CNetTopo {
namespace {

using krLinear::Point;

constexpr int kSamples = 251;
constexpr int kFewSamples = 6;  // tell whether a straight segment stays one, as it mostly does
constexpr int kMostSpans = kSamples / 4;  // with fewer samples each the fit begins to swing
// Weight of the first derivative. Over a domain below 1, as a curve in metres may have, the same
// curve has a steeper one, and the weight is to count no more for that.
constexpr double kSmoothing = 0.01;

struct Samples {
  std::vector<double> parameters;
  std::vector<Point> points;
};

std::optional<Samples> sample(const krLinear::Range1d& domain, const OffsetPoint& offsetAt, int n) {
  Samples samples;
  for (int i = 0; i < n; ++i) {
    const double t = std::lerp(domain.min, domain.max, double(i) / (n - 1));
    const std::optional<Point> point = offsetAt(t);
    if (!point) return {};
    samples.parameters.push_back(t);
    samples.points.push_back(*point);
  }
  return samples;
}

double largestGap(const nq_spline* fit, const Samples& samples) {
  double largest = 0;
  for (size_t i = 0; i < samples.points.size(); ++i) {
    Point point;
    krNQ::evaluate(fit, samples.parameters[i], point);
    largest = std::max(largest, distance(point, samples.points[i]));
  }
  return largest;
}

void refine(nq_spline* spline) {
  if (spline->deg < 3) nq_set_deg_bs(spline, 3);
  std::vector<double> middles;
  for (const nq_cnd* node = spline->first; node != spline->end; node = node->next)
    if (node->kn != node->next->kn) middles.push_back((*node->kn + *node->next->kn) / 2);
  for (double t : middles) nq_bs_add_kn(t, 1, spline);
}

// Null unless the segment stays straight.
SplineRef offsetLine(const SplineRef& segment, const OffsetPoint& offsetAt, double tolerance) {
  const std::optional<Samples> samples = sample(domainOf(*segment), offsetAt, kFewSamples);
  if (!samples) return {};
  const SplineRef line = withEndsAt(segment, samples->points.front(), samples->points.back());
  return largestGap(kernelSpline(line), *samples) <= tolerance ? line : nullptr;
}

}  // namespace

SplineRef fitOffsetCurve(const SplineRef& curve, const OffsetPoint& offsetAt, bool keepEndTangents,
                         double tolerance) {
  const krNQ::OwnedSpline fit = kernelSpline(curve);
  if (!fit || fit->dim != 3) return {};
  const krLinear::Range1d domain = domainOf(*curve);
  if (curve->n == 1 && curve->deg == 1)
    if (const SplineRef line = offsetLine(curve, offsetAt, tolerance)) return line;
  const double smoothing = kSmoothing * std::pow(std::min(1.0, domain.size()), 2);
  std::optional<Samples> samples = sample(domain, offsetAt, kSamples);
  if (!samples) return {};

  std::vector<double*> points;
  for (Point& point : samples->points) points.push_back(coordinates(point));
  const krLinear::Vector start = derivativeAt(*curve, domain.min);
  const krLinear::Vector end = derivativeAt(*curve, domain.max);
  nq_bs_mek(fit, 0);
  for (;; refine(fit)) {
    if (nq_bs_lsq_fit_1(fit, kSamples, points.data(), samples->parameters.data(), points.front(),
                        keepEndTangents ? coordinates(start) : nullptr, points.back(),
                        keepEndTangents ? coordinates(end) : nullptr, smoothing, 0) != 0)
      return {};
    if (largestGap(fit, *samples) <= tolerance || 2 * nq_n_sp_in_bs(fit) > kMostSpans)
      return compactSpline(fit.get());
  }
}

}  // namespace krModeling::CNetTopo
