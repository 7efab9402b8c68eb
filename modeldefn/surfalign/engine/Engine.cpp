// The end columns are aligned before all others, first to learn how far each has to turn, then how
// much it bends sideways. The columns between them blend these values. If the fit gets knots too
// close together for its stations, it is made again with four times as many.

#include "modeldefn/surfalign/engine/Engine.h"

#include <numbers>

#include "modeldefn/surfalign/columns/MasterPull.h"
#include "modeldefn/surfalign/curve/ArmShaping.h"
#include "modeldefn/surfalign/engine/ArmReach.h"
#include "modeldefn/surfalign/engine/ContactCurve.h"
#include "modeldefn/surfalign/engine/EndDirections.h"
#include "modeldefn/surfalign/engine/FitStage.h"
#include "modeldefn/surfalign/engine/SlaveRefit.h"
#include "modeldefn/surfalign/rows/RowBlend.h"
#include "modeldefn/surfalign/rows/TurnedSurface.h"

namespace surfalign {
namespace {

// Starting from 100, the tries have 100, 400 and 1600 stations. A slave that needs more than 400
// at the start gets one fit only.
constexpr int kLeastStations = 100, kMostStations = 1600;

// Makes the plan for the edge and aligns a list of stations by it. It can be run again on the same
// stations, as each pass starts with a new plan and with the recorded arms forgotten. Meanwhile it
// writes to the job's options, which the aligner reads too.
class Sampler {
 public:
  Sampler(const AlignJob& job, const nq_surface* slave)
      : m_job(job), m_options(*job.options), m_slave(slave), m_aligner(job, slave) {}

  // Takes stations at equal steps.
  int sample(int count, std::vector<Station>& stations) {
    // Assigning afresh drops whatever an earlier pass left in the stations. There must be at least
    // two, so that both ends have one.
    stations.assign(count, {});
    for (int i = 0; i < count; ++i)
      stations[i].u = stations[i].onEdge = Interval{}.at(i, count - 1);
    return align(stations);
  }

  // The ends come first, because the others interpolate what those record.
  int align(std::vector<Station>& stations) {
    const int count = int(stations.size());
    forgetRecordedArms(m_options);
    m_plan = {};
    // makePlan() may replace the rule with a sign that suits this edge. The job's own value is put
    // back below, after a failure too, so that the next pass decides anew.
    const int rule = m_options.tanDirRule;
    int result = makePlan();
    // Five stations are taken in the order 0, 4, 1, 2, 3. The first failure ends the loop.
    for (int k = 0; k < count && result == kAligned; ++k)
      result = m_aligner.zs_align_CV_column_to_master(m_plan, stations[k == 0   ? 0
                                                                       : k == 1 ? count - 1
                                                                                : k - 1]);
    m_options.tanDirRule = rule;
    // Needs the finished columns of all stations, so it is skipped after a failure.
    if (result == kAligned) limitArms(m_job, m_slave, stations);
    return result;
  }

  const zs_stationMap& map() const { return m_aligner.map(); }

 private:
  // Without continuity there are no tangents to steer, so both ends count as free whatever the job
  // says.
  int condition(int end) const { return m_job.continuity == 0 ? kFreeEnd : m_job.ends[end]; }
  bool hasGivenSideCurvature(int end) const {
    return condition(end) == kFreeEnd && m_options.endSideOn[end];
  }

  // The order matters: direction, side and scale come before the angles, and the angles before the
  // sideways curvature, because each end is measured by aligning it with the plan as it stands.
  int makePlan() {
    // The default plan is enough here.
    if (m_job.mode == kAlongDirection) return kAligned;
    if (m_job.toEdge() && !m_options.quickEdgePass)
      m_plan.direction = outwardAcross(m_job.masterEdge);
    // Both ends must follow a parameter line, since one partial then serves the whole edge.
    if (m_job.toCurve() && condition(0) == kFollowParameterLine &&
        condition(1) == kFollowParameterLine)
      m_plan.direction = zs_align_master_dir_vote(m_job, m_slave);
    if (m_job.continuity > 0 && m_plan.direction == kNoDirection && !m_job.scalesArms())
      m_plan.side = m_aligner.sideOfEdge();
    // Square arms are expressed as a sign that depends on the side; a side of 0 is treated like a
    // positive one.
    if (m_options.tanDirRule == kSquareArms) m_options.tanDirRule = m_plan.side < 0 ? 1 : -1;
    if (m_job.scalesArms() && m_job.continuity > 0) {
      const std::optional<double> scale = zs_align_end_arm_scale(m_job, m_slave);
      if (!scale) return kNoFit;
      m_plan.armScale = *scale;
    }

    bool sideways = false;
    for (int end : {0, 1}) {
      if (const int failure = findAngle(end)) return failure;
      sideways |= condition(end) >= kFollowBoundary || hasGivenSideCurvature(end);
    }
    // Sideways bending concerns second derivatives, so it needs continuity 2.
    if (!sideways || m_job.continuity < 2) return kAligned;
    for (int end : {0, 1})
      if (const int failure = findSideCurvature(end)) return failure;
    // Set only after both ends are measured, so that neither measurement already contains the
    // bend.
    m_plan.bendsSideways = true;
    return kAligned;
  }

  // Measures with the end turned as far as the plan says by now.
  int measureEnd(int end, EndDirection& found) {
    Station station;
    // Exactly 0 or 1: zs_align_end_direction() compares u with 0 to pick the slave's first or last
    // column.
    station.u = station.onEdge = end;
    if (const int failure = m_aligner.zs_align_CV_column_to_master(m_plan, station)) return failure;
    found = zs_align_end_direction(m_job, m_slave, condition(end), m_plan.direction, station);
    return kAligned;
  }

