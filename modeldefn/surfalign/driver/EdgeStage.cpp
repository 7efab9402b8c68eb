#include "modeldefn/surfalign/driver/EdgeStage.h"

#include <numbers>

#include "modeldefn/surfalign/columns/ArmTools.h"
#include "modeldefn/surfalign/columns/CrossDerivatives.h"
#include "modeldefn/surfalign/columns/MasterPull.h"
#include "modeldefn/surfalign/curvefit/RowPull.h"
#include "modeldefn/surfalign/driver/EntryPaths.h"
#include "modeldefn/surfalign/engine/ColumnAlign.h"
#include "modeldefn/surfalign/engine/Engine.h"
#include "modeldefn/surfalign/rows/EdgeDeviation.h"
#include "modeldefn/surfalign/rows/RowBlend.h"
#include "modeldefn/surfalign/rows/TurnedSurface.h"

namespace surfalign {
namespace {

// A slave of few columns can't follow a bent master along the whole edge. So a copy with this many
// is aligned, enough for the bends of most edges, and the slave's own are fitted to it. With half
// as many the test AligningAgainToARoundEdgeMovesNothing fails.
constexpr int kRefinedColumns = 20;
constexpr int kFinishingRounds = 10;
constexpr int kLeastMeasuringSteps = 150;  // most of them fall between the stations of a fit

// In degrees: arms nearer than the first need no snap, those farther than the second get none, and
// those at the ends must agree already.
constexpr double kTightAngle = 0.1, kLooseAngle = 10, kEndAngle = 0.01;

void zs_srf_refine_u_to_20_CVs(nq_surface* surface) {
  const int missing = kRefinedColumns - surface->degu - surface->nsu;
  for (int i = 1; i <= missing; ++i)
    nq_srf_add_knu(Interval{}.at(i, missing + 1), 1, surface, NQ_tol_knot);
}

// Aligns a suppler copy and lets the slave follow it, which keeps its knots and their spacing.
bool tryFittedAlignment(const AlignJob& job, nq_surface* slave) {
  if ((job.mode != kToEdge && job.mode != kToCurve) || slave->degu < 3 ||
      slave->degu + slave->nsu > kRefinedColumns)
    return false;
  const OwnedSurface refined = copyOf(slave), fitted = copyOf(slave);
  zs_srf_refine_u_to_20_CVs(refined);
  OwnedCurve none;
  if (zs_align_srf_edge_dispatch(job, refined, none) != kAligned) return false;
  zs_align_slaveSrf_to_fitSrf(fitted, refined, job.continuity, false);
  if (job.careful > 1 && !measureEdge(job, fitted).within(job)) return false;
  nq_srf_transfer(fitted, slave);
  return true;
}

// Lets an aligned slave follow the master's control net, unless that misses a tolerance which it
// holds already, or to which careful fitting has come nearer.
bool tryMasterNet(const AlignJob& job, nq_surface* slave) {
  const OwnedSurface following = copyOf(slave);
  if (!zs_align_srf_quick_path(job, kFollowMasterColumns, following) &&
      !zs_align_srf_quick_path(job, kFollowMasterHull, following))
    return false;
  if (const EdgeGap gap = measureEdge(job, following); !gap.within(job)) {
    const EdgeGap fitted = measureEdge(job, slave);
    const bool isNearer = fitted.distance < gap.distance || fitted.angle < gap.angle;
    if (fitted.within(job) || (job.careful > 1 && isNearer)) return false;
  }
  nq_srf_transfer(following, slave);
  return true;
}

double tightDistance(const AlignJob& job) { return std::max(0.01 * job.distTol, NQ_tol_dist); }

// Whether the slave's first two rows nearly, but not quite, continue those of the master's strip.
bool zs_align_CV_pos_tan_check(const AlignJob& job, const ControlNet& net,
                               const ControlNet& strip) {
  double distance = 0, angle = 0, endAngle = 0;
  for (int i = 0; i < net.count(0); ++i) {
    const Column own = columnOf(net, i), other = columnOf(strip, i);
    const double degrees =
        sineOrUpright(unit(own.arm(1)), unit(other.arm(1))) * 180 / std::numbers::pi;
    distance = std::max(distance, (own[0] - other[0]).length());
    angle = std::max(angle, degrees);
    if (i == 0 || i == net.count(0) - 1) endAngle = std::max(endAngle, degrees);
  }
  const bool tight = distance < tightDistance(job) && angle < kTightAngle;
  return !tight && distance < job.distTol && angle < kLooseAngle && endAngle < kEndAngle;
}

bool zs_align_snap_CVs_to_master_edge(const AlignJob& job, nq_surface* slave) {
  if (job.continuity == 0 || job.ends[0] == kFreeEnd || job.ends[1] == kFreeEnd) return false;
  const OwnedSurface strip = masterStrip(job.surface, job.masterEdge, job.edgeRange, slave);
  if (!strip || !sameLayout(strip, slave, 1)) return false;
  const ControlNet net(slave), master(strip);
  if (!zs_align_CV_pos_tan_check(job, net, master)) return false;
  for (int i = 0; i < net.count(0); ++i) {
    const Vec edge = master.point(i, 0), line = unit(columnOf(master, i).arm(1));
    setColumn(net, i, {{edge, edge + ((net.point(i, 1) - edge) * line) * line}}, 1);
  }
  nq_boxdel(slave);
  return true;
}

// Finishes results that have the slave's own knots.
void finish(const AlignJob& job, nq_surface* slave) {
  const zs_alignSlider& options = *job.options;
  const auto pull = [&] {
    zs_align_pull_CVs_to_masterSrf(slave, job.master, job.continuity, kFinishingRounds, &options);
  };
  const bool shapesArms = job.mode == kToEdge || job.mode == kToEdgeByParameter || job.toCurve() ||
                          (job.mode == kToNearest && options.mode == kToNearest);
  if (shapesArms && !options.armLensLocked &&
      zs_align_correct_srf_CV_armLens(slave, job.continuity, &options))
    pull();
  if (zs_align_snap_CVs_to_master_edge(job, slave)) pull();
}

// ---- Whether the slave is aligned already

// Where the job wants the slave's columns; empty when the result goes by something else.
std::vector<Station> wantedColumns(const AlignJob& job, const nq_surface* slave) {
  constexpr int kLeastColumns = 12;
  const bool pulled = job.mode == kToNearest && job.options->mode >= kToEdge;
  std::vector<Station> wanted;
  if (pulled || job.mode == kRefitOnly || job.options->fitSrfInUse ||
      alignedColumns(job, slave, std::max(kLeastColumns, slave->degu + slave->nsu), wanted) !=
          kAligned)
    return {};
  return wanted;
}

// The root of the mean square: of the edge's distance from the wanted one, or of the arms' miss as
// a share of their length.
double missOf(const std::vector<Station>& wanted, const nq_surface* slave, int depth) {
  const OwnedSpline edge = weightedRow(slave, 0, 0), row = weightedRow(slave, 0, depth);
  double misses = 0, lengths = 0;
  for (const Station& station : wanted) {
    const Vec start = pointAt(edge.get(), station.u), arm = station.column.arm(depth);
    const Vec miss =
        depth == 0 ? start - station.column[0] : pointAt(row.get(), station.u) - start - arm;
    misses += miss * miss;
    lengths += depth == 0 ? 1 : arm * arm;
  }
  return lengths > 0 ? std::sqrt(misses / lengths) : 0;
}

// The rows may slide along the edge to come nearer to the master, away from the wanted columns.
bool hasGained(const AlignJob& job, const std::vector<Station>& wanted, const nq_surface* before,
               const nq_surface* aligned) {
  const double length = polygonLength(controlPoints(weightedRow(before, 0, 0)));
  const double tight = std::min(tightDistance(job), kLeastMiss * length);  // small parts count too
  for (int depth = 0; depth <= job.continuity; ++depth)
    if (isGain(missOf(wanted, before, depth), missOf(wanted, aligned, depth),
               depth == 0 ? tight : kLeastMiss))
      return true;
  if (job.continuity == 2 &&
      isGain(contactMiss(2, job.surface, before), contactMiss(2, job.surface, aligned), kLeastMiss))
    return true;
  const EdgeGap gap = measureEdge(job, before), left = measureEdge(job, aligned);
  return isGain(gap.distance, left.distance, tight) || isGain(gap.angle, left.angle, kLeastMiss);
}

int measuringSteps(const nq_surface* surface, int dir) {
  return 4 * (dir == 0 ? surface->degu * surface->nsu : surface->degv * surface->nsv);
}

EdgeGap measureAgainstSurface(const AlignJob& job, const nq_surface* slave, int steps) {
  EdgeGap gap;
  NormalGap normals;
  for (double u : Interval{}.divide(steps)) {
    const Vec point = pointAt(slave, u, 0);
    const std::optional<Vec> uv = closestPlace(job.surface, point);
    if (!uv) continue;
    gap.distance = std::max(gap.distance, (pointAt(job.surface, uv->x, uv->y) - point).length());
    if (job.continuity > 0) normals.add(normalAt(job.surface, uv->x, uv->y), normalAt(slave, u, 0));
  }
  gap.angle = normals.sine();
  return gap;
}

// Whether the slave leaves its edge over the master, so that the joint is a cusp.
bool runsBack(const AlignJob& job, const nq_surface* slave) {
  const SurfacePoint own = evaluate(slave, 0.5, 0, 1);
  const std::optional<Vec> place = closestPlace(job.surface, own.P);
  if (!place) return false;
  const MasterPoint master(job.surface, *place);
  const Vec square = unit(cross(master.N, own.Su));
  return sideOf(job, master, square, own.Sv) * (own.Sv * square) < 0;
}

}  // namespace

int zs_srf_align_srf_edge0(const AlignJob& job, nq_surface* slave, OwnedCurve& contact) {
  const OwnedSurface before = copyOf(slave);
  bool quick = zs_align_srf_quick_path(job, kCopyMasterColumns, slave);
  const bool fitted = !quick && tryFittedAlignment(job, slave);
  if (!quick && !fitted)
    if (const int failure = zs_align_srf_edge_dispatch(job, slave, contact)) return failure;
  if (job.options->fitSrfInUse)
    zs_align_restore_POS_to_preAlign(job.continuity, job.master, slave, job.options, nullptr);
  if (!quick && !job.firstQuickStageOnly) quick = tryMasterNet(job, slave);
  if (job.careful == 1 || fitted || quick) finish(job, slave);
  if (job.mode == kRefitOnly) return kAligned;
  blendInto(before, slave, job.continuity, *job.options);
  nq_srf_transfer(before, slave);
  return kAligned;
}

// Least squares leave something of every row, and move it again when they are repeated, for the
// arms that are read from their result aren't quite those that were asked for. What is lost by that
// is little each time, but it adds up to any size.
int alignEdge0IfItGains(const AlignJob& job, nq_surface* slave, OwnedCurve& contact) {
  const OwnedSurface before = copyOf(slave);
  const std::vector<Station> wanted = wantedColumns(job, slave);
  const int result = zs_srf_align_srf_edge0(job, slave, contact);
  if (result == kAligned && !wanted.empty() && !hasGained(job, wanted, before, slave))
    nq_srf_transfer(before, slave);
  return result;
}

EdgeGap measureEdge(const AlignJob& job, const nq_surface* slave) {
  int steps = std::max(kLeastMeasuringSteps, measuringSteps(slave, 0));
  if (job.toEdge())
    steps = std::max(steps, measuringSteps(job.surface, directionOf(job.masterEdge)));
  EdgeGap gap;
  if (job.toEdge() || job.toCurve()) {
    const Interval& range = job.toCurve() ? job.curveRange : job.edgeRange;
    zs_srf_align_careful_fit_check(job.master, slave, 0, job.continuity, job.masterEdge,
                                   job.toCurve() ? job.uvCurve : nullptr, range.t0, range.t1,
                                   nullptr, &gap.distance, &gap.angle, steps);
  } else {
    gap = measureAgainstSurface(job, slave, steps);
  }
  if (job.continuity > 0 && runsBack(job, slave)) gap.angle = 1;
  return gap;
}

bool isThrownOut(const nq_surface* before, const nq_surface* aligned, int depth) {
  constexpr double kFarOut = 20;  // in sizes; at 5, none of 200 random slaves is refused either
  const auto reachOf = [](const std::vector<Vec>& points) {
    double reach = 0;
    for (const Vec& point : points) reach = std::max(reach, (point - points[0]).length());
    return reach;
  };
  const double size =
      std::max(reachOf(ControlNet(before).points()), reachOf(rowPoints(aligned, 0)));
  const ControlNet net(aligned);
  for (int i = 0; i < net.count(0); ++i)
    for (int j = 1; j <= std::min(depth, net.count(1) - 1); ++j)
      if ((net.point(i, j) - net.point(i, 0)).length() > kFarOut * size) return true;
  return false;
}

double sharpestTurn(const nq_surface* surface) {
  constexpr int kSteps = 20;
  std::vector<Vec> before(kSteps), normals(kSteps);
  double least = 1;
  const auto compare = [&](const Vec& a, const Vec& b) {
    if (a != Vec() && b != Vec()) least = std::min(least, a * b);
  };
  for (int i = 0; i < kSteps; ++i) {
    for (int j = 0; j < kSteps; ++j) {
      normals[j] = normalAt(surface, (i + 0.5) / kSteps, (j + 0.5) / kSteps);
      if (j > 0) compare(normals[j - 1], normals[j]);
      if (i > 0) compare(before[j], normals[j]);
    }
    std::swap(before, normals);
  }
  return least;
}

void blendInto(nq_surface* before, nq_surface* aligned, int continuity, const zs_alignSlider& o) {
  zs_align_update_CVs_then_blend(before, aligned, o.blendOn, o.blendRows, o.blendKeepRows,
                                 o.blendPower, continuity, 0, nullptr, nullptr);
}

}  // namespace surfalign
