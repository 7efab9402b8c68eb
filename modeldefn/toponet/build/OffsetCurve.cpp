// Least squares through samples in each span, with held ends. It begins with the curve's own knots
// and halves the spans whose samples are missed. So a straight side stays one span where its offset
// is straight, and the fit is as near at any size.
#include "modeldefn/toponet/build/OffsetCurve.h"

#include <map>

#include "krLinear/operations.h"
#include "modeldefn/toponet/curves/KernelCurves.h"
#include "nq/nq_fit.h"

namespace krModeling::CNetTopo {
namespace {

using krLinear::Point;

// Of a span, where the offset has a kink. The large face of the test ALargeFaceKeepsTheTolerance
// needs more than four.
constexpr int kMostHalvings = 10;

struct Sample {
  double t;
  Point point;
};

// Samples at the knots and between them. Halving a span keeps its samples, and `known` their
// points. Empty when one is missing.
std::vector<Sample> sampleSpans(const nq_spline* spline, const OffsetPoint& offsetAt,
                                std::map<double, Point>& known) {
  const int perSpan = 2 * (spline->deg + 1);  // with half as many the fit begins to swing
  std::vector<double> parameters;
  for (const nq_cnd* node = spline->first; node != spline->end; node = node->next)
    for (int i = 0; i < perSpan && node->kn != node->next->kn; ++i)
      parameters.push_back(std::lerp(*node->kn, *node->next->kn, double(i) / perSpan));
  parameters.push_back(*spline->end->kn);

  std::vector<Sample> samples;
  for (double t : parameters) {
    if (!known.contains(t)) {
      const std::optional<Point> point = offsetAt(t);
      if (!point) return {};
      known[t] = *point;
    }
    samples.push_back({t, known[t]});
  }
  return samples;
}

bool fitTo(std::vector<Sample>& samples, nq_spline* spline, const double* startTangent,
           const double* endTangent) {
  std::vector<double> parameters;
  std::vector<double*> points;
  for (Sample& sample : samples) {
    parameters.push_back(sample.t);
    points.push_back(coordinates(sample.point));
  }
  return nq_bs_lsq_fit_1(spline, int(samples.size()), points.data(), parameters.data(),
                         points.front(), startTangent, points.back(), endTangent, 0, 0) == 0;
}

// False when none has to be.
bool halveMissedSpans(const std::vector<Sample>& samples, double tolerance, nq_spline* spline) {
  std::vector<double> middles;
  const nq_cnd* node = spline->first;
  for (const Sample& sample : samples) {
    while (node->next != spline->end && *node->next->kn <= sample.t) node = node->next;
    Point point;
    krNQ::evaluate(spline, sample.t, point);
    const double middle = (*node->kn + *node->next->kn) / 2;
    if (!(distance(point, sample.point) <= tolerance) &&
        (middles.empty() || middles.back() != middle))
      middles.push_back(middle);
  }
  if (spline->deg < 3 && !middles.empty()) nq_set_deg_bs(spline, 3);
  for (double t : middles) nq_bs_add_kn(t, 1, spline);
  return !middles.empty();
}

}  // namespace

SplineRef fitOffsetCurve(const SplineRef& curve, const OffsetPoint& offsetAt, bool keepEndTangents,
                         double tolerance) {
  const krNQ::OwnedSpline fit = kernelSpline(curve);
  if (!fit || fit->dim != 3) return {};
  nq_bs_mek(fit, 0);
  // The tangents at the ends of a curve that leaves its plane need not meet in one control point.
  if (keepEndTangents && fit->deg == 2 && fit->n == 1) nq_set_deg_bs(fit, 3);
  const krLinear::Range1d domain = domainOf(*curve);
  const krLinear::Vector start = derivativeAt(*curve, domain.min);
  const krLinear::Vector end = derivativeAt(*curve, domain.max);
  std::map<double, Point> known;
  for (int halvings = 0;; ++halvings) {
    std::vector<Sample> samples = sampleSpans(fit, offsetAt, known);
    if (samples.empty() || !fitTo(samples, fit, keepEndTangents ? coordinates(start) : nullptr,
                                  keepEndTangents ? coordinates(end) : nullptr))
      return {};
    if (halvings == kMostHalvings || !halveMissedSpans(samples, tolerance, fit))
      return compactSpline(fit.get());
  }
}

}  // namespace krModeling::CNetTopo
