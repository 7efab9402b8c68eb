/*
 * Moves control points of a copy of a spline nearer to a curve, either one point by a single
 * least-squares step or a group by small repeated steps. Both ways end with the same measure of
 * distance and angle, and the repeated one also uses it to decide whether to go on. The input is
 * checked before anything is copied, and bs itself stays as it is.
 */
#include "modeldefn/surfalign/curvefit/PointRefit.h"

#include <numbers>

#include "modeldefn/surfalign/rows/BasisModes.h"

using namespace surfalign;

namespace {

constexpr int kMostRounds = 100;
// Share of the full move. The rounds end at the first that is no better, so each must be small.
constexpr double kDamping = 0.1;
constexpr int kSamplesPerPoint = 3;

struct Deviation {
  double distance = 0, angle = 0;
};

// Takes three steps from each mode parameter to the next and leaves out the first and last
// parameter: four modes give 2 + 3 + 3 = 8 samples. They go to the tracker in order along the
// spline.
Deviation zs_bs_crvEntity_dev(const nq_spline* bs, const BasisModes& modes,
                              const zs_crvEntity& entity) {
  FootTracker feet(entity);
  double angle = 0;
  for (int k = 0; k + 1 < modes.size(); ++k)
    for (int i = k == 0 ? 1 : 0; i < kSamplesPerPoint; ++i) {
      const Interval between{modes.parameter(k), modes.parameter(k + 1)};
      const CurvePoint at = evaluate(bs, between.at(i, kSamplesPerPoint));
      const std::optional<Foot> foot = feet.follow(at.point);
      const Vec own = unit(at.derivative), wanted = foot ? unit(foot->derivative) : Vec();
      // A sample with no foot, or with no direction on either side, is left out of the angle.
      if (own == Vec() || wanted == Vec()) continue;
      // pi / 2 is more than any sine, so one reversed tangent decides the maximum.
      angle = std::max(angle, own * wanted < 0 ? std::numbers::pi / 2 : sineBetween(own, wanted));
    }
  return {feet.largest(), angle};
}

// Zero when there is no foot, so that the point asks for no move.
Vec wayTo(const zs_crvEntity& entity, const Vec& point) {
  const std::optional<Foot> foot = project(entity, point);
  return foot ? foot->point - point : Vec();
}

// Moving the point by d moves the sample at t by share * d, so the best d for feet held still is
// the sum of share * way over the sum of share squared. Shares 0.5 and 0.25 that both want a move
// of 1 give 0.75 / 0.3125 = 2.4.
Deviation zs_refit_single_CV(nq_spline* bs, const zs_crvEntity& entity, int index) {
  std::vector<Vec> polygon(pointCount(bs));
  // With this point at x = 1 and the others at 0, the x of the copy is the point's basis function.
  polygon[index].x = 1;
  const OwnedSpline basisFunction(nq_bs_copy(bs));
  setControlPoints(basisFunction, polygon);

  Vec sum;
  double squares = 0;
  for (double t : domainOf(bs).divide(kSamplesPerPoint * (pointCount(bs) - 1))) {
    const double share = pointAt(basisFunction, t).x;
    if (share > 0) sum += share * wayTo(entity, pointAt(bs, t));
    squares += share * share;
  }
  polygon = controlPoints(bs);
  if (squares > 0) polygon[index] += sum / squares;
  setControlPoints(bs, polygon);
  return zs_bs_crvEntity_dev(bs, BasisModes(bs), entity);
}

Deviation zs_refit_CV_list_iterate(nq_spline* bs, const zs_crvEntity& entity,
                                   std::span<const int> indices, int reach) {
  struct Mover {
    int index;
    Vec tangent;  // it moves only across this
  };
  const BasisModes modes(bs);
  std::vector<Vec> best = controlPoints(bs);
  std::vector<Mover> movers;
  // The tangents are taken once, at the feet of the starting control points. Index 105 with a
  // reach of 3 makes movers of 102 to 108; a point without a foot stays put.
  for (int k = 0; k < modes.size(); ++k)
    if (std::ranges::any_of(indices, [&](int index) { return std::abs(k - index) <= reach; }))
      if (const std::optional<Foot> foot = project(entity, best[k]))
        movers.push_back({k, unit(foot->derivative)});

  Deviation least = zs_bs_crvEntity_dev(bs, modes, entity);
  for (int round = 0; round < kMostRounds; ++round) {
    std::vector<Vec> polygon = best;
    // The value of the point's own basis function is divided out: for a way of 0.3 and a value of
    // 2/3 the point moves 0.045, which alone shifts the curve there by 0.03. Steps are read from
    // best, so no mover sees another's move of the same round.
    for (const auto& [k, tangent] : movers)
      polygon[k] +=
          kDamping / modes.value(k) * across(wayTo(entity, modes.pointAt(k, best)), tangent);
    setControlPoints(bs, polygon);
    const Deviation deviation = zs_bs_crvEntity_dev(bs, modes, entity);
    // Written with a negation so that a NaN distance ends the rounds too.
    if (!(deviation.distance < least.distance)) break;
    least = deviation;
    best = std::move(polygon);
  }
  // After a break bs still holds the rejected round.
  setControlPoints(bs, best);
  return least;
}

}  // namespace

int zs_refit_crvEntity_CV_list(const nq_spline* bs, int count, const int* indices,
                               zs_crvEntity* entity, double, double, nq_spline** result,
                               double* maxDist, double* maxAngle) {
  if (!result || !maxDist || !maxAngle) return -1;
  *maxDist = -1;
  *result = nullptr;
  if (!isSound(bs) || pointCount(bs) < 3 || !isSound(entity) || !indices || count == 0) return -1;
  // Widened first, because the absolute value of the least int does not fit in an int.
  const std::span list(indices, size_t(std::abs(int64_t(count))));
  // Strictly rising indices need only their first and last checked against the range.
  if (list.front() < 1 || list.back() >= pointCount(bs) ||
      std::ranges::adjacent_find(list, std::greater_equal()) != list.end())
    return -1;

  if (entity->kind == zs_crvEntity::kOnSurface) entity->refineSteps = kRefineSteps;
  *result = nq_bs_copy(bs);
  const Deviation deviation =
      count == -1 ? zs_refit_single_CV(*result, *entity, list.front())
                  : zs_refit_CV_list_iterate(*result, *entity, list, count > 0 ? bs->deg : 0);
  *maxDist = deviation.distance;
  *maxAngle = deviation.angle;
  return 0;
}
