#include "modeldefn/surfalign/curvefit/EntityFit.h"

#include <numbers>

#include "modeldefn/surfalign/curvefit/RowPull.h"
#include "modeldefn/surfalign/rows/PointFit.h"
#include "modeldefn/surfalign/rows/Transport.h"

// Least squares that alternates with moving the samples' parameters to their foot points (Hoschek's
// intrinsic parameterisation). Each round is linear in the samples.

using namespace surfalign;

namespace {

constexpr int kSamples = 100, kLeastCheckpoints = 25;
constexpr int kCorrections = 10, kCorrectionsFromShape = 501;
constexpr int kPullRounds = 10;
constexpr int kStepsPerSpan = 10;
constexpr int kTurningSteps = 100, kLeastMapPoints = 10;
// Turning counts as much as length per 10 degrees, at most five times; below a degree not at all.
constexpr double kDegreesPerWeight = 10, kMostTurningWeight = 5, kLeastTurningDegrees = 1;

// The stretch of a curve that is fitted.
struct Stretch {
  const zs_crvEntity& entity;
  Interval range;

  std::vector<CurvePoint> sample(int steps) const {
    std::vector<CurvePoint> points;
    for (double t : range.divide(steps)) points.push_back(evaluate(entity, t));
    return points;
  }
};

struct Samples {
  Samples(const Stretch& stretch, int count, const Interval& domain)
      : parameters(domain.divide(count - 1)) {
    const std::vector<CurvePoint> all = stretch.sample(count - 1);
    for (const CurvePoint& sample : all) points.push_back(sample.point);
    const double speed = stretch.range.length() / domain.length();
    derivatives[0] = speed * all.front().derivative;
    derivatives[1] = speed * all.back().derivative;
  }

  void projectOnto(const nq_spline* spline) {
    for (size_t i = 1; i + 1 < points.size(); ++i)
      parameters[i] = closestParameter(spline, points[i]);
  }

  std::vector<Vec> points;
  std::vector<double> parameters;  // of the spline
  Vec derivatives[2];              // at the ends, by the spline's parameter
};

double zs_bsFit_max_dev(const Samples& samples, const nq_spline* spline) {
  FootTracker feet(entityOf(spline));
  for (size_t i = 1; i + 1 < samples.points.size(); ++i) feet.follow(samples.points[i]);
  return feet.largest();
}

// How far the spline strays from the stretch. Free of smoothing it may pass every sample and swing
// out between them, where two samples share a foot.
double largestSwing(const nq_spline* spline, const Stretch& stretch) {
  FootTracker feet(stretch.entity, stretch.range);
  for (double t : divideSpans(breaksOf(spline), kStepsPerSpan)) feet.follow(pointAt(spline, t));
  return feet.largest();
}

struct Fit {
  Fit(OwnedSpline fitted, const Samples& samples)
      : spline(std::move(fitted)), deviation(zs_bsFit_max_dev(samples, spline)) {}
  Fit(OwnedSpline fitted, const Samples& samples, const Stretch& stretch)
      : Fit(std::move(fitted), samples) {
    deviation = std::max(deviation, largestSwing(spline, stretch));
  }

  void keepBetter(Fit other) {
    if (other.deviation < deviation) *this = std::move(other);
  }

