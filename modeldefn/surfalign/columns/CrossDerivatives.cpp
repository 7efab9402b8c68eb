#include "modeldefn/surfalign/columns/CrossDerivatives.h"

#include "modeldefn/surfalign/columns/MasterPull.h"
#include "modeldefn/surfalign/columns/ModalColumns.h"
#include "modeldefn/surfalign/rows/MasterPoint.h"
#include "modeldefn/surfalign/rows/TurnedSurface.h"

// Surfaces that meet with G2 along an edge have G3 where one curve across it does. The first two
// derivatives of the slave's cross curve tell which path on the master it follows, sideways bend
// included; the third must rise along the normal as that path's does. This is one condition for
// the fourth control point, and the row is relaxed until it meets them at the modes.

using namespace surfalign;

namespace {

constexpr int kRounds = 100;

nq_spline* derivativeRow(const nq_surface* srf, int order) {
  if (!isSound(srf) || srf->degv + srf->nsv <= order) return nullptr;
  const OwnedSurface clamped = copyOf(srf);
  clampKnots(clamped);
  const ControlNet net(clamped);
  std::vector<Vec> points;
  for (int i = 0; i < net.count(0); ++i)
    points.push_back(factorsOf(clamped, net, i).derivativesOf(columnOf(net, i))[order]);
  OwnedSpline row = weightedRow(clamped, 0, 0);
  setControlPoints(row, points);
  return row.release();
}

// 0 where there is none.
Vec zs_srf_CV_net_normal_at_row3(const ControlNet& net, int k) {
  const Vec P = net.point(k, 3), back = net.point(k, 2) - P;
  Vec sum;
  for (int step : {-1, 1}) {
    if (k + step < 0 || k + step >= net.count(0)) continue;
    const Vec normal = unit(cross(back, net.point(k + step, 3) - P));
    if (normal == Vec()) return {};
    sum += double(step) * normal;
  }
  return unit(sum);
}

// The fourth point, moved along a direction or, when that is 0, along the master's normal.
std::optional<Vec> zs_srf_G3_column(const nq_surface* master, const Column& column,
                                    const EndFactors& factors, Vec direction) {
  const std::optional<Vec> place = closestPlace(master, column[0]);
  if (!place) return std::nullopt;
  const MasterPoint foot(master, *place);
  const Derivatives own = factors.derivativesOf(column);
  const std::optional<Vec> step = foot.stepFor(own[1]);
  if (!step || unit(own[1]) == Vec()) return std::nullopt;
  const Vec step2 = foot.stepFor(own[2] - foot.accelerationFor(*step)).value_or(Vec());
  const Vec third = pathOn(master, {*place, *step, step2})[3];

  if (direction == Vec()) direction = foot.N;
  const double slope = direction * foot.N;
  if (!(std::abs(slope) > NQ_tol_machsqrt)) return std::nullopt;
  return column[3] + factors.k33 * ((third - own[3]) * foot.N) / slope * direction;
}

// Sliding along the tangent changes the speed of the contact, not its order.
Vec atFormerDistance(const Column& column, const Vec& target) {
  const Vec tangent = unit(column.arm(1)), leg = column[3] - column[2];
  const Vec offset = across(target - column[2], tangent);
  return column[2] + offset + std::sqrt(std::max(leg * leg - offset * offset, 0.0)) * tangent;
}

void zs_bs_fit_row_to_targets(ModalColumns& columns, std::span<const Vec> targets,
                              std::span<const Vec> directions) {
  std::vector<Vec> misses(columns.size());
  for (int round = 0; round < kRounds; ++round) {
    for (int k = 0; k < columns.size(); ++k) {
      misses[k] = targets[k] - columns.point(k, 3);
      if (directions[k] != Vec()) misses[k] = (misses[k] * directions[k]) * directions[k];
    }
    columns.pull(3, misses);
  }
}

Vec nearestNormal(const nq_surface* surface, const Vec& point) {
  const std::optional<Vec> place = closestPlace(surface, point);
  return place ? normalAt(surface, place->x, place->y) : Vec();
}

}  // namespace

nq_spline* zs_srf_get_first_deriv_bs(const nq_surface* srf) { return derivativeRow(srf, 1); }
nq_spline* zs_srf_get_second_deriv_bs(const nq_surface* srf) { return derivativeRow(srf, 2); }

int zs_srf_check_D3_CVs_forward(const nq_surface* srf, int edgeNo) {
  if (!isSound(srf) || !isEdge(edgeNo)) return 0;
  const TurnedSurface turned(srf, edgeNo);
  const ControlNet net(turned);
  for (int i = 0; i < net.count(0); ++i) {
    const Column column = columnOf(net, i);
    const Vec tangent = unit(column.arm(1));
    for (int j = 1; j <= 3; ++j)
      if ((column[j] - column[j - 1]) * tangent < NQ_tol_dist) return 0;
  }
  return 1;
}

void zs_srf_set_D3_to_zero(nq_surface* srf, int edgeNo) {
  if (!isSound(srf) || !isEdge(edgeNo)) return;
  TurnedSurface turned(srf, edgeNo);
  if (turned.get()->degv < 3) return;
  const ControlNet net(turned);
  for (int i = 0; i < net.count(0); ++i) {
    const EndFactors factors = factorsOf(turned, net, i);
    Derivatives derivatives = factors.derivativesOf(columnOf(net, i));
    derivatives[3] = {};
    store(factors.pointsFor(derivatives)[3], net.at(i, 3));
  }
  turned.moveInto(srf);
}

int zs_srf_align_srf_G3(const nq_ob* master, nq_surface* slave, int edgeNo, int mode, int twoStage,
                        int option, double weight, const nq_surface* reference, const double* dir) {
  const bool alongDir = mode == 1 || twoStage == 1, alongReference = !alongDir && twoStage == 2;
  if (!isSound(surfaceOf(master)) || !isSound(slave) || !isEdge(edgeNo) || !std::isfinite(weight) ||
      (alongDir && unit(vectorOr0(dir)) == Vec()) || (alongReference && !isSound(reference)))
    return 1;
  TurnedSurface turned(slave, edgeNo);
  ModalColumns columns(turned);
  const ControlNet& net = columns.net();
  if (turned.get()->degv < 3 || net.count(0) > kMostPulledColumns) return 1;

  std::vector<Vec> directions, targets;
  for (int k = 0; k < net.count(0); ++k) directions.push_back(zs_srf_CV_net_normal_at_row3(net, k));
  for (int k = 0; option == kFromItsNeighbours && net.count(1) > 4 && k < net.count(0); ++k)
    store(mix(net.point(k, 2), net.point(k, 4), weight), net.at(k, 3));

  const bool slides = option == kKeepingItsDistance && !alongDir && !alongReference;
  for (int k = 0; k < net.count(0); ++k) {
    const Column column = columns.column(k);
    if (alongDir) directions[k] = unit(Vec(dir));
    if (alongReference) directions[k] = nearestNormal(reference, column[3]);
    const auto target =
        zs_srf_G3_column(surfaceOf(master), column, columns.factors(k), directions[k]);
    if (!target || !isFinite(*target)) return 2;
    targets.push_back(slides ? atFormerDistance(column, *target) : *target);
    if (slides) directions[k] = {};
  }
  zs_bs_fit_row_to_targets(columns, targets, directions);
  turned.moveInto(slave);
  return 0;
}
