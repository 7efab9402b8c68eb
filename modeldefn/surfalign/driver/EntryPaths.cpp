/*
 * Chooses how an alignment of edge 0 reaches the engine, or goes round it. The dispatcher asks
 * uniformScaling for the options of a first pass. Without any, the engine runs once on the slave
 * itself; with them, a copy goes through the engine, the spreading of the end arms and the engine
 * again, and is then handed over. The quick path is a separate entry that tests the job's mode,
 * ends and arm settings before it calls a routine for the master's control net. The end columns
 * that it or the three-step way needs come from the slave as it is before any change.
 */
#include "modeldefn/surfalign/driver/EntryPaths.h"

#include "modeldefn/surfalign/columns/MasterColumns.h"
#include "modeldefn/surfalign/curve/ArmShaping.h"
#include "modeldefn/surfalign/engine/EndDirections.h"
#include "modeldefn/surfalign/engine/Engine.h"
#include "modeldefn/surfalign/rows/TurnedSurface.h"

// Arms that change their length and direction along the edge would make the rows wavy. So the edge
// is first aligned with one scale for all arms, the ends' wishes are then spread over the control
// points, and a last pass takes out what that has done to the continuity.

namespace surfalign {
namespace {

using EndValues = std::array<double, 2>;

// An end angle of this size or less, of either sign, gives an end no direction of its own.
constexpr double kLeastEndAngle = 0.001745;

// The refit modes fail this test. A job that starts with a refit passes it later, once the driver
// has changed its mode to kToEdgeByParameter.
bool toEdgeWithoutRefit(const AlignJob& job) {
  return job.mode == kToEdge || job.mode == kToEdgeByParameter;
}

// For an edge job the end condition alone decides, and a set end angle does not count here.
bool hasOwnDirection(const AlignJob& job, int end) {
  if (job.toEdge()) return job.ends[end] != kFollowParameterLine;
  return job.ends[end] != kFreeEnd ||
         (job.options->endAngleOn[end] && std::abs(job.options->endAngle[end]) > kLeastEndAngle);
}

// The lengths of one kind of arm at both ends.
struct ArmWish {
  // Given values are lengths or factors. With a present length of 2 and a given 1.5, the wanted
  // length is 1.5 in the first case and 3 in the second.
  ArmWish(const EndValues& now, const double* given, bool areLengths) : present(now) {
    for (int end : {0, 1}) wanted[end] = areLengths ? given[end] : given[end] * now[end];
  }

  bool differs() const {
    return std::abs(wanted[0] - present[0]) > NQ_tol_dist ||
           std::abs(wanted[1] - present[1]) > NQ_tol_dist;
  }
  // Must hold before storeScaled is called, which divides by the sum of the squared present
  // lengths.
  bool hasArms() const { return std::hypot(present[0], present[1]) > NQ_tol_mach10; }
  // The multiple of the present lengths that is nearest to the wanted ones.
  void storeScaled(double* lengths) const {
    // Least squares over both ends: present lengths 1 and 2 with wanted 2 and 2 give (2 + 4) / (1
    // + 4) = 1.2, so 1.2 and 2.4 are stored. The ratio between the ends stays, and the last pass's
    // input gets the rest from the spreading.
    const double scale = (wanted[0] * present[0] + wanted[1] * present[1]) /
                         (present[0] * present[0] + present[1] * present[1]);
    for (int end : {0, 1}) lengths[end] = scale * present[end];
  }