  OwnedSpline spline;
  double deviation;
};

// Null when there are too few points to pull.
OwnedSpline zs_bsFit_try_pull(const nq_spline* spline, const zs_crvEntity& entity) {
  OwnedSpline pulled(nq_bs_copy(spline));
  return zs_align_pull_CVs_to_crvEntity(pulled, &entity, kPullRounds, 1) ? std::move(pulled)
                                                                         : OwnedSpline();
}

double chord(const CurvePoint& a, const CurvePoint& b) { return (b.point - a.point).length(); }
double turningDegrees(const CurvePoint& a, const CurvePoint& b) {
  return sineOrUpright(unit(a.derivative), unit(b.derivative)) * 180 / std::numbers::pi;
}

// A polyline along the curve whose parameter follows length, or length and turning; null when the
// curve has no length.
OwnedSpline zs_bsFit_param_map(const Stretch& stretch, int count, bool withTurning,
                               const Interval& domain) {
  const std::vector<CurvePoint> fine = stretch.sample(kTurningSteps);
  double length = 0, turning = 0;
  for (int i = 0; i < kTurningSteps; ++i) {
    length += chord(fine[i], fine[i + 1]);
    turning += turningDegrees(fine[i], fine[i + 1]);
  }
  if (!(length > NQ_tol_dist)) return {};
  const double perDegree = withTurning && turning >= kLeastTurningDegrees
                               ? std::min(turning / kDegreesPerWeight, kMostTurningWeight) / turning
                               : 0;

  const int steps = std::max(count, kLeastMapPoints) - 1;
  const std::vector<CurvePoint> corners = stretch.sample(steps);
  OwnedSpline map = uniformSpline(1, steps);
  nq_cnd* node = map->first;
  store(corners[0].point, node->crd);
  for (int i = 0; i < steps; ++i, node = node->next) {
    const CurvePoint &a = corners[i], &b = corners[i + 1];
    store(b.point, node->next->crd);
    *node->next->kn = *node->kn + chord(a, b) / length + perDegree * turningDegrees(a, b);
  }
  nq_bs_chv_ln(map, domain.t0, domain.t1);
  return map;
}

// Gives the samples the parameters of their feet on a spline whose control points lie on the map.
void followGuide(const Stretch& stretch, const nq_spline* like, bool withTurning,
                 Samples& samples) {
  const krNQ::SplineBasis basis(like);
  const OwnedSpline map = zs_bsFit_param_map(stretch, basis.count(), withTurning, domainOf(like));
  if (!map) return;
  std::vector<Vec> polygon;
  for (int i = 0; i < basis.count(); ++i) polygon.push_back(pointAt(map, basis.greville(i)));
  const OwnedSpline guide(nq_bs_copy(like));
  setControlPoints(guide, polygon);
  samples.projectOnto(guide);
}

void makeChord(nq_spline* spline, const Vec& start, const Vec& end) {
  setControlPoints(spline, std::vector<Vec>(pointCount(spline)));
  addPolynomial(spline, {start, end - start});
}

Fit fitFreely(OwnedSpline spline, const Stretch& stretch, int mode, Samples& samples) {
  if (mode == kFitByLength || mode == kFitByLengthAndTurning)
    followGuide(stretch, spline, mode == kFitByLengthAndTurning, samples);
  const Vec start = samples.points.front(), end = samples.points.back();
  PointFitOptions options{.hold = kHoldGivenEnds, .smoothing = kLightSmoothing};
  // With only two inner points an end that doubles back would tie the whole curve in a knot.
  const bool doublesBack = (end - start) * unit(samples.derivatives[1]) < NQ_tol_dist;
  if (mode < kFitFromShape && pointCount(spline) > (doublesBack ? 4 : 3))
    for (int k : {0, 1}) options.endDirections[k] = unit(samples.derivatives[k]);

  for (int round = 0; round <= kCorrections; ++round) {
    options.correction = round == 0 ? kKeepParameters : kCorrectParameters;
    if (fitToPoints(spline, samples.points, samples.parameters, options)) continue;
    makeChord(spline, start, end);
    return {std::move(spline), samples};
  }
  Fit fit(std::move(spline), samples);
  if (OwnedSpline pulled = zs_bsFit_try_pull(fit.spline, stretch.entity))
    fit.keepBetter({std::move(pulled), samples});
  return fit;
}

// The fit stays as it is when the parameters get out of order on the way.
void zs_bsFit_param_correct_fit(Fit& fit, const Stretch& stretch, Samples& samples) {
  OwnedSpline spline(nq_bs_copy(fit.spline));
  const PointRows rows(samples.points);
  for (int step = 0; step < kCorrectionsFromShape; ++step)
    if (!correctParameters(spline, rows.size(), 0, rows.data(), samples.parameters.data()) ||
        !fitToPoints(spline, samples.points, samples.parameters, {.hold = kHoldGivenEnds}))
      return;
  fit.keepBetter({std::move(spline), samples, stretch});
}

Fit fitFromShape(const nq_spline* shape, const Stretch& stretch, Samples& samples) {
  double start[3], end[3];
  store(samples.points.front(), start);
  store(samples.points.back(), end);
  Fit fit(OwnedSpline(transportToEnds(shape, start, end)), samples, stretch);
  if (OwnedSpline pulled = zs_bsFit_try_pull(fit.spline, stretch.entity))
    fit.keepBetter({std::move(pulled), samples, stretch});
  samples.projectOnto(fit.spline);
  zs_bsFit_param_correct_fit(fit, stretch, samples);
  return fit;
}

Fit fitWithDerivatives(OwnedSpline spline, Samples& samples) {
  const krNQ::SplineBasis basis(spline);
  const bool withArms = basis.count() > 3;
  const auto setEnd = [&](nq_cnd* end, nq_cnd* next, const Vec& point, const Vec& derivative,
                          double span) {
    store(point, end->crd);
    const double weights = spline->rat ? end->crd[3] / next->crd[3] : 1;
    if (withArms) store(point + weights * span / basis.degree() * derivative, next->crd);
  };
  nq_cnd *first = spline->first, *last = nq_cnd_bs_right(spline);
  setEnd(first, first->next, samples.points.front(), samples.derivatives[0],
         basis.knot(1) - basis.start());
  setEnd(last, last->prev, samples.points.back(), samples.derivatives[1],
         basis.knot(basis.spans() - 1) - basis.end());
  nq_boxdel(spline);
  nq_set_form_bs_invalid(spline);
  fitToPoints(spline, samples.points, samples.parameters,
              {.hold = withArms ? kHoldEndsAndArms : kHoldEnds, .smoothing = kLightSmoothing});
  return {std::move(spline), samples};
}

}  // namespace

nq_spline* zs_fit_crvEntity_to_bs_struct(const zs_crvEntity* entity, double t0, double t1,
                                         const nq_spline* bs, int mode, double* maxDev) {
  if (maxDev) *maxDev = 0;
  if (!isSound(entity) || !isSound(bs) || bs->dim != 3 || !std::isfinite(t0 + t1)) return nullptr;
  OwnedSpline spline(nq_bs_copy(bs));
  nq_bs_mek(spline, 0);
  // A spline with more points than there are samples would be free to stray between them.
  const int checkpoints = zs_bsFit_set_checkpoints(bs, nullptr);
  const Stretch stretch{*entity, {t0, t1}};
  Samples samples(stretch, mode == kFitFromShape ? checkpoints : std::max(kSamples, checkpoints),
                  domainOf(bs));
  Fit fit = mode == kFitFromShape         ? fitFromShape(spline, stretch, samples)
            : mode == kFitWithDerivatives ? fitWithDerivatives(std::move(spline), samples)
                                          : fitFreely(std::move(spline), stretch, mode, samples);
  if (maxDev) *maxDev = fit.deviation;
  return fit.spline.release();
}

int zs_bsFit_set_checkpoints(const nq_spline* bs, int* minCount) {
  if (minCount) *minCount = kLeastCheckpoints;
  return std::max(kLeastCheckpoints, 3 * pointCount(bs) - 2);
}
