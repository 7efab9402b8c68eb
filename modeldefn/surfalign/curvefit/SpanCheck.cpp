/*
 * Walks along a spline span by span, compares each sample with its foot on the target curve, and
 * puts a knot in the middle of the spans that miss a tolerance. One curve walker and one foot
 * tracker serve the whole walk, and each span hands its end sample to the next. The knots go into
 * the copy alone, so the measured spline and its breaks stay fixed during the pass.
 */
#include "modeldefn/surfalign/curvefit/SpanCheck.h"

using namespace surfalign;

namespace {

constexpr int kSteps = 10;
constexpr double kNearlyOff = 0.7;  // of the tolerance: more may be found between the samples

struct Deviation {
  double distance = 0, angle = 0;

  // The two maxima are kept apart and may come from different samples.
  void include(const Deviation& other) {
    distance = std::max(distance, other.distance);
    angle = std::max(angle, other.angle);
  }
};

Deviation zs_bs_sample_dev(CurveWalker& curve, double t, FootTracker& feet) {
  const CurvePoint at = curve.evaluate(t);
  const std::optional<Foot> foot = feet.follow(at.point);
  if (!foot) return {};
  const Vec tangent = unit(at.derivative), wanted = unit(foot->derivative);
  // A zero derivative has no direction to compare, so the sine counts as 0 there.
  return {foot->distance, wanted == Vec() || tangent == Vec() ? 0 : sineBetween(tangent, wanted)};
}

// `last` comes as the deviation at the span's start and leaves as that at its end.
Deviation zs_bs_span_dev(CurveWalker& curve, const Interval& span, FootTracker& feet,
                         Deviation& last) {
  Deviation largest = last;
  for (int i = 1; i <= kSteps; ++i) {
    last = zs_bs_sample_dev(curve, span.at(i, kSteps), feet);
    largest.include(last);
  }
  return largest;
}

}  // namespace

int zs_bs_span_refine(const nq_spline* bs, const zs_crvEntity* entity, double distTol,
                      double angleTol, double* maxDist, double* maxAngle, nq_spline** refined) {
  *refined = nq_bs_copy(bs);
  CurveWalker curve(entityOf(bs));
  FootTracker feet(*entity);
  feet.trustWithin(distTol);
  const std::vector<double> breaks = breaksOf(bs);
  Deviation largest, last = zs_bs_sample_dev(curve, breaks.front(), feet);
  for (size_t i = 1; i < breaks.size(); ++i) {
    const Interval span{breaks[i - 1], breaks[i]};
    Deviation deviation = zs_bs_span_dev(curve, span, feet, last);
    // With a tolerance of 0.01, a largest distance of 0.008 brings ten more samples, halfway
    // between the others. At 0.006 they are not needed, and at 0.012 the span has failed already.
    if (deviation.distance > kNearlyOff * distTol && deviation.distance <= distTol)
      for (int step = 0; step < kSteps; ++step)
        deviation.include(zs_bs_sample_dev(curve, span.at((step + 0.5) / kSteps), feet));
    if (deviation.distance > distTol || deviation.angle > angleTol)
      nq_bs_add_knot(span.at(0.5), 1, *refined, NQ_tol_knot);
    largest.include(deviation);
  }
  *maxDist = largest.distance;
  *maxAngle = largest.angle;
  // The verdict is on the spline as it came in, not on the refined copy.
  return largest.distance <= distTol && largest.angle <= angleTol;
}