  EndValues present, wanted;
};

// The options of the first pass; nothing when a single pass is enough.
std::optional<zs_alignSlider> uniformScaling(const AlignJob& job, const nq_surface* slave) {
  const zs_alignSlider& asked = *job.options;
  if (job.continuity == 0 || !(toEdgeWithoutRefit(job) || job.toCurve()) || asked.tanArmMode != 1 ||
      (job.continuity == 2 && asked.kArmMode == 3))
    return std::nullopt;

  EndValues tangent, curvature;
  // Factors refer to the lengths that come from the master when the job scales arms, and otherwise
  // to those of the slave's first and last columns.
  if (job.scalesArms()) {
    zs_align_get_slave_armLens_via_master(job.continuity, 0, slave, 0, job.surface, job.masterEdge,
                                          job.edgeRange.t0, job.edgeRange.t1, &tangent[0],
                                          &tangent[1], &curvature[0], &curvature[1]);
  } else {
    const ControlNet net(slave);
    for (int end : {0, 1}) {
      const Column column = columnOf(net, end * (net.count(0) - 1));
      tangent[end] = column.tangentLength();
      curvature[end] = column.curvatureLength();
    }
  }
  const ArmWish tangents(tangent, asked.tanArmLen, asked.tanArmLenIsAbs);
  const ArmWish curvatures(curvature, asked.kArmLen, asked.kArmLenIsAbs);
  const bool withCurvature = job.continuity == 2 && asked.kArmMode == 2;
  if (!tangents.hasArms() || (withCurvature && !curvatures.hasArms())) return std::nullopt;
  // With no direction to turn to and lengths that are already right within the distance tolerance,
  // there is nothing to spread, so one pass will do.
  if (!hasOwnDirection(job, 0) && !hasOwnDirection(job, 1) && !tangents.differs() &&
      !(withCurvature && curvatures.differs()))
    return std::nullopt;

  // Fields that are not named here get the type's defaults, so the caller's end angles, blend
  // setting and lent surfaces do not reach the passes on the copy.
  zs_alignSlider options{.tanArmMode = asked.tanArmMode,
                         .kArmMode = asked.kArmMode,
                         .kNFactor = asked.kNFactor,
                         .masterIsCallers = asked.masterIsCallers,
                         .mode = job.mode,
                         .armLensLocked = asked.armLensLocked,
                         .tanDirRule = asked.tanDirRule};
  tangents.storeScaled(options.tanArmLen);
  if (withCurvature) curvatures.storeScaled(options.kArmLen);
  return options;
}

// Directions along the tangent arm, along the edge, and across both.
struct ColumnFrame {
  ColumnFrame(const ControlNet& net, int i) : x(unit(columnOf(net, i).arm(1))) {
    // Clamping the neighbours lets the first and last columns use a one-sided difference, while
    // the others span two legs.
    const Vec edge =
        net.point(std::min(i + 1, net.count(0) - 1), 0) - net.point(std::max(i - 1, 0), 0);
    z = unit(cross(edge, x));
    // This is the edge direction with its part along the arm taken out. The axes are thus square
    // to each other, which lets global() undo local(), provided that arm and edge are not
    // parallel.
    y = cross(x, z);
  }
  Vec local(const Vec& V) const { return {V * x, V * y, V * z}; }
  Vec global(const Vec& V) const { return V.x * x + V.y * y + V.z * z; }

