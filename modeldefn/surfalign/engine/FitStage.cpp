#include "modeldefn/surfalign/engine/FitStage.h"

#include <numbers>

#include "modeldefn/fillet/fit/SurfaceFit.h"
#include "modeldefn/fillet/rails/OneRail.h"
#include "modeldefn/fillet/records/Header.h"
#include "modeldefn/fillet/records/SectionKinds.h"
#include "modeldefn/surfalign/curvefit/EntityFit.h"
#include "modeldefn/surfalign/rows/PointFit.h"
#include "modeldefn/surfalign/rows/RowBlend.h"
#include "modeldefn/surfalign/rows/Transport.h"
#include "modeldefn/surfalign/rows/TurnedSurface.h"

// Two fits, both least squares. The row fit keeps the slave's knots and weights and can take over a
// given edge row. The fillet fit treats the stations as cross-sections and adds knots, but knows no
// weights; so a slave whose weights vary along the edge has its spans halved here.

namespace surfalign {
namespace {

// Settles what the stations leave open. None, or ten times as much, changes no random slave
// visibly.
constexpr double kRowSmoothing = 0.1;
constexpr int kFootSteps = 3;  // a station lies near the fit at its own parameter
constexpr int kAllKnots = 2;
constexpr double kLeastAngle = 1e-5;     // a sine
constexpr double kLeastScale = 0.1;      // of an arm; errors of the fit would turn shorter ones
constexpr double kLeastSteepness = 0.1;  // a sine; at 0.01 arms meet a plane far out

class FitStage {
 public:
  FitStage(const AlignJob& job, const nq_surface* slave, std::vector<Station>& stations,
           const std::function<bool()>& realign)
      : m_job(job), m_slave(slave), m_stations(stations), m_realign(realign) {}

  OwnedSurface run(const zs_stationMap& map) {
    const bool once = m_job.careful == 1;
    if (m_slave->degu == 1) return rowFit(m_slave);
    if (m_job.edgeByParameter())
      if (const OwnedSpline row = zs_master_edge_row_matching()) {
        OwnedSurface fit = rowFit(m_slave, row);
        if (once || zs_align_fit_deviation(fit).within(m_job)) return fit;
      }
    if (weightsVary(m_slave, m_job.columnDepth())) return refinedRowFit();
    if (once && m_job.mode == kAlongDirection) return rowFit(m_slave);
    if (once && map.fittedEdge()) return rowFit(m_slave, map.fittedEdge());
    if (once && m_job.edgeByParameter())
      if (const OwnedSpline row = zs_align_master_edge_row_fit()) return rowFit(m_slave, row);
    return filletFit(m_job.careful, std::max(m_job.fitCount, m_slave->nsu));
  }

 private:
  // ---- Row fit

  // What is fitted is the way that each row has to go. So the smoothing leaves alone what is in
  // place already, and when all ways have one direction, the control points move along it too.
  OwnedSurface rowFit(const nq_surface* start, const nq_spline* edgeRow = nullptr) const {
    const double smoothing = m_job.mode == kAlongDirection ? kLightSmoothing : kRowSmoothing;
    OwnedSurface fit = copyOf(start);
    const ControlNet net(fit);
    std::vector<double> parameters;
    for (const Station& station : m_stations) parameters.push_back(station.u);
    for (int depth = 0; depth <= m_job.columnDepth(); ++depth) {
      std::vector<Vec> points = rowPoints(fit, depth);
      if (depth == 0 && edgeRow) {
        points = controlPoints(edgeRow);
      } else {
        const OwnedSpline row = weightedRow(fit, 0, depth);
        std::vector<Vec> ways;
        for (const Station& station : m_stations)
          ways.push_back(station.column[depth] - pointAt(row.get(), station.u));
        if (!fitToPoints(row, ways, parameters, {.smoothing = smoothing})) return {};
        for (int i = 0; const Vec& way : controlPoints(row)) points[i++] += way;
      }
      for (int i = 0; i < net.count(0); ++i) store(points[i], net.at(i, depth));
    }
    nq_boxdel(fit);
    return fit;
  }

  OwnedSurface refinedRowFit() const {
    OwnedSurface fit = rowFit(m_slave);
    // Two stations to a span keep the fit determined.
    const int mostSpans = std::min(m_job.fitCount, int(m_stations.size()) / 2);
    for (int pass = 1; fit && pass < m_job.careful; ++pass) {
      const std::vector<double> breaks = breaksOf(weightedRow(fit, 0, 0));
      if (fit->nsu + int(breaks.size()) - 1 > mostSpans ||
          zs_align_fit_deviation(fit).within(m_job))
        break;
      for (size_t i = 1; i < breaks.size(); ++i)
        nq_srf_add_knu((breaks[i - 1] + breaks[i]) / 2, 1, fit, NQ_tol_knot);
      fit = rowFit(fit);
    }
    return fit;
  }