  int findAngle(int end) {
    EndDirection found;
    if (const int failure = measureEnd(end, found)) return failure;
    // The plan's angle was still 0 when the end was measured, so this is the full turn. At a free
    // end the given angle comes on top, converted from degrees: a measured 0.1 and a given 90 make
    // about 1.67.
    m_plan.angle[end] = found.angle;
    if (condition(end) == kFreeEnd && m_job.continuity > 0 && m_options.endAngleOn[end])
      m_plan.angle[end] += m_options.endAngle[end] * std::numbers::pi / 180;
    return kAligned;
  }

  int findSideCurvature(int end) {
    // The given factor is only the starting value; an end without one has it overwritten by the
    // measurement.
    EndDirection found{.sideCurvature = m_options.endSideFactor[end]};
    const int result = hasGivenSideCurvature(end) ? kAligned : measureEnd(end, found);
    m_plan.sideCurvature[end] = found.sideCurvature;
    return result;
  }

  const AlignJob& m_job;
  zs_alignSlider& m_options;
  const nq_surface* m_slave;
  ColumnAligner m_aligner;
  ColumnPlan m_plan;
};

// Between stations that lie farther apart than its knots a fit may swing unseen.
bool isDetermined(const nq_surface* fit, int stations) {
  const std::vector<double> breaks = breaksOf(weightedRow(fit, 0, 0));
  double shortest = 1;
  for (size_t i = 1; i < breaks.size(); ++i)
    shortest = std::min(shortest, breaks[i] - breaks[i - 1]);
  // Demands more stations in the shortest span than the degree. At degree 3 a span of 0.02 holds 2
  // of 100 stations, which is too few, but 8 of 400.
  return shortest * stations > fit->degu;
}

int fitEdge(const AlignJob& job, const nq_surface* slave, std::vector<Station>& stations,
            OwnedSurface& fit) {
  const zs_alignSlider& options = *job.options;
  Sampler sampler(job, slave);
  // Aligning writes the columns anew, so this has to follow every pass, including those that the
  // fit stage asks for.
  const auto flatten = [&] {
    if (job.mode != kAlongDirection && options.armLensLocked)
      zs_align_xsections_flatten_rows(stations, job.continuity);
  };
  // A slave of degree 3 with nsu = 20 starts with 120 stations, one with nsu = 10 with 100.
  int count = std::max(kLeastStations, 2 * slave->degu * slave->nsu);
  for (;; count *= 4) {
    if (const int failure = sampler.sample(count, stations)) return failure;
    flatten();
    // The fit stage works on the same stations and can have them aligned again through this
    // callback, which tells it whether that succeeded.
    fit = zs_align_fit_stage(job, slave, sampler.map(), stations, [&] {
      const int result = sampler.align(stations);
      flatten();
      return result == kAligned;
    });
    if (!fit) return kNoFit;
    // The last permitted fit is accepted without regard to its knots, and so is the first if
    // `careful` is 1.
    if (job.careful == 1 || 4 * count > kMostStations || isDetermined(fit, count)) return kAligned;
  }
}

}  // namespace

int zs_align_srf_engine(const AlignJob& job, nq_surface* slave, OwnedCurve& contact) {
  const zs_alignSlider& options = *job.options;
  // An earlier stage has put the edge in its place.
  if (job.mode == kToNearest && options.mode >= kToEdge)
    return zs_align_pull_CVs_along_srf_normals(slave, job.master, job.continuity, kThoroughRounds,
                                               &options) == 0
               ? kAligned
               : kNoMasterPoint;

  // The refit changes the slave itself, and the fit below starts from the changed one.
  if (job.mode == kRefitThenToEdge || job.mode == kRefitOnly) {
    if (!zs_align_refit_to_master_edge(slave, job.surface, job.masterEdge, job.edgeRange,
                                       searchTolerance(slave)))
      return kNoFit;
    if (job.mode == kRefitOnly) return kAligned;
  }

  std::vector<Station> stations;
  OwnedSurface fit;
  if (const int failure = fitEdge(job, slave, stations, fit)) return failure;
  // Up to here the fit has been kept apart, so a failure in fitEdge() leaves the slave's control
  // points as they were before it.
  zs_align_update_CVs_then_blend(slave, fit, 0, 0, 0, 0, job.continuity, 0, nullptr, nullptr);

  if (job.mode != kToNearest && (job.mode != kAlongDirection || options.mode != kAlongDirection))
    return kAligned;
  // Reads the edge from the slave, so it must come after the update. If no contact is found, the
  // call reports failure although the slave has already been changed.
  contact = contactCurveOf(job, slave, stations);
  return contact ? kAligned : kNoMasterPoint;
}

int alignedColumns(const AlignJob& job, const nq_surface* slave, int count,
                   std::vector<Station>& stations) {
  return Sampler(job, slave).sample(count, stations);
}

bool hasRoomForThirdOrder(const AlignJob& job, const nq_surface* slave) {
  std::vector<Station> stations;
  // Columns that can't be aligned count as having no room; the second test needs finished
  // stations.
  return alignedColumns(job, slave, kLeastStations, stations) == kAligned &&
         hasRoomForThirdOrder(job, stations);
}

int alignedEndColumns(const AlignJob& job, const nq_surface* slave, std::array<Column, 2>& ends) {
  std::vector<Station> stations;
  const int result = alignedColumns(job, slave, 2, stations);
  // Filled even after a failure, when the columns may be incomplete, so the result has to be
  // checked first.
  ends = {stations[0].column, stations[1].column};
  return result;
}

}  // namespace surfalign
