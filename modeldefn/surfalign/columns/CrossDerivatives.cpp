#include "modeldefn/surfalign/columns/CrossDerivatives.h"

#include "modeldefn/surfalign/columns/MasterPull.h"
#include "modeldefn/surfalign/columns/ModalColumns.h"
#include "modeldefn/surfalign/rows/MasterPoint.h"
#include "modeldefn/surfalign/rows/TurnedSurface.h"
#include "nq/nq_fit.h"

// Surfaces that meet with G2 along an edge have G3 where one curve across it does. The first two
// derivatives of the slave's cross curve tell which path on the master it follows, sideways bend
// included; the third must rise along the normal as that path's does. This is one condition for
// the fourth control point, and the row is relaxed until it meets them at the modes.

using namespace surfalign;

namespace {

constexpr int kRounds = 100;  // after 20 only digits move that no tolerance sees
// In the least squares a move counts as a miss of a hundredth of its length. That keeps the points
// from sliding far for a small gain.
constexpr double kMoveWeight = 1e-4;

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

// The normal of the control net at a point of row 3; 0 where there is none.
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

// How far a control point has to rise along the master's normal.
struct Rise {
  Vec normal;
  double height;
};

// The rise of the third point, or the fourth.
std::optional<Rise> riseOf(int order, const nq_surface* master, const Column& column,
                           const EndFactors& factors) {
  const std::optional<Vec> place = closestPlace(master, column[0]);
  if (!place) return std::nullopt;
  const MasterPoint foot(master, *place);
  const Derivatives own = factors.derivativesOf(column);
  const std::optional<Vec> step = foot.stepFor(own[1]);
  if (!step || unit(own[1]) == Vec()) return std::nullopt;
  const Vec miss2 = foot.accelerationFor(*step) - own[2];
  if (order == 2) return Rise{foot.N, factors.k22 * (miss2 * foot.N)};
  const Vec step2 = foot.stepFor(-1 * miss2).value_or(Vec());
  const Vec third = pathOn(master, {*place, *step, step2})[3];
  return Rise{foot.N, factors.k33 * ((third - own[3]) * foot.N)};
}

// The fourth point, moved along a direction or, when that is 0, along the master's normal.
std::optional<Vec> zs_srf_G3_column(const nq_surface* master, const Column& column,
                                    const EndFactors& factors, Vec direction) {
  const std::optional<Rise> rise = riseOf(3, master, column, factors);
  if (!rise) return std::nullopt;
  if (direction == Vec()) direction = rise->normal;
  const double slope = direction * rise->normal;
  if (!(std::abs(slope) > NQ_tol_machsqrt)) return std::nullopt;
  return column[3] + rise->height / slope * direction;
}

// The target, slid along the tangent to where the fourth point is as far from the third as it was.
// That changes the speed of the contact, not its order.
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

  // A row that may slide needs no direction of its own. The net's normal could throw it far out:
  // behind an edge that has just been turned it may be nearly tangent to the master.
  const bool slides = option == kKeepingItsDistance && !alongDir && !alongReference;
  std::vector<Vec> directions, targets;
  for (int k = 0; k < net.count(0); ++k)
    directions.push_back(slides ? Vec() : zs_srf_CV_net_normal_at_row3(net, k));
  for (int k = 0; option == kFromItsNeighbours && net.count(1) > 4 && k < net.count(0); ++k)
    store(mix(net.point(k, 2), net.point(k, 4), weight), net.at(k, 3));

  for (int k = 0; k < net.count(0); ++k) {
    const Column column = columns.column(k);
    if (alongDir) directions[k] = unit(Vec(dir));
    if (alongReference) directions[k] = nearestNormal(reference, column[3]);
    const auto target =
        zs_srf_G3_column(surfaceOf(master), column, columns.factors(k), directions[k]);
    if (!target || !isFinite(*target)) return 2;
    targets.push_back(slides ? atFormerDistance(column, *target) : *target);
  }
  zs_bs_fit_row_to_targets(columns, targets, directions);
  turned.moveInto(slave);
  return 0;
}

void surfalign::restoreThirdLeg(const nq_surface* before, nq_surface* slave) {
  ModalColumns columns(slave);
  std::vector<Vec> targets;
  OwnedSpline curve;
  for (int k = 0; k < columns.size(); ++k) {
    const Column column = columns.column(k);
    curve.reset(nq_bs_srf_u(columns.modes()[k], before, curve.release()));
    const Column own = firstColumnOf(curve);
    const double kept =
        own.tangentLength() > 0 ? std::min(column.tangentLength() / own.tangentLength(), 1.0) : 1;
    targets.push_back(column[2] + kept * (own[3] - own[2]).length() * unit(column[3] - column[2]));
  }
  zs_bs_fit_row_to_targets(columns, targets, std::vector<Vec>(targets.size()));
}

double surfalign::contactMiss(int order, const nq_surface* master, const nq_surface* slave) {
  if (slave->degv < order) return 0;
  constexpr int kLeastSteps = 12;
  double misses = 0, lengths = 0;
  OwnedSpline curve;
  for (double u : Interval{}.divide(std::max(kLeastSteps, slave->degu + slave->nsu))) {
    curve.reset(nq_bs_srf_u(u, slave, curve.release()));
    const Column column = firstColumnOf(curve);
    const auto rise = riseOf(order, master, column, EndFactors(curve.get()));
    if (!rise) continue;
    misses += rise->height * rise->height;
    lengths += order * order * (column.arm(1) * column.arm(1));
  }
  return lengths > 0 ? std::sqrt(misses / lengths) : 0;
}

// Where the normal turns along the edge, what the row has slid within the tangent planes at the
// modes sticks out of those between them. Least squares at many places, with the points free to
// move in space, takes that out.
void surfalign::evenOutThirdOrder(const nq_surface* master, nq_surface* slave) {
  const OwnedSpline way = weightedRow(slave, 0, 3);
  if (slave->degv < 3 || pointCount(way) < 3) return;
  setControlPoints(way, std::vector<Vec>(pointCount(way)));
  int status = 0;
  nq_mvls* system = nq_mvls_ob(way, 0, &status);
  for (int end : {0, pointCount(way) - 1}) {
    const int index[2] = {end, 0};
    nq_mvls_con_mx(system, 0, index, &status);
  }
  nq_mvls_fix(system, &status);
  OwnedSpline curve;
  for (double u : divideSpans(breaksOf(way), 3 * way->deg)) {
    curve.reset(nq_bs_srf_u(u, slave, curve.release()));
    if (const auto rise = riseOf(3, master, firstColumnOf(curve), EndFactors(curve.get())))
      nq_mvls_dot_s(system, 0, &u, nullptr, Triple(rise->normal), rise->height, 1, &status);
    nq_mvls_at_pt_s(system, 0, &u, nullptr, Triple(), kMoveWeight, &status);
  }
  nq_mvls_solve(system, &status);
  nq_mvls_db(&system);
  if (status > 0) return;
  const ControlNet net(slave);
  for (int i = 0; const Vec& move : controlPoints(way)) {
    store(net.point(i, 3) + move, net.at(i, 3));
    ++i;
  }
  nq_boxdel(slave);
}