  EdgeGap zs_align_fit_deviation(const nq_surface* fit) const {
    if (!fit) return {HUGE_VAL, 1};
    const OwnedSpline edge = weightedRow(fit, 0, 0);
    EdgeGap gap;
    for (const Station& station : m_stations) {
      const Foot foot = refineFoot(entityOf(edge), station.column[0], station.u, {}, kFootSteps);
      gap.distance = std::max(gap.distance, foot.distance);
      gap.angle = std::max(gap.angle, cross(normalAt(fit, foot.t, 0), station.normal).length());
    }
    return gap;
  }

  // ---- Edge rows from the master

  OwnedSurface strip() const {
    return masterStrip(m_job.surface, m_job.masterEdge, m_job.edgeRange, m_slave);
  }

  OwnedSpline zs_master_edge_row_matching() const {
    const OwnedSurface master = strip();
    return master && sameLayout(master, m_slave, 0) ? weightedRow(master, 0, 0) : OwnedSpline();
  }

  // The slave's knots on the master's edge: with its parameter if they can follow that, else the
  // nearest of all ways, most of which let points slide along the edge.
  OwnedSpline zs_align_master_edge_row_fit() {
    const OwnedSurface master = strip();
    if (!master) return {};
    const OwnedSpline target = weightedRow(master, 0, 0), own = weightedRow(m_slave, 0, 0);
    const zs_crvEntity entity = entityOf(target);
    OwnedSpline best;
    double least = HUGE_VAL;
    const auto consider = [&](OwnedSpline row, double error) {
      if (!row || pointCount(row) != pointCount(own) || !(error < least)) return;
      best = std::move(row);
      least = error;
    };
    const auto considerFit = [&](int mode) {
      double error = HUGE_VAL;
      OwnedSpline row(zs_fit_crvEntity_to_bs_struct(&entity, 0, 1, own, mode, &error));
      consider(std::move(row), error);
    };
    considerFit(kFitWithDerivatives);
    if (least > NQ_tol_dist)
      if (const OwnedSurface fit = filletFit(1, m_slave->nsu)) {
        insertKnotsOf(m_slave, 0, fit);
        consider(weightedRow(fit, 0, 0), zs_align_fit_deviation(fit).distance);
      }
    if (!(least < m_job.distTol))
      for (int mode : {kFitByParameter, kFitByLength, kFitByLengthAndTurning}) considerFit(mode);
    if (best && m_job.continuity > 0) moveStationsOnto(best, target);
    return best;
  }

  // Each column goes to where the row has its parameter, so that a slave which lies there already
  // stays as it is. Nothing moves unless the stations stay in order.
  void moveStationsOnto(const nq_spline* row, const nq_spline* masterEdge) {
    const std::vector<Station> before = m_stations;
    CurveWalker edge(entityOf(masterEdge));
    for (size_t i = 1; i + 1 < m_stations.size(); ++i) {
      Station& station = m_stations[i];
      station.onEdge =
          refineFoot(edge, pointAt(row, station.u), m_stations[i - 1].onEdge, {}, kRefineSteps).t;
      if (station.onEdge < m_stations[i - 1].onEdge) return void(m_stations = before);
    }
    if (!m_realign()) return void(m_stations = before);
    for (Station& station : m_stations)
      station.column.translate(pointAt(row, station.u) - station.column[0]);
  }

  // ---- Fillet fit

  // Side 0 holds the surface whose knots the fit starts from, and the master; both are only read.
  msf::OwnedHeader makeHeader(const nq_surface* layout) const {
    nq_ob* const surfaces[] = {const_cast<nq_surface*>(layout), const_cast<nq_ob*>(m_job.master)};
    const int flags[2] = {};
    zs_msf_header* header = nullptr;
    const int status =
        msf::initOneRail({.kind = msf::kPlain,
                          .side = {.nSrfs = 2, .srfs = surfaces, .flags = flags},
                          .reset = 1,
                          .dist_tol = m_job.distTol,
                          .angle_tol = m_job.continuity > 0 ? m_job.angleTol : std::numbers::pi,
                          .fit = {}},
                         &header);
    msf::OwnedHeader owned(header);
    if (status < 0) return {};
    // A header raises them to what fillets can reach, whose sections come from intersections.
    header->dist_tol = std::max(m_job.distTol, NQ_tol_dist);
    if (m_job.continuity > 0) header->angle_tol = std::max(m_job.angleTol, kLeastAngle);

    const int depth = m_job.columnDepth();
    header->xsectType = zs_msf_get_freeform_xsectType(depth - 1, 0, 0);
    for (const Station& station : m_stations)
      zs_msf_add_xsection(
          header,
          zs_msf_new_xsection(station.u, -1, depth, header->multiSrf[0]->last(), nullptr,
                              Triple(station.uv), nullptr, nullptr, flatten(station.column).data()),
          nullptr);
    return owned;
  }