  Vec x, y, z;
};

// The ends get the arms of the given columns, and the others a share of that change.
void zs_align_spread_arm_deltas(nq_surface* surface, const std::array<Column, 2>& ends,
                                int continuity) {
  const ControlNet net(surface);
  const std::vector<double> chords = chordFractions(rowPoints(surface, 0));
  Vec deltas[2][3];  // by end and depth
  // Both ends are measured before the loop below, which moves the end columns too. In local
  // components a change of (0.2, 0, 0) means 0.2 along the arm, whichever way another column's arm
  // points.
  for (int end : {0, 1}) {
    const int i = end * (net.count(0) - 1);
    for (int depth = 1; depth <= continuity; ++depth)
      deltas[end][depth] =
          ColumnFrame(net, i).local(ends[end].arm(depth) - columnOf(net, i).arm(depth));
  }
  for (int i = 0; i < int(chords.size()); ++i) {
    // The frame has to be built before this column's points are stored, because its x axis is the
    // present tangent arm. Row 0 is not moved, so neighbours that are already done do not disturb
    // it.
    const ColumnFrame frame(net, i);
    for (int depth = 1; depth <= continuity; ++depth)
      store(net.point(i, depth) + frame.global(mix(deltas[0][depth], deltas[1][depth], chords[i])),
            net.at(i, depth));
  }
  nq_boxdel(surface);
}

int zs_align_srf_keep_arm_lengths(const AlignJob& job, zs_alignSlider options, nq_surface* slave,
                                  OwnedCurve& contact) {
  // Failures return before the transfer at the end, so the slave itself is still untouched then.
  const OwnedSurface working = copyOf(slave);
  AlignJob uniform = job;
  uniform.careful = 1;
  // The ends' wishes are left out here and come in with the end columns below.
  uniform.ends.fill(job.toEdge() ? kFollowParameterLine : kFreeEnd);
  uniform.options = &options;
  if (const int failure = zs_align_srf_engine(uniform, working, contact)) return failure;

  std::array<Column, 2> ends;
  // Takes the caller's job and the untouched slave, not the copy that the first pass has already
  // changed.
  if (const int failure = alignedEndColumns(job, slave, ends)) return failure;
  zs_align_spread_arm_deltas(working, ends, job.continuity);

  // The copy now has its arms, so the last pass gets no lengths, scale or end conditions that
  // would set them again. The first pass shares these options but is over.
  options.tanArmMode = options.kArmMode = options.tanDirRule = 0;
  options.quickEdgePass = job.toEdge();
  AlignJob finish = job;
  finish.ends.fill(kFreeEnd);
  finish.armScale = 0;
  finish.options = &options;
  if (const int failure = zs_align_srf_engine(finish, working, contact)) return failure;
  nq_srf_transfer(working, slave);
  return kAligned;
}

bool zs_align_quick_path_applies(const AlignJob& job, QuickStage stage) {
  if (job.continuity == 0 || !toEdgeWithoutRefit(job)) return false;
  const bool isFace = job.master != job.surface;
  // On a face both ends must follow the parameter line; on a bare surface any condition but a free
  // end will do.
  for (int condition : job.ends)
    if (isFace ? condition != kFollowParameterLine : condition == kFreeEnd) return false;
  // The hull stage needs an arm scale of 0 and the column stages any other, so no job suits both
  // kinds.
  if (stage == kFollowMasterHull) return job.armScale == 0;

  const zs_alignSlider& options = *job.options;
  const bool hasLengths = options.tanArmMode == 1 &&
                          (job.continuity == 1 || options.kArmMode == 1 || options.kArmMode == 2);
  return job.armScale != 0 && hasLengths &&
         (stage == kFollowMasterColumns || (job.mode == kToEdgeByParameter && job.careful == 1));
}

}  // namespace

int zs_align_srf_edge_dispatch(const AlignJob& job, nq_surface* slave, OwnedCurve& contact) {
  if (const std::optional<zs_alignSlider> options = uniformScaling(job, slave))
    return zs_align_srf_keep_arm_lengths(job, *options, slave, contact);
  return zs_align_srf_engine(job, slave, contact);
}

bool zs_align_srf_quick_path(const AlignJob& job, QuickStage stage, nq_surface* slave) {
  if (!zs_align_quick_path_applies(job, stage)) return false;
  const auto [t0, t1] = job.edgeRange;
  if (stage == kFollowMasterHull)
    return zs_align_slave_hull_to_master_hull(job.continuity, job.surface, slave, job.masterEdge,
                                              t0, t1, job.options) == 0;

  std::array<Column, 2> ends;
  if (alignedEndColumns(job, slave, ends) != kAligned) return false;
  ArmLengths arms[2];
  for (int end : {0, 1}) {
    // The arms are passed on as signed lengths along the direction that leads out of the master at
    // this end. An arm (3, 4, 0) with outward (1, 0, 0) counts as 3, and its sideways part is
    // dropped.
    const Vec outward = unit(partialAlong(outwardAcross(job.masterEdge), masterEdgeEnd(job, end)));
    arms[end] = {ends[end].arm(1) * outward, ends[end].arm(2) * outward};
  }
  const ColumnMethod method = stage == kCopyMasterColumns ? kCopyColumns : kColumnsByChord;
  return zs_align_to_master_CV_columns(job.continuity, method, job.surface, slave, job.masterEdge,
                                       t0, t1, arms[0].tangent, arms[0].curvature, arms[1].tangent,
                                       arms[1].curvature, job.options) == 0;
}

}  // namespace surfalign