  // An edge that follows the master's parameter often needs no more than the slave's own knots, and
  // is met best with free ends then. Otherwise ends swing unless their derivatives are given. Such
  // an edge also takes over the jumps of the master's second derivative, as between the arcs of a
  // ring: without knots there it may swing all along.
  OwnedSurface filletFit(int passes, int mostSpans) const {
    if (m_job.mode == kToEdgeByParameter) {
      OwnedSurface fit = filletFit(m_slave, false, 1, m_slave->nsu);
      EdgeGap gap = zs_align_fit_deviation(fit);
      gap.distance *= 2;  // between the stations it may be wider
      if (passes == 1 || gap.within(m_job)) return fit;
    }
    OwnedSurface fit = filletFit(m_slave, true, passes, mostSpans);
    if (passes == 1 || !m_job.edgeByParameter() || zs_align_fit_deviation(fit).within(m_job))
      return fit;
    const OwnedSurface layout = copyOf(m_slave);
    if (const OwnedSurface master = strip()) insertKnotsOf(master, 0, layout);
    OwnedSurface other = filletFit(layout, true, passes, mostSpans);
    return zs_align_fit_deviation(other).within(m_job) ? std::move(other) : std::move(fit);
  }

  OwnedSurface filletFit(const nq_surface* layout, bool endDerivatives, int passes,
                         int mostSpans) const {
    const msf::OwnedHeader header = makeHeader(layout);
    const msf::FitOptions options{.split_mode = msf::kSplitAtSideKnots,
                                  .split_side = kAllKnots,
                                  .pass_max = passes,
                                  .u_max = mostSpans,
                                  .u_degree = m_slave->degu,
                                  .join_mode = 0};
    if (msf::fitSurfaces(header.get(), options, endDerivatives, nullptr) != 1) return {};
    OwnedSurface fit(std::exchange(header->filSrf->first->srf, nullptr));
    return fit && fit->degu == m_slave->degu ? std::move(fit) : OwnedSurface();
  }

  const AlignJob& m_job;
  const nq_surface* m_slave;
  std::vector<Station>& m_stations;
  const std::function<bool()>& m_realign;
};

}  // namespace

OwnedSurface zs_align_fit_stage(const AlignJob& job, const nq_surface* slave,
                                const zs_stationMap& map, std::vector<Station>& stations,
                                const std::function<bool()>& realign) {
  return FitStage(job, slave, stations, realign).run(map);
}

void zs_align_xsections_flatten_rows(std::span<Station> stations, int continuity) {
  if (continuity < 1 || stations.size() < 2) return;
  const Column &first = stations.front().column, &last = stations.back().column;
  // The plane holds the row's chord, if there is one.
  const auto planeNormal = [&](int depth) {
    std::vector<Vec> row;
    for (const Station& station : stations) row.push_back(station.column[depth]);
    Vec chord = row.back() - row.front();
    if (chord.length() < kNearlyClosed * polygonLength(row)) chord = {};
    return unit(across(first.arm(1) + last.arm(1), unit(chord)));
  };
  const Vec normal1 = planeNormal(1), normal2 = planeNormal(2);
  const auto scaleOf = [&](const Column& column) {
    return (first[1] - column[0]) * normal1 / (column.arm(1) * normal1);
  };
  const auto reachesPlanes = [&](const Station& station) {
    const Vec tangent = unit(station.column.arm(1));
    return tangent * normal1 > kLeastSteepness && scaleOf(station.column) > kLeastScale &&
           (continuity < 2 || tangent * normal2 > kLeastSteepness);
  };
  const std::span<Station> inner = stations.subspan(1, stations.size() - 2);
  if (!std::ranges::all_of(inner, reachesPlanes)) return;
  for (Station& station : inner) {
    Column& column = station.column;
    const Vec tangent = unit(column.arm(1));
    const double scale = scaleOf(column);
    column[1] = column[0] + scale * column.arm(1);
    if (continuity < 2) continue;
    column[2] += (scale * scale - 1) * across(column.arm(2), tangent);
    column[2] += (first[2] - column[2]) * normal2 / (tangent * normal2) * tangent;
  }
}

}  // namespace surfalign
